import type { StageVisualConfig } from '#schema';

/** Colours that motions may set on the entity's box while they run; at rest they are the entity's own. */
export function movingColors(visual: StageVisualConfig): StageVisualConfig {
  return {
    ...visual,
    fontColor: moving('--ink', visual.fontColor),
    backgroundColor: moving('--fill', visual.backgroundColor),
    borderColor: moving('--edge', visual.borderColor),
  };
}

const moving = (property: string, color: string) => color && `var(${property}, ${color})`;

/** For entities whose author chose no colour. */
export const ACCENT = '#ffffff';

export const isColor = (color: string | undefined): color is string =>
  Boolean(color) && color !== 'transparent' && color !== 'none';

export const FONT_WEIGHTS: Partial<Record<string, number>> = { bold: 700, medium: 600 };

export function borderCss(width: number, color: string): string {
  return width > 0 ? `${width}px solid ${color}` : 'none';
}
