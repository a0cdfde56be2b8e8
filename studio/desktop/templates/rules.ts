// What a template may hold.
import { REQUIRED_ENTRIES, TEMPLATE_FILE_LIMIT, TOP_ENTRIES, validateTemplatePath } from '../bridge/templatePaths.ts';
import { isRecord } from '../unknownValues.ts';

const MIB = 1024 * 1024;
export const TEMPLATE_ASSET_LIMIT = 512 * MIB;
/** In bytes, for one JSON animation. */
export const TEMPLATE_TEXT_LIMIT = MIB;
const TEMPLATE_TEXT_TOTAL_LIMIT = MIB;
export const TEMPLATE_DOWNLOAD_TOTAL_LIMIT = 16 * 1024 * MIB;
export const TEMPLATE_DOWNLOAD_TIMEOUT = 10 * 60 * 1000;
export const TEMPLATE_MANIFEST_LIMIT = 4 * MIB;
export const TEMPLATE_ASSET_CONCURRENCY = 3;

export const CHAPTER_ENTRY = /^chapters\/[^/]+\.json$/;

export const isTemplateId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,128}$/.test(value);

/** The form of digests and of review tickets. */
export const is64Hex = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

export const isCountUpTo = (value: unknown, limit = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= limit;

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
