import { createHash } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { nullWhenMissing, realPath } from '../project/projectFs.ts';
import { isNoSource, TRACKED, UNTRACKED_FILE, UNTRACKED_FOLDERS } from './checkpoints.ts';
import { EXTENSION_SOURCE_FILE_LIMIT } from './sourceReader.ts';

/** Of the extensions that are written in a project, by folder: one digest of all that their code can come from. */
export async function readSourceVersions(projectRoot: string): Promise<Record<string, string>> {
  const root = join(projectRoot, TRACKED);
  const versions: [folder: string, version: string][] = [];
  for (const folder of (await readdir(root).catch(nullWhenMissing)) ?? []) {
    const hash = createHash('sha256');
    for (const line of await describe(join(root, folder))) hash.update(`${line}\n`);
    versions.push([folder, hash.digest('hex')]);
  }
  // Written into a record one by one, the version of a folder named "__proto__" would be lost.
  return Object.fromEntries(versions);
}

/**
 * Sources count by their content, so that a restored version is known again. What no checkpoint touches, such as packages, is
 * told by its last change: there may be tens of thousands of files, which are asked for together.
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
  // These are read, and only so many files can be open at once.
  const lines: string[][] = [];
  for (const name of names) lines.push(...(await describeEntry(name)));
  return lines.flat();
}
