// The words and numbers of an extension's settings, which are read from its source without running it.

export interface Cursor {
  text: string;
  /** Of the next character. */
  index: number;
}

/** Whether a single character can begin a name. */
export const IDENT_RE = /^[A-Za-z_$]$/;

export const NUMBER_RE = /-?(?:0[xX][\dA-Fa-f]+|\d+(?:\.\d+)?(?:[eE][+-]?\d+)?)/y;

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
  // A hexadecimal number with a sign isn't one for the language itself.
  return found.startsWith('-') ? -Number(found.slice(1)) : Number(found);
}
