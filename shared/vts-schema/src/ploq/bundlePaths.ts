/** Where the entries of a bundle would land in a project's folder. */
import { isPloqSnapshotRelPath, normalizePloqRelPath } from './storyPaths.ts';

export function zipEntryName(name: string): string {
  return name.replace(/^\/+/, '').replaceAll('\\', '/');
}

/** The project's system folder never comes from a bundle. */
export function shouldSkipImportedSidecar(path: string): boolean {
  return pathOnDisk(path).split('/')[0] === '.hv';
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
