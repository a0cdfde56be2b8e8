import { fetchWhole } from '../host/insist.ts';

/** What an exported work shows while it starts. */
export interface BootSplash {
  mode: 'default' | 'custom' | 'none';
  durationSeconds: number;
  customImage: string | null;
}

export const DEFAULT_SPLASH: BootSplash = { mode: 'default', durationSeconds: 1.6, customImage: null };
const FADE_MS = 400;

/** The splash is part of the page's HTML, so nothing else is seen before it. */
const splashElement = () => document.getElementById('vantoro-boot-splash');

let uncover: () => void;
/** Fulfilled once viewers begin to see the page below. */
export const uncovered = new Promise<void>((resolve) => (uncover = resolve));

export function removeSplash(): void {
  splashElement()?.remove();
  uncover();
}

/** Shows the splash over the page for the given time, while the work loads below. */
export async function showSplash({ mode, durationSeconds, customImage }: BootSplash): Promise<void> {
  const splash = splashElement();
  if (!splash || mode === 'none') return removeSplash();
  if (mode === 'custom' && customImage) {
    const image = new Image();
    image.src = `./${customImage}`;
    // The file is named like a PNG, whatever the author chose. Browsers recognise all pictures by content except SVG.
    const showDrawing = ({ body }: { body: Blob }) =>
      (image.src = URL.createObjectURL(new Blob([body], { type: 'image/svg+xml' })));
    image.addEventListener('error', () => void fetchWhole(image.src).then(showDrawing, console.warn), { once: true });
    splash.replaceChildren(image);
  } else splash.classList.add('is-default');
  await new Promise((resolve) => setTimeout(resolve, Math.max(0, durationSeconds) * 1000));
  uncover();
  await splash.animate({ opacity: [1, 0] }, { duration: FADE_MS, fill: 'forwards' }).finished;
  splash.remove();
}
