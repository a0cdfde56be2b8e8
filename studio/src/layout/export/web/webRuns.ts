// The steps and messages of the web dialog's two exports: the website, and the project file.
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import type { PackagingLogLine } from '#studio/platform/desktopBridge.ts';
import { BuildAssetsError, type BuildDistResult } from '#studio/state/export/buildDist.ts';
import type { ExportProgressEvent } from '#studio/state/export/exportProgress.ts';
import type { BuildTarget } from '#studio/state/export/extensionRelease.ts';
import type { PackagingStep } from '#studio/state/export/packagingJob.ts';
import { type RunUpdate, success, warning } from '../usePackagingRun.ts';

/**
 * The keys are stage names. progressUpdate hands an event's stage on unchanged, so a key must
 * match its stage exactly for the progress to be matched to a step.
 */
export const BUILD_DIST_STEPS: PackagingStep[] = [
  { key: 'scanning_assets', labelKey: 'packaging.step.scan' },
  { key: 'exporting_assets', labelKey: 'packaging.step.media' },
  { key: 'remapping_index', labelKey: 'packaging.step.index' },
  { key: 'packaging_bundle', labelKey: 'packaging.step.bundle' },
  { key: 'writing_disk', labelKey: 'packaging.step.write' },
];

/**
 * Uses three of the website's stage names with labels of its own. Media and index steps are
 * absent, as the bundle holds the story without its assets.
 */
export const PLOQ_STEPS: PackagingStep[] = [
  { key: 'scanning_assets', labelKey: 'packaging.step.ploq_scan' },
  { key: 'packaging_bundle', labelKey: 'packaging.step.ploq_bundle' },
  { key: 'writing_disk', labelKey: 'packaging.step.ploq_write' },
];

export const info = (text: string): PackagingLogLine => ({ kind: 'info', text });

/**
 * Turns an exporter's event into an update of the run. With its percentage removed, "[GPU 45%]
 * clip" becomes "[GPU] clip", and "clip (45%)" becomes "clip". The run drops a log line equal to
 * the one before it, so 46% adds no second line.
 */
export function progressUpdate(event: ExportProgressEvent): RunUpdate {
  const { stage, percent, title, detail, current, total, currentFile, buildsLauncher } = event;
  // Removes the percentage, so that repeated reports of one task make a single line of the log.
  const activity = translateReport(title).replace(/ \d+%(?=])| \(\d+%\)$/, '');
  // Stages without an entry, such as scanning_assets and writing_disk, move the progress but log
  // nothing.
  const lines: Partial<Record<typeof stage, PackagingLogLine>> = {
    exporting_assets: info(
      translate('export_log.assets', '[素材优化] ({current}/{total}) {activity} ➔ {currentFile}', {
        current,
        total,
        activity,
        currentFile,
      }),
    ),
    remapping_index: info(title),
    packaging_bundle: info(
      currentFile ? translate('export_log.package', '[数据包] 写入结构: {currentFile}', { currentFile }) : activity,
    ),
    done: success(title),
  };
  // Title and detail go on untranslated, because the run translates them when it applies the
  // update.
  return { stage, percent, title, detail, buildsLauncher, log: lines[stage] };
}

/**
 * A function, not a constant, so that the texts are in the language in use when a run starts. The
 * cancelled update is shown as it is and must carry its own status, while run.start adds status
 * 'error' and the message to what failed returns. Blank lines are dropped: "A\r\n\r\nB" makes two
 * log entries.
 */
export const unfinished = () => ({
  cancelled: {
    status: 'error',
    title: translate('webExport.cancelled_title', '操作中断：已取消导出'),
    detail: '',
    errorMessage: translate('webExport.cancelled', '导出已被用户手动取消'),
    log: warning(translate('export_log.export_was_cancelled', '操作中断：已取消导出')),
  } satisfies RunUpdate,
  /** Logs the message line by line, since it may list broken files. */
  failed: (message: string, error: unknown): RunUpdate => ({
    title:
      error instanceof BuildAssetsError
        ? translate('webExport.failed_title', '导出失败，请修复下列素材后重新导出')
        : translate('webExport.failed', '导出失败'),
    logs: message.split(/\r?\n/).flatMap((text) => (text.trim() ? { kind: 'error', text } : [])),
  }),
});

/**
 * Sets neither status nor percentage, since run.start supplies 'done' and 100 for an update that
 * leaves them out.
 */
export function websiteDone(result: BuildDistResult, target: BuildTarget): RunUpdate {
  const { targetDir, zipPath, assetCount, hardwareFallbacks, notes = [] } = result;
  // Built each time, but logged only if at least one video fell back to software encoding.
  const slower = translate(
    'export_log.videos_graphics_card',
    '注意：有 {n} 个视频 GPU 硬件编码失败，已自动回退为 CPU 软件编码（速度更慢，非本次导出显示的硬件加速）',
    { n: hardwareFallbacks.length },
  );
  // The log keeps this order: the folder, the build's own notes, the archive, the player, and last
  // the warning about slower encoding.
  return {
    title: translate('webExport.done_title', '构建文件与 Web 发布包导出完成'),
    detail:
      target === 'platform-web'
        ? translate(
            'runtimeExport.platformDone',
            '平台上传包已生成：普通扩展代码已排除，依赖它们的剧情可能无法游玩；请在目标平台验证。',
          )
        : translate('webExport.done_detail', '成功导出 {count} 个资源，已装配独立 Web 播放器', { count: assetCount }),
    logs: [
      success(translate('export_log.exported_2', '构建导出完成！产物目录: {targetDir}', { targetDir })),
      ...notes.map(warning),
      success(translate('export_log.archive_one_file', '[作品总包] 单文件发布包已就绪: {zipPath}', { zipPath })),
      success(
        translate(
          'export_log.player_player_start',
          '[Web外壳] 已成功装配自包含 Web 播放器 (index.html) 与一键免安装启动脚本 (start-web)',
        ),
      ),
      ...(hardwareFallbacks.length > 0 ? [warning(slower)] : []),
    ],
  };
}
