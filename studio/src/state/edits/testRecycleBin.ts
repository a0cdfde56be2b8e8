import type { ProjectBridge } from '#studio/platform/desktopBridge.ts';
import { type RecycleBinEntry, recycleBinPath } from './recycleBin.ts';

/** A stand-in for the main process in tests: changes the recycle bin in a map of files by path. */
export const changeRecycleBinIn =
  (files: Map<string, string>): ProjectBridge['changeRecycleBin'] =>
  async (projectRoot, changes) => {
    const path = recycleBinPath(projectRoot);
    let entries = JSON.parse(files.get(path) ?? '[]') as Pick<RecycleBinEntry, 'id' | 'chapterUnitId'>[];
    for (const { added, removedId } of changes) {
      entries = entries.filter(({ id }) => id !== (added?.id ?? removedId));
      if (added) entries.unshift(added);
    }
    files.set(path, JSON.stringify(entries));
  };
