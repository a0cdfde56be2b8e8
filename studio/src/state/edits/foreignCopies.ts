/** Warnings about what pasted nodes refer to but this work lacks. */
import { getSystemVariable, logicalAssetPath, type PloqSnapshot, stageVariableScope } from '#schema';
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

/** Warns of variables and props that the pasted exits use and this work lacks. */
export function tellOfMissingVariables({ variables }: PloqSnapshot, { interactions }: NodeClipboardPayload): void {
  const keys = [...variables.importantInfo.map(({ name }) => name), ...variables.props.map(({ id }) => id)];
  const missing = interactions.flatMap(({ stage }) => {
    const known = new Set([...keys, ...(stage?.localVariables ?? []).map(({ name }) => name)]);
    return (stage?.outputs ?? [])
      .flatMap(({ requiredConditions, variableEffects }) => [...requiredConditions, ...variableEffects])
      .map(({ variableName }) => stageVariableScope(variableName).name)
      .filter((name) => !known.has(name) && !getSystemVariable(name));
  });
  const count = new Set(missing).size;
  if (count === 0) return;
  const text = translate(
    'canvas.copied_without_variables',
    '副本的分支用到的 {count} 个变量或道具不在本作品中，请重新设置这些条件和效果',
    { count },
  );
  notify('warning', text);
}

/** Warns of files that the pasted nodes use and this work lacks. `sourceRoot` is the work that they come from. */
export async function tellOfMissingFiles(
  projectRoot: string,
  sourceRoot: string | null | undefined,
  nodes: NodeClipboardPayload,
): Promise<void> {
  const references: string[] = [];
  remapDetachedReferences(nodes, (reference) => void references.push(reference));
  const namesakes = sourceRoot ? await countNamesakes([projectRoot, sourceRoot], references) : 0;
  const count = namesakes + (await countMissingFiles(projectRoot, references));
  if (count === 0) return;
  const text = translate('canvas.copied_without_files', '副本用到的 {count} 个素材文件不在本作品中，请导入后重新关联', {
    count,
  });
  notify('warning', text);
}

/** Counts files that both works have under one name, but in different sizes: viewers would see another film. */
async function countNamesakes(roots: readonly string[], references: readonly string[]): Promise<number> {
  const areOthers = [...new Set(references.map(logicalAssetPath))].map(async (path) => {
    const [here, there] = await Promise.all(roots.map((root) => sizeOf(`${root}/${path}`)));
    return here !== undefined && there !== undefined && here !== there;
  });
  return (await Promise.all(areOthers)).filter(Boolean).length;
}

async function sizeOf(path: string): Promise<number | undefined> {
  const file = await globalThis.vantoroDesktop?.project.readDirTreeIfExists(path).catch(() => null);
  return file && !file.isDir ? file.size : undefined;
}
