import { decodeLocalUrlPath, encodeLocalUrlPath } from '#studio/platform/localUrl.ts';

const PROJECT = 'http://project/';

/** The path in the project of what a file there names; null for what lies elsewhere. */
export function linkedFile(from: string, address: string): string | null {
  try {
    const { origin, pathname } = new URL(address, PROJECT + encodeLocalUrlPath(from));
    return `${origin}/` === PROJECT ? decodeLocalUrlPath(pathname.slice(1)) : null;
  } catch {
    return null;
  }
}
