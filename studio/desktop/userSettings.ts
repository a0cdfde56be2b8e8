/** Reads and writes settings and lists as JSON files, most of them in the user-data folder. */
import { copyFile } from 'node:fs/promises';
import { createQueues } from './bridge/queue.ts';
import { pathExists, readJsonRecord, writeJson } from './project/projectFs.ts';

type Settings = Record<string, unknown>;

/** Keeps reads from meeting a half-written file, which would seem damaged. */
const inFileOrder = createQueues();
let damaged: string[] = [];

/** Reads settings. Null for a missing file. A damaged one is replaced with what `begin` returns. */
export const readSettings = (
  path: string,
  begin: () => Settings | Promise<Settings> = () => ({}),
): Promise<Settings | null> =>
  inFileOrder(path, async () => {
    const settings = await readJsonRecord(path);
    if (settings || !(await pathExists(path))) return settings;
    const fresh = await begin();
    await keepDamaged(path);
    await writeJson(path, fresh);
    return fresh;
  });

export const writeSettings = (path: string, settings: Settings): Promise<void> =>
  inFileOrder(path, () => writeJson(path, settings));

/** Copies a damaged file before it is replaced, since people may still read much of it. */
export async function keepDamaged(path: string): Promise<void> {
  const kept = `${path}.damaged-${Date.now()}`;
  await copyFile(path, kept);
  console.warn('[settings] 设置文件已损坏，原文件保留在:', kept);
  damaged.push(kept);
}

/** The copies of damaged files that were made since the last call. */
export function takeDamagedSettings(): string[] {
  const taken = damaged;
  damaged = [];
  return taken;
}
