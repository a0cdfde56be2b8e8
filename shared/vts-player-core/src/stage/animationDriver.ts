import type { StageAnimatedProps } from '#schema';
import type { StageMotionPayload } from './streams.ts';

/** A vector animation as the driver sees it. */
export interface IAnimationPlayer {
  /** Seconds; 0 until the animation has loaded. */
  getDuration(): number;
  play(): void;
  pause(): void;
  /** Shows the frame at a fraction of the animation. */
  setProgress(progress: number): void;
  setLoop?(loop: boolean): void;
}

export interface StageAnimationDriverOptions {
  entityId: string;
  config: Partial<StageAnimatedProps>;
  player?: IAnimationPlayer;
  /** The host advances the driver with `tick`, and the player never runs by itself. */
  externallyDriven?: boolean;
  onProgressUpdate?: (progress: number, timeSec: number) => void;
  onLoopCompleted?: () => void;
  onEnded?: () => void;
}

function clampStageUnitProgress(value: number | undefined): number {
  return Math.min(1, Math.max(0, value ?? 0));
}

/**
 * Moves the playhead of an animated entity, by the entity's play mode and end behaviour, or with a stream that scrubs
 * the animation frame by frame. The driver has no timer of its own.
 */
export class StageAnimationDriver {
  readonly entityId: string;
  private config: Partial<StageAnimatedProps>;
  private player: IAnimationPlayer | undefined;
  private currentTimeSec = 0;
  private durationSec = 1;

  private isPlaying = false;
  private isTakenOver = false;
  /** The intro of a segmented loop has been passed. */
  private hasCompletedIntro = false;
  private isEnded = false;
  /** A pause interrupted playback. */
  private resumeAfterPause = false;
  /** Set when a stream ends with "play_to_end": the animation then stops at its last frame, whatever its settings. */
  private playToEnd = false;

  constructor(private readonly options: StageAnimationDriverOptions) {
    this.entityId = options.entityId;
    this.config = options.config;
    this.player = options.player;
    if (this.player) this.setDuration(this.player.getDuration());
    this.initMode();
  }

  setPlayer(player: IAnimationPlayer | undefined): void {
    this.player = player;
    if (!player) return;
    this.setDuration(player.getDuration());
    player.setProgress(this.getProgress());
  }

  setConfig(config: Partial<StageAnimatedProps>): void {
    this.config = config;
    this.initMode();
  }

  /** Keeps the last known duration while the player reports none. */
  setDuration(seconds: number): void {
    if (seconds > 0) this.durationSec = seconds;
  }

  getCurrentTime(): number {
    return this.currentTimeSec;
  }

  getDuration(): number {
    return this.durationSec;
  }

  getProgress(): number {
    return clampStageUnitProgress(this.currentTimeSec / this.durationSec);
  }

  isCurrentlyPlaying(): boolean {
    return this.isPlaying;
  }

  isCurrentlyTakenOver(): boolean {
    return this.isTakenOver;
  }

  /** Rewinds the animation. Unlike `reset`, this doesn't start the player. */
  initMode(): void {
    this.rewind();
    if (this.options.externallyDriven || !this.isPlaying) this.player?.pause();
    this.applyProgress(0);
  }

  play(): void {
    if (this.isTakenOver) return;
    this.resumeAfterPause = false;
    this.isEnded = false;
    this.isPlaying = true;
    this.runPlayer();
  }

  pause(): void {
    if (this.isPlaying) this.resumeAfterPause = true;
    this.isPlaying = false;
    this.player?.pause();
  }

  /** Goes on where a pause interrupted playback. */
  resume(): void {
    if (this.resumeAfterPause && !this.isEnded && !this.isTakenOver) this.play();
  }

  reset(): void {
    this.rewind();
    this.player?.setLoop?.((this.config.endBehavior ?? 'loop') === 'loop');
    this.applyProgress(0);
    this.runPlayer();
  }

  dispose(): void {
    this.pause();
    this.player = undefined;
  }

  seekTime(seconds: number): void {
    this.currentTimeSec = Math.min(this.durationSec, Math.max(0, seconds));
    this.applyProgress(this.getProgress());
  }

  seekProgress(progress: number): void {
    const fraction = clampStageUnitProgress(progress);
    this.currentTimeSec = fraction * this.durationSec;
    this.applyProgress(fraction);
  }

  /** Shows the frame that a stream asks for. Once the stream ends, the animation goes on as `endBehavior` says. */
  handleMotionStream(
    payload: Pick<StageMotionPayload, 'progress' | 'phase'>,
    signalName?: string,
    endBehavior = this.config.takeoverEndBehavior,
  ): void {
    const listensTo = this.config.listenMotionSignal?.trim();
    if (signalName && listensTo && signalName.trim() !== listensTo) return;
    this.seekProgress(payload.progress ?? 0);
    switch (payload.phase) {
      case 'start':
      case 'moving':
        this.isTakenOver = true;
        this.stay();
        break;
      case 'idle':
      case 'rebounding':
      case 'snapped':
      case 'reached_target':
        this.release(endBehavior);
        break;
    }
  }

  private release(endBehavior: StageAnimatedProps['takeoverEndBehavior'] | undefined): void {
    this.isTakenOver = false;
    this.playToEnd = endBehavior === 'play_to_end';
    if (this.playToEnd) this.player?.setLoop?.(false);
    if (this.playToEnd || endBehavior === 'resume_playback') this.play();
    else this.stay();
  }

  /** Stops on the current frame. `resume` won't start the animation again. */
  private stay(): void {
    this.isPlaying = false;
    this.resumeAfterPause = false;
    this.player?.pause();
  }

  tick(elapsedSec: number): void {
    if (!this.isPlaying || this.isTakenOver || this.isEnded || !(elapsedSec > 0)) return;
    const next = this.currentTimeSec + elapsedSec * (this.config.speed || 1);
    if (this.config.playMode === 'segmented_loop' && !this.playToEnd) this.advanceSegment(next);
    else if (next >= this.durationSec) this.reachEnd(next);
    else this.currentTimeSec = next;
    this.applyProgress(this.getProgress());
  }

  private advanceSegment(next: number): void {
    const { introEndSec, loopStartSec, loopEndSec } = this.config.segmentedConfig ?? {
      introEndSec: 1,
      loopStartSec: 1,
      loopEndSec: 5,
    };
    const loopStart = Math.min(loopStartSec, this.durationSec);
    const loopEnd = Math.min(loopEndSec || this.durationSec, this.durationSec);
    const boundary = this.hasCompletedIntro ? loopEnd : introEndSec;
    if (next < boundary) {
      this.currentTimeSec = next;
      return;
    }
    this.hasCompletedIntro = true;
    this.currentTimeSec = loopStart + ((next - boundary) % (loopEnd - loopStart || 1));
    this.options.onLoopCompleted?.();
  }

  private reachEnd(next: number): void {
    const behavior = this.playToEnd ? 'freeze_last_frame' : (this.config.endBehavior ?? 'loop');
    if (behavior === 'loop') {
      this.currentTimeSec = next % this.durationSec || 0;
      this.options.onLoopCompleted?.();
      return;
    }
    if (behavior === 'freeze_first_frame') this.currentTimeSec = 0;
    else if (behavior === 'freeze_at_time') {
      this.currentTimeSec = Math.min(this.durationSec, Math.max(0, this.config.freezeTimeSec ?? 0));
    } else this.currentTimeSec = this.durationSec;
    this.isPlaying = false;
    this.isEnded = true;
    this.options.onEnded?.();
  }

  private rewind(): void {
    this.isTakenOver = false;
    this.hasCompletedIntro = false;
    this.isEnded = false;
    this.resumeAfterPause = false;
    this.playToEnd = false;
    this.isPlaying = this.config.autoplay !== false && this.config.playMode !== 'frozen_init';
    this.currentTimeSec = 0;
  }

  private runPlayer(): void {
    if (this.isPlaying && !this.options.externallyDriven) this.player?.play();
    else this.player?.pause();
  }

  /** Shows a frame and tells the host. */
  applyProgress(progress: number): void {
    this.player?.setProgress(progress);
    this.options.onProgressUpdate?.(progress, this.currentTimeSec);
  }
}
