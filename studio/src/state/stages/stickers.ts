import {
  placeStageEntity,
  resolveStageBaseBoxes,
  resolveStickerLayoutModePatch,
  resolveStickerVisualPatch,
  setStageEntityResponsiveSizing,
  type StageAnchorBoxes,
} from '#core';
import {
  type InteractionLayout,
  normalizeBootCoverAssetVisibility,
  normalizeBootVideoAssetVisibility,
  type PloqSnapshot,
  resolveActiveTheme,
  type StageEntity,
  type StageVisualConfig,
  type UniversalStageData,
} from '#schema';
import { filterChanged, mapChanged, shareUnchanged, withFields, withoutField } from '../edits/records.ts';
import { namedAfterExit } from './optionNames.ts';

/** Changes of a sticker. `visual` is merged, other nested records are replaced. Undefined members clear fields. */
export type StickerPatch = Partial<Omit<StageEntity, 'visual'>> & { visual?: Partial<StageVisualConfig> | undefined };

/** A patch. If it depends on the sticker, pass a function, which gets the latest sticker. */
export type StickerChange = StickerPatch | ((latest: StageEntity) => StickerPatch);

/** Needed so that a sticker keeps its place and look when it leaves the theme. */
export interface StickerSetting {
  boxes: StageAnchorBoxes;
  themeLayout: InteractionLayout | undefined;
}

/** Returns the theme's layout. The loading screen has none, since the player shows it before loading themes. */
export const themeLayoutOfStage = (work: PloqSnapshot | null, targetType: string | undefined) =>
  targetType === 'loading' ? undefined : resolveActiveTheme(work?.main.themes, 'interaction')?.layout;

export function updateStageEntity(
  stage: UniversalStageData,
  id: string,
  change: StickerChange,
  setting: StickerSetting,
): UniversalStageData {
  const entities = mapChanged(stage.entities, (sticker) => {
    if (sticker.id !== id) return sticker;
    const patch = typeof change === 'function' ? change(sticker) : change;
    const patched = namedAfterExit(sticker, patchSticker(sticker, patch, stage.entities, setting), stage.outputs);
    const isFreed = sticker.layoutMode === 'layout' && patched.layoutMode === 'free';
    const isAsBefore = sticker.freeTransform && !patch.transform;
    return isFreed && !isAsBefore ? keepingTextSize(patched, stage, setting.boxes) : patched;
  });
  return withFields(stage, { entities });
}

/** Smaller changes of scale are hardly visible in a button's text. */
const UNSEEN_SCALE = 0.1;

/** Gives a button that leaves the theme's layout a fixed size if the frame would scale its text. */
function keepingTextSize(button: StageEntity, stage: UniversalStageData, boxes: StageAnchorBoxes): StageEntity {
  if (!stage.baseWidth || !stage.baseHeight) return button;
  const baseBoxes = resolveStageBaseBoxes(stage, boxes.contentBox.width / boxes.contentBox.height);
  const { target, geometry } = placeStageEntity(button, { boxes, baseBoxes }, stage.entities);
  return Math.abs(geometry.visualScale - 1) < UNSEEN_SCALE
    ? button
    : setStageEntityResponsiveSizing(button, false, target);
}

function patchSticker(
  sticker: StageEntity,
  given: StickerPatch,
  stickers: readonly StageEntity[],
  { boxes, themeLayout }: StickerSetting,
): StageEntity {
  const patch = { ...given };
  if ('anchorMode' in given || 'anchorCanvasId' in given) patch.referenceRatio = undefined;
  if (given.visual?.imageFit) patch.visual = { backgroundFit: undefined, ...given.visual };

  const { transform: size, ...style } = resolveStickerVisualPatch(sticker, patch, themeLayout);
  const mode = resolveStickerLayoutModePatch(sticker, patch, stickers, boxes, themeLayout);
  let base = { ...sticker, ...patch, visual: { ...sticker.visual, ...patch.visual } };
  if (patch.video || patch.visual) base = normalizeBootCoverAssetVisibility(normalizeBootVideoAssetVisibility(base));
  // `mode.transform` comes last, so that a size given in the edit wins over the theme's size.
  const patched = { ...base, ...mode, ...style, transform: { ...base.transform, ...size, ...mode.transform } };
  // The sticker as it will be stored: without cleared fields, and the same object when the patch changes nothing.
  return shareUnchanged(sticker, JSON.parse(JSON.stringify(patched)) as StageEntity);
}

/** Deletes a sticker. Stickers that were placed on a deleted canvas are then placed on the picture. */
export function deleteStageEntity(stage: UniversalStageData, id: string): UniversalStageData {
  const kept = filterChanged(stage.entities, (sticker) => sticker.id !== id);
  if (kept === stage.entities) return stage;
  const entities = kept.map((sticker): StageEntity =>
    sticker.anchorCanvasId === id ? { ...withoutField(sticker, 'anchorCanvasId'), anchorMode: 'reference' } : sticker,
  );
  return { ...stage, entities };
}
