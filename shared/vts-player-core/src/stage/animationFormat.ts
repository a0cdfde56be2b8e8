export type AnimationFormat = 'lottie_json' | 'dotlottie' | 'pag' | 'unknown';

/** Tells the format of an animation from whatever the caller holds: parsed JSON, bytes, text, a data URL or a path. */
export function detectAnimationFormat(source: unknown): AnimationFormat {
  if (!source) return 'unknown';
  if (typeof source === 'string') return formatOfText(source.trim());
  if (typeof source !== 'object') return 'unknown';
  if (source instanceof ArrayBuffer) return formatOfBytes(new Uint8Array(source));
  if (source instanceof Uint8Array) return formatOfBytes(source);
  if ('v' in source && 'layers' in source) return 'lottie_json';
  return 'animations' in source || 'manifest' in source ? 'dotlottie' : 'lottie_json';
}

export function isDotLottie(source: unknown): boolean {
  return detectAnimationFormat(source) === 'dotlottie';
}

function formatOfBytes(bytes: Uint8Array): AnimationFormat {
  if (bytes.length < 4) return 'unknown';
  const [first, second, third, fourth] = bytes;
  // The first bytes: "PK" in a ZIP container, "PAG" or "pag\0" in a PAG file, a brace in JSON.
  if (first === 0x50 && second === 0x4b && (third === 3 || third === 5)) return 'dotlottie';
  if (first === 0x50 && second === 0x41 && third === 0x47) return 'pag';
  if (first === 0x70 && second === 0x61 && third === 0x67 && fourth === 0) return 'pag';
  return first === 0x7b ? 'lottie_json' : 'unknown';
}

function formatOfText(text: string): AnimationFormat {
  if (text.startsWith('data:')) {
    // In Base64, a JSON text such as {"v":1} begins with "eyJ".
    if (text.startsWith('data:application/json') || text.includes('base64,eyJ')) return 'lottie_json';
    if (text.startsWith('data:application/zip') || text.includes('.lottie')) return 'dotlottie';
  }
  if (text.startsWith('{') && text.endsWith('}')) return 'lottie_json';
  const path = text.replace(/[?#].*$/s, '').toLowerCase();
  if (path.endsWith('.lottie')) return 'dotlottie';
  return path.endsWith('.pag') ? 'pag' : 'lottie_json';
}
