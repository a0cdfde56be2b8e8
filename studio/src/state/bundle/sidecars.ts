/** Object URLs for a bundle's media in a plain browser, where there is no project folder to read them from. */

const MIME_TYPES: Readonly<Record<string, string>> = {
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
};

export function mimeForPloqSidecar(path: string): string {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase();
  return (Object.hasOwn(MIME_TYPES, extension) && MIME_TYPES[extension]) || 'application/octet-stream';
}

/** Creates object URLs for the media of the opened bundle, and revokes those of the previous bundle. */
export function replaceBrowserPloqSidecars(binaries: ReadonlyMap<string, Uint8Array>): void {
  revokeAll();
  if (!canCreateObjectUrl()) return;
  for (const [path, bytes] of binaries) {
    const key = sidecarKey(path);
    if (!key) continue;
    const blob = new Blob([new Uint8Array(bytes)], { type: mimeForPloqSidecar(key) });
    sidecarUrls.set(key, URL.createObjectURL(blob));
  }
  notifySidecarsChanged();
}

const SIDECAR_CHANGED_EVENT = 'vantoro-browser-ploq-sidecars-changed';
/** The object URLs by path in the bundle. */
export const sidecarUrls = new Map<string, string>();

const sidecarKey = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

const canCreateObjectUrl = (): boolean => typeof URL.createObjectURL === 'function';

export function resolveBrowserPloqSidecar(path: string): string {
  return sidecarUrls.get(sidecarKey(path.trim())) ?? '';
}

function revokeAll(): void {
  for (const url of sidecarUrls.values()) URL.revokeObjectURL(url);
  sidecarUrls.clear();
}

export function clearBrowserPloqSidecars(): void {
  revokeAll();
  notifySidecarsChanged();
}

export function notifySidecarsChanged(): void {
  globalThis.window?.dispatchEvent(new Event(SIDECAR_CHANGED_EVENT));
}

export function subscribeBrowserPloqSidecars(listener: () => void): () => void {
  globalThis.window?.addEventListener(SIDECAR_CHANGED_EVENT, listener);
  return () => globalThis.window?.removeEventListener(SIDECAR_CHANGED_EVENT, listener);
}
