import { buttonSizeFromLayout, type InteractionLayout, resolveStickerVisual, type StageEntity } from '#schema';
import type { StickerPatch } from '#studio/state/stages/stickers.ts';
import type { StickerStyle } from '../entities/styleClipboard.ts';

/**
 * The shown look and size of a sticker. A button that follows the theme has the theme's look, and in layout mode also
 * the theme's size.
 */
export function pickStickerStyle(source: StageEntity, themeLayout: InteractionLayout | undefined): StickerStyle {
  const { text: _text, ...visual } = resolveStickerVisual(source, themeLayout);
  const followsTheme = source.styleInherit === true && source.layoutMode === 'layout';
  const { w, h, lockAspectRatio, fixedSize } = followsTheme ? buttonSizeFromLayout(themeLayout) : source.transform;
  return {
    sourceType: source.type,
    visual,
    size: { w, h, rotation: source.transform.rotation, lockAspectRatio, fixedSize },
  };
}

/** The patch for a copied style. The sticker keeps its text, position and behaviour; in layout mode its size too. */
export function buildStickerStylePatch(
  { layoutMode, transform }: StageEntity,
  { visual, size }: StickerStyle,
): StickerPatch {
  if (layoutMode === 'layout') return { visual, layoutMode, transform: { ...transform, rotation: size.rotation } };
  return { visual, transform: { x: transform.x, y: transform.y, ...size } };
}
