import { decodeLocalUrlPath, encodeLocalUrlPath } from '#studio/platform/localUrl.ts';
import { staysInProject } from '#studio/state/files/projectPaths.ts';

const PROJECT = 'http://project/';

/** Resolves an address in a project file, such as a Markdown link, to a path in the project. Null if it leads out. */
export function linkedFile(from: string, address: string): string | null {
  try {
    const { origin, pathname } = new URL(address, PROJECT + encodeLocalUrlPath(from));
    const path = decodeLocalUrlPath(pathname.slice(1));
    // `URL` resolves `../`, but not with an encoded slash, so the decoded path may still lead out of the project.
    return `${origin}/` === PROJECT && staysInProject(path) ? path : null;
  } catch {
    return null;
  }
}
