/** Files by the paths that their owner uses: those of a work, or of the whole disk. */
interface TextFiles {
  readTextFileIfExists: (path: string) => Promise<string | null>;
  writeTextIfUnchanged: (path: string, text: string, madeFrom: string | null) => Promise<boolean>;
}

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
    if (next === null || next === latest || (await files.writeTextIfUnchanged(path, next, latest))) return next;
    refused = latest;
  }
}
