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

/** A file of the project tree, for which the streams of a WebM file have been looked at. */
export interface KnownFile {
  name: string;
  relativePath: string;
  mediaKind?: 'videos' | 'audios' | undefined;
}

/** Recorded voices are sounds, whatever their container. */
export const isVoiceRecording = (relativePath: string): boolean => /(?:^|\/)temp_audio\//i.test(relativePath);

/** By its name alone a WebM file is both a video and a sound. */
export function matchesKindExtension(file: string | KnownFile, kind: string): boolean {
  const name = typeof file === 'string' ? file : file.name;
  if (typeof file !== 'string' && getFileExtension(name) === 'webm') {
    return kind === (file.mediaKind ?? (isVoiceRecording(file.relativePath) ? 'audios' : null));
  }
  if (STRUCTURE_ENTRIES.has(name) || !Object.hasOwn(KIND_EXTENSIONS, kind)) return false;
  return KIND_EXTENSIONS[kind]!.includes(getFileExtension(name));
}

const hasExtension =
  (...extensions: string[]) =>
  (fileName: string): boolean =>
    extensions.includes(getFileExtension(fileName));

export const isStaticImageFile = hasExtension('jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp', 'svg', 'ico', 'avif');
export const isDotLottieFile = hasExtension('lottie');
export const isPagFile = hasExtension('pag');

/** A JSON file is an animation where its path says so. */
export const isAnimationAsset = (fileName: string, relativePath = ''): boolean =>
  isDotLottieFile(fileName) ||
  isPagFile(fileName) ||
  (getFileExtension(fileName) === 'json' && /lottie|anim|effect/i.test(relativePath));
