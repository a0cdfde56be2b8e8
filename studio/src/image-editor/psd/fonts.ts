/** Makes the installed fonts that a PSD file names usable in CSS. */
import { createPen } from '#studio/state/images/pictures.ts';
import { firstFontOf, FONT_FAMILIES } from '../layers/records.ts';

/**
 * Returns the CSS font list for a font of a PSD file, or undefined if the font isn't installed. Files name fonts by their
 * PostScript names, such as "NotoSerifCJKsc-Bold", which CSS knows only after a face with that name was added to the page.
 */
export async function loadPsdFont(name: string): Promise<string | undefined> {
  // This editor's own exports name only the first font of a list.
  const own = FONT_FAMILIES.find(({ value }) => firstFontOf(value) === name);
  if (own) return own.value;
  const quoted = JSON.stringify(name);
  // A face would hide the other weights of a family with the same name.
  if (!isFamily(quoted)) {
    const face = await new FontFace(name, `local(${quoted})`).load().catch(() => undefined);
    if (!face) return undefined;
    document.fonts.add(face);
  }
  return `${quoted}, system-ui, sans-serif`;
}

/** Whether CSS finds a font under this name. If it doesn't, the width of letters depends on the font that follows. */
function isFamily(quoted: string): boolean {
  const widths = ['serif', 'sans-serif', 'monospace'].map(
    (other) => Object.assign(createPen(1, 1), { font: `99px ${quoted}, ${other}` }).measureText('mi').width,
  );
  return new Set(widths).size === 1;
}
