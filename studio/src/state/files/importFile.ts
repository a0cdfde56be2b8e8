import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { fileNameOf } from './assetKinds.ts';
import { toPosixRelative } from './projectPaths.ts';

/**
 * Copies files from the author's disk into the project. Gives the project-relative path of the first file's own copy, or null
 * when just that one could not be copied, and the names of all that could not.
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
