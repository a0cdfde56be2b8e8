import {
  canCreateObjectUrl,
  notifySidecarsChanged,
  revokeAll,
  sidecarKey,
  sidecarUrls,
} from '../../auth/bundleFiles.ts';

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

/** Gives the media of the bundle just opened their addresses, and takes back those of the one before. */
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
