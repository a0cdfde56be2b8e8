import { sha256DigestHex } from '#schema';

/** Files by the paths that their owner uses: those of a work, or of the whole disk. */
interface TextFiles {
  readTextFileIfExists: (path: string) => Promise<string | null>;
  writeTextIfUnchanged: (path: string, text: string, madeFrom: string | null) => Promise<boolean>;
}

/** Names what a text file held when it was read: the SHA-256 of its text, or null for no file. */
export const versionOf = (text: string | null): string | null => (text === null ? null : sha256DigestHex(text));

/** Changes a part of a text file as it is now, also when somebody else writes meanwhile: `change` is then asked again. */
export async function changeText<Text extends string | null>(
  files: TextFiles,
  path: string,
  change: (latest: string | null) => Text,
): Promise<Text> {
  for (let refused: string | null | undefined; ;) {
    const latest = await files.readTextFileIfExists(path);
    // The file holds other bytes than this text stands for, which would be lost.
    if (latest === refused) throw new Error(`不是 UTF-8 编码的文本，没有写入: ${path}`);
    const next = change(latest);
    if (next === null || next === latest || (await files.writeTextIfUnchanged(path, next, versionOf(latest))))
      return next;
    refused = latest;
  }
}
