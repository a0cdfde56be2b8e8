import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { remapDetachedReferences } from '../export/assetReferences.ts';
import { changeText } from './changeText.ts';
import { followReference, type PathChange } from './renamedPaths.ts';

/** Updates the paths of renamed and moved files in a JSON file outside the work. */
export async function followInFile(path: string, changes: readonly PathChange[]): Promise<void> {
  await changeText(getProjectBridge(), path, (latest) => {
    // A damaged file stays as it is.
    const stored = parseJson(latest);
    const followed = remapDetachedReferences(stored, (file) => followReference(file, changes));
    return followed === stored ? latest : JSON.stringify(followed, null, 2);
  });
}
