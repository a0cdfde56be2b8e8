/*
 * Runs one conversion batch through the desktop bridge and publishes its state for the dialog to
 * draw. `start` saves the recipe, turns the paths into items and waits for the bridge, while
 * progress reports come in through a callback and `cancel` may be called in between. They all
 * change the same `state` through `#change`, and `#isCancelled` tells the later steps which
 * outcome to show. Neither that flag nor the log is ever reset, so a further batch needs a new
 * object.
 */
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import {
  getProjectBridge,
  type HardwareProbeResult,
  type TranscodeBatchResult,
  type TranscodeProgress,
} from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { saveSharedTranscodeRecipe } from '#studio/state/export/recipes.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { type BatchChoice, toBatchItems } from './batchItems.ts';

export interface TranscodeLogEntry {
  time: string;
  text: string;
  kind: 'info' | 'success' | 'warn' | 'error';
}

export interface BatchState {
  /**
   * Goes from `idle` to `running` on `start`, and ends as one of the other three.
   */
  status: 'idle' | 'running' | 'done' | 'error' | 'cancelled';
  /** The progress of the current file. */
  percent: number;
  /**
   * Already translated, with the position in the batch before the name. Empty until the first
   * report.
   */
  fileTitle: string;
  /**
   * Keeps its last text when a report brings neither a frame rate nor a speed.
   */
  speedLine: string;
  /**
   * Oldest first. Replaced by a new array for each entry, so that a comparison of references shows
   * the change.
   */
  log: readonly TranscodeLogEntry[];
  /**
   * Null until the bridge answers, and still null if the request threw. Unsuccessful batches that
   * were answered have one too.
   */
  response: TranscodeBatchResult | null;
}

/**
 * Counts 1024 × 1024 bytes as one unit: 1572864 bytes give `1.50 MB`.
 */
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

  /**
   * An error inside the `try` becomes the `error` status and a log line instead of a rejection, so
   * the caller's `then` also runs after failed and cancelled batches.
   */
  async start(projectRoot: string, paths: string[], choice: BatchChoice, hardware: HardwareProbeResult | null) {
    const bridge = getProjectBridge();
    this.#change({ status: 'running', percent: 1 });
    this.#log('info', translate('export_log.files_convert', '开始批量优化 {n} 个媒体文件...', { n: paths.length }));
    if (hardware?.hasGpuAcceleration)
      this.#log(
        'success',
        translate('export_log.graphics_card_use', '已启用 GPU 硬件加速: {gpuDescription}', {
          gpuDescription: translateReport(hardware.gpuDescription),
        }),
      );
    else this.#log('info', translate('export_log.converting_processor', '当前运行于 CPU 软编模式'));

    // Set up before the request is sent, so that no early report is missed. The `finally` block
    // ends it on each way out, including the early return.
    const stopFollowing = bridge.onTranscodeProgress(this.#follow);
    try {
      // `recipe` is what the project shares, the preset and its custom values; the output place
      // belongs to this batch alone. The recipe has to be saved first, because later steps would
      // otherwise convert the same media again.
      const { outputMode, targetDir, ...recipe } = choice;
      if (!(await saveSharedTranscodeRecipe(projectRoot, recipe))) {
        throw new Error(
          translate('export_log.settings_couldnt_saved', '无法保存共享转码配方，已停止以避免后续流程重复转码'),
        );
      }
      // The author may have cancelled while the recipe was being saved. No files have been sent
      // for conversion yet, so it is enough to stop; `cancel` sets the status once the bridge has
      // answered it.
      if (this.#isCancelled) return;
      const items = toBatchItems(paths, choice);
      const response = await bridge.transcodeBatch({ projectRoot, items, outputMode, targetDir });
      // A cancellation that came too late to stop a successful batch is shown as `done`. When
      // cancelled, `percent` is left alone, so the bar stays where the work stopped.
      if (this.#isCancelled && !response.success) this.#change({ status: 'cancelled', response });
      else this.#change({ status: response.success ? 'done' : 'error', percent: 100, response });
      this.#summarise(response);
    } catch (error) {
      this.#fail(error);
    } finally {
      stopFollowing();
    }
  }

  /** Cancels the batch. Its result still lists the files that were done by then. */
  readonly cancel = (): void => {
    // Has to be set before the bridge is asked, so that the reports about dropped files already
    // find it.
    this.#isCancelled = true;
    this.#log('warn', translate('export_log.stopping', '正在中断并清理转码进程...'));
    // The batch's own answer may arrive first, so the status changes only if it is still
    // `running`. For a batch cancelled before its files were sent, this is what ends the running
    // state.
    getProjectBridge()
      .cancelTranscode()
      .then(() => this.state.get().status === 'running' && this.#change({ status: 'cancelled' }), this.#fail);
  };

  /**
   * An arrow field, so that the bridge can call it and `this` still is the run. A finished file is
   * logged even after a cancellation, whereas the title, the bar and the errors stop changing
   * then.
   */
  readonly #follow = ({ current, total, currentFile, percent, stage, fps, speed, detail }: TranscodeProgress): void => {
    if (stage === 'done') this.#log('success', translate('export_log.done', '[完成] {currentFile}', { currentFile }));
    // After a cancellation, files that weren't converted are reported as failed, which isn't worth showing.
    if (this.#isCancelled) return;
    // Parts without a value drop out, and so does a frame rate of 0. With 48 and no speed the line
    // is `FPS: 48`. With neither it is empty, and the patch below then leaves the former line in
    // place.
    const speedLine = [fps && `FPS: ${fps}`, speed && translate('transcode.run.speed', '速度: {speed}', { speed })]
      .filter(Boolean)
      .join(' ');
    this.#change({
      percent,
      fileTitle: translate('transcode.run.file', '正在处理 ({current}/{total}): {file}', {
        current,
        total,
        file: currentFile,
      }),
      ...(speedLine && { speedLine }),
    });
    if (stage === 'error')
      this.#log(
        'error',
        translate('export_log.failed', '[失败] {currentFile}: {error}', {
          currentFile,
          error: errorText(detail ?? ''),
        }),
      );
  };

  /**
   * Closes the log: first a warning for each result that left earlier files in place, then the
   * counts if something failed, or else the sizes. It runs for cancelled batches as well.
   */
  #summarise({ failures, results, totalOriginalSize, totalOptimizedSize, totalSavedPercent }: TranscodeBatchResult) {
    for (const { keptPaths, targetPath } of results) {
      const names = { earlier: keptPaths.map(fileNameOf).join(', '), name: fileNameOf(targetPath) };
      if (names.earlier)
        this.#log('warn', translate('export_log.earlier_kept', '先前的 {earlier} 已保留，新文件是 {name}', names));
    }
    // The totals count failed files among the originals but not among the results, so they would show too much saved
    // space.
    if (failures.length > 0)
      return this.#log(
        'warn',
        translate('export_log.converted_not_converted', '转码结束：{n} 项完成，{n2} 项未完成', {
          n: results.length,
          n2: failures.length,
        }),
      );
    const sizes = translate('export_log.size', '原总大小: {value} ➔ 优化后: {value2}', {
      value: megabytes(totalOriginalSize),
      value2: megabytes(totalOptimizedSize),
    });
    this.#log(
      'success',
      totalSavedPercent < 0
        ? translate('export_log.done_grown', '转码完成！{sizes} (增加 {percent}%)', {
            sizes,
            percent: -totalSavedPercent,
          })
        : translate('export_log.done_saved', '转码完成！{sizes} (节省 {totalSavedPercent}%)', {
            sizes,
            totalSavedPercent,
          }),
    );
  }

  /**
   * An arrow field because `cancel` hands it on as a rejection handler. The log and the percentage
   * reached so far are kept.
   */
  readonly #fail = (error: unknown): void => {
    this.#change({ status: 'error' });
    this.#log('error', translate('export_log.conversion_failed', '转码失败: {error}', { error: errorText(error) }));
  };

  #log(kind: TranscodeLogEntry['kind'], text: string): void {
    // Local time as `14:05:09`: the first eight characters of `toTimeString`, without the time
    // zone that follows.
    const time = new Date().toTimeString().slice(0, 8);
    this.#change({ log: [...this.state.get().log, { time, text, kind }] });
  }

  /**
   * Merges into the latest state, so keys that the patch doesn't name keep their values.
   */
  #change(patch: Partial<BatchState>): void {
    this.state.set((state) => ({ ...state, ...patch }));
  }
}
