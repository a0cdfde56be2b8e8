import type { Dirent } from 'node:fs';
import fs from 'node:fs/promises';
import { join } from 'node:path';

export type FolderEntry = Pick<Dirent, 'name' | 'parentPath' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>;

/** Lists a folder. Windows reports all OneDrive files as links, so `lstat` tells which entries really are links. */
export async function readEntries(folder: string, recursive = false): Promise<FolderEntry[]> {
  const listed = await fs.readdir(folder, { withFileTypes: true });
  const entries = await Promise.all(
    listed.map(async (entry) => {
      if (!entry.isSymbolicLink()) return entry;
      const state = await fs.lstat(join(folder, entry.name)).catch(() => entry);
      return Object.assign(state, { name: entry.name, parentPath: folder });
    }),
  );
  if (!recursive) return entries;
  const inner = entries.filter((entry) => entry.isDirectory()).map(({ name }) => readEntries(join(folder, name), true));
  return [...entries, ...(await Promise.all(inner)).flat()];
}
