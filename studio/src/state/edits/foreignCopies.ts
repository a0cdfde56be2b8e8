/** What copied nodes can't bring along from the work in which they were copied. */
import { logicalAssetPath, type PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { joined, translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { remapDetachedReferences } from '../export/assetReferences.ts';
import { isFullAddress } from '../export/mediaBindings.ts';
import type { NodeClipboardPayload } from './clipboard.ts';
import { canMount } from './nodeLayers.ts';

export function tellOfLeftOutLayers(work: PloqSnapshot, { layers }: NodeClipboardPayload): void {
  const lacking = new Set(layers.flatMap((layer) => (canMount(work, layer) ? [] : layer.extensionId)));
  if (lacking.size === 0) return;
  const text = translate('canvas.copied_without_extension', '本作品没有扩展 {ids}，副本中由它提供的互动没有带过来', {
    ids: joined(lacking),
  });
  notify('warning', text);
}

export async function tellOfMissingFiles(projectRoot: string, nodes: NodeClipboardPayload): Promise<void> {
  const files = new Set<string>();
  remapDetachedReferences(nodes, (reference) => {
    if (!isFullAddress(reference)) files.add(logicalAssetPath(reference));
  });
  const isThere = await Promise.all([...files].map((path) => getProjectBridge().pathExists(`${projectRoot}/${path}`)));
  const count = isThere.filter((there) => !there).length;
  if (count === 0) return;
  const text = translate('canvas.copied_without_files', '副本用到的 {count} 个素材文件不在本作品中，请导入后重新关联', {
    count,
  });
  notify('warning', text);
}
