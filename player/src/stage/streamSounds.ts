/**
 * Sounds that follow a stream, such as a drag: a tick at each step, and a sound whose speed and pitch depend on the
 * stream's speed.
 */
import type { StageMotionPayload } from '#core';
import { takeSoundElement } from '../media/startedElements.ts';
import { findAssetAddress, type PloqResources, type StageSignalReceiver } from '#schema';

interface Rubbing {
  audio: HTMLAudioElement;
  assetId: string;
  progress: number;
  at: number;
  rest: ReturnType<typeof setTimeout> | undefined;
}

export class StreamSounds {
  readonly #steps = new WeakMap<StageSignalReceiver, number>();
  readonly #rubbings = new Map<StageSignalReceiver, Rubbing>();

  readonly #resources: () => PloqResources | undefined;
  readonly #play: (assetId: string) => void;

  constructor(resources: () => PloqResources | undefined, play: (assetId: string) => void) {
    this.#resources = resources;
    this.#play = play;
  }

  /** Plays a sound when the stream has reached another step. */
  pulse(receiver: StageSignalReceiver, progress: number): void {
    const step = Math.floor(progress * receiver.streamAudioSteps);
    const before = this.#steps.get(receiver);
    this.#steps.set(receiver, step);
    if (before === undefined || before === step) return;
    const assetId = soundOf(receiver, step < before);
    if (assetId) this.#play(assetId);
  }

  varispeed(receiver: StageSignalReceiver, { progress = 0, phase }: StageMotionPayload): void {
    const { mode, sensitivity, pitchRange, decayMs } = receiver.streamAudioVarispeedConfig;
    const now = performance.now();
    const rubbing = this.#rubbings.get(receiver);
    if (phase !== 'start' && phase !== 'moving') {
      rubbing?.audio.pause();
      return;
    }
    const change = progress - (rubbing?.progress ?? progress);
    const assetId = soundOf(receiver, change < 0);
    if (!assetId || (rubbing && change === 0)) return;
    const playing = rubbing?.assetId === assetId ? rubbing : this.#begin(receiver, assetId, mode === 'loop_friction');
    const waysPerSecond = Math.abs(change) / Math.max(0.008, (now - playing.at) / 1000);
    const { audio } = playing;
    const rate = pitchRange.min + waysPerSecond * sensitivity * (pitchRange.max - pitchRange.min);
    audio.playbackRate = Math.min(pitchRange.max, rate);
    if (mode === 'scoped_progress' && audio.paused && audio.duration) audio.currentTime = progress * audio.duration;
    if (audio.paused) audio.play().catch((error: unknown) => console.warn('[Stage] 拖动音效无法播放', error));
    Object.assign(playing, { progress, at: now });
    clearTimeout(playing.rest);
    playing.rest = setTimeout(() => audio.pause(), decayMs);
  }

  dispose(): void {
    for (const { audio, rest } of this.#rubbings.values()) {
      clearTimeout(rest);
      audio.pause();
      audio.removeAttribute('src');
    }
    this.#rubbings.clear();
  }

  #begin(receiver: StageSignalReceiver, assetId: string, loop: boolean): Rubbing {
    const before = this.#rubbings.get(receiver);
    clearTimeout(before?.rest);
    const audio = before?.audio ?? takeSoundElement();
    audio.pause();
    audio.crossOrigin = 'anonymous';
    audio.preservesPitch = false;
    audio.loop = loop;
    audio.src = findAssetAddress(this.#resources(), assetId);
    const rubbing: Rubbing = {
      audio,
      assetId,
      progress: before?.progress ?? 0,
      at: performance.now(),
      rest: undefined,
    };
    this.#rubbings.set(receiver, rubbing);
    return rubbing;
  }
}

/** The first sound that the receiver or one of its actions names; pulling backward may have its own. */
function soundOf(receiver: StageSignalReceiver, isBackward: boolean): string {
  const forward =
    receiver.audioAssetId || receiver.actions.find(({ audioAssetId }) => audioAssetId)?.audioAssetId || '';
  return (isBackward && receiver.reverseAudioAssetId) || forward;
}
