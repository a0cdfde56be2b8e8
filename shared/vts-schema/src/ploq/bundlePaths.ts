/** Checks where the files of a bundle would be written in a project's folder. */
import { isPloqSnapshotRelPath, normalizePloqRelPath } from './storyPaths.ts';

export function zipEntryName(name: string): string {
  return name.replace(/^\/+/, '').replaceAll('\\', '/');
}

/**
 * Whether a file must be skipped: a hidden one could change `.HV`, or settings that make programs run commands. One in
 * `build` would go out with the author's exports.
 */
export function shouldSkipImportedSidecar(path: string): boolean {
  return /(?:^|\/)\.|^build(?:\/|$)/.test(pathOnDisk(path));
}

/** Whether a bundle's media file would overwrite a story file of the project. */
export function wouldReplaceStoryFile(path: string): boolean {
  return isPloqSnapshotRelPath(pathOnDisk(path));
}

/** Converts a path for comparing. Windows takes "Main.json", "main.json." and "main.json::$DATA" for the same file. */
function pathOnDisk(path: string): string {
  const parts = normalizePloqRelPath(path).toLowerCase().split('/');
  return parts.map((part) => part.replace(/:.*$/, '').replace(/[. ]+$/, '') || '_').join('/');
}
