import { resolveEntityTargetBox, roundTo, type StageBox } from '#core';
import type { StageEntity, StageTransform } from '#schema';
import { getStageSession } from '#studio/layout/stage/session/session.ts';
import { hasDefaultSize } from '#studio/state/stages/newStickers.ts';

type Size = Pick<StageTransform, 'w' | 'h'>;

/** The size of a sticker in another shape: the same area as before, or less if the box has no room for that. */
export function sizeInShape(
  { w, h }: Size,
  { width, height }: Pick<StageBox, 'width' | 'height'>,
  ratio: number,
): Size {
  const stretch = Math.sqrt((ratio * h * height) / (w * width));
  const shrink = Math.min(1, 1 / (w * stretch), stretch / h);
  return { w: roundTo(w * stretch * shrink, 4), h: roundTo((h / stretch) * shrink, 4) };
}

/** A new sticker's size for its first picture. Undefined if the author has sized it, or the picture is broken. */
export async function sizeForPicture(sticker: StageEntity, address: string): Promise<Size | undefined> {
  if (!hasDefaultSize(sticker)) return undefined;
  const picture = new Image();
  picture.src = address;
  // Ignores a failure, since the sticker itself shows it.
  await picture.decode().catch(() => undefined);
  const ratio = picture.naturalWidth / picture.naturalHeight;
  const { layoutBoxes, entities } = getStageSession();
  return ratio > 0
    ? sizeInShape(sticker.transform, resolveEntityTargetBox(sticker, layoutBoxes, entities), ratio)
    : undefined;
}
