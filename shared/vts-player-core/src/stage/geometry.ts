/**
 * Computes where a stage's entities lie on a surface: the studio's simulated device or the player's screen. Entities
 * store places as fractions of a box; lengths here are pixels of the surface.
 */
import type {
  PloqScreenOrientation,
  StageAnchorMode,
  StageCanvasPresetRatio,
  StageEntity,
  StageTransform,
  UniversalStageData,
} from '#schema';
import { clamp } from './clamp.ts';
import { glowBlur, numberOr, resolveStageFilterRecipe } from './colors.ts';

export interface StageBox {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface StageAnchorBoxes {
  /** The whole surface. */
  devBox: StageBox;
  /** What the background picture covers; it may reach beyond the surface. */
  contentBox: StageBox;
}

export interface StageSurface {
  boxes: StageAnchorBoxes;
  /** The same boxes at the size that the stage was designed for. */
  baseBoxes: StageAnchorBoxes;
}

export type StageObjectFit = 'cover' | 'contain';

export interface StageLayoutBoxes extends StageAnchorBoxes {
  vRatio: number;
  /** The fit with which a media element shows its picture exactly in the content box. */
  objectFit: StageObjectFit;
}

/** Fits a box to the container's short side. The other side follows from the ratio, and may not fit. */
function computeAxisLockedFitRect(containerWidth: number, containerHeight: number, ratio?: number): StageBox {
  if (!ratio || !(ratio > 0) || !(containerWidth > 0) || !(containerHeight > 0)) {
    return { left: 0, top: 0, width: containerWidth, height: containerHeight };
  }
  if (containerHeight >= containerWidth) {
    const height = containerWidth / ratio;
    return { left: 0, top: (containerHeight - height) / 2, width: containerWidth, height };
  }
  const width = containerHeight * ratio;
  return { left: (containerWidth - width) / 2, top: 0, width, height: containerHeight };
}

export function computeStageObjectFit(ratio: number, containerRatio: number, isPortrait: boolean): StageObjectFit {
  if (!(ratio > 0)) return 'contain';
  return (isPortrait ? ratio < containerRatio : ratio > containerRatio) ? 'cover' : 'contain';
}

export function resolveStageLayoutBoxes(
  containerWidth: number,
  containerHeight: number,
  bgNaturalRatio?: number,
): StageLayoutBoxes {
  const width = Math.max(1, containerWidth);
  const height = Math.max(1, containerHeight);
  const isPortrait = height >= width;
  const vRatio = bgNaturalRatio && bgNaturalRatio > 0 ? bgNaturalRatio : isPortrait ? 9 / 16 : 16 / 9;
  const fit = computeAxisLockedFitRect(width, height, vRatio);
  return {
    devBox: { left: 0, top: 0, width, height },
    contentBox: {
      left: Math.round(fit.left),
      top: Math.round(fit.top),
      width: Math.round(fit.width),
      height: Math.round(fit.height),
    },
    vRatio,
    objectFit: computeStageObjectFit(vRatio, width / height, isPortrait),
  };
}

const CANVAS_RATIOS: Partial<Record<StageCanvasPresetRatio, number>> = {
  '9:19.5': 9 / 19.5,
  '9:16': 9 / 16,
  '4:3': 4 / 3,
  '3:4': 3 / 4,
  '1:1': 1,
  '21:9': 21 / 9,
  '19.5:9': 19.5 / 9,
};

export function parseCanvasRatio(preset: StageCanvasPresetRatio | undefined, rotation = 0): number {
  const ratio = (preset && CANVAS_RATIOS[preset]) ?? 16 / 9;
  const turn = Math.abs(Math.round(rotation)) % 360;
  return turn === 90 || turn === 270 ? 1 / ratio : ratio;
}

export type StageDeviceType = NonNullable<UniversalStageData['deviceType']>;

/**
 * Gives a stage the work's orientation, unless the stage stores a size or an orientation of its own. An ending with a
 * stored orientation turns with the work; one without was made by an earlier studio, for an upright phone in any work.
 */
export function withWorkOrientation(
  stage: UniversalStageData,
  orientation: PloqScreenOrientation = 'portrait',
  isEnding = false,
): UniversalStageData {
  const hasOwn = stage.baseWidth || isEnding !== Boolean(stage.orientation);
  if (hasOwn || orientation === (stage.orientation ?? 'portrait')) return stage;
  return { ...stage, orientation, ...(isEnding && { deviceType: 'mobile' }) };
}

export interface StageBaseDimensions {
  baseW: number;
  baseH: number;
  deviceType: StageDeviceType;
}

/** The size that the stage was designed for. */
export function resolveStageBaseDimensions(stage: Partial<UniversalStageData>): StageBaseDimensions {
  const { baseWidth, baseHeight, deviceType, devicePresetId } = stage;
  if (baseWidth && baseHeight && baseWidth > 0 && baseHeight > 0) {
    const guess = Math.min(baseWidth, baseHeight) < 600 ? 'mobile' : 'pc';
    return { baseW: baseWidth, baseH: baseHeight, deviceType: deviceType ?? guess };
  }
  const isLandscape = stage.orientation === 'landscape' || (stage.bgNaturalRatio ?? 0) >= 1.3;
  const preset = devicePresetId || (isLandscape ? 'pc-16-9' : 'phone-9-16');
  const size = designSizeOf(preset, deviceType);
  const [long, short] = size.sides;
  return { baseW: isLandscape ? long : short, baseH: isLandscape ? short : long, deviceType: size.deviceType };
}

function designSizeOf(
  preset: string,
  deviceType: StageDeviceType | undefined,
): { deviceType: StageDeviceType; sides: [long: number, short: number] } {
  if (deviceType === 'mobile' || preset.startsWith('phone-') || preset.includes('iphone')) {
    const isLong = preset === 'phone-19-5-9' || preset.includes('max');
    return { deviceType: 'mobile', sides: [isLong ? 932 : 844, 390] };
  }
  if (deviceType === 'tablet' || preset.startsWith('tablet-') || preset.includes('ipad')) {
    return { deviceType: 'tablet', sides: [1024, 768] };
  }
  if (preset === 'cinema-21-9') return { deviceType: 'pc', sides: [2560, 1080] };
  return { deviceType: 'pc', sides: preset === 'pc-hd' ? [1280, 720] : [1920, 1080] };
}

/** The boxes at the design size, against which live boxes are compared to scale fonts and borders. */
export function resolveStageBaseBoxes(
  stage: Partial<UniversalStageData>,
  bgNaturalRatio = stage.bgNaturalRatio,
): StageLayoutBoxes {
  const { baseW, baseH } = resolveStageBaseDimensions(stage);
  return resolveStageLayoutBoxes(baseW, baseH, bgNaturalRatio);
}

/** The box that an entity's transform refers to. */
export function resolveEntityTargetBox(
  entity: Pick<StageEntity, 'id' | 'anchorMode' | 'anchorCanvasId' | 'referenceRatio'>,
  boxes: StageAnchorBoxes,
  entities: readonly StageEntity[] = [],
  visited: ReadonlySet<string> = new Set(),
): StageBox {
  const { devBox, contentBox } = boxes;
  if (entity.anchorMode === 'device') {
    if (entity.referenceRatio === undefined) return devBox;
    const fit = computeAxisLockedFitRect(devBox.width, devBox.height, entity.referenceRatio);
    return { ...fit, left: devBox.left + fit.left, top: devBox.top + fit.top };
  }
  // Canvases may be anchored to each other; the first one met again ends the chain.
  if (entity.anchorMode !== 'canvas' || !entity.anchorCanvasId || visited.has(entity.id)) return contentBox;
  const canvas = entities.find(({ id, type }) => type === 'canvas' && id === entity.anchorCanvasId);
  if (!canvas) return contentBox;
  const canvasBox = resolveEntityTargetBox(canvas, boxes, entities, new Set(visited).add(entity.id));
  const { pixelX, pixelY, pixelW, pixelH } = computeStageEntityGeometry(canvas, canvasBox);
  return { left: pixelX, top: pixelY, width: Math.max(1, pixelW), height: Math.max(1, pixelH) };
}

export interface StageEntityGeometry {
  pixelX: number;
  pixelY: number;
  pixelW: number;
  pixelH: number;
  /** The factor from the lengths of the entity's visual to pixels of the surface. */
  visualScale: number;
  scaledFontSize: number;
  scaledBorderRadius: number;
  scaledBorderWidth: number;
  scaledGlowPx: number;
  blurPx: number;
}

/** `baseBox` is the target box of the same entity at the design size. */
export function computeStageEntityGeometry(
  entity: StageEntity,
  targetBox: StageBox,
  baseBox?: StageBox | null,
): StageEntityGeometry {
  return entity.type === 'canvas'
    ? canvasGeometry(entity, targetBox, baseBox)
    : stickerGeometry(entity, targetBox, baseBox);
}

/** Fits a canvas to the short side of its target box, in its own ratio. Its stored position and size don't count. */
function canvasGeometry(entity: StageEntity, targetBox: StageBox, baseBox?: StageBox | null): StageEntityGeometry {
  const { canvasConfig, transform, visual } = entity;
  const rotation = transform?.rotation ?? Number(canvasConfig?.orientation ?? 0);
  const ratio = parseCanvasRatio(canvasConfig?.aspectRatio, rotation);
  const fit = computeAxisLockedFitRect(targetBox.width, targetBox.height, ratio);
  const pixelW = Math.max(20, Math.round(fit.width));
  const pixelH = Math.max(16, Math.round(fit.height));

  const referenceHeight = baseHeightOf(baseBox) ?? (pixelH >= pixelW ? 1920 : 1080);
  const visualScale = visual.normalizeVisual === false ? 1 : Math.max(0.01, pixelH / referenceHeight);
  return {
    pixelX: Math.round(targetBox.left + fit.left),
    pixelY: Math.round(targetBox.top + fit.top),
    pixelW,
    pixelH,
    visualScale,
    scaledFontSize: Math.max(1, Math.round((visual.fontSize || 14) * visualScale)),
    scaledBorderRadius: Math.round((visual.borderRadius ?? 0) * visualScale),
    scaledBorderWidth: wholeBorder((visual.borderWidth ?? 0) * visualScale),
    ...scaledEffects(entity, visualScale),
  };
}

function stickerGeometry(entity: StageEntity, targetBox: StageBox, baseBox?: StageBox | null): StageEntityGeometry {
  const { transform, visual, type } = entity;
  const box: StageBox = {
    left: numberOr(targetBox.left, 0),
    top: numberOr(targetBox.top, 0),
    width: positiveOr(targetBox.width, 100),
    height: positiveOr(targetBox.height, 100),
  };
  const fixedSize = fixedSizeOf(transform);
  const isScaled = visual.normalizeVisual !== false && !fixedSize;
  const visualScale = isScaled ? Math.max(0.01, box.height / referenceHeightOf(entity, box, baseBox)) : 1;

  // A progress bar keeps its exact size, which may be very thin. Other stickers get whole pixels, at least 10.
  const isExact = type === 'progress';
  const width = fixedSize?.width ?? numberOr(transform.w, 0.16) * box.width;
  const height = fixedSize?.height ?? numberOr(transform.h, 0.06) * box.height;
  const pixelW = isExact ? Math.max(0, width) : Math.max(10, Math.round(width));
  const pixelH = isExact ? Math.max(0, height) : Math.max(10, Math.round(height));
  const left = box.left + (numberOr(transform.x, 0) + 0.5) * box.width - pixelW / 2;
  const top = box.top + (numberOr(transform.y, 0) + 0.5) * box.height - pixelH / 2;

  const radius = (visual.borderRadius ?? (type === 'image' ? 0 : 4)) * visualScale;
  const border = (visual.borderWidth ?? 0) * visualScale;
  return {
    pixelX: isExact ? left : Math.round(left),
    pixelY: isExact ? top : Math.round(top),
    pixelW,
    pixelH,
    visualScale,
    scaledFontSize: Math.max(1, (visual.fontSize || 14) * visualScale),
    scaledBorderRadius: isExact ? radius : Math.round(radius),
    scaledBorderWidth: isExact ? border : wholeBorder(border),
    ...scaledEffects(entity, visualScale),
  };
}

function referenceHeightOf(entity: StageEntity, box: StageBox, baseBox?: StageBox | null): number {
  // Buttons of older works were styled for a screen of this height.
  if (entity.type === 'button' && entity.referenceRatio !== undefined) return 1080;
  const baseHeight = baseHeightOf(baseBox);
  if (baseHeight !== undefined) return baseHeight;
  const isPortrait = box.height >= box.width;
  const surface = baseBox ?? box;
  const isMobile = Math.min(surface.width, surface.height) < 600;
  if (isMobile) return isPortrait ? 844 : 390;
  return isPortrait ? 1920 : 1080;
}

function scaledEffects({ visual }: StageEntity, scale: number): Pick<StageEntityGeometry, 'scaledGlowPx' | 'blurPx'> {
  return { scaledGlowPx: glowBlur(scale), blurPx: resolveStageFilterRecipe(visual, { scale }).blurPx };
}

/** The size in pixels that the entity keeps on every surface, if it has one. */
export function fixedSizeOf(transform: StageTransform): StageTransform['fixedSize'] {
  return transform.lockAspectRatio === false ? transform.fixedSize : undefined;
}

const positiveOr = (value: number, fallback: number) => (Number.isFinite(value) && value > 0 ? value : fallback);

const baseHeightOf = (baseBox?: StageBox | null) =>
  baseBox && Number.isFinite(baseBox.height) && baseBox.height > 0 ? baseBox.height : undefined;

/** Rounds a border's width to at least one pixel, or the border would vanish on a small surface. */
const wholeBorder = (width: number) => (width === 0 ? 0 : Math.max(1, Math.round(width)));

/** Converts a transform from one box to another, so that it covers the same pixels. */
export function renormalizeTransformBox<Place extends Pick<StageTransform, 'x' | 'y' | 'w' | 'h'>>(
  transform: Place,
  source: StageBox,
  destination: StageBox,
): Place {
  const isSameBox =
    source.left === destination.left &&
    source.top === destination.top &&
    source.width === destination.width &&
    source.height === destination.height;
  if (isSameBox) return transform;
  const centre = centreOf(transform, source);
  return {
    ...transform,
    x: (centre.x - destination.left) / destination.width - 0.5,
    y: (centre.y - destination.top) / destination.height - 0.5,
    w: (transform.w * source.width) / destination.width,
    h: (transform.h * source.height) / destination.height,
  };
}

export interface StagePoint {
  x: number;
  y: number;
}

/** A transform's centre on the surface. */
export function centreOf({ x, y }: StagePoint, box: StageBox): StagePoint {
  return { x: box.left + (x + 0.5) * box.width, y: box.top + (y + 0.5) * box.height };
}

/** Chooses the anchor for a sticker's centre: the picture if the centre lies on it, else the device. */
export function resolveStickerInferredAnchor(
  { x, y }: StagePoint,
  { contentBox }: Pick<StageAnchorBoxes, 'contentBox'>,
): Exclude<StageAnchorMode, 'canvas'> {
  const { left, top, width, height } = contentBox;
  return x === clamp(x, left, left + width) && y === clamp(y, top, top + height) ? 'reference' : 'device';
}
