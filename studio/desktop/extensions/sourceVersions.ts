import { createHash } from 'node:crypto';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { computeFileSha256 } from '../pipeline/mediaFiles.ts';
import { nullWhenMissing } from '../project/projectFs.ts';
import { isNoSource, TRACKED, UNTRACKED_FILE, UNTRACKED_FOLDERS } from './checkpoints.ts';
import { EXTENSION_SOURCE_FILE_LIMIT } from './sourceReader.ts';

/** Of the extensions that are written in a project, by folder: one digest of all that their code can come from. */
export async function readSourceVersions(projectRoot: string): Promise<Record<string, string>> {
  const root = join(projectRoot, TRACKED);
  const versions: [folder: string, version: string][] = [];
  for (const folder of (await readdir(root).catch(nullWhenMissing)) ?? []) {
    const hash = createHash('sha256');
    for await (const line of describe(join(root, folder))) hash.update(`${line}\n`);
    versions.push([folder, hash.digest('hex')]);
  }
  // Written into a record one by one, the version of a folder named "__proto__" would be lost.
  return Object.fromEntries(versions);
}

/**
 * Sources count by their content, so that a restored version is known again. What no checkpoint touches, such as packages, is
 * told by its last change: there may be much of it.
 */
async function* describe(path: string, isSource = true, above: string[] = []): AsyncGenerator<string> {
  const state = await stat(path).catch(nullWhenMissing);
  if (state?.isDirectory()) {
    const real = await realpath(path);
    if (above.includes(real)) return;
    for (const name of (await readdir(path)).toSorted()) {
      if (isNoSource(name)) continue;
      yield JSON.stringify([above.length, name]);
      yield* describe(join(path, name), isSource && !UNTRACKED_FOLDERS.includes(name), [...above, real]);
    }
  } else if (state?.isFile()) {
    const isText = isSource && !UNTRACKED_FILE.test(path) && state.size <= EXTENSION_SOURCE_FILE_LIMIT;
    yield isText ? await computeFileSha256(path) : `${state.size} ${state.ctimeMs}`;
  }
}
