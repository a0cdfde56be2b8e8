/** Turns asset references, as records store them, into addresses that can be loaded. */
import {
  findAssetById,
  findAssetInAnyTree,
  logicalAssetPath,
  poolEntryUrl,
  type PloqAssetKind,
  type PloqResources,
  resolveLocalPath,
} from './ploq/resources.ts';

export function resolveAssetUrl(
  resources: PloqResources | null | undefined,
  kind: PloqAssetKind,
  reference: string,
): string {
  if (reference === '') return '';
  const id = logicalAssetPath(reference.trim());
  const tree = resources?.[kind];
  const entry = tree && findAssetById(tree, id);
  if (entry) return poolEntryUrl(entry.url?.trim() ?? '', entry.ossKey?.trim() ?? '');
  return resolveLocalPath(id);
}

export function resolveSceneVideoUrl(resources: PloqResources | null | undefined, videoAssetId: string): string {
  return resolveAssetUrl(resources, 'videos', videoAssetId);
}

/** Finds the address of an asset of any kind. Addresses, which media variables may hold, are returned unchanged. */
export function findAssetAddress(resources: PloqResources | undefined, reference: string): string {
  const id = logicalAssetPath(reference.trim());
  const entry = findAssetInAnyTree(resources, id);
  const address = entry ? poolEntryUrl(entry.url?.trim() ?? '', entry.ossKey?.trim() ?? '') : resolveLocalPath(id);
  return address || reference;
}
