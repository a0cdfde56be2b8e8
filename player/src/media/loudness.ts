/**
 * iPhones leave `volume` to the buttons at their side. There the page's own mixer makes a film or a sound quieter, and an
 * element at full volume stays as it is.
 */
const gains = new WeakMap<HTMLMediaElement, GainNode>();
let isVolumeIgnored = false;
let mixer: AudioContext | undefined;

/** From 0 to 1. */
export function setVolume(element: HTMLMediaElement, volume: number): void {
  const level = Math.min(1, Math.max(0, volume));
  element.volume = level;
  // Some browsers keep it rounded.
  isVolumeIgnored ||= Math.abs(element.volume - level) > 0.01;
  if (!isVolumeIgnored) return;
  element.muted = level === 0;
  const gain = gains.get(element) ?? (level > 0 && level < 1 ? connect(element) : undefined);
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
  isVolumeIgnored ||= sample.volume !== 0.5;
  if (isVolumeIgnored) mixer ??= new AudioContext();
  resumeMixer();
}

/** A call silences it, and not every browser gives it back its voice. */
export function resumeMixer(): void {
  if (mixer && mixer.state !== 'running') void mixer.resume();
}
