// Finds the hosts and tools that exports need. A studio that runs from its sources builds the hosts. The current folder
// is never searched: it may be a project from elsewhere.
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { createQueues } from '../bridge/queue.ts';
import type { Application } from '../runtime/index.ts';

export type Installation = Pick<Application, 'isPackaged' | 'resourcesFolder' | 'userDataFolder'>;

export const runProgram = promisify(execFile);

export function findRepoRoot({ isPackaged, resourcesFolder }: Installation): string | undefined {
  const root = resolve(resourcesFolder, '../..');
  return !isPackaged && existsSync(join(root, 'player/scripts/sourceHash.js')) ? root : undefined;
}

/** `path` is relative to the resources. */
export function findResource(app: Installation, path: string): string | undefined {
  const root = findRepoRoot(app);
  const folders = [app.resourcesFolder, ...(root ? [join(root, 'dist/resources')] : [])];
  return folders.map((folder) => join(folder, path)).find(existsSync);
}

export const findOnSearchPath = (name: string): string | undefined =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .filter(isAbsolute)
    .map((folder) => join(folder, name))
    .find(existsSync);

const builds = createQueues();
const upToDate = new Set<string>();

/** Builds a program for exports, if the studio runs from its sources. A cancel ends the wait, not the build. */
export async function buildHostProgram(
  app: Installation,
  folder: 'web-launcher' | 'templates' | `player-host/${'win' | 'mac'}`,
  signal?: AbortSignal,
): Promise<void> {
  const root = findRepoRoot(app);
  if (!root || existsSync(join(app.resourcesFolder, folder))) return;
  const built = builds(folder, async () => {
    if (upToDate.has(folder) && findResource(app, folder)) return;
    await runProgram(process.execPath, [join(root, 'scripts/hosts.js'), folder], { windowsHide: true }).catch(
      (cause: Error & { stderr?: string }) => {
        throw new Error(cause.stderr?.trim() || cause.message, { cause });
      },
    );
    upToDate.add(folder);
  });
  await Promise.race([built, ...(signal ? [once(signal, 'abort')] : [])]);
}
