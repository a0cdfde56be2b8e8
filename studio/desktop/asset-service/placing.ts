/** Finds the place of a downloaded asset: the file of an earlier download, or a free name. */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { publishMediaArtifact } from '../pipeline/mediaArtifacts.ts';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { type CloudDownload, loadDownloadIndex, recordDownload } from '../project/downloadIndex.ts';
import { staysInProject } from '../project/projectFs.ts';
import { withRetries } from '../project/strictWrite.ts';
import { moveIfFree } from '../project/wholeFiles.ts';
import { hasFallbackName, sanitizeBaseName } from './fileNames.ts';

const MAX_NAME_CANDIDATES = 1000;

type Content = Omit<CloudDownload, 'relPath'>;

/** What is to be downloaded, and where to. */
export interface Wanted {
  root: string;
  indexKey: string;
  formerKey: string | undefined;
  /** Path in the project, with forward slashes. */
  folder: string;
  baseName: string;
  ext: string;
}

/** Finds the file of an earlier download. A stranger may have made the index, so the file must be in the project. */
export async function findEarlierDownload(wanted: Wanted): Promise<CloudDownload | null> {
  const { root, indexKey, formerKey = '' } = wanted;
  const index = loadDownloadIndex(root);
  const entry = index[indexKey] ?? index[formerKey];
  if (!entry?.sha256) return null;
  const file = join(root, entry.relPath);
  return (await staysInProject(root, file)) && (await holds(file, entry)) ? upgradeHitFileName(wanted, entry) : null;
}

/** Copies a file that has only the fallback name to the wanted one. The old name stays, since scenes may show it. */
async function upgradeHitFileName(
  { root, indexKey, baseName, ext }: Wanted,
  entry: CloudDownload,
): Promise<CloudDownload> {
  const { dir, base, ext: ownExt } = posix.parse(entry.relPath);
  const relPath = posix.join(dir, sanitizeBaseName(baseName) + (ext || ownExt));
  if (!baseName.trim() || !hasFallbackName(base) || existsSync(join(root, relPath))) return entry;
  try {
    await publishMediaArtifact(join(root, entry.relPath), join(root, relPath));
  } catch (error) {
    console.warn('[canvasAssetDownload] 命中文件名升级失败（保留旧名继续复用）:', (error as Error).message);
    return entry;
  }
  return recordDownload(root, indexKey, { ...entry, relPath });
}

/** Moves a whole file to the first free name, unless an unrecorded copy is found before. */
export async function placeDownload(wanted: Wanted, finished: string, content: Content): Promise<CloudDownload> {
  const { root, indexKey, folder, baseName, ext } = wanted;
  for (let number = 0; number < MAX_NAME_CANDIDATES; number++) {
    const relPath = posix.join(folder, `${sanitizeBaseName(baseName)}${number ? `-${number}` : ''}${ext}`);
    const file = join(root, relPath);
    if ((await withRetries(() => moveIfFree(finished, file))) || (await isUnrecordedCopy(root, relPath, content))) {
      return recordDownload(root, indexKey, { relPath, ...content });
    }
  }
  throw new Error('文件名冲突过多，无法自动编号');
}

/** Whether the same content is there but not in the index, as when the studio ended before it saved the index. */
const isUnrecordedCopy = async (root: string, relPath: string, content: Content): Promise<boolean> =>
  !Object.values(loadDownloadIndex(root)).some((entry) => entry.relPath === relPath) &&
  (await holds(join(root, relPath), content));

async function holds(file: string, { size, sha256 }: Content): Promise<boolean> {
  const facts = await stat(file).catch(() => null);
  return facts?.isFile() === true && facts.size === size && (await computeFileSha256(file)) === sha256;
}
