import { GLYPHS } from './glyphs.ts';

export interface Glyph {
  line?: string;
  solid?: string;
}

/** Every glyph name, for icon pickers and extensions. */
export const ICON_NAMES: readonly string[] = Object.keys(GLYPHS);

export const glyphNamed = (name: string): Glyph | undefined =>
  Object.hasOwn(GLYPHS, name) ? GLYPHS[name as keyof typeof GLYPHS] : undefined;
