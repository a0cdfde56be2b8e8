/** Where a downloaded asset lies in the project: the file that is there already, or a name that no other has. */
import { stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { type CloudDownload, loadDownloadIndex, recordDownload } from '../project/downloadIndex.ts';
import { staysInProject } from '../project/projectFs.ts';
import { withRetries } from '../project/strictWrite.ts';
import { moveIfFree } from '../project/wholeFiles.ts';
import { hasFallbackName, sanitizeBaseName } from './fileNames.ts';

const MAX_NAME_CANDIDATES = 1000;

type Content = Omit<CloudDownload, 'relPath'>;

/** A download as the project knows it. */
export interface Wanted {
  root: string;
  indexKey: string;
  formerKey: string | undefined;
  /** In the project, with forward slashes. */
  folder: string;
  baseName: string;
  ext: string;
}

/** The index comes with the project, which may be anybody's: an entry that leads out of it is none. */
export async function findEarlierDownload(wanted: Wanted): Promise<CloudDownload | null> {
  const { root, indexKey, formerKey = '' } = wanted;
  const index = loadDownloadIndex(root);
  const entry = index[indexKey] ?? index[formerKey];
  if (!entry?.sha256) return null;
  const file = join(root, entry.relPath);
  return (await staysInProject(root, file)) && (await holds(file, entry)) ? upgradeHitFileName(wanted, entry) : null;
}

/** Any name but the fallback may be the author's choice, and scenes link the file by it. */
function upgradeHitFileName({ root, indexKey, baseName, ext }: Wanted, entry: CloudDownload): CloudDownload {
  const { dir, base, ext: ownExt } = posix.parse(entry.relPath);
  if (!baseName.trim() || !hasFallbackName(base)) return entry;
  const relPath = posix.join(dir, sanitizeBaseName(baseName) + (ext || ownExt));
  try {
    if (!moveIfFree(join(root, entry.relPath), join(root, relPath))) return entry;
  } catch (error) {
    console.warn('[canvasAssetDownload] 命中文件名升级失败（保留旧名继续复用）:', (error as Error).message);
    return entry;
  }
  return recordDownload(root, indexKey, { ...entry, relPath });
}

/** Moves a whole file to the first free name. */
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

/** A studio that ended between a file's arrival and the saving of the index must not fetch it under a second name. */
const isUnrecordedCopy = async (root: string, relPath: string, content: Content): Promise<boolean> =>
  !Object.values(loadDownloadIndex(root)).some((entry) => entry.relPath === relPath) &&
  (await holds(join(root, relPath), content));

async function holds(file: string, { size, sha256 }: Content): Promise<boolean> {
  const facts = await stat(file).catch(() => null);
  return facts?.isFile() === true && facts.size === size && (await computeFileSha256(file)) === sha256;
}
