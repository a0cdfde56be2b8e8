/** Node themes: how interaction nodes and ending screens look and sound. One theme of each node type is active. */
import { z } from 'zod';
import { BackgroundMusicSchema } from './background-music.ts';
import { CinematicFxSchema } from './cinematic-fx.ts';
import {
  DEFAULT_ENDING_THEME,
  EndingThemeSchema,
  type PloqThemeNodeType,
  PloqThemeNodeTypeSchema,
  ThemeEndingStagesSchema,
} from './ending.ts';
import {
  DEFAULT_INTERACTION_LAYOUT,
  type InteractionLayout,
  InteractionLayoutSchema,
  OPTION_STYLE_FIELDS,
  type OptionLayoutChoice,
  type OptionStyle,
  resolveInteractionLayout,
} from './interaction-layout.ts';
import { type StageEntity, type StageTransform, type StageVisualConfig, StageVisualConfigSchema } from './stage.ts';

export const PloqThemeSchema = z.object({
  id: z.string(),
  name: z.string(),
  nodeType: PloqThemeNodeTypeSchema.default('interaction'),
  /** A basic theme that cannot be deleted. */
  isProtected: z.boolean().default(false),
  isActive: z.boolean().default(false),
  layout: InteractionLayoutSchema.prefault(DEFAULT_INTERACTION_LAYOUT),
  bgm: BackgroundMusicSchema.prefault({}),
  fx: CinematicFxSchema.optional(),
  ending: EndingThemeSchema.prefault(DEFAULT_ENDING_THEME),
  endingStage: ThemeEndingStagesSchema.optional(),
});
export type PloqTheme = z.infer<typeof PloqThemeSchema>;

export function createDefaultThemes(): PloqTheme[] {
  const basic = { isProtected: true, isActive: true };
  return [
    PloqThemeSchema.parse({ ...basic, id: 'basic-interaction', name: '交互节点基础主题', nodeType: 'interaction' }),
    PloqThemeSchema.parse({ ...basic, id: 'basic-ending', name: '结局基础主题', nodeType: 'ending' }),
  ];
}

type Themes = readonly PloqTheme[] | null | undefined;
type Layout = InteractionLayout | null | undefined;

/** Finds the active theme for a type of node: the first one marked active, else the first of that type. */
export function resolveActiveTheme(themes: Themes, nodeType: PloqThemeNodeType = 'interaction'): PloqTheme | undefined {
  // While a work is being opened, the themes may not be validated yet, so the list and its entries may be anything.
  const group = Array.isArray(themes) ? (themes as PloqTheme[]).filter((theme) => theme?.nodeType === nodeType) : [];
  return group.find((theme) => theme.isActive === true) ?? group[0];
}

/** Converts a layout's option style into the look of a stage button. */
export function buttonVisualFromLayout(layout?: Layout, text = ''): StageVisualConfig {
  const style = layout ?? DEFAULT_INTERACTION_LAYOUT;
  const hasImage = style.optionShowBackground && style.optionBackgroundImage !== '';
  const border = style.optionShowBorder;
  const shadow = style.optionShowShadow;
  return StageVisualConfigSchema.parse({
    text,
    fontSize: style.optionFontSize,
    fontColor: style.optionTextColor,
    fontWeight: 'medium',
    textAlign: style.optionTextAlign,
    lineClamp: style.optionLineClamp,
    padding: style.optionPadding,
    backgroundType: !style.optionShowBackground ? 'none' : hasImage ? 'image' : 'color',
    backgroundColor: style.optionBackgroundColor,
    gradientColorEnd: style.optionBackgroundColor,
    backgroundAssetId: hasImage ? style.optionBackgroundImage : '',
    backgroundFit: style.optionBgFit,
    imageFit: style.optionBgFit === 'contain' || style.optionBgFit === 'fill' ? style.optionBgFit : 'cover',
    borderRadius: style.optionRadius,
    borderWidth: border ? style.optionBorderWidth : 0,
    borderColor: style.optionBorderColor,
    borderAssetId: border ? style.optionBorderImage : '',
    borderSlice: style.optionBorderSlice,
    shadowColor: shadow ? style.optionShadowColor : '',
    shadowBlur: shadow ? style.optionShadowBlur : 0,
    shadowX: shadow ? style.optionShadowOffsetX : 0,
    shadowY: shadow ? style.optionShadowOffsetY : 0,
    hoverBorderColor: border ? style.optionHoverBorderColor : '',
    hoverShadowColor: style.optionHoverShadowColor,
    hoverShadowBlur: style.optionHoverShadowBlur,
    clickSoundAssetId: style.optionClickSound,
    normalizeVisual: true,
  });
}

export function buttonVisualFromThemes(themes: Themes, text = ''): StageVisualConfig {
  return buttonVisualFromLayout(resolveActiveTheme(themes)?.layout, text);
}

export function buttonVisualFromOptionLayout(parent: Layout, option: OptionLayoutChoice, text: string) {
  return buttonVisualFromLayout(resolveInteractionLayout(parent, option), text);
}

export type ButtonSize = Pick<StageTransform, 'w' | 'h' | 'lockAspectRatio' | 'fixedSize'>;

/** Dividing a button's width and height in pixels by this number gives fractions. */
const REFERENCE_PIXELS = 1080;

export function buttonSizeFromLayout(layout?: Layout): ButtonSize {
  const { optionWidth, optionHeight } = layout ?? DEFAULT_INTERACTION_LAYOUT;
  const width = optionWidth > 0 ? optionWidth : 0;
  const height = optionHeight > 0 ? optionHeight : 0;
  const isFixed = width > 0 && height > 0;
  return {
    w: width > 0 ? Math.min(1, width / REFERENCE_PIXELS) : 0.16,
    h: height > 0 ? Math.min(1, height / REFERENCE_PIXELS) : 0.06,
    lockAspectRatio: !isFixed,
    ...(isFixed && { fixedSize: { width, height } }),
  };
}

export function buttonSizeFromThemes(themes: Themes): ButtonSize {
  return buttonSizeFromLayout(resolveActiveTheme(themes)?.layout);
}

/** Sets the theme's button size on all stickers that the theme places. */
export function applyStickerSizeInheritance(entities: readonly StageEntity[], themeLayout?: Layout): StageEntity[] {
  const size = buttonSizeFromLayout(themeLayout);
  return entities.map((entity) =>
    entity.layoutMode === 'layout' ? { ...entity, transform: { ...entity.transform, ...size } } : entity,
  );
}

type StickerStyle = Pick<StageEntity, 'styleInherit'> & { visual?: Partial<StageVisualConfig> | undefined };

/** Finds a sticker's look. With `styleInherit` it is the theme's button style with the sticker's text and sound. */
export function resolveStickerVisual(entity: StickerStyle, themeLayout?: Layout): StageVisualConfig {
  const own = entity.visual ?? {};
  if (entity.styleInherit !== true) return StageVisualConfigSchema.parse(own);
  const visual = buttonVisualFromLayout(themeLayout, own.text);
  return { ...visual, clickSoundAssetId: own.clickSoundAssetId ?? visual.clickSoundAssetId };
}

/** Applies an edit to a sticker's present look, so that the sticker no longer needs the theme. */
export function detachStickerVisual(
  entity: StickerStyle,
  edit: Partial<StageVisualConfig>,
  themeLayout?: Layout,
): StageVisualConfig {
  return StageVisualConfigSchema.parse({ ...resolveStickerVisual(entity, themeLayout), ...edit });
}

export function canOverwriteButtonTheme(theme: PloqTheme | null | undefined): theme is PloqTheme {
  return theme?.nodeType === 'interaction';
}

/** Copies a sticker's look into a theme's layout, as its button style. */
export function overwriteThemeButtonStyle(layout: InteractionLayout, visual: StageVisualConfig): InteractionLayout {
  const fit = visual.backgroundFit ?? visual.imageFit;
  return {
    ...layout,
    optionFontSize: visual.fontSize,
    optionTextColor: visual.fontColor,
    optionTextAlign: visual.textAlign,
    optionLineClamp: visual.lineClamp ?? 0,
    optionPadding: visual.padding ?? 8,
    optionShowBackground: visual.backgroundType !== 'none',
    optionBackgroundColor: visual.backgroundColor,
    optionBackgroundImage: visual.backgroundType === 'image' ? visual.backgroundAssetId : '',
    optionBgFit: fit === 'contain' || fit === 'fill' || fit === 'repeat' ? fit : 'cover',
    optionRadius: visual.borderRadius,
    optionShowBorder: visual.borderWidth > 0,
    optionBorderWidth: visual.borderWidth,
    optionBorderColor: visual.borderColor,
    optionBorderImage: visual.borderAssetId ?? '',
    optionBorderSlice: visual.borderSlice ?? 0,
    optionShowShadow: Boolean(visual.shadowBlur),
    optionShadowBlur: visual.shadowBlur ?? 12,
    optionShadowColor: visual.shadowColor || 'rgba(0, 0, 0, 0.3)',
    optionShadowOffsetX: visual.shadowX ?? 0,
    optionShadowOffsetY: visual.shadowY ?? 4,
    optionHoverBorderColor: visual.hoverBorderColor ?? '#3b82f6',
    optionHoverShadowBlur: visual.hoverShadowBlur ?? 0,
    optionHoverShadowColor: visual.hoverShadowColor ?? 'rgba(59, 130, 246, 0.6)',
  };
}

/** Extracts the option style of a layout, which older works store in each advanced button. */
export function createAdvancedButtonStyleFromLayout(layout: InteractionLayout): OptionStyle {
  return Object.fromEntries(OPTION_STYLE_FIELDS.map((field) => [field, layout[field]])) as unknown as OptionStyle;
}
