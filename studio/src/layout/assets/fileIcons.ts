/** Icons of files and folders, as data URLs. */
import { getFileExtension, isAnimationAsset, isPagFile, isVoiceRecording } from '#studio/state/files/assetKinds.ts';

/**
 * Shared path data. `text` appends its two lines of writing to it, which works because each added
 * part starts with an absolute M and so doesn't depend on where this outline ends.
 */
const SHEET = 'M6 2h8l5 5v15H6zM14 2v5h5';
const GLYPHS = {
  image: 'M3 5h18v14H3zM3 16l5-5 4 4 3-3 6 6M15.5 9.5h.01',
  vector: 'M5 5h4v4H5zM15 15h4v4h-4zM9 7h3a5 5 0 0 1 5 5v3',
  film: 'M3 5h18v14H3zM8 5v14M16 5v14M3 12h18',
  sound: 'M9 18V5l11-2v13M9 18a3 3 0 1 1-6 0 3 3 0 0 1 6 0zM20 16a3 3 0 1 1-6 0 3 3 0 0 1 6 0z',
  spark: 'M12 3l2.2 6.8L21 12l-6.8 2.2L12 21l-2.2-6.8L3 12l6.8-2.2z',
  code: 'M8 6l-6 6 6 6M16 6l6 6-6 6',
  braces: 'M8 4H6v6l-2 2 2 2v6h2M16 4h2v6l2 2-2 2v6h-2',
  text: `${SHEET}M9 12h7M9 16h7`,
  box: 'M3 4h18v5H3zM5 9v11h14V9M10 13h4',
  letter: 'M4 20L12 4l8 16M7.5 13h9',
  lock: 'M5 11h14v10H5zM8 11V7a4 4 0 0 1 8 0v4',
  sheet: SHEET,
  folder: 'M3 5h6l2 3h10v11H3z',
  openFolder: 'M3 19V5h6l2 3h8v3M3 19l3-8h16l-3 8z',
};

/**
 * The markup has to be escaped: the colours start with "#", which would otherwise begin the
 * fragment of the URL and cut the picture off.
 */
const picture = (glyph: keyof typeof GLYPHS, color: string): string =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="${color}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"><path d="${GLYPHS[glyph]}"/></svg>`,
  )}`;

const GREEN = '#5cc994';
const BLUE = '#74a7ff';
const VIOLET = '#a996ff';
const AMBER = '#f0b95c';
const PINK = '#f08bb4';
const GREY = '#9a9aa5';

const IMAGE = picture('image', GREEN);
const VECTOR = picture('vector', GREEN);
const AUDIO = picture('sound', AMBER);
const LOTTIE = picture('spark', PINK);
const PAG = picture('spark', VIOLET);
const FILE = picture('sheet', GREY);

/**
 * Each list is split into one entry per extension, so 'mp3 aac' gives ['mp3', AUDIO] and ['aac',
 * AUDIO]. Keys have no dot and must be spelled as `getFileExtension` returns them. If an extension
 * stood in two lists, the later one would win.
 */
const EXTENSION_ICONS = new Map(
  (
    [
      [IMAGE, 'jpg jpeg png webp gif bmp'],
      [VECTOR, 'svg'],
      [picture('film', BLUE), 'mp4 m3u8 webm mov avi mkv'],
      [AUDIO, 'mp3 aac wav ogg m4a flac'],
      [LOTTIE, 'lottie'],
      [PAG, 'pag'],
      [picture('braces', AMBER), 'json yaml yml toml'],
      [picture('text', BLUE), 'md markdown doc docx'],
      [picture('text', PINK), 'pdf'],
      [picture('text', GREY), 'txt log csv tsv srt vtt'],
      [picture('box', AMBER), 'zip rar 7z tar gz'],
      [picture('letter', GREY), 'ttf otf woff woff2'],
      [picture('code', AMBER), 'js jsx mjs cjs'],
      [picture('code', BLUE), 'ts tsx py'],
      [picture('code', VIOLET), 'css scss less'],
      [picture('code', GREEN), 'vue html htm xml'],
      [picture('lock', GREY), 'lock'],
    ] as const
  ).flatMap(([icon, extensions]) => extensions.split(' ').map((extension): [string, string] => [extension, icon])),
);

/**
 * The checks run from the most specific to the most general. A known kind of image decides at
 * once, whatever the extension.
 */
export function getFileIconUrl(
  fileName: string,
  relativePath = fileName,
  mediaKind?: 'images' | 'videos' | 'audios',
): string {
  const extension = getFileExtension(fileName);
  if (mediaKind === 'images') return IMAGE;
  // A webm file may hold a film or only sound. The given kind decides; without one, the path does.
  // With 'videos' the file falls through to the map and gets the film icon.
  if (extension === 'webm' && (mediaKind === 'audios' || (!mediaKind && isVoiceRecording(relativePath)))) return AUDIO;
  // Asked before the Lottie check, so that a file both would accept gets the violet spark and not
  // the pink one.
  if (isPagFile(fileName)) return PAG;
  // Must precede the map, where an animation stored as .json would get the braces of a settings
  // file.
  if (isAnimationAsset(fileName, relativePath)) return LOTTIE;
  return EXTENSION_ICONS.get(extension) ?? FILE;
}

/**
 * The order is closed, then open; `getFolderIconUrl` unpacks it that way.
 */
const folderPictures = (color: string) => [picture('folder', color), picture('openFolder', color)] as const;
const PLAIN_FOLDER = folderPictures(GREY);

/** A folder named after a kind of media gets the colour of that kind. */
const FOLDER_ICONS: readonly [RegExp, ReturnType<typeof folderPictures>][] = [
  [/^images?$/i, folderPictures(GREEN)],
  [/^videos?$/i, folderPictures(BLUE)],
  [/^audios?$/i, folderPictures(AMBER)],
  [/^lotties?$/i, folderPictures(PINK)],
  [/^(?:pags?|anim(?:ations?)?|effects?)$/i, folderPictures(VIOLET)],
];

export function getFolderIconUrl(folderName: string, isOpen: boolean): string {
  // The patterns cover the whole name in any letter case: "Images" turns green, "old-images" stays
  // grey.
  const [closed, open] = FOLDER_ICONS.find(([names]) => names.test(folderName))?.[1] ?? PLAIN_FOLDER;
  return isOpen ? open : closed;
}
