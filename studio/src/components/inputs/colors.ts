/**
 * Turns CSS colour texts into channel numbers and back into text. `parseToRgba` tries hex and rgb
 * notation first, then has the browser convert the text and parses that result. Parsed colours are
 * cached under the text as given and handed out as shared objects, so a caller must not change
 * one.
 */
export interface RgbaColor {
  r: number;
  g: number;
  b: number;
  a: number;
}

const NO_COLOR: RgbaColor = { r: 0, g: 0, b: 0, a: 0 };
const BLACK: RgbaColor = { r: 0, g: 0, b: 0, a: 1 };

/** Caches parsed colours, since inspectors show many and parse them at every render. */
const COLOR_CACHE = new Map<string, RgbaColor>();
const COLOR_CACHE_LIMIT = 500;

const clampAlpha = (alpha: number): number => Math.min(1, Math.max(0, alpha));

/** Reads a CSS colour. An empty text and "none" count as transparent. */
export function parseToRgba(text: string | null | undefined): RgbaColor {
  if (!text || text === 'transparent' || text === 'none') return NO_COLOR;
  const known = COLOR_CACHE.get(text);
  if (known) return known;

  const written = text.trim().toLowerCase();
  const color = parseNotation(written) ?? parseNotation(normalise(written)) ?? BLACK;
  // A full cache takes no new entries and drops no old ones; further colours are parsed each time.
  if (COLOR_CACHE.size < COLOR_CACHE_LIMIT) COLOR_CACHE.set(text, color);
  return color;
}

const parseNotation = (text: string) => parseHex(text) ?? parseFunction(text);

function parseHex(text: string): RgbaColor | undefined {
  if (!text.startsWith('#')) return undefined;
  const digits = text.slice(1);
  // Black instead of undefined ends the search here, so the browser isn't asked about "#12345".
  if (![3, 4, 6, 8].includes(digits.length)) return BLACK;
  // Short notation doubles each digit: "abc" becomes "aabbcc", which gives 170, 187 and 204.
  const pairs = (digits.length < 6 ? digits.replace(/./g, '$&$&') : digits).match(/../g) ?? [];
  const [r = 0, g = 0, b = 0, a = 255] = pairs.map((pair, index) => {
    const number = /^[\da-f]{2}$/.test(pair) ? Number.parseInt(pair, 16) : undefined;
    return number ?? (index === 3 ? 255 : 0);
  });
  return { r, g, b, a: a / 255 };
}

function parseFunction(text: string): RgbaColor | undefined {
  const parts = /^rgba?\(([\d.,\s]+)\)$/
    .exec(text)?.[1]
    ?.split(',')
    .map((part) => part.trim());
  if (!parts || parts.length < 3 || parts.length > 4) return undefined;
  if (!parts.every((part) => /^(\d+\.?\d*|\.\d+)$/.test(part))) return undefined;
  const [r = 0, g = 0, b = 0, a = 1] = parts.map(Number);
  return { r: Math.round(r), g: Math.round(g), b: Math.round(b), a: clampAlpha(a) };
}

/** Has the browser convert a colour like "red" to "#rrggbb" or "rgba(...)", the two notations that are read here. */
function normalise(text: string): string {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return '';
  // A canvas ignores a colour it can't read and keeps its initial black, so an unknown word comes
  // out as "#000000".
  context.fillStyle = text;
  return context.fillStyle;
}

export function rgbaToCss({ r, g, b, a }: RgbaColor): string {
  // Rounding comes before the choice of notation: 0.004 becomes 0 and gives "transparent", 0.999
  // becomes 1 and gives hex.
  const alpha = clampAlpha(Math.round(a * 100) / 100);
  if (alpha === 0) return 'transparent';
  if (alpha < 1) return `rgba(${Math.round(r)}, ${Math.round(g)}, ${Math.round(b)}, ${alpha})`;
  const hex = [r, g, b].map((part) =>
    Math.min(255, Math.max(0, Math.round(part)))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${hex.join('')}`;
}
