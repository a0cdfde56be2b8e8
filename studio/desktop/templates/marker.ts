// Reads and writes a cloud draft's marker file, which lists the download address of each media file.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createQueue } from '../bridge/queue.ts';
import { CLOUD_DRAFT_MARKER, type CloudDraftAssetEntry, type CloudDraftManifest } from '../bridge/templateRecords.ts';
import { writeFileAtomicStrict } from '../project/strictWrite.ts';
import { validateTemplateDownloadUrl } from './addresses.ts';
import { isStructurePath, TEMPLATE_FILE_LIMIT, validateTemplatePath } from '../bridge/templatePaths.ts';
import { is64Hex, isCountUpTo, isTemplateId, TEMPLATE_ASSET_LIMIT } from './rules.ts';
import { isRecord } from '../unknownValues.ts';

const NO_MARKER = `${CLOUD_DRAFT_MARKER} 不是合法云端草稿标记`;

/** Reads and checks a draft's marker, since drafts may come from anywhere. */
export async function readMarker(projectRoot: string): Promise<CloudDraftManifest> {
  const marker: unknown = JSON.parse(await readFile(join(projectRoot, CLOUD_DRAFT_MARKER), 'utf8'));
  if (!isRecord(marker) || marker.version !== 1 || !marker.assets) throw new Error(NO_MARKER);
  if (!isTemplateId(marker.templateId)) throw new Error(`${CLOUD_DRAFT_MARKER} 的 templateId 不合法`);
  return { ...marker, assets: validateLocalRemoteAssets(marker.assets) } as CloudDraftManifest;
}

export const writeMarker = (projectRoot: string, marker: CloudDraftManifest): Promise<void> =>
  writeFileAtomicStrict(join(projectRoot, CLOUD_DRAFT_MARKER), JSON.stringify(marker, null, 2));

/**
 * Returns a function that saves a marker while it keeps changing. The marker can be megabytes long, so all calls during
 * a write share the next one.
 */
export function markerSaver(projectRoot: string, marker: CloudDraftManifest): () => Promise<void> {
  const inOrder = createQueue();
  let next: Promise<void> | undefined;
  return () =>
    (next ??= inOrder(() => {
      next = undefined;
      return writeMarker(projectRoot, marker);
    }));
}

function validateLocalRemoteAssets(assets: unknown): CloudDraftManifest['assets'] {
  if (!isRecord(assets)) throw new Error(NO_MARKER);
  const entries = Object.entries(assets);
  if (entries.length > TEMPLATE_FILE_LIMIT) throw new Error('云端草稿标记资产数量超限');
  return Object.fromEntries(entries.map(([path, entry]) => [path, validateEntry(path, entry)]));
}

function validateEntry(path: string, entry: unknown): CloudDraftAssetEntry {
  if (isStructurePath(validateTemplatePath(path))) throw new Error(`云端草稿标记不允许结构路径: ${path}`);
  const { sha256, size, downloadUrl, downloaded } = isRecord(entry) ? entry : {};
  if (!is64Hex(sha256) || !isCountUpTo(size, TEMPLATE_ASSET_LIMIT) || typeof downloaded !== 'boolean') {
    throw new Error(`云端草稿标记资产描述不合法: ${path}`);
  }
  if (!downloaded) return { sha256, size, downloadUrl: validateTemplateDownloadUrl(downloadUrl), downloaded };
  if (typeof downloadUrl !== 'string') throw new Error(`云端草稿标记资产地址不合法: ${path}`);
  return { sha256, size, downloadUrl, downloaded };
}
