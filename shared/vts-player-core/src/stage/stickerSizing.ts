/**
 * Finds what else an edit of a sticker has to change. A sticker may take its look and its place from the active theme.
 * Once either is edited, the sticker stores its own, starting with the theme's values.
 */
import {
  applyStickerSizeInheritance,
  buttonSizeFromLayout,
  DEFAULT_INTERACTION_LAYOUT,
  detachStickerVisual,
  type InteractionLayout,
  type StageEntity,
  type StageTransform,
  type StageVisualConfig,
  StageVisualConfigSchema,
} from '#schema';
import { clamp } from './clamp.ts';
import {
  centreOf,
  computeStageEntityGeometry,
  fixedSizeOf,
  renormalizeTransformBox,
  resolveEntityTargetBox,
  resolveStickerInferredAnchor,
  type StageAnchorBoxes,
  type StageBox,
} from './geometry.ts';
import { computeLayoutModePositions } from './layoutMode.ts';
import { withRoomForTexts } from './textRoom.ts';

/** An edit of an entity. A member that is present but undefined clears the field. */
export type StageEntityPatch = Partial<Omit<StageEntity, 'transform' | 'visual'>> & {
  transform?: Partial<StageTransform> | undefined;
  visual?: Partial<StageVisualConfig> | undefined;
};

type ThemeLayout = InteractionLayout | null | undefined;
type StickerAnchor = Pick<StageEntity, 'anchorMode' | 'anchorCanvasId' | 'referenceRatio'>;

export interface StickerVisualPatch {
  styleInherit?: boolean | undefined;
  visual?: StageVisualConfig;
  /** The size that a sticker keeps when it leaves the theme's style. */
  transform?: Partial<StageTransform>;
}

export type StickerLayoutModePatch = Partial<
  Pick<
    StageEntity,
    'layoutMode' | 'freeTransform' | 'freeAnchor' | 'anchorMode' | 'anchorCanvasId' | 'referenceRatio' | 'transform'
  >
>;

function isResizeIntent(patch: StageEntityPatch, current: StageEntity, themeLayout?: ThemeLayout): boolean {
  // A button in layout mode is drawn at the theme's size, not at its stored one.
  const shown = current.layoutMode === 'layout' ? buttonSizeFromLayout(themeLayout) : current.transform;
  return changes(patch.transform?.w, shown.w) || changes(patch.transform?.h, shown.h);
}

function isMoveIntent({ transform }: StageEntityPatch, current: StageEntity): boolean {
  return changes(transform?.x, current.transform.x) || changes(transform?.y, current.transform.y);
}

const changes = (next: number | undefined, now: number) => next !== undefined && next !== now;

export function resolveStickerVisualPatch(
  current: StageEntity,
  patch: StageEntityPatch,
  themeLayout?: ThemeLayout,
): StickerVisualPatch {
  const edit = patch.visual ?? {};
  const namesInherit = Object.hasOwn(patch, 'styleInherit');
  if (patch.styleInherit === true) {
    const text = edit.text ?? current.visual.text;
    return { styleInherit: true, visual: StageVisualConfigSchema.parse({ text }) };
  }
  const merged = () => StageVisualConfigSchema.parse({ ...current.visual, ...edit });
  const fields = Object.keys(edit);
  // Text and click sound are a button's own, so editing them doesn't end the theme's style.
  const touchesStyle = fields.some((field) => field !== 'text' && field !== 'clickSoundAssetId');
  if (!touchesStyle) {
    const visual = merged();
    // Choosing the theme's sound makes the button follow the theme's sound again.
    const { optionClickSound } = themeLayout ?? DEFAULT_INTERACTION_LAYOUT;
    if (current.styleInherit && !namesInherit && visual.clickSoundAssetId === optionClickSound)
      delete visual.clickSoundAssetId;
    return {
      ...(namesInherit && { styleInherit: patch.styleInherit }),
      ...(fields.length > 0 && { visual }),
    };
  }
  if (current.styleInherit === true && !namesInherit) {
    return {
      styleInherit: false,
      visual: detachStickerVisual(current, edit, themeLayout),
      ...(current.layoutMode === 'layout' && { transform: buttonSizeFromLayout(themeLayout) }),
    };
  }
  return { styleInherit: namesInherit ? patch.styleInherit : current.styleInherit, visual: merged() };
}

export function resolveStickerLayoutModePatch(
  current: StageEntity,
  patch: StageEntityPatch,
  entities: readonly StageEntity[],
  boxes: StageAnchorBoxes,
  themeLayout?: ThemeLayout,
): StickerLayoutModePatch {
  if (current.layoutMode !== 'layout') return patch.layoutMode === 'layout' ? toLayoutPatch(current) : {};

  const isMoved = isMoveIntent(patch, current);
  const isResized = isResizeIntent(patch, current, themeLayout);
  if (patch.layoutMode === 'free' || (!patch.layoutMode && (isMoved || isResized))) {
    return toFreePatch(current, patch, entities, boxes, themeLayout, isMoved, isResized);
  }
  const namesAnchor = ANCHOR_FIELDS.some((field) => Object.hasOwn(patch, field));
  return namesAnchor ? anchorFields(current) : {};
}

const ANCHOR_FIELDS = ['anchorMode', 'anchorCanvasId', 'referenceRatio'] as const;

const anchorFields = ({ anchorMode, anchorCanvasId, referenceRatio }: StickerAnchor): StickerAnchor => ({
  anchorMode,
  anchorCanvasId,
  referenceRatio,
});

function toLayoutPatch(current: StageEntity): StickerLayoutModePatch {
  const { anchorMode, anchorCanvasId, referenceRatio } = current;
  const isPlainDevice = anchorMode === 'device' && anchorCanvasId === undefined && referenceRatio === undefined;
  const freeAnchor = {
    anchorMode,
    ...(anchorCanvasId !== undefined && { anchorCanvasId }),
    ...(referenceRatio !== undefined && { referenceRatio }),
  };
  return {
    layoutMode: 'layout',
    freeTransform: current.transform,
    freeAnchor: isPlainDevice ? undefined : freeAnchor,
    ...anchorFields({ anchorMode: 'device' }),
  };
}

function toFreePatch(
  current: StageEntity,
  patch: StageEntityPatch,
  entities: readonly StageEntity[],
  boxes: StageAnchorBoxes,
  themeLayout: ThemeLayout,
  isMoved: boolean,
  isResized: boolean,
): StickerLayoutModePatch {
  const { devBox } = boxes;
  const choices = entities.filter(({ layoutMode }) => layoutMode === 'layout');
  const layoutParams = withRoomForTexts(themeLayout, choices, devBox.width);
  const themeSize = buttonSizeFromLayout(layoutParams);
  const positions = computeLayoutModePositions(applyStickerSizeInheritance(entities, layoutParams), {
    devBox,
    layoutParams,
  });
  const shown: StageTransform = { ...current.transform, ...themeSize, ...positions.get(current.id) };
  const staysPut = !isMoved && !isResized;
  const backup = staysPut ? current.freeTransform : undefined;

  const givenAnchor = anchorOf(patch, current);
  const landing = { ...shown, ...patch.transform };
  const anchor =
    givenAnchor ??
    (backup
      ? // No anchor was saved for a sticker that was simply anchored to the device.
        (current.freeAnchor ?? { anchorMode: 'device' })
      : // A place outside the picture can only be stored as one on the device.
        { anchorMode: resolveStickerInferredAnchor(centreOf(landing, devBox), boxes) });
  const freed = {
    layoutMode: 'free',
    freeTransform: undefined,
    freeAnchor: undefined,
    ...anchorFields(anchor),
  } as const;
  // The transform is laid over the old one field by field, so a fixed size has to be cleared by name.
  if (backup) return { ...freed, transform: { fixedSize: undefined, ...backup, ...patch.transform } };

  const target = resolveEntityTargetBox({ ...current, ...anchorFields(anchor) }, boxes, entities);
  // Coordinates that come with an anchor refer to that anchor's box, all others to the device.
  const placed = givenAnchor
    ? { ...renormalizeTransformBox(shown, devBox, target), ...patch.transform }
    : renormalizeTransformBox(landing, devBox, target);
  const given = isResized ? patch.transform : undefined;
  const pixelsOf = (side: 'width' | 'height', share: 'w' | 'h') => {
    const themePixels = given?.[share] === undefined ? themeSize.fixedSize?.[side] : undefined;
    return given?.fixedSize?.[side] ?? themePixels ?? placed[share] * target[side];
  };
  return {
    ...freed,
    transform: {
      ...placed,
      w: pixelsOf('width', 'w') / target.width,
      h: pixelsOf('height', 'h') / target.height,
      lockAspectRatio: true,
      fixedSize: undefined,
    },
  };
}

/** The anchor that an edit names, if any. */
function anchorOf(patch: StageEntityPatch, current: StageEntity): StickerAnchor | undefined {
  if (ANCHOR_FIELDS.every((field) => patch[field] === undefined)) return undefined;
  const { anchorMode = current.anchorMode, anchorCanvasId, referenceRatio } = patch;
  return { anchorMode, anchorCanvasId, referenceRatio };
}

/** Lets an entity's size follow its box, or holds it at the pixels it has now. */
export function setStageEntityResponsiveSizing(
  entity: StageEntity,
  enabled: boolean,
  targetBox: StageBox,
): StageEntity {
  if (entity.type === 'canvas') return entity;
  const { width, height } = targetBox;
  if (!(Number.isFinite(width) && Number.isFinite(height) && width > 0 && height > 0)) {
    throw new RangeError('Responsive sizing requires a finite, positive target box');
  }
  const { transform } = entity;
  if (!enabled && fixedSizeOf(transform)) return entity;
  if (enabled && !transform.fixedSize) {
    return transform.lockAspectRatio ? entity : { ...entity, transform: { ...transform, lockAspectRatio: true } };
  }
  const { pixelW, pixelH } = computeStageEntityGeometry(entity, targetBox);
  if (!enabled) {
    const fixedSize = { width: pixelW, height: pixelH };
    return { ...entity, transform: { ...transform, lockAspectRatio: false, fixedSize } };
  }
  const { fixedSize: _dropped, ...responsive } = transform;
  const share = { w: clamp(pixelW / width, 0, 1), h: clamp(pixelH / height, 0, 1) };
  return { ...entity, transform: { ...responsive, ...share, lockAspectRatio: true } };
}
