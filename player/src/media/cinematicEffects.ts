import { type CinematicPresetSpec, PRESET_SPECS } from '#core';
import { type CinematicClip, isCinematicClipActive } from '#schema';

/** How long a lasting effect shows when it is played as a short moment. */
const MOMENT_MS = 600;

type Preset = keyof typeof PRESET_SPECS;

const GRAIN = `url("data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="160" height="160"><filter id="n"><feTurbulence baseFrequency=".9" numOctaves="2"/><feColorMatrix values="0 0 0 0 .5 0 0 0 0 .5 0 0 0 0 .5 0 0 0 1.4 0"/></filter><rect width="160" height="160" filter="url(#n)"/></svg>',
)}")`;

/** The CSS background of each effect that covers the picture. */
const COVERS: Partial<Record<Preset, string>> = {
  fade: '#000',
  dipBlack: '#000',
  flash: '#fff',
  vignette: 'radial-gradient(ellipse at center, transparent 45%, #000 115%)',
  grain: GRAIN,
};

/**
 * The keyframes of an effect by its strength. Effects with a cover animate the cover's opacity, the others the picture
 * itself.
 */
const MOVES: Record<Preset, (strength: number) => PropertyIndexedKeyframes> = {
  fade: (opacity) => ({ opacity: [opacity, 0] }),
  dipBlack: (opacity) => ({ opacity: [0, opacity, 0] }),
  flash: (opacity) => ({ opacity: [opacity, 0] }),
  vignette: (opacity) => ({ opacity: [opacity, opacity] }),
  grain: (opacity) => ({ opacity: [opacity, opacity] }),
  shake: (px) => ({
    transform: [1, -0.8, 0.6, -0.4, 0.2, 0].map((part) => `translate(${px * part}px, ${px * part * -0.6}px)`),
  }),
  blurScrim: (px) => ({ filter: [`blur(${px}px)`, `blur(${px}px)`] }),
  desaturate: (rest) => ({ filter: [`saturate(${rest})`, `saturate(${rest})`] }),
  heartbeat: (scale) => ({ transform: ['scale(1)', `scale(${scale})`, 'scale(1)', `scale(${scale})`, 'scale(1)'] }),
};
const HEARTBEAT_MS = 1100;

/** Plays effects on the film, such as a flash, a shake or a blur. The stage above the film isn't affected. */
export class CinematicEffects {
  readonly #picture: HTMLElement;
  readonly #room: HTMLElement;
  #held: { clip: CinematicClip; end(): void } | undefined;

  constructor(picture: HTMLElement, room: HTMLElement) {
    this.#picture = picture;
    this.#room = room;
  }

  play(clip: CinematicClip): void {
    if (!isCinematicClipActive(clip)) return;
    const spec = PRESET_SPECS[clip.preset as Preset];
    const end = this.#start(clip, spec, clip.durationMs ?? (spec.defaultDurationMs || MOMENT_MS));
    if (spec.continuous) setTimeout(end, clip.durationMs ?? MOMENT_MS);
  }

  /**
   * Starts a lasting effect in place of the last one. The same effect again plays on, since a countdown calls this with
   * each frame.
   */
  hold(clip: CinematicClip | undefined): void {
    if (clip === this.#held?.clip) return;
    this.#held?.end();
    this.#held = undefined;
    if (!isCinematicClipActive(clip)) return;
    const spec = PRESET_SPECS[clip.preset as Preset];
    const duration = clip.durationMs ?? (spec.defaultDurationMs || HEARTBEAT_MS);
    this.#held = { clip, end: this.#start(clip, spec, duration) };
  }

  #start({ preset, intensity }: CinematicClip, spec: CinematicPresetSpec, duration: number): () => void {
    const name = preset as Preset;
    const cover = COVERS[name] === undefined ? undefined : this.#cover(COVERS[name]);
    const iterations = spec.continuous ? Infinity : 1;
    const timing = { duration, iterations, easing: 'ease-out' };
    const animation = (cover ?? this.#picture).animate(MOVES[name](spec.intensity[intensity]), timing);
    const end = () => {
      animation.cancel();
      cover?.remove();
    };
    if (!spec.continuous) animation.addEventListener('finish', end);
    return end;
  }

  #cover(background: string): HTMLElement {
    const cover = document.createElement('div');
    cover.className = 'film-screen-effect';
    cover.style.background = background;
    this.#room.append(cover);
    return cover;
  }
}
