/** Older Chinese texts may be in GBK, which is a part of GB18030, or in UTF-16, which Windows calls "Unicode". */
const ENCODINGS = ['UTF-8', 'GB18030', 'UTF-16LE', 'UTF-16BE'] as const;
export type TextEncodingName = (typeof ENCODINGS)[number];

/** The encoding is null when the text could not be decoded whole. */
export function decodeText(bytes: ArrayBuffer | Uint8Array): { content: string; encoding: TextEncodingName | null } {
  for (const encoding of ENCODINGS) {
    try {
      // Keep the byte-order mark: spreadsheets need it in CSV files.
      const content = new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes);
      // Nearly all bytes are valid UTF-16, so only the byte-order mark proves the encoding.
      if (!encoding.startsWith('UTF-16') || content.startsWith('\ufeff')) return { content, encoding };
    } catch {
      continue;
    }
  }
  return { content: new TextDecoder().decode(bytes), encoding: null };
}
