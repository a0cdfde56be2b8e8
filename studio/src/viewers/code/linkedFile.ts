import { decodeLocalUrlPath, encodeLocalUrlPath } from '#studio/platform/localUrl.ts';
import { staysInProject } from '#studio/state/files/projectPaths.ts';

const PROJECT = 'http://project/';

/** The path in the project of what a file there names; null for what lies elsewhere. */
export function linkedFile(from: string, address: string): string | null {
  try {
    const { origin, pathname } = new URL(address, PROJECT + encodeLocalUrlPath(from));
    const path = decodeLocalUrlPath(pathname.slice(1));
    // An encoded slash hides a way out from the address's own rules.
    return `${origin}/` === PROJECT && staysInProject(path) ? path : null;
  } catch {
    return null;
  }
}
