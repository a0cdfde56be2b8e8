// What a template may hold. Everything that goes to or comes from the template service passes these rules.
import { CLOUD_DRAFT_MARKER } from '../bridge/templateRecords.ts';
import { isRecord } from '../unknownValues.ts';

const MIB = 1024 * 1024;
export const TEMPLATE_ASSET_LIMIT = 512 * MIB;
/** For one story file, and for one JSON animation. */
export const TEMPLATE_TEXT_LIMIT = MIB;
const TEMPLATE_TEXT_TOTAL_LIMIT = MIB;
export const TEMPLATE_FILE_LIMIT = 2000;
export const TEMPLATE_DOWNLOAD_TOTAL_LIMIT = 16 * 1024 * MIB;
export const TEMPLATE_DOWNLOAD_TIMEOUT = 10 * 60 * 1000;
export const TEMPLATE_MANIFEST_LIMIT = 4 * MIB;
export const TEMPLATE_ASSET_CONCURRENCY = 3;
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

/** Build output, caches, extensions and tooling. The names count for files too. */
const DENIED_DIRS = new Set(
  'build .hv cache extensions extensions-dev scripts dist out .git logs node_modules desktop'.split(' '),
);

const REQUIRED_ENTRIES = ['main.json', 'variables.json', 'resources.json', 'interactive.md'];
const TOP_ENTRIES = [...REQUIRED_ENTRIES, 'runtime-extensions.json', 'official-extensions.json'];
export const CHAPTER_ENTRY = /^chapters\/[^/]+\.json$/;
export const WINDOWS_DEVICE_NAME = /^(con|prn|aux|nul|(com|lpt)\d)(\.|$)/i;
// oxlint-disable-next-line no-control-regex -- they are what it refuses
const REFUSED_CHARACTER = /[\\<>:"|?*%#\u0000-\u001f\u007f]/;

export const isTemplateId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,128}$/.test(value);

/** The form of digests and of review tickets. */
export const is64Hex = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

export const isCountUpTo = (value: unknown, limit = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= limit;

export function validateTemplatePath(path: unknown): string {
  const isText = typeof path === 'string' && path !== '' && path.length <= MAX_PATH_LENGTH;
  if (!isText || path !== path.normalize('NFC') || REFUSED_CHARACTER.test(path) || path.startsWith('/')) {
    throw new Error('模板相对路径不合法');
  }
  const isDenied = (name: string) =>
    /^$|^\.|[. ]$/.test(name) || WINDOWS_DEVICE_NAME.test(name) || DENIED_DIRS.has(name.toLowerCase());
  if (path.split('/').some(isDenied)) throw new Error(`模板路径包含禁止目录或路径片段: ${path}`);
  return path;
}

/** A media file there would be read as a story file, or as a marker whose addresses nobody has checked. */
export function isStructurePath(path: string): boolean {
  const [top = ''] = path.toLowerCase().split('/');
  return top === 'chapters' || top === CLOUD_DRAFT_MARKER || TOP_ENTRIES.includes(top);
}

export function templateContentType(path: string): string {
  const type = CONTENT_TYPES[/\.[^./]*$/.exec(path)?.[0].toLowerCase() ?? ''];
  if (!type) throw new Error(`模板不支持此素材类型: ${path}`);
  return type;
}

export function validateTemplateEntries(value: unknown): [path: string, text: string][] {
  if (!isRecord(value)) throw new Error('模板 entries 必须是文本字典');
  const entries = Object.entries(value);
  if (entries.length > TEMPLATE_FILE_LIMIT) throw new Error('模板结构文件数量超限');
  const seen = new Set<string>();
  let total = 0;
  for (const [path, text] of entries) {
    validateTemplatePath(path);
    if (!TOP_ENTRIES.includes(path) && !CHAPTER_ENTRY.test(path)) {
      throw new Error(`不是 packPloqEntries 结构路径: ${path}`);
    }
    if (typeof text !== 'string' || text.includes('\0')) throw new Error('模板 entries 只允许 UTF-8 文本');
    total += Buffer.byteLength(text);
    if (total > TEMPLATE_TEXT_TOTAL_LIMIT) throw new Error('模板结构文本大小超限');
    if (seen.has(path.toLowerCase())) throw new Error('模板结构路径大小写冲突');
    seen.add(path.toLowerCase());
    const content: unknown = path.endsWith('.json') ? JSON.parse(text) : {};
    if (typeof content !== 'object' || content === null) throw new Error('模板 JSON 必须是对象或数组');
  }
  const missing = REQUIRED_ENTRIES.find((name) => !seen.has(name));
  if (missing) throw new Error(`缺少模板结构文件: ${missing}`);
  return entries as [string, string][];
}
