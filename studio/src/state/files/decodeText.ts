/** Older Chinese texts are in GBK, which is a part of GB18030. */
const ENCODINGS = ['UTF-8', 'GB18030'] as const;
export type TextEncodingName = (typeof ENCODINGS)[number];

/** The encoding is null when the text could not be decoded whole. */
export function decodeText(bytes: ArrayBuffer | Uint8Array): { content: string; encoding: TextEncodingName | null } {
  for (const encoding of ENCODINGS) {
    try {
      // Spreadsheets need the byte-order mark of a CSV file.
      return { content: new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes), encoding };
    } catch {
      continue;
    }
  }
  return { content: new TextDecoder().decode(bytes), encoding: null };
}
