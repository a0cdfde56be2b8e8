/** What copied nodes can't bring along from the work in which they were copied. */
import type { PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { joined, translate } from '#studio/i18n/language.tsx';
import { remapDetachedReferences } from '../export/assetReferences.ts';
import { countMissingFiles } from '../files/missingFiles.ts';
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
  const references: string[] = [];
  remapDetachedReferences(nodes, (reference) => void references.push(reference));
  const count = await countMissingFiles(projectRoot, references);
  if (count === 0) return;
  const text = translate('canvas.copied_without_files', '副本用到的 {count} 个素材文件不在本作品中，请导入后重新关联', {
    count,
  });
  notify('warning', text);
}
