import { STAGE_SYSTEM_SIGNALS, type UniversalStageData } from '#schema';
import type { LogHandler } from './callbacks.ts';
import { dispatchStageMediaEvent, hasStageCountdownEndListener } from './dispatch.ts';
import { dispatchCountdownProgressStream, type TakeoverHandler } from './streams.ts';

/** The part of the stage engine that turns the host's media and countdown events into signals. */
export abstract class StageRuntimeMediaCountdown {
  protected abstract stage: UniversalStageData;
  protected abstract readonly options: { onLog?: LogHandler; onTakeoverAnimation?: TakeoverHandler };
  abstract get isRunning(): boolean;
  abstract emitSignal(signalName: string, senderEntityName?: string): void;

  handleMediaStart(): void {
    this.handleMedia('media_start');
  }

  /** The media has ended, or starts over. */
  handleMediaEnd(): void {
    this.handleMedia('media_end');
  }

  /** Whether the stage handles the countdown's end in place of the node's automatic jump. */
  hasCountdownEndReceiver(): boolean {
    return hasStageCountdownEndListener(this.stage);
  }

  handleCountdownStart(_totalSec?: number): void {
    if (this.isRunning) this.emitSignal(STAGE_SYSTEM_SIGNALS.COUNTDOWN_START);
  }

  /** A whole second has passed. */
  handleCountdownTick(remainingSec: number, totalSec: number): void {
    if (!this.isRunning) return;
    this.emitSignal(STAGE_SYSTEM_SIGNALS.COUNTDOWN_TICK);
    if (totalSec <= 0) return;
    this.handleCountdownProgress(Math.min(1, Math.max(0, remainingSec / totalSec)), remainingSec, totalSec);
  }

  /** The progress is the fraction that remains. */
  handleCountdownProgress(progress: number, remainingSec: number, totalSec: number): void {
    if (!this.isRunning) return;
    this.emitSignal(STAGE_SYSTEM_SIGNALS.COUNTDOWN_PROGRESS);
    const { onTakeoverAnimation } = this.options;
    dispatchCountdownProgressStream(this.stage.entities ?? [], progress, remainingSec, totalSec, onTakeoverAnimation);
  }

  handleCountdownEnd(timeoutSec: number): void {
    if (!this.isRunning) return;
    this.options.onLog?.('info', `[Stage:倒计时] 倒计时结束 (${timeoutSec}s)，触发 SYS:COUNTDOWN_END 广播`);
    this.emitSignal(STAGE_SYSTEM_SIGNALS.COUNTDOWN_END);
  }

  private handleMedia(event: 'media_start' | 'media_end'): void {
    if (!this.isRunning) return;
    const { onLog } = this.options;
    dispatchStageMediaEvent({ event, onEmitSignal: (signal) => this.emitSignal(signal), onLog });
  }
}
