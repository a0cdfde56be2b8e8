/** Look and layout of an interaction's prompt, option buttons and countdown bar. */
import { z } from 'zod';
import { isPlainObject, salvageParse } from '../normalizers/schemaSalvage.ts';
import { clampedNumber } from './reading.ts';

const InteractionTitlePositionSchema = z.enum(['top', 'center']);

const InteractionOptionsPositionSchema = z.enum(['center', 'bottom']);

const InteractionExpandDirectionSchema = z.enum(['downward', 'center-out', 'upward']);

const InteractionImageFitSchema = z.enum(['cover', 'contain', 'fill', 'repeat', 'center']);

const InteractionOptionTextAlignSchema = z.enum(['left', 'center', 'right']);

const InteractionOptionsSizingSchema = z.enum(['percent', 'px']);

const InteractionOptionsJustifySchema = z.enum([
  'flex-start',
  'center',
  'flex-end',
  'space-between',
  'space-around',
  'space-evenly',
]);

const InteractionCountdownPositionSchema = z.enum(['top', 'bottom', 'overlay-edge']);

/** Anchors a block to a horizontal line in its container, from which the block grows in `expandDirection`. */
const InteractionAnchorSchema = z.object({
  /** Percent of the container height. */
  originLine: clampedNumber(0, 100).default(100),
  expandDirection: InteractionExpandDirectionSchema.default('upward'),
  /** Pixels below the origin line. */
  offset: clampedNumber(-1000, 1000).default(0),
  align: InteractionOptionTextAlignSchema.default('center'),
});
export type InteractionAnchor = z.infer<typeof InteractionAnchorSchema>;

const AT_TOP: InteractionAnchor = { originLine: 0, expandDirection: 'downward', offset: 0, align: 'center' };
const AT_CENTER: InteractionAnchor = { originLine: 50, expandDirection: 'center-out', offset: 0, align: 'center' };
const AT_BOTTOM: InteractionAnchor = { originLine: 100, expandDirection: 'upward', offset: 0, align: 'center' };

/** Sizes are in pixels. Asset ids may be empty. */
export const InteractionLayoutSchema = z.object({
  showTitle: z.boolean().default(true),
  /** Replaced by `titleAnchor`. */
  titlePosition: InteractionTitlePositionSchema.optional(),
  titleAnchor: InteractionAnchorSchema.default(AT_TOP),
  titleFontSize: clampedNumber(8, 64).default(18),
  titleTextColor: z.string().default('#f8fafc'),
  titleTextAlign: InteractionOptionTextAlignSchema.default('center'),
  /** Replaced by `optionsAnchor`. */
  optionsPosition: InteractionOptionsPositionSchema.optional(),
  optionsAnchor: InteractionAnchorSchema.default(AT_BOTTOM),
  /** The most buttons in a row; 0 means no limit. */
  optionsPerRow: clampedNumber(0, 8, { int: true }).default(1),
  /** "px": buttons are `optionWidth` wide, or wider for long texts. "percent": the buttons of a row share the width. */
  optionsSizing: InteractionOptionsSizingSchema.default('px'),
  /** Caps the width that "percent" or a long text gives a button; 0 is no cap. */
  optionMaxWidth: clampedNumber(0, 2000).default(0),
  /** Kept for older works, but not used. */
  optionsJustify: InteractionOptionsJustifySchema.default('center'),
  hideDisabledOptions: z.boolean().default(true),
  showCountdown: z.boolean().default(true),
  countdownPosition: InteractionCountdownPositionSchema.default('bottom'),
  countdownColor: z.string().default('#f97316'),
  countdownHeight: clampedNumber(1, 200).default(1),
  countdownMargin: clampedNumber(0, 500).default(0),
  optionFontSize: z.number().default(14),
  optionTextAlign: InteractionOptionTextAlignSchema.default('center'),
  /** 0 is no limit. */
  optionLineClamp: clampedNumber(0, 100, { int: true }).default(0),
  optionMargin: clampedNumber(0, 500).default(12),
  optionWidth: clampedNumber(0, 2000).default(100),
  optionHeight: clampedNumber(0, 2000).default(40),
  optionPadding: clampedNumber(0, 500).default(8),
  optionRadius: clampedNumber(0, 2000).default(2),
  overlayPadding: clampedNumber(0, 500).default(24),
  overlayShowBackground: z.boolean().default(false),
  overlayBackgroundColor: z.string().default('#000000'),
  overlayBlur: clampedNumber(0, 200).default(4),
  optionShowBackground: z.boolean().default(true),
  optionBackgroundColor: z.string().default('#1e293b'),
  optionShowBorder: z.boolean().default(false),
  optionBorderWidth: clampedNumber(0, 100).default(0),
  optionBorderColor: z.string().default('#2a2f3a'),
  optionTextColor: z.string().default('#f1f5f9'),
  optionBackgroundImage: z.string().default(''),
  optionBgFit: InteractionImageFitSchema.default('cover'),
  /** A nine-slice image that replaces the border colour. */
  optionBorderImage: z.string().default(''),
  /** 0 means the border width. */
  optionBorderSlice: clampedNumber(0, 500).default(0),
  optionClickSound: z.string().default(''),
  optionShowShadow: z.boolean().default(false),
  optionShadowBlur: clampedNumber(0, 200).default(12),
  optionShadowColor: z.string().default('rgba(0, 0, 0, 0.3)'),
  optionShadowOffsetX: clampedNumber(-100, 100).default(0),
  optionShadowOffsetY: clampedNumber(-100, 100).default(4),
  optionHoverBorderColor: z.string().default('#3b82f6'),
  optionHoverShadowBlur: clampedNumber(0, 200).default(0),
  optionHoverShadowColor: z.string().default('rgba(59, 130, 246, 0.6)'),
});
export type InteractionLayout = z.infer<typeof InteractionLayoutSchema>;

type LayoutShape = typeof InteractionLayoutSchema.shape;
type WrittenOnly<Field> = Field extends z.ZodDefault<infer Inner> ? z.ZodOptional<Inner> : Field;

/** The fields of a layout without their defaults, since an option's own layout holds only what its author has set. */
export const InteractionLayoutOverrideSchema = z.object(
  Object.fromEntries(
    Object.entries(InteractionLayoutSchema.shape).map(([name, field]) => [
      name,
      field instanceof z.ZodDefault ? field.unwrap().optional() : field,
    ]),
  ) as { [Name in keyof LayoutShape]: WrittenOnly<LayoutShape[Name]> },
);
export type InteractionLayoutOverride = z.infer<typeof InteractionLayoutOverrideSchema>;

export const DEFAULT_INTERACTION_LAYOUT: InteractionLayout = InteractionLayoutSchema.parse({
  titlePosition: 'top',
  optionsPosition: 'bottom',
});

/** The layout fields that style an option button; its size is `optionWidth` and `optionHeight`. */
export const OPTION_STYLE_FIELDS = [
  'optionFontSize',
  'optionTextAlign',
  'optionLineClamp',
  'optionTextColor',
  'optionPadding',
  'optionRadius',
  'optionShowBackground',
  'optionBackgroundColor',
  'optionBackgroundImage',
  'optionBgFit',
  'optionShowBorder',
  'optionBorderImage',
  'optionBorderSlice',
  'optionBorderWidth',
  'optionBorderColor',
  'optionShowShadow',
  'optionShadowBlur',
  'optionShadowColor',
  'optionShadowOffsetX',
  'optionShadowOffsetY',
  'optionHoverBorderColor',
  'optionHoverShadowBlur',
  'optionHoverShadowColor',
  'optionClickSound',
] as const satisfies readonly (keyof InteractionLayout)[];
export type OptionStyle = Pick<InteractionLayout, (typeof OPTION_STYLE_FIELDS)[number]>;

export interface OptionLayoutChoice {
  inheritLayout?: boolean | undefined;
  layoutOverride?: InteractionLayoutOverride | undefined;
}

/** Fills in a layout's defaults, then applies the fields that an option sets for itself. */
export function resolveInteractionLayout(
  parent?: Partial<InteractionLayout> | null,
  option?: OptionLayoutChoice | null,
): InteractionLayout {
  const inherited = { ...DEFAULT_INTERACTION_LAYOUT, ...parent };
  if (option?.inheritLayout !== false) return inherited;
  const own = Object.entries(option.layoutOverride ?? {}).filter(([, value]) => value !== undefined);
  return { ...inherited, ...Object.fromEntries(own) };
}

export interface ResolvedInteractionAnchor extends InteractionAnchor {
  /** How far the block is shifted from its anchor point, as fractions of its own size. */
  anchorX: number;
  anchorY: number;
  /** Percent of the container width. */
  leftPct: number;
}

export function resolveInteractionAnchor(anchor?: Partial<InteractionAnchor> | null): ResolvedInteractionAnchor {
  const { originLine, offset, expandDirection = 'upward', align = 'center' } = anchor ?? {};
  return {
    originLine: typeof originLine === 'number' ? originLine : 100,
    expandDirection,
    offset: typeof offset === 'number' ? offset : 0,
    align,
    anchorY: expandDirection === 'center-out' ? -0.5 : expandDirection === 'upward' ? -1 : 0,
    anchorX: align === 'left' ? 0 : align === 'right' ? -1 : -0.5,
    leftPct: align === 'left' ? 0 : align === 'right' ? 100 : 50,
  };
}

/** Returns the CSS that places a block at its anchor. */
export function computeAnchorStyle(anchor?: Partial<InteractionAnchor> | null): Record<string, string> {
  const { originLine, offset, align, anchorX, anchorY, leftPct } = resolveInteractionAnchor(anchor);
  return {
    position: 'absolute',
    top: `calc(${originLine}% + ${offset}px)`,
    left: `${leftPct}%`,
    transform: `translate(${anchorX * 100}%, ${anchorY * 100}%)`,
    display: 'flex',
    'flex-direction': 'column',
    'align-items': align === 'left' ? 'flex-start' : align === 'right' ? 'flex-end' : 'center',
    'pointer-events': 'auto',
  };
}

/** Converts a stored layout of any version to the current format. */
export function normalizeInteractionLayout(raw: unknown): Record<string, unknown> {
  if (!isPlainObject(raw)) return {};
  const { optionsPosition, titlePosition, ...layout } = raw;
  layout.optionsAnchor ||= { ...(optionsPosition === 'center' ? AT_CENTER : AT_BOTTOM) };
  layout.titleAnchor ||= { ...(titlePosition === 'center' ? AT_CENTER : AT_TOP) };

  const { optionsPerRow, optionsSizing, optionWidth, optionMaxWidth, titleFontSize, titleTextColor } = layout;
  layout.optionsPerRow = typeof optionsPerRow === 'number' && optionsPerRow >= 0 ? Math.min(optionsPerRow, 8) : 1;
  layout.optionsSizing = optionsSizing === 'equal' || optionsSizing === 'percent' ? 'percent' : 'px';
  if (layout.optionsSizing === 'px' && !(typeof optionWidth === 'number' && optionWidth > 0)) layout.optionWidth = 100;
  if (!(typeof optionMaxWidth === 'number' && optionMaxWidth >= 0)) layout.optionMaxWidth = 0;
  if (typeof titleFontSize !== 'number') layout.titleFontSize = 18;
  if (typeof titleTextColor !== 'string' || titleTextColor === '') layout.titleTextColor = '#f8fafc';
  layout.showTitle ??= true;
  return layout;
}

/** Parses a layout. Damaged fields get their defaults. Returns undefined if there is no layout at all. */
export function readInteractionLayout(raw: unknown): InteractionLayout | undefined {
  const reading = salvageParse(InteractionLayoutSchema, raw);
  return reading.success ? reading.data : undefined;
}
