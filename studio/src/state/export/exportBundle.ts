/*
 * Packs a work into one compressed file and writes it to `build/ploq/` in the project folder.
 * Packing, encoding and writing follow one another, and a failure in one rejects the call before
 * 'done' is reported. Callers that don't show progress can leave out `report`.
 */
import type { PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { blobToBase64 } from '#studio/platform/base64.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { packPloq } from '../bundle/archive.ts';
import { bundleFileName } from '../document/publishing.ts';
import { normalizeNativePath } from '../files/projectPaths.ts';
import { percentWithin, type ReportProgress } from './exportProgress.ts';

/** Writes the work's story files as a bundle into the project's build folder, and returns the file's path. */
export async function exportPloqToBuildFolder(
  projectRoot: string,
  snapshot: PloqSnapshot,
  report: ReportProgress = () => undefined,
): Promise<string> {
  const bridge = getProjectBridge();
  report({
    stage: 'packaging_bundle',
    percent: 15,
    title: translate('export_log.collecting_projects_data', '正在打包工程结构与蓝图数据...'),
    detail: translate('export_log.chapters_variables_metadata', '整理章节、变量与元数据'),
  });
  // Packing has its own scale from 0 to 100, which fills the span from 15 to 85. At 40 the bar
  // shows 15 + 28 = 43, while the title still says 40%.
  const bundle = await packPloq(snapshot, ({ percent, currentFile }) =>
    report({
      stage: 'packaging_bundle',
      percent: percentWithin([15, 85], percent / 100),
      title: translate('export_log.compressing_ploq_package', '正在压缩 .ploq 数据包 ({percent}%)', {
        percent: Math.round(percent),
      }),
      detail: currentFile ? translate('export_log.writing', '写入: {currentFile}', { currentFile }) : undefined,
    }),
  );
  report({
    stage: 'writing_disk',
    percent: 88,
    title: translate('export_log.writing_file', '正在写入构建目录...'),
    detail: translate('export_log.build_ploq', '保存到 build/ploq/'),
  });
  const path = normalizeNativePath(`${projectRoot}/build/ploq/${bundleFileName(snapshot.main.meta)}`);
  // The bridge is given the bytes as base64 text, so the whole bundle is encoded in memory first.
  await bridge.writeBinaryFile(path, await blobToBase64(bundle));
  report({
    stage: 'done',
    percent: 100,
    title: translate('export_log.ploq_package_ready', '导出 .ploq 成功！'),
    detail: path,
  });
  return path;
}
