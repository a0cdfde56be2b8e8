/**
 * iPhones leave `volume` to the buttons at their side. There the page's own mixer makes a film or a sound quieter, and an
 * element at full volume stays as it is.
 */
const gains = new WeakMap<HTMLMediaElement, GainNode>();
let mixer: AudioContext | undefined;

/** From 0 to 1. */
export function setVolume(element: HTMLMediaElement, volume: number): void {
  const level = Math.min(1, Math.max(0, volume));
  element.muted = level === 0;
  element.volume = level;
  const isHeeded = element.muted || element.volume === level;
  const gain = gains.get(element) ?? (isHeeded ? undefined : connect(element));
  if (gain) gain.gain.value = level;
}

function connect(element: HTMLMediaElement): GainNode {
  mixer ??= new AudioContext();
  const gain = new GainNode(mixer);
  mixer.createMediaElementSource(element).connect(gain).connect(mixer.destination);
  gains.set(element, gain);
  return gain;
}

/** Within a tap, without which it would stay silent. `sample` is any element. */
export function openMixer(sample: HTMLMediaElement): void {
  sample.volume = 0.5;
  if (sample.volume !== 0.5) mixer ??= new AudioContext();
  resumeMixer();
}

/** A call silences it, and not every browser gives it back its voice. */
export function resumeMixer(): void {
  if (mixer && mixer.state !== 'running') void mixer.resume();
}
