import { openMixer, setVolume } from './loudness.ts';

/**
 * WebKit lets a media element play sound at any time once a tap has started it. Other elements may do so only shortly
 * after a tap. So each tap fills a reserve of started elements, from which the story takes its films, music and sounds.
 */
const RESERVE = 6;
const films: HTMLVideoElement[] = [];
const sounds: HTMLAudioElement[] = [];
/** Elements that were taken before a tap could start them. */
const early = new Set<HTMLMediaElement>();

export const takeFilmElement = (): HTMLVideoElement => films.pop() ?? keep(document.createElement('video'));

export function takeSoundElement(): HTMLAudioElement {
  const element = sounds.pop() ?? keep(new Audio());
  // A used element still has the volume of its last sound.
  setVolume(element, 1);
  return element;
}

/**
 * Takes back the element of a sound that is over, for the next one. Only `onended` and `onerror` are removed, so no
 * other handler may be set on it.
 */
export function giveBackSound(element: HTMLAudioElement): void {
  element.onended = null;
  element.onerror = null;
  element.autoplay = false;
  element.pause();
  element.removeAttribute('src');
  element.load();
  sounds.push(element);
}

function keep<Element extends HTMLMediaElement>(element: Element): Element {
  early.add(element);
  return element;
}

/** Fills the reserve of started elements. Call this first in each tap. */
export function startElements(): void {
  while (films.length < RESERVE) films.push(start(document.createElement('video')));
  while (sounds.length < RESERVE) sounds.push(start(new Audio()));
  for (const element of early) {
    // Playing a film that has ended would start it over, so it is left for a later tap.
    if (element.ended) continue;
    if (element.paused && !element.autoplay) start(element);
    // A film may play muted while it loads, for which browsers want no tap. They do for its sound later. The sound of
    // the very first button was refused, since stickers react just before the browser counts the tap.
    else element.play().catch(() => undefined);
    early.delete(element);
  }
  openMixer(sounds[0]!);
}

function start<Element extends HTMLMediaElement>(element: Element): Element {
  // The pause makes `play` fail, but from now on the browser counts the element as started by a tap.
  element.play().catch(() => undefined);
  element.pause();
  return element;
}
