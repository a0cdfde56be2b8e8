import { logicalAssetPath } from '#schema';
import { decodeLocalUrlPath, encodeLocalUrlPath } from '#studio/platform/localUrl.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';

const ORIGIN = 'vantoro-local://local';
const DRIVE = /^[A-Za-z]:\//;

/**
 * When files were rewritten, by plain address. The time is added to the address, or the page would go on showing the
 * old picture from its cache.
 */
const rewrittenAt = new Map<string, number>();

/** Counts up whenever a rewritten file gets a new address. */
export const projectFileRewrites = createSignalStore(0);

export function markProjectFileRewritten(projectRoot: string, relativePath: string): void {
  rewrittenAt.set(plainAddress(projectRoot, relativePath), Date.now());
  projectFileRewrites.set((count) => count + 1);
}

/** Returns the address at which pages load a project's file. Without a project, the path must be absolute. */
export function toProjectFileUrl(projectRoot: string, relativePath: string): string {
  const address = plainAddress(projectRoot, relativePath);
  return rewrittenAt.has(address) ? `${address}?_cb=${rewrittenAt.get(address)}` : address;
}

function plainAddress(projectRoot: string, relativePath: string): string {
  const path = logicalAssetPath(relativePath.replaceAll('\\', '/'));
  const isWhole = projectRoot === '' || DRIVE.test(path);
  // Two slashes at the start mean a network share.
  const absolute = (isWhole ? path : `${projectRoot.replaceAll('\\', '/')}/${path}`).replace(/(?!^)\/{2,}/g, '/');
  return ORIGIN + encodeLocalUrlPath(DRIVE.test(absolute) ? `/${absolute}` : absolute);
}

/** Returns the path on this computer for a file's address; null for addresses elsewhere. */
export function localPathOf(address: string): string | null {
  if (!address.startsWith(`${ORIGIN}/`)) return null;
  const [encoded = ''] = address.slice(ORIGIN.length).split('?');
  try {
    const path = decodeLocalUrlPath(encoded);
    return DRIVE.test(path.slice(1)) ? path.slice(1) : path;
  } catch {
    return null;
  }
}
