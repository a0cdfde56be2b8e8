/** Ending screens. Presentations call the good ending "completion"; `endingType` and stages call it "victory". */
import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';
import { normalizeUniversalStageData } from '../normalizers/stageNormalizer.ts';
import { clampedNumber } from './reading.ts';
import { UniversalStageDataSchema } from './stage.ts';

export const PloqThemeNodeTypeSchema = z.enum(['interaction', 'ending']);
export type PloqThemeNodeType = z.infer<typeof PloqThemeNodeTypeSchema>;

/** The look and texts of an ending screen. Empty texts mean the default ones. */
export const EndingThemePresentationSchema = z.object({
  headline: z.string().default(''),
  subtext: z.string().default(''),
  backgroundType: z.enum(['color', 'image']).default('color'),
  backgroundColor: z.string().default('#000000'),
  backgroundAssetId: z.string().default(''),
  backgroundOpacity: clampedNumber(0, 1).default(0.75),
  backgroundScaleMode: z.enum(['cover', 'contain']).default('cover'),
  buttons: z.array(z.string()).default([]),
});
export type EndingThemePresentation = z.infer<typeof EndingThemePresentationSchema>;

/**
 * Both variants must be present, though either may be an empty object, whose fields then take
 * their defaults.
 */
export const EndingThemeSchema = z.object({
  failure: EndingThemePresentationSchema,
  completion: EndingThemePresentationSchema,
});
export type EndingTheme = z.infer<typeof EndingThemeSchema>;

/**
 * Built once when the module loads, so importers share this object and must not change it.
 */
export const DEFAULT_ENDING_THEME: EndingTheme = EndingThemeSchema.parse({ failure: {}, completion: {} });

/** Stages that replace a whole ending screen. Even an empty stage does. */
export const ThemeEndingStagesSchema = z.object({
  victory: UniversalStageDataSchema.optional(),
  failure: UniversalStageDataSchema.optional(),
});

/**
 * Both tables of texts below are records over this type, so a new variant won't compile until each
 * has an entry.
 */
export type EndingCopyVariant = keyof EndingTheme;

/**
 * Holds either dictionary keys or finished texts, depending on where it is used.
 */
export interface EndingCopy {
  headline: string;
  subtext: string;
  buttons: string[];
}

/** Dictionary keys of the default texts. */
export const ENDING_COPY_KEYS: Record<EndingCopyVariant, EndingCopy> = {
  failure: {
    headline: 'ending.failure.headline',
    subtext: 'ending.failure.subtext',
    buttons: ['ending.failure.retry', 'ending.failure.chapters'],
  },
  completion: {
    headline: 'ending.completion.headline',
    subtext: 'ending.completion.subtext',
    buttons: ['ending.completion.chapters'],
  },
};

/**
 * Works field by field, so an author can replace the headline alone and keep the default subtext
 * and buttons.
 */
export function resolveEndingCopy(
  variant: EndingCopyVariant,
  presentation: Partial<EndingThemePresentation> | null | undefined,
  translate: (key: string) => string,
): EndingCopy {
  const keys = ENDING_COPY_KEYS[variant];
  // `||` matters here: an empty stored text must fall through to the dictionary, which `??` would
  // not do. The buttons are counted by the keys, not by the author's list. For a failure, ['',
  // 'Map', 'Extra'] gives the translated first label and "Map".
  return {
    headline: presentation?.headline || translate(keys.headline),
    subtext: presentation?.subtext || translate(keys.subtext),
    buttons: keys.buttons.map((key, position) => presentation?.buttons?.[position] || translate(key)),
  };
}

/** Built-in texts that older versions stored as if the author had written them. */
const LEGACY_COPY: Record<EndingCopyVariant, { headlines: string[]; subtexts: string[]; buttons: string[] }> = {
  failure: {
    headlines: ['命 理 闭 合'],
    subtexts: ['很遗憾，你在这个抉择中迷失了方向。要折返旧时光，改变这无言的结局吗？'],
    buttons: ['时光折返', '微观局势'],
  },
  completion: {
    headlines: ['剧 终'],
    subtexts: ['恭喜通过。命运轨迹已被你完整走过。', '恭喜通过。命运的轨迹已被你完整走过。'],
    buttons: ['查看章节'],
  },
};

/** Removes old built-in texts from a stored presentation, so that today's default texts show. */
function normalizePresentation(variant: EndingCopyVariant, raw: unknown): unknown {
  // Anything but a plain object is handed back as it came, for the schema to judge.
  if (!isPlainObject(raw)) return raw;
  const legacy = LEGACY_COPY[variant];
  // A shallow copy keeps the stored object unchanged. The comparisons below read `raw`.
  const presentation = { ...raw };
  // Only an exact match is cleared, so a default that the author edited stays. An absent headline
  // matches nothing, and no key is added for it.
  if (legacy.headlines.some((text) => text === raw.headline)) presentation.headline = '';
  if (legacy.subtexts.some((text) => text === raw.subtext)) presentation.subtext = '';
  if (Array.isArray(raw.buttons)) {
    // A label counts as old only at its own position. The failure list ['时光折返', '去别处'] becomes
    // ['', '去别处'], and the empty text keeps its place because `resolveEndingCopy` pairs labels
    // with keys by position.
    const buttons = raw.buttons.map((text: unknown, position) => (text === legacy.buttons[position] ? '' : text));
    // If nothing of the author's is left, the list shrinks to the schema's default, an empty one.
    presentation.buttons = buttons.every((text) => text === '') ? [] : buttons;
  }
  return presentation;
}

/**
 * The result is still unchecked data: only old texts are removed, and unknown keys or wrong types
 * pass through.
 */
export function normalizeEndingTheme(raw: unknown): unknown {
  if (!isPlainObject(raw)) return raw;
  const theme = { ...raw };
  // The test for undefined keeps an absent variant absent. A null goes through and comes back as
  // null.
  if (raw.failure !== undefined) theme.failure = normalizePresentation('failure', raw.failure);
  if (raw.completion !== undefined) theme.completion = normalizePresentation('completion', raw.completion);
  return theme;
}

export function normalizeEndingStages(raw: unknown): unknown {
  if (!isPlainObject(raw)) return raw;
  const stages = { ...raw };
  // Only plain objects are normalized. A null or otherwise malformed stage is copied over as it
  // is, and an absent one stays absent.
  if (isPlainObject(raw.victory)) stages.victory = normalizeUniversalStageData(raw.victory);
  if (isPlainObject(raw.failure)) stages.failure = normalizeUniversalStageData(raw.failure);
  return stages;
}
