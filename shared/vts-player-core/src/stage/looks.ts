/** How each kind of sticker looks inside its box: one drawing for the game and for the studio's monitor. */
import {
  DEFAULT_STAGE_POLYGON_POINTS,
  type PloqResources,
  readStageVariable,
  resolveAssetUrl,
  resolveStageProgress,
  resolveStageProgressFillGeometry,
  type StageEntity,
  type StageVariableStore,
  type StageVisualConfig,
} from '#schema';
import { cssUrl, FLEX_ENDS, FONT_WEIGHTS, nineSliceCss, stageBlurCss, stageButtonVisualCss } from './buttonLook.ts';
import { clamp } from './clamp.ts';
import { computeStageProgressVisualGeometry, resolveStageProgressTrackStyle } from './colors.ts';
import type { Drawing, DrawingStyle } from './drawing.ts';
import type { StageEntityGeometry } from './geometry.ts';
import {
  interpolatePolygonKeyframes,
  pointsToClipPath,
  pointsToSvgPolygonString,
  type PolygonState,
} from './polygon.ts';
import { readableFontSize } from './textRoom.ts';

/**
 * What the drawing functions need to know about one sticker. `entity.visual` holds the configured
 * look and `paint` the colours of the moment. Some functions ask the first whether to fill and the
 * second with what colour.
 */
export interface StickerLook {
  entity: StageEntity;
  geometry: StageEntityGeometry;
  text: string;
  /**
   * Empty when there is nothing to show; the functions then draw a bare frame or fall back to the
   * poster.
   */
  mediaUrl: string;
  posterUrl: string;
  /** How full a progress bar or an animated gauge is. */
  ratio: number;
  /** The entity's visual with its colours as they are painted: in the game, motions may change them. */
  paint: StageVisualConfig;
  resources: PloqResources | undefined;
}

/**
 * A progress configuration takes precedence over an animation's variable binding. For the binding,
 * the value's place between `min` and `max` counts: 70 between 20 and 120 gives 0.5. Values
 * outside are clamped, while a value that is no number, a missing binding or an empty range gives
 * 0.
 */
export function stageEntityRatio({ progress, animated }: StageEntity, variables: StageVariableStore): number {
  if (progress) return resolveStageProgress(progress, variables).ratio;
  const { variableName = '', min = 0, max = 0 } = animated?.variableBinding ?? {};
  const value = Number(readStageVariable(variableName, { variables }));
  return Number.isFinite(value) && max > min ? clamp((value - min) / (max - min), 0, 1) : 0;
}

/** Used in place of a missing colour. */
const WHITE = '#ffffff';

/**
 * Compares the text only, so a colour with zero alpha such as `rgba(0, 0, 0, 0)` still counts as
 * painted.
 */
export const isPainted = (color: string | undefined): boolean =>
  Boolean(color) && color !== 'transparent' && color !== 'none';

/**
 * A width of zero or less gives `none`, whatever the colour.
 */
const borderCss = (width: number, color: string) => (width > 0 ? `${width}px solid ${color || WHITE}` : 'none');

const div = (className: string, style?: DrawingStyle, ...children: (Drawing | string)[]): Drawing => ({
  tag: 'div',
  className,
  style,
  children,
});

const label = (text: string): Drawing => ({ tag: 'span', className: 'stage-entity-text', children: [text] });

/**
 * `crossOrigin` requests the picture with CORS, without which a canvas that draws a picture from
 * another origin can no longer be read.
 */
const picture = (src: string, { name }: StageEntity, objectFit: string): Drawing => ({
  tag: 'img',
  className: 'stage-entity-picture',
  attrs: { crossOrigin: 'anonymous', draggable: false, src, alt: name },
  style: { objectFit },
});

/** The glow of a sticker, for the element around its drawing. Pictures and shapes glow along their own outline. */
export function stickerShineCss({
  entity,
  geometry,
}: Pick<StickerLook, 'entity' | 'geometry'>): DrawingStyle | undefined {
  const { glowColor } = entity.visual;
  if (!glowColor) return undefined;
  const { scaledGlowPx: blur, scaledBorderRadius: radius } = geometry;
  // A drop shadow follows the visible pixels, whereas a box shadow would trace the rectangle
  // around a cut-out shape. The filter takes half the blur: a glow of 20 becomes 10px here and
  // stays 20px for the box shadow.
  if (['image', 'polygon', 'lottie', 'pag'].includes(entity.type))
    return { filter: `drop-shadow(0 0 ${blur / 2}px ${glowColor})` };
  return { borderRadius: `${radius}px`, boxShadow: `0 0 ${blur}px ${glowColor}` };
}

export function drawButton(look: StickerLook, hovered = false): Drawing {
  const { paint, text, mediaUrl, resources } = look;
  // The font size is worked out first and replaces the geometry's own, so the button's styles are
  // built with the adjusted one.
  const geometry = { ...look.geometry, scaledFontSize: readableFontSize(look, 0.85) };
  const { borderAssetId = '' } = paint;
  // If the id is not found among the resources, it is itself used as the URL. An empty id stays
  // empty and gives no border picture.
  const borderImageUrl = borderAssetId && (resolveAssetUrl(resources, 'images', borderAssetId) || borderAssetId);
  const css = stageButtonVisualCss({ ...geometry, visual: paint, bgImageUrl: mediaUrl, borderImageUrl, hovered });
  // `data-room` repeats the text's greatest height as an attribute, next to the style that applies
  // it.
  const words = { ...div('stage-entity-text', css.text, text), attrs: { 'data-room': css.text.maxHeight } };
  return div('stage-entity-button', css.frame, div('stage-entity-button-inner', css.inner, words));
}

/**
 * The common frame of pictures, films and animations. The order of the spreads matters: a key in
 * `fill` overrides the radius or border, and the blur styles override both.
 */
function framed({ geometry, paint }: StickerLook, fill: DrawingStyle, ...content: Drawing[]): Drawing {
  const style = {
    borderRadius: `${geometry.scaledBorderRadius}px`,
    border: borderCss(geometry.scaledBorderWidth, paint.borderColor),
    ...fill,
    ...stageBlurCss(geometry.blurPx),
  };
  return div('stage-entity-image', style, ...content);
}

/**
 * The configured colour decides whether there is a fill and `paint` gives its present shade. A
 * motion that changes the painted colour therefore cannot add a background to a sticker that has
 * none.
 */
const colorFill = ({ entity, paint }: StickerLook): DrawingStyle =>
  isPainted(entity.visual.backgroundColor) ? { backgroundColor: paint.backgroundColor } : {};

/**
 * Stricter than `colorFill`: a background type of `none` switches the fill off even if a colour is
 * still set.
 */
export const hasBackgroundFill = ({ visual }: StageEntity): boolean =>
  visual.backgroundType !== 'none' && isPainted(visual.backgroundColor);

export function drawImage(look: StickerLook): Drawing {
  const { entity, geometry, mediaUrl, paint } = look;
  const gradient = `linear-gradient(${paint.gradientAngle}deg, ${paint.backgroundColor}, ${paint.gradientColorEnd})`;
  // A gradient also depends on `hasBackgroundFill`, so it appears only if the configured
  // background colour is a painted one.
  const color = paint.backgroundType === 'gradient' ? { backgroundImage: gradient } : colorFill(look);
  const fill = hasBackgroundFill(entity) ? color : {};
  if (!mediaUrl) return framed(look, fill);
  // An empty fit means `contain`. Nine-slice pictures cannot be fitted by an `img`, so they are
  // drawn through the styles of a `div`.
  if (paint.imageFit !== 'nine_slice')
    return framed(look, fill, picture(mediaUrl, entity, paint.imageFit || 'contain'));
  return framed(look, fill, div('stage-entity-picture', nineSliceCss(paint, geometry.visualScale, mediaUrl)));
}

/** Draws a video sticker. The page starts and stops the film. */
export function drawVideo(look: StickerLook): Drawing {
  const { entity, mediaUrl, posterUrl } = look;
  // The defaults replace only undefined settings, so an explicit `false` for `muted` or `loop` is
  // kept. Browsers commonly refuse to start a film with sound before the user has acted.
  const { fit: objectFit = 'cover', muted = true, loop = true } = entity.video ?? {};
  const fill = hasBackgroundFill(entity) ? colorFill(look) : {};
  // Without a film the poster stands in as a still picture with the same fit, and without both
  // only the frame remains.
  if (!mediaUrl) return posterUrl ? framed(look, fill, picture(posterUrl, entity, objectFit)) : framed(look, fill);
  const manner = {
    crossOrigin: 'anonymous',
    playsInline: true,
    disablePictureInPicture: true,
    preload: 'auto',
    muted,
    loop,
  };
  // An empty poster URL becomes undefined, so that no empty address is passed on as a poster.
  const attrs = { ...manner, src: mediaUrl, poster: posterUrl || undefined };
  return framed(look, fill, { tag: 'video', className: 'stage-entity-picture', attrs, style: { objectFit } });
}

/** Draws the canvas on which the page plays an animation. */
export function drawAnimation(look: StickerLook): Drawing {
  // The canvas is left without size or content here. The fill depends on the configured colour
  // alone, not on the background type.
  return framed(look, colorFill(look), { tag: 'canvas', className: 'stage-entity-picture' });
}

export function drawQte(look: StickerLook): Drawing {
  const { geometry, paint, text } = look;
  const { visualScale, scaledBorderWidth, blurPx } = geometry;
  // One colour serves the ring, the core's border, the text and the halo, so they change together.
  const color = paint.fontColor || WHITE;
  // Without a border width of its own, the ring is 3 px times the scale, rounded, and at least 2:
  // a scale of 0.3 gives 2 and a scale of 2 gives 6.
  const ring = { border: borderCss(scaledBorderWidth || Math.max(2, Math.round(3 * visualScale)), color) };
  const core = {
    backgroundColor: paint.backgroundColor || 'rgba(24, 24, 27, 0.85)',
    border: borderCss(1, color),
    color,
    fontSize: `${readableFontSize(look, 0.6)}px`,
    boxShadow: `0 0 ${Math.round(10 * visualScale)}px ${color}`,
  };
  return div(
    'stage-entity-qte',
    stageBlurCss(blurPx),
    div('stage-entity-qte-ring', ring),
    div('stage-entity-qte-core', core, label(text || 'TAP')),
  );
}

export function drawCounter(look: StickerLook): Drawing {
  const { geometry, paint, text } = look;
  const { visualScale, scaledBorderRadius, scaledBorderWidth, blurPx } = geometry;
  // Pixel constants are multiplied by the scale, so at 0.5 the padding is 1px 4px. A radius of 0
  // counts as unset and becomes 12 px times the scale. `--glass` is a custom property and takes
  // effect only where a style rule reads it; it holds the sticker's own blur, or 6px without one.
  const style = {
    justifyContent: FLEX_ENDS[paint.textAlign] ?? 'center',
    padding: `${Math.round(2 * visualScale)}px ${Math.round(8 * visualScale)}px`,
    backgroundColor: paint.backgroundColor || 'rgba(24, 24, 27, 0.75)',
    color: paint.fontColor || WHITE,
    fontSize: `${readableFontSize(look, 0.85, 1)}px`,
    fontWeight: FONT_WEIGHTS[paint.fontWeight] ?? '500',
    borderRadius: `${scaledBorderRadius || Math.round(12 * visualScale)}px`,
    border:
      scaledBorderWidth > 0 ? borderCss(scaledBorderWidth, paint.borderColor) : '1px solid rgba(255, 255, 255, 0.15)',
    filter: blurPx > 0 ? `blur(${blurPx}px)` : undefined,
    '--glass': `blur(${blurPx > 0 ? blurPx : 6}px)`,
  };
  return div('stage-entity-counter', style, label(text));
}

/**
 * Stacks three layers: the track, an inner box that holds the fill, and the border. The border
 * comes last so that it lies over the others.
 */
export function drawProgress({ entity, geometry, paint, mediaUrl, ratio, resources }: StickerLook): Drawing {
  const { pixelW, pixelH, scaledBorderWidth, scaledBorderRadius, visualScale, blurPx } = geometry;
  const { direction = 'left_to_right', fillAssetId = '', fillColor = '' } = entity.progress ?? {};
  // One call yields the border and both radii, which keeps the corners of the inner box matched to
  // those of the outer one.
  const shape = computeStageProgressVisualGeometry(pixelW, pixelH, scaledBorderWidth, scaledBorderRadius);
  const borderRadius = `${shape.outerRadius}px`;
  // A picture on the fill is stretched with it.
  const area = Object.entries(resolveStageProgressFillGeometry(direction, ratio));
  const fillUrl = resolveAssetUrl(resources, 'images', fillAssetId);
  // The fill geometry's keys serve as CSS properties and its shares become percentages, so 0.25 is
  // written as `25%`. The fill's own colour goes before the font colour, and white is the last
  // resort.
  const fill = {
    ...Object.fromEntries(area.map(([side, share]) => [side, `${share * 100}%`])),
    backgroundColor: fillColor || paint.fontColor || WHITE,
    ...(fillUrl && { backgroundImage: cssUrl(fillUrl), backgroundSize: '100% 100%' }),
  };
  // Inset by the border's width, so the fill is measured from the inside of the border.
  const inner = { inset: `${shape.border}px`, borderRadius: `${shape.innerRadius}px` };
  const bar = div(
    'stage-entity-progress',
    { borderRadius, ...stageBlurCss(blurPx) },
    div('stage-entity-progress-track', {
      ...resolveStageProgressTrackStyle(paint, mediaUrl, visualScale, pixelW, pixelH),
    }),
    div('stage-entity-progress-inner', inner, div('stage-entity-progress-fill', fill)),
    div('stage-entity-progress-border', { borderRadius, border: borderCss(shape.border, paint.borderColor) }),
  );
  // The ratio of 0 to 1 is scaled to the announced range: 0.4 is reported as 40 out of 100.
  return {
    ...bar,
    attrs: { role: 'progressbar', 'aria-valuenow': ratio * 100, 'aria-valuemin': 0, 'aria-valuemax': 100 },
  };
}

/** How often the glow of a moving polygon is drawn anew, instead of at each frame. */
export const GLOW_STEP_SEC = 0.08;

/** The state of a polygon at a time of the stage, always with at least three points. */
export function polygonStateAt({ polygonConfig }: StageEntity, timeSec: number): PolygonState {
  // Fewer than three points enclose no area, so the default shape is used instead.
  const still = polygonConfig && polygonConfig.points.length >= 3 ? polygonConfig.points : DEFAULT_STAGE_POLYGON_POINTS;
  const state = interpolatePolygonKeyframes(polygonConfig?.keyframes, timeSec, still);
  // Keyframes can also bring too few points. Then only the points are replaced, while visibility
  // and opacity still follow the keyframes.
  return state.points.length >= 3 ? state : { ...state, points: still };
}

/** Draws a polygon without its glow, which the page lays over it. */
export function drawPolygon(look: StickerLook, { visible, opacity, points }: PolygonState): Drawing {
  const { entity, geometry, paint, mediaUrl } = look;
  // Polygons know only three fits, so any other setting, `nine_slice` included, becomes `cover`.
  const fit = paint.imageFit === 'fill' || paint.imageFit === 'contain' ? paint.imageFit : 'cover';
  // The outline's 100 by 100 view box is stretched to the sticker's shape. `non-scaling-stroke`
  // keeps the line equally thick on all sides despite that.
  const stroke = {
    points: pointsToSvgPolygonString(points),
    fill: 'none',
    stroke: paint.borderColor || 'rgba(255, 255, 255, 0.4)',
    'stroke-width': geometry.scaledBorderWidth,
    'vector-effect': 'non-scaling-stroke',
    'stroke-linejoin': 'round',
    'stroke-linecap': 'round',
  };
  const outline: Drawing = {
    tag: 'svg',
    className: 'stage-polygon-outline',
    attrs: { viewBox: '0 0 100 100', preserveAspectRatio: 'none' },
    children: [{ tag: 'polygon', attrs: stroke }],
  };
  // The clip applies to the colour, the picture and the outline alike. As a stroke is centred on
  // its path, the half outside the shape is cut off. The outline follows the picture so that it is
  // painted over it.
  const surface = div(
    'stage-polygon-surface',
    {
      ...colorFill(look),
      clipPath: pointsToClipPath(points),
      filter: geometry.blurPx > 0 ? `blur(${geometry.blurPx}px)` : undefined,
    },
    ...(mediaUrl ? [picture(mediaUrl, entity, fit)] : []),
    ...(paint.borderWidth > 0 ? [outline] : []),
  );
  // A hidden polygon keeps its element and its place in the tree, so showing it again changes only
  // a style.
  return div('stage-entity-polygon-root', { visibility: visible ? undefined : 'hidden', opacity }, surface);
}
