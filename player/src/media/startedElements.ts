import { openMixer, setVolume } from './loudness.ts';

/**
 * WebKit lets an element sound at any time once a tap has started it, and refuses all others soon after the last tap. So
 * each tap fills up a reserve of started ones, from which the story takes its films, music and sounds.
 */
const RESERVE = 6;
const films: HTMLVideoElement[] = [];
const sounds: HTMLAudioElement[] = [];
/** Taken before there was a tap. */
const early = new Set<HTMLMediaElement>();

export const takeFilmElement = (): HTMLVideoElement => films.pop() ?? keep(document.createElement('video'));

export function takeSoundElement(): HTMLAudioElement {
  const element = sounds.pop() ?? keep(new Audio());
  // The last sound may have been a quiet one.
  setVolume(element, 1);
  return element;
}

/** A sound or music is over: the next one gets the element. Only handlers that the next one sets anew may be on it. */
export function giveBackSound(element: HTMLAudioElement): void {
  element.onended = null;
  element.onerror = null;
  element.pause();
  element.removeAttribute('src');
  element.load();
  sounds.push(element);
}

function keep<Element extends HTMLMediaElement>(element: Element): Element {
  early.add(element);
  return element;
}

/** To be called within every tap, before anything that it leads to. */
export function startElements(): void {
  while (films.length < RESERVE) films.push(start(document.createElement('video')));
  while (sounds.length < RESERVE) sounds.push(start(new Audio()));
  for (const element of early) {
    // A film that stands at its end would begin anew. Its turn is with a later tap.
    if (element.ended) continue;
    if (element.paused) start(element);
    early.delete(element);
  }
  openMixer(sounds[0]!);
}

function start<Element extends HTMLMediaElement>(element: Element): Element {
  // Refused at once by the pause; what counts is that a tap has asked.
  element.play().catch(() => undefined);
  element.pause();
  return element;
}
