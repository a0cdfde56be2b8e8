/** Builds the work under a packaging job. Web, Android and desktop exports share this step. */
import type { PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { type BuildDistOptions, type BuildDistResult, exportBuildDistToFolder } from './buildDist.ts';
import type { ReportProgress } from './exportProgress.ts';
import { acknowledgeRuntimeExtensionRisk } from './extensionRisk.ts';
import { type BuildTranscodeSelection, resolveBuildTranscodeOptions } from './recipes.ts';

export interface ExportRequest {
  projectRoot: string;
  snapshot: PloqSnapshot;
  signal?: AbortSignal | undefined;
}

/** Starting an export counts as consent to its extensions. The export dialogs list them. */
export function buildUnderJob(
  { projectRoot, snapshot, signal }: ExportRequest,
  jobId: string,
  transcode: BuildTranscodeSelection,
  { target = 'standalone-web', ...options }: BuildDistOptions,
  report: ReportProgress,
): Promise<BuildDistResult> {
  const settings = {
    ...resolveBuildTranscodeOptions(transcode),
    ...options,
    target,
    runtimeExtensionRiskAcknowledgement: acknowledgeRuntimeExtensionRisk(snapshot, target),
    cancellationId: jobId,
  };
  return exportBuildDistToFolder(projectRoot, snapshot, report, settings, signal);
}

export const transcodeSummary = ({ assetCount, failedAssets }: BuildDistResult) =>
  ({
    kind: 'success',
    text: translate('export_log.media_converted', '媒体转码完成 (处理: {assetCount} 项，失败: {n})', {
      assetCount,
      n: failedAssets.length,
    }),
  }) as const;
