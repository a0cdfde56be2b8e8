import type { PloqSnapshot } from '#schema';
import { blobToBase64 } from '#studio/platform/base64.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { packPloq } from '../bundle/archive.ts';
import { bundleFileName } from '../document/publishing.ts';
import { normalizeNativePath } from '../files/projectPaths.ts';
import { percentWithin, type ReportProgress } from './exportProgress.ts';

/** Writes the whole work as a bundle into the project's build folder and answers with the file's path. */
export async function exportPloqToBuildFolder(
  projectRoot: string,
  snapshot: PloqSnapshot,
  report: ReportProgress = () => undefined,
): Promise<string> {
  const bridge = getProjectBridge();
  report({
    stage: 'packaging_bundle',
    percent: 15,
    title: '正在打包工程结构与蓝图数据...',
    detail: '整理章节、变量与元数据',
  });
  const bundle = await packPloq(snapshot, ({ percent, currentFile }) =>
    report({
      stage: 'packaging_bundle',
      percent: percentWithin([15, 85], percent / 100),
      title: `正在压缩 .ploq 数据包 (${Math.round(percent)}%)`,
      detail: currentFile ? `写入: ${currentFile}` : undefined,
    }),
  );
  report({ stage: 'writing_disk', percent: 88, title: '正在写入构建目录...', detail: '保存到 build/ploq/' });
  const path = normalizeNativePath(`${projectRoot}/build/ploq/${bundleFileName(snapshot.main.meta)}`);
  await bridge.writeBinaryFile(path, await blobToBase64(bundle));
  report({ stage: 'done', percent: 100, title: '导出 .ploq 成功！', detail: path });
  return path;
}
