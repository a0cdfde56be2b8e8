import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';
import { clampedNumber, freeMap } from './reading.ts';

const ScaleModeSchema = z.enum(['cover', 'contain']);
const OrientationSchema = z.enum(['horizontal', 'vertical']);
/** Icon: the built-in glyph; button: a text button; texture: an image of the work. */
const ButtonModeSchema = z.enum(['icon', 'button', 'texture']);

const StarChartNodePositionSchema = z.object({
  x: z.number(),
  y: z.number(),
  pinned: z.boolean().optional(),
});

const StarChartEdgeAnnotationSchema = z.object({
  customLabel: z.string().optional(),
  conditionBadge: z.string().optional(),
  waypoints: z.array(z.object({ x: z.number(), y: z.number() })).optional(),
});

/** A framed area of the chart. */
const StarChartRegionSchema = z.object({
  id: z.string(),
  title: z.string(),
  description: z.string().optional(),
  color: z.string().default('rgba(255,255,255,0.04)'),
  borderColor: z.string().default('rgba(255,255,255,0.12)'),
  rect: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }),
});
export type StarChartRegion = z.infer<typeof StarChartRegionSchema>;

/** A band along the chart's direction. `start` and `size` are its position and width across that direction. */
const StarChartLaneSchema = z.object({
  id: z.string(),
  title: z.string(),
  color: z.string().default('rgba(255,255,255,0.03)'),
  borderColor: z.string().default('rgba(255,255,255,0.08)'),
  start: z.number(),
  size: z.number(),
});

/** How the chart is laid out. */
const StarChartPresentationSchema = z.object({
  customLayoutEnabled: z.boolean().default(false),
  showEdgeLabels: z.boolean().default(true),
  /** The distance between the centres of neighbouring interaction dots. */
  beadGap: z.number().min(12).max(160).default(40),
  /** The distance between neighbours in one row, unless both are dots. */
  columnGap: z.number().min(0).max(200).default(24),
  rowGap: z.number().min(0).max(200).default(46),
  orientation: OrientationSchema.default('horizontal'),
  chartStyle: z.enum(['classic', 'scroll']).default('scroll'),
  nodePositions: freeMap(StarChartNodePositionSchema).default({}),
  edgeAnnotations: freeMap(StarChartEdgeAnnotationSchema).default({}),
  regions: z.array(StarChartRegionSchema).default([]),
  lanes: z.array(StarChartLaneSchema).default([]),
});
export type StarChartPresentation = z.infer<typeof StarChartPresentationSchema>;

const RawPloqButtonConfigSchema = z.object({
  name: z.string().default(''),
  visible: z.boolean().default(true),
  width: z.number().default(30),
  height: z.number().default(30),
  iconAssetId: z.string().default(''),
  buttonMode: ButtonModeSchema.default('icon'),

  nodeWidth: z.number().default(180),
  nodeHeight: z.number().default(110),
  nodeBorderWidth: z.number().default(2),
  nodeBorderColor: z.string().default('#4f46e5'),
  nodeActiveBorderColor: z.string().default('#10b981'),

  lineWidth: z.number().default(3),
  lineColor: z.string().default('#475569'),
  lineActiveColor: z.string().default('#3b82f6'),
  lineType: z.enum(['curve', 'straight', 'orthogonal', 'polyline']).default('straight'),
  orientation: OrientationSchema.default('horizontal'),

  nodeShadowEnabled: z.boolean().default(true),
  nodeShadowBlur: z.number().default(16),
  nodeShadowSpread: z.number().default(0),
  nodeShadowOffsetX: z.number().default(0),
  nodeShadowOffsetY: z.number().default(4),
  nodeShadowColor: z.string().default('rgba(0,0,0,0.4)'),
  nodeActiveShadowColor: z.string().default('rgba(225, 29, 72, 0.4)'),
  /** Marks the viewer's current scene or interaction dot. */
  progressColor: z.string().default('#3b82f6'),

  nodeShowLabel: z.boolean().default(true),
  nodeLabelFontSize: clampedNumber(6, 72).default(11),
  nodeLabelColor: z.string().default('#f1f5f9'),
  nodePadding: clampedNumber(0, 80).default(8),

  /** The cover of unlocked scenes that have none of their own. */
  unlockedCoverAssetId: z.string().default(''),
  unlockedCoverScaleMode: ScaleModeSchema.default('cover'),

  lockedCoverAssetId: z.string().default(''),
  lockedShowLabel: z.boolean().default(false),
  lockedCoverScaleMode: ScaleModeSchema.default('cover'),
  /** Empty shows "???". */
  lockedLabel: z.string().default(''),
  lockedOverlayColor: z.string().default('rgba(0,0,0,0.4)'),
  lockedFilterGrayscale: clampedNumber(0, 1).default(0),
  /** If true, the chart is laid out without locked nodes and unexplored lines. */
  lockedHidden: z.boolean().default(true),
  lockedChapterHidden: z.boolean().default(true),

  dotUseTextureMode: z.boolean().default(false),
  dotLockedAssetId: z.string().default(''),
  dotVisitedAssetId: z.string().default(''),
  /** Empty falls back to the explored dot's texture. */
  dotCurrentAssetId: z.string().default(''),
  dotScaleMode: ScaleModeSchema.default('cover'),
  dotBorderRadius: clampedNumber(0, 60).default(9),
  dotWidth: clampedNumber(4, 200).default(18),
  dotHeight: clampedNumber(4, 200).default(18),
  dotBorderWidth: clampedNumber(0, 20).default(2),
  dotBorderColor: z.string().default('#475569'),
  dotActiveBorderColor: z.string().default('#3b82f6'),

  bgType: z.enum(['none', 'image', 'video']).default('none'),
  bgColor: z.string().default('#080c18'),
  bgScaleMode: ScaleModeSchema.default('cover'),
  bgImageAssetId: z.string().default(''),
  bgVideoAssetId: z.string().default(''),
  bgMusicAssetId: z.string().default(''),
  /** The volumes of video and music, in percent. */
  bgVideoVolume: z.number().default(0),
  bgMusicVolume: z.number().default(50),

  chapterCoverScaleMode: ScaleModeSchema.default('cover'),
  chapterContainerAspectRatio: z.enum(['1:1', '16:9', '4:3', '2:3', '9:16']).default('1:1'),
  chapterCoverTextColor: z.string().default('#f1f5f9'),
  chapterBtnText: z.string().default('章节'),
  chapterPanelTitle: z.string().default('章节大纲'),
  chapterBtnWidth: clampedNumber(10, 500).default(30),
  chapterBtnHeight: clampedNumber(10, 500).default(30),
  chapterBtnIconAssetId: z.string().default(''),
  /** Name of a built-in glyph; empty shows none. */
  chapterBtnIconName: z.string().default('mulu'),
  chapterBtnMode: ButtonModeSchema.default('icon'),

  /** Shows a rewinding layer while a jump back loads its scene. */
  seekLoadingEnabled: z.boolean().default(false),
  presentation: StarChartPresentationSchema.prefault({}),
});

/** The star map: its button and, in spite of the name, the look of chart and chapter list. Sizes are in pixels. */
export const PloqButtonConfigSchema = z.preprocess<unknown, typeof RawPloqButtonConfigSchema, StoredButtonConfig>(
  migrateDirection,
  RawPloqButtonConfigSchema,
);
export type PloqButtonConfig = z.infer<typeof PloqButtonConfigSchema>;

type StoredButtonConfig = z.input<typeof RawPloqButtonConfigSchema>;

/** Copies the chart's direction into `presentation`. Older works stored it only outside. */
function migrateDirection(raw: unknown): unknown {
  if (!isPlainObject(raw)) return raw;
  const { orientation, presentation = {} } = raw;
  if (orientation !== 'vertical' || !isPlainObject(presentation)) return raw;
  return { ...raw, presentation: { orientation, ...presentation } };
}
