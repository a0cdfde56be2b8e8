/*
 * Stores the bytes of a media file in the project and enters it in the work's asset pool. The path
 * comes from the content's hash and the file name, so file and pool entry can each be looked up
 * before being added. The file is written before the snapshot patch, so a failed write leaves the
 * pool unchanged.
 */
import { createEmptyPloqResources, findAssetInAnyTree, GAME_ASSET_PREFIX } from '#schema';
import { classifyProjectAssetKind, digestHex, kindRoot, type PoolKind, stemOf, suffixOf } from './assetFiles.ts';
import { StudioApiError } from '../operations/studioApi.ts';
import type { StudioExecutionContext } from '../operations/executionContext.ts';

export interface RegisteredAsset {
  assetId: string;
  url: string;
  kind: PoolKind;
  /** False if the file was already there. */
  created: boolean;
}

/** Puts a file into the project and its asset pool, under a name with its content's hash. */
export async function registerProjectAsset(
  { fs, getSnapshot, commitSnapshotPatch }: Pick<StudioExecutionContext, 'fs' | 'getSnapshot' | 'commitSnapshotPatch'>,
  bytes: Uint8Array<ArrayBuffer>,
  fileName: string,
): Promise<RegisteredAsset> {
  if (bytes.length === 0) throw new StudioApiError('INVALID_ASSET', `素材内容为空，拒绝入池: ${fileName}`);
  if (!fs.writeBinaryFile) {
    throw new StudioApiError('UNSUPPORTED_OPERATION', '当前环境不支持写入素材文件，请在 Studio 桌面端中执行');
  }
  const kind = classifyProjectAssetKind(fileName);
  const contentKey = (await digestHex(bytes)).slice(0, 16);
  // The same bytes with the same name lead to the same id, so a repeated call finds its earlier
  // file.
  const assetId = `assets/ext/${stemOf(fileName)}-${contentKey}${suffixOf(fileName)}`;
  const url = GAME_ASSET_PREFIX + assetId;

  // Where `readBinaryFileIfExists` doesn't exist, the file counts as new and is written.
  const created = !(await fs.readBinaryFileIfExists?.(assetId));
  if (created) await fs.writeBinaryFile(assetId, bytes);

  // Checked even when the file was already there, since it may lie on the disk without a pool
  // entry.
  if (!findAssetInAnyTree(getSnapshot().resources, assetId)) {
    const name = fileName.slice(fileName.lastIndexOf('/') + 1);
    commitSnapshotPatch(
      (snapshot) => {
        snapshot.resources ??= createEmptyPloqResources();
        kindRoot(snapshot.resources, kind).assets.push({
          id: assetId,
          name,
          ossKey: assetId,
          url,
          createdAt: Date.now(),
        });
      },
      { description: `登记素材 ${name}`, operationId: `asset:${assetId}` },
    );
  }
  return { assetId, url, kind, created };
}
