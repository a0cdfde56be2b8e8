import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { remapDetachedReferences } from '../export/assetReferences.ts';
import { followReference, type PathChange } from './renamedPaths.ts';

/** Lets a JSON file that lies outside the work name renamed and moved files as the work does. */
export async function followInFile(path: string, changes: readonly PathChange[]): Promise<void> {
  const text = await getProjectBridge().readTextFileIfExists(path);
  const stored = text === null ? null : parseOrNull(text);
  const followed = remapDetachedReferences(stored, (file) => followReference(file, changes));
  if (followed !== stored) await getProjectBridge().writeTextFile(path, JSON.stringify(followed, null, 2));
}

/** Null for a damaged file: whoever uses it tells of the damage. */
export function parseOrNull(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
