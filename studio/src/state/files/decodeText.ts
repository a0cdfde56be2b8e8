/** Older Chinese texts are in GBK, which is a part of GB18030, or in UTF-16, which Windows calls "Unicode". */
const ENCODINGS = ['UTF-8', 'GB18030', 'UTF-16LE', 'UTF-16BE'] as const;
export type TextEncodingName = (typeof ENCODINGS)[number];

/** The encoding is null when the text could not be decoded whole. */
export function decodeText(bytes: ArrayBuffer | Uint8Array): { content: string; encoding: TextEncodingName | null } {
  for (const encoding of ENCODINGS) {
    try {
      // Spreadsheets need the byte-order mark of a CSV file.
      const content = new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes);
      // Nearly all bytes can be read as UTF-16: only the mark tells that they are.
      if (!encoding.startsWith('UTF-16') || content.startsWith('\ufeff')) return { content, encoding };
    } catch {
      continue;
    }
  }
  return { content: new TextDecoder().decode(bytes), encoding: null };
}
