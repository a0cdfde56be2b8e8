import { PLOQ_LIVE_ROOT_FILES } from '#schema';
import { CLOUD_DRAFT_MARKER } from '../downloads/cloudDrafts.ts';

/** WebM files may hold either a video or a sound. */
export const KIND_EXTENSIONS: Readonly<Record<string, readonly string[]>> = {
  images: ['jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp', 'svg'],
  videos: ['mp4', 'm3u8', 'webm', 'mov', 'avi', 'mkv'],
  audios: ['mp3', 'aac', 'wav', 'ogg', 'm4a', 'flac', 'webm'],
  lottie: ['lottie', 'json'],
  pag: ['pag'],
  animation: ['lottie', 'json', 'pag'],
};

/** The studio's own entries at the root of a project. In other folders these names mean nothing special. */
const STRUCTURE_ENTRIES: ReadonlySet<string> = new Set([
  ...PLOQ_LIVE_ROOT_FILES,
  'chapters',
  'build',
  CLOUD_DRAFT_MARKER,
]);

/** Whether a path in the project is one of the studio's own entries, which are never media. */
export const isStructure = (relativePath: string): boolean => STRUCTURE_ENTRIES.has(relativePath);

/** Returns the last part of a Windows or POSIX path. */
export const fileNameOf = (path: string): string => path.split(/[/\\]/).at(-1) || path;

export const getFileExtension = (fileName: string): string =>
  fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase();

/** Folders for files that the studio and the agent make or copy, such as covers, cut films and attachments. */
const MADE_FOR_AUTHOR = /^(?:agent-uploads|extensions-dev|assets\/(?:ext|images\/covers)|video\/generated)\//;

/** Lists the author's own files first, then files that the studio or the agent made or copied. */
export const ownFilesFirst = <File>(files: readonly File[], pathOf: (file: File) => string): File[] =>
  files.toSorted((a, b) => Number(MADE_FOR_AUTHOR.test(pathOf(a))) - Number(MADE_FOR_AUTHOR.test(pathOf(b))));

/** A file of the project tree. `mediaKind` is set once a WebM file's kind is known. */
export interface KnownFile {
  name: string;
  relativePath: string;
  mediaKind?: 'videos' | 'audios' | undefined;
}

/** Recorded voices are sounds, even as WebM files. */
export const isVoiceRecording = (relativePath: string): boolean => /(?:^|\/)temp_audio\//i.test(relativePath);

/** JSON files that are never animations: extension sources, package manifests and voice test records. */
const PLAIN_JSON = /^extensions-dev\/.*\.json$|(?:^|\/)(?:manifest|package)\.json$|\.analysis\.json$/i;

/** Whether a file is of the kind. By its name alone a WebM file counts as a video and as a sound. */
export function matchesKindExtension(file: string | KnownFile, kind: string): boolean {
  const name = typeof file === 'string' ? file : file.name;
  if (typeof file !== 'string') {
    if (PLAIN_JSON.test(file.relativePath) || isStructure(file.relativePath)) return false;
    if (getFileExtension(name) === 'webm')
      return kind === (file.mediaKind ?? (isVoiceRecording(file.relativePath) ? 'audios' : null));
  }
  return Object.hasOwn(KIND_EXTENSIONS, kind) && KIND_EXTENSIONS[kind]!.includes(getFileExtension(name));
}

const hasExtension =
  (...extensions: string[]) =>
  (fileName: string): boolean =>
    extensions.includes(getFileExtension(fileName));

export const isStaticImageFile = hasExtension('jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp', 'svg', 'ico', 'avif');
export const isDotLottieFile = hasExtension('lottie');
export const isPagFile = hasExtension('pag');
export const isDocxFile = hasExtension('docx');
export const isPdfFile = hasExtension('pdf');

const EXTENSIONS_BY_LANGUAGE = {
  typescript: 'ts tsx',
  javascript: 'js jsx mjs cjs',
  json: 'json json5 jsonc',
  markdown: 'md markdown',
  css: 'css',
  scss: 'scss',
  less: 'less',
  // The HTML grammar covers all three blocks of a Vue file.
  html: 'html htm vue',
  xml: 'svg xml',
  yaml: 'yml yaml',
  ini: 'toml ini env',
  shell: 'sh bash',
  python: 'py python',
  sql: 'sql',
  plaintext: 'txt log csv tsv',
  rust: 'rs',
  go: 'go',
  java: 'java',
  c: 'c',
  cpp: 'cpp h hpp',
  lua: 'lua',
};

/** The language in which the code editor shows a file. */
export const CODE_LANG_BY_EXT: ReadonlyMap<string, string> = new Map(
  Object.entries(EXTENSIONS_BY_LANGUAGE).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language] as const),
  ),
);

export const isEditableCodeOrTextFile = (fileName: string): boolean => CODE_LANG_BY_EXT.has(getFileExtension(fileName));

export const isMediaFile = (fileName: string): boolean =>
  isDotLottieFile(fileName) ||
  isPagFile(fileName) ||
  ['images', 'videos', 'audios'].some((kind) => matchesKindExtension(fileName, kind));

export const isSupportedPreviewFile = (fileName: string): boolean =>
  [isMediaFile, isDocxFile, isPdfFile, isEditableCodeOrTextFile].some((test) => test(fileName));

/** Whether a file is an animation. A JSON file is one if its path says so. */
export const isAnimationAsset = (fileName: string, relativePath = ''): boolean =>
  isDotLottieFile(fileName) ||
  isPagFile(fileName) ||
  (getFileExtension(fileName) === 'json' && /lottie|anim|effect/i.test(relativePath) && !PLAIN_JSON.test(relativePath));
