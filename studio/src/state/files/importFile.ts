import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { fileNameOf } from './assetKinds.ts';
import { toPosixRelative } from './projectPaths.ts';

/**
 * Copies files from the author's disk into the project. `first` is the project path of the first file's copy, or null
 * if that copy failed. `failed` names all files that couldn't be copied.
 */
export async function importFiles(
  paths: readonly string[],
  projectRoot: string,
): Promise<{ first: string | null; failed: string[] }> {
  const { paths: copies, failures } = await getProjectBridge().importPaths([...paths], projectRoot);
  const isFirstCopied = copies.length > 0 && !failures.some(({ path }) => path === paths[0]);
  return {
    first: isFirstCopied ? toPosixRelative(copies[0]!, projectRoot) : null,
    failed: failures.map(({ path }) => fileNameOf(path)),
  };
}
