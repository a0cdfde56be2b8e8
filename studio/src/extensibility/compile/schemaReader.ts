// Reads the literals that declare an extension's settings and result variables, without running its code.

interface Cursor {
  text: string;
  /** The position of the next character. */
  index: number;
}

/** Matches a character that can begin a name. */
const IDENT_RE = /^[A-Za-z_$]$/;

const NUMBER_RE = /-?(?:0[xX][\dA-Fa-f]+|\d+(?:\.\d+)?(?:[eE][+-]?\d+)?)/y;

const WORD_RE = /[\w$]*/y;

export const schemaError = (message: string): Error => new Error(`CONFIG_SCHEMA_INVALID: ${message}`);

function take(cursor: Cursor, pattern: RegExp): string | undefined {
  pattern.lastIndex = cursor.index;
  const found = pattern.exec(cursor.text)?.[0];
  cursor.index += found?.length ?? 0;
  return found;
}

export const readWord = (cursor: Cursor): string => take(cursor, WORD_RE) ?? '';

export function readNumber(cursor: Cursor): number {
  const found = take(cursor, NUMBER_RE);
  if (found === undefined) {
    throw schemaError(`configSchema 数字字面量不合法：${cursor.text.slice(cursor.index, cursor.index + 12)}`);
  }
  // `Number` accepts no sign before a hexadecimal number.
  return found.startsWith('-') ? -Number(found.slice(1)) : Number(found);
}

const MAX_LEVEL = 32;

const LITERAL_WORDS = new Map<string, unknown>([
  ['true', true],
  ['false', false],
  ['null', null],
  ['undefined', undefined],
]);

/** `level` counts the objects and arrays around the value. */
export function parseStaticValue(cursor: Cursor, level = 0): unknown {
  if (level > MAX_LEVEL) throw schemaError('configSchema 嵌套层级过深');
  const next = skipTrivia(cursor);
  if (next === '{') return parseObject(cursor, level);
  if (next === '[') return parseList(cursor, ']', () => parseStaticValue(cursor, level + 1));
  if (next === '"' || next === "'") return readQuoted(cursor);
  if (next === '`') return readTemplate(cursor);
  if (/[-\d]/.test(next)) return readNumber(cursor);
  if (!IDENT_RE.test(next)) throw schemaError(`configSchema 不支持的取值起始字符 ${JSON.stringify(next)}`);
  const word = readWord(cursor);
  if (LITERAL_WORDS.has(word)) return LITERAL_WORDS.get(word);
  throw schemaError(`configSchema 只允许静态字面量，不支持标识符/表达式 ${word}（请直接写死值）`);
}

function parseObject(cursor: Cursor, level: number): Record<string, unknown> {
  const members = parseList(cursor, '}', () => {
    if (cursor.text.startsWith('...', cursor.index)) throw schemaError('configSchema 不支持展开运算符（...）');
    const key = /["']/.test(cursor.text.charAt(cursor.index)) ? readQuoted(cursor) : readWord(cursor);
    if (!key) throw schemaError('configSchema 对象的 key 不合法');
    if (skipTrivia(cursor) !== ':') throw schemaError(`configSchema 对象必须写全「key: 值」（不支持简写）：${key}`);
    cursor.index++;
    return [key, parseStaticValue(cursor, level + 1)] as const;
  });
  return Object.fromEntries(members);
}

/** Reads a list from the opening bracket at the cursor to the closing one, and moves the cursor past it. */
function parseList<Item>(cursor: Cursor, closing: '}' | ']', readItem: () => Item): Item[] {
  const items: Item[] = [];
  cursor.index++;
  while (skipTrivia(cursor) !== closing) {
    items.push(readItem());
    const next = skipTrivia(cursor);
    if (next === ',') cursor.index++;
    else if (next !== closing) {
      throw schemaError(`configSchema 对象字面量缺少 "," 或 "${closing}"：${JSON.stringify(next)}`);
    }
  }
  cursor.index++;
  return items;
}

const TRIVIA_RE = /(?:[ \t\r\n]+|\/\/[^\n]*|\/\*.*?\*\/)*/sy;

/** Steps over blanks and comments, and returns the character after them. */
function skipTrivia(cursor: Cursor): string {
  take(cursor, TRIVIA_RE);
  if (cursor.text.startsWith('/*', cursor.index)) throw schemaError('configSchema 声明里有未闭合的块注释');
  return cursor.text.charAt(cursor.index);
}

const QUOTED_RE = /"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'/sy;
const ESCAPES: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', v: '\v', 0: '\0' };

function readQuoted(cursor: Cursor): string {
  const quoted = take(cursor, QUOTED_RE);
  if (quoted === undefined) throw schemaError('configSchema 声明里有未闭合的字符串');
  return quoted.slice(1, -1).replace(/\\(?:u(.{0,4})|(.))/gs, (_escape, digits?: string, character = '') => {
    if (digits === undefined) return ESCAPES[character] ?? character;
    if (!/^[\da-f]{4}$/i.test(digits)) throw schemaError(`configSchema 字符串里的 \\u 转义不合法：${digits}`);
    return String.fromCharCode(Number.parseInt(digits, 16));
  });
}

/** Matches a template string up to its closing quote, an interpolation or the end of the text. */
const TEMPLATE_RE = /`(?:[^`\\$]|\\.|\$(?!\{))*/sy;

function readTemplate(cursor: Cursor): string {
  const text = take(cursor, TEMPLATE_RE)!.slice(1);
  const next = cursor.text.charAt(cursor.index++);
  if (next === '`') return text;
  if (next === '$') throw schemaError('configSchema 不支持模板插值（${...}），请写成纯字符串字面量');
  throw schemaError('configSchema 声明里有未闭合的模板字符串');
}
