import { createHash } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { nullWhenMissing, realPath } from '../project/projectFs.ts';
import { isNoSource, TRACKED, UNTRACKED_FILE, UNTRACKED_FOLDERS } from './checkpoints.ts';
import { EXTENSION_SOURCE_FILE_LIMIT } from './sourceReader.ts';

/** Gives a digest for each folder in the project's "extensions-dev", made from all files that can become its code. */
export async function readSourceVersions(projectRoot: string): Promise<Record<string, string>> {
  const root = join(projectRoot, TRACKED);
  const versions: [folder: string, version: string][] = [];
  for (const folder of (await readdir(root).catch(nullWhenMissing)) ?? []) {
    const hash = createHash('sha256');
    for (const line of await describe(join(root, folder))) hash.update(`${line}\n`);
    versions.push([folder, hash.digest('hex')]);
  }
  // Assigning the versions one by one would lose that of a folder named "__proto__".
  return Object.fromEntries(versions);
}

/**
 * Describes a file or folder in lines that change with it. Sources up to 8 MiB are described by their content, so a
 * restored version gives the same lines again. Other files, such as packages, are described by size and time of change,
 * since there may be tens of thousands.
 */
async function describe(path: string, isSource = true, above: string[] = []): Promise<string[]> {
  const state = await stat(path).catch(nullWhenMissing);
  if (state?.isFile()) {
    const isText = isSource && !UNTRACKED_FILE.test(path) && state.size <= EXTENSION_SOURCE_FILE_LIMIT;
    return [isText ? await computeFileSha256(path) : `${state.size} ${state.ctimeMs}`];
  }
  const real = state?.isDirectory() && (await realPath(path));
  if (!real || above.includes(real)) return [];
  const names = (await readdir(path)).toSorted().filter((name) => !isNoSource(name));
  const describeEntry = async (name: string) => {
    const isTracked = isSource && !UNTRACKED_FOLDERS.includes(name);
    return [[JSON.stringify([above.length, name])], await describe(join(path, name), isTracked, [...above, real])];
  };
  if (!isSource) return (await Promise.all(names.map(describeEntry))).flat(2);
  // Sources are read one after another, since only a limited number of files can be open at once.
  const lines: string[][] = [];
  for (const name of names) lines.push(...(await describeEntry(name)));
  return lines.flat();
}
