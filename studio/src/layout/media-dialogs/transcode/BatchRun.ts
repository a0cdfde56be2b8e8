import { translate } from '#studio/i18n/language.tsx';
import {
  getProjectBridge,
  type HardwareProbeResult,
  type TranscodeBatchResult,
  type TranscodeProgress,
} from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { saveSharedTranscodeRecipe } from '#studio/state/export/recipes.ts';
import { type BatchChoice, toBatchItems } from './batchItems.ts';

export interface TranscodeLogEntry {
  time: string;
  text: string;
  kind: 'info' | 'success' | 'warn' | 'error';
}

export interface BatchState {
  status: 'idle' | 'running' | 'done' | 'error';
  /** Of the current file. */
  percent: number;
  fileTitle: string;
  speedLine: string;
  log: readonly TranscodeLogEntry[];
  response: TranscodeBatchResult | null;
}

export const megabytes = (bytes: number): string => `${(bytes / 1024 ** 2).toFixed(2)} MB`;

/** One batch, from its start to its summary. */
export class BatchRun {
  readonly state = createSignalStore<BatchState>({
    status: 'idle',
    percent: 0,
    fileTitle: '',
    speedLine: '',
    log: [],
    response: null,
  });
  #isCancelled = false;

  async start(projectRoot: string, paths: string[], choice: BatchChoice, hardware: HardwareProbeResult | null) {
    const bridge = getProjectBridge();
    this.#change({ status: 'running', percent: 1 });
    this.#log('info', `开始批量优化 ${paths.length} 个媒体文件...`);
    if (hardware?.hasGpuAcceleration) this.#log('success', `已启用 GPU 硬件加速: ${hardware.gpuDescription}`);
    else this.#log('info', '当前运行于 CPU 软编模式');

    const stopFollowing = bridge.onTranscodeProgress(this.#follow);
    try {
      const { outputMode, targetDir, ...recipe } = choice;
      if (!(await saveSharedTranscodeRecipe(projectRoot, recipe))) {
        throw new Error('无法保存共享转码配方，已停止以避免后续流程重复转码');
      }
      if (this.#isCancelled) return;
      const items = toBatchItems(paths, choice);
      const response = await bridge.transcodeBatch({ projectRoot, items, outputMode, targetDir });
      this.#change({ status: response.success ? 'done' : 'error', percent: 100, response });
      this.#summarise(response);
    } catch (error) {
      this.#fail(error);
    } finally {
      stopFollowing();
    }
  }

  /** The batch still answers, with what it had done by then. */
  readonly cancel = (): void => {
    this.#isCancelled = true;
    this.#log('warn', '正在中断并清理转码进程...');
    getProjectBridge()
      .cancelTranscode()
      .then(() => this.state.get().status === 'running' && this.#change({ status: 'error' }), this.#fail);
  };

  readonly #follow = ({ current, total, currentFile, percent, stage, fps, speed, detail }: TranscodeProgress): void => {
    const speedLine = [fps && `FPS: ${fps}`, speed && translate('transcode.run.speed', '', { speed })]
      .filter(Boolean)
      .join(' ');
    this.#change({
      percent,
      fileTitle: translate('transcode.run.file', '', { current, total, file: currentFile }),
      ...(speedLine && { speedLine }),
    });
    if (stage === 'done') this.#log('success', `[完成] ${currentFile}`);
    if (stage === 'error') this.#log('error', `[失败] ${currentFile}: ${errorText(detail ?? '')}`);
  };

  #summarise({ failures, results, totalOriginalSize, totalOptimizedSize, totalSavedPercent }: TranscodeBatchResult) {
    // Files that failed count among the originals only: they would read as space saved.
    if (failures.length > 0)
      return this.#log('warn', `转码结束：${results.length} 项完成，${failures.length} 项未完成`);
    const sizes = `原总大小: ${megabytes(totalOriginalSize)} ➔ 优化后: ${megabytes(totalOptimizedSize)}`;
    this.#log('success', `转码完成！${sizes} (节省 ${totalSavedPercent}%)`);
  }

  readonly #fail = (error: unknown): void => {
    this.#change({ status: 'error' });
    this.#log('error', `转码失败: ${errorText(error)}`);
  };

  #log(kind: TranscodeLogEntry['kind'], text: string): void {
    const time = new Date().toTimeString().slice(0, 8);
    this.#change({ log: [...this.state.get().log, { time, text, kind }] });
  }

  #change(patch: Partial<BatchState>): void {
    this.state.set((state) => ({ ...state, ...patch }));
  }
}
