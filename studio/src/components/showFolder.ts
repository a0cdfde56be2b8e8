import { errorText } from '#studio/platform/errorText.ts';
import { notify } from './notice.tsx';

/** Opens a folder in the system's file manager, or says why that can't be done. */
export async function showFolder(path: string): Promise<void> {
  try {
    const problem = await globalThis.vantoroDesktop?.project.openPathInFileManager(path);
    if (problem) notify('error', errorText(problem));
  } catch (error) {
    notify('error', errorText(error));
  }
}
