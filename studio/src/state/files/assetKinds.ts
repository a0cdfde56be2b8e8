import { PLOQ_LIVE_ROOT_FILES } from '#schema';

/** WebM files may hold either a video or a sound. */
export const KIND_EXTENSIONS: Readonly<Record<string, readonly string[]>> = {
  images: ['jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp', 'svg'],
  videos: ['mp4', 'm3u8', 'webm', 'mov', 'avi', 'mkv'],
  audios: ['mp3', 'aac', 'wav', 'ogg', 'm4a', 'flac', 'webm'],
  lottie: ['lottie', 'json'],
  pag: ['pag'],
  animation: ['lottie', 'json', 'pag'],
};

/** Names at the root of a project that are never media. */
export const STRUCTURE_ENTRIES: ReadonlySet<string> = new Set([...PLOQ_LIVE_ROOT_FILES, 'chapters', 'build']);

export const getFileExtension = (fileName: string): string =>
  fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase();

export function matchesKindExtension(fileName: string, kind: string): boolean {
  if (STRUCTURE_ENTRIES.has(fileName) || !Object.hasOwn(KIND_EXTENSIONS, kind)) return false;
  return KIND_EXTENSIONS[kind]!.includes(getFileExtension(fileName));
}
