import { sha256DigestHex } from '#schema';

/** Access to text files, by project path or by full path. */
interface TextFiles {
  readTextFileIfExists: (path: string) => Promise<string | null>;
  writeTextIfUnchanged: (path: string, text: string, madeFrom: string | null) => Promise<boolean>;
}

/** Returns a text's version: its SHA-256, or null for a missing file. */
export const versionOf = (text: string | null): string | null => (text === null ? null : sha256DigestHex(text));

/** Changes the latest text of a file. If the file changes meanwhile, `change` runs again on the new text. */
export async function changeText<Text extends string | null>(
  files: TextFiles,
  path: string,
  change: (latest: string | null) => Text,
): Promise<Text> {
  for (let refused: string | null | undefined; ;) {
    const latest = await files.readTextFileIfExists(path);
    // The write was refused, but the text hasn't changed: the file isn't UTF-8, so writing would destroy it.
    if (latest === refused) throw new Error(`不是 UTF-8 编码的文本，没有写入: ${path}`);
    const next = change(latest);
    if (next === null || next === latest || (await files.writeTextIfUnchanged(path, next, versionOf(latest))))
      return next;
    refused = latest;
  }
}
