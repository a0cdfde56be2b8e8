import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { nullWhenMissing } from '../project/projectFs.ts';
import { isNoSource, TRACKED, UNTRACKED_FILE, UNTRACKED_FOLDERS } from './checkpoints.ts';
import { EXTENSION_SOURCE_FILE_LIMIT } from './sourceReader.ts';

const TURN_MS = 10;

/** Of the extensions that are written in a project, by folder: one digest of all that their code can come from. */
export async function readSourceVersions(projectRoot: string): Promise<Record<string, string>> {
  const root = join(projectRoot, TRACKED);
  const versions: [folder: string, version: string][] = [];
  let turnEnds = performance.now() + TURN_MS;
  for (const folder of (await readdir(root).catch(nullWhenMissing)) ?? []) {
    const hash = createHash('sha256');
    for (const line of describe(join(root, folder))) {
      hash.update(`${line}\n`);
      if (performance.now() < turnEnds) continue;
      await letOthersRun();
      turnEnds = performance.now() + TURN_MS;
    }
    versions.push([folder, hash.digest('hex')]);
  }
  // Written into a record one by one, the version of a folder named "__proto__" would be lost.
  return Object.fromEntries(versions);
}

/**
 * Sources count by their content, so that a restored version is known again. What no checkpoint touches, such as packages, is
 * told by its last change: there may be tens of thousands of files, for which asynchronous calls take ten times as long.
 */
function* describe(path: string, isSource = true, above: string[] = []): Generator<string> {
  const state = statSync(path, { throwIfNoEntry: false });
  if (state?.isDirectory()) {
    const real = realpathSync(path);
    if (above.includes(real)) return;
    for (const name of readdirSync(path).toSorted()) {
      if (isNoSource(name)) continue;
      yield JSON.stringify([above.length, name]);
      yield* describe(join(path, name), isSource && !UNTRACKED_FOLDERS.includes(name), [...above, real]);
    }
  } else if (state?.isFile()) {
    const isText = isSource && !UNTRACKED_FILE.test(path) && state.size <= EXTENSION_SOURCE_FILE_LIMIT;
    yield isText ? createHash('sha256').update(readFileSync(path)).digest('hex') : `${state.size} ${state.ctimeMs}`;
  }
}
