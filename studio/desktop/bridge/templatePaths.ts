// Which files a template can contain. Pages name a submission's media by these rules, and the main process checks them.
import { WINDOWS_DEVICE_NAME } from './itemNames.ts';
import { CLOUD_DRAFT_MARKER } from './templateRecords.ts';

export const TEMPLATE_FILE_LIMIT = 2000;
const MAX_PATH_LENGTH = 240;

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.json': 'application/json',
  '.pag': 'application/octet-stream',
};

/** Folders of build output, caches, extensions and tools, which are refused. Files with these names are refused too. */
const DENIED_DIRS = new Set(
  'build .hv cache extensions extensions-dev scripts dist out .git logs node_modules desktop'.split(' '),
);

export const REQUIRED_ENTRIES = ['main.json', 'variables.json', 'resources.json', 'interactive.md'];
export const TOP_ENTRIES = [...REQUIRED_ENTRIES, 'runtime-extensions.json', 'official-extensions.json'];
// oxlint-disable-next-line no-control-regex -- refuses control characters
const REFUSED_CHARACTERS = /[\\<>:"|?*%#\u0000-\u001f\u007f]/g;

const isDenied = (name: string): boolean =>
  /^$|^\.|[. ]$/.test(name) || WINDOWS_DEVICE_NAME.test(name) || DENIED_DIRS.has(name.toLowerCase());

export function validateTemplatePath(path: unknown): string {
  const isText = typeof path === 'string' && path !== '' && path.length <= MAX_PATH_LENGTH;
  if (!isText || path !== withPlainCharacters(path) || path.startsWith('/')) throw new Error('模板相对路径不合法');
  if (path.split('/').some(isDenied)) throw new Error(`模板路径包含禁止目录或路径片段: ${path}`);
  return path;
}

const withPlainCharacters = (path: string): string => path.normalize('NFC').replace(REFUSED_CHARACTERS, '_');

/** Turns a media file's path into one that a template allows, with room for a number that keeps duplicates apart. */
export function toTemplatePath(path: string): string {
  const names = withPlainCharacters(path)
    .split('/')
    .map((name) => name.replace(/[. ]$/, '_'))
    .map((name) => (isDenied(name) ? `_${name}` : name));
  const allowed = names.join('/');
  if (isStructurePath(allowed)) return `_${allowed}`;
  const isShort = allowed.length < MAX_PATH_LENGTH - 10;
  return isShort ? allowed : toTemplatePath(`assets/${/.{1,100}$/su.exec(names.at(-1)!)![0]}`);
}

/** Whether the path is reserved for story files or the cloud-draft marker, so media can't use it. */
export function isStructurePath(path: string): boolean {
  const [top = ''] = path.toLowerCase().split('/');
  return top === 'chapters' || top === CLOUD_DRAFT_MARKER || TOP_ENTRIES.includes(top);
}

export function templateContentType(path: string): string {
  const type = CONTENT_TYPES[/\.[^./]*$/.exec(path)?.[0].toLowerCase() ?? ''];
  if (!type) throw new Error(`模板不支持此素材类型: ${path}`);
  return type;
}
