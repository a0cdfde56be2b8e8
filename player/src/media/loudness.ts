/**
 * Gain nodes that make films and sounds quieter on iPhones, where `volume` has no effect. An element that was always at
 * full volume or muted has none.
 */
const gains = new WeakMap<HTMLMediaElement, GainNode>();
let isVolumeIgnored = false;
let mixer: AudioContext | undefined;

/** Sets the volume of a film or sound, from 0 to 1. */
export function setVolume(element: HTMLMediaElement, volume: number): void {
  const level = Math.min(1, Math.max(0, volume));
  element.volume = level;
  // Some browsers round the volume, so only a larger difference means that they ignore it.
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

/**
 * Opens the audio context where `volume` is ignored. Call this within a tap, or the context stays silent. `sample` is
 * any unused media element.
 */
export function openMixer(sample: HTMLMediaElement): void {
  sample.volume = 0.5;
  isVolumeIgnored ||= sample.volume !== 0.5;
  if (isVolumeIgnored) mixer ??= new AudioContext();
  resumeMixer();
}

/** Resumes the audio context, which a phone call suspends. Not every browser does that by itself. */
export function resumeMixer(): void {
  if (mixer && mixer.state !== 'running') void mixer.resume();
}
