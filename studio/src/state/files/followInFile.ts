import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { remapDetachedReferences } from '../export/assetReferences.ts';
import { changeText } from './changeText.ts';
import { followReference, type PathChange } from './renamedPaths.ts';

/** Lets a JSON file that lies outside the work name renamed and moved files as the work does. */
export async function followInFile(path: string, changes: readonly PathChange[]): Promise<void> {
  await changeText(getProjectBridge(), path, (latest) => {
    // Whoever uses a damaged file tells of the damage.
    const stored = parseJson(latest);
    const followed = remapDetachedReferences(stored, (file) => followReference(file, changes));
    return followed === stored ? latest : JSON.stringify(followed, null, 2);
  });
}
