/** Where the entries of a bundle would land in a project's folder. */
import { isPloqSnapshotRelPath, normalizePloqRelPath } from './storyPaths.ts';

export function zipEntryName(name: string): string {
  return name.replace(/^\/+/, '').replaceAll('\\', '/');
}

/** Hidden files never come from a bundle: the project's system folder, and settings by which other programs start some. */
export function shouldSkipImportedSidecar(path: string): boolean {
  return /(?:^|\/)\./.test(pathOnDisk(path));
}

/** Whether a bundle's media file would land on a story file of the project. */
export function wouldReplaceStoryFile(path: string): boolean {
  return isPloqSnapshotRelPath(pathOnDisk(path));
}

/** Some systems take "Main.json", "main.json." and "main.json::$DATA" for the same file. */
function pathOnDisk(path: string): string {
  const parts = normalizePloqRelPath(path).toLowerCase().split('/');
  return parts.map((part) => part.replace(/:.*$/, '').replace(/[. ]+$/, '') || '_').join('/');
}
