import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';
import { clampedNumber, VariableValueSchema } from './reading.ts';
import { PloqButtonConfigSchema } from './star-map.ts';

/** The toast that pops up when a variable or prop changes. */
export const PloqChangeToastSchema = z.object({
  enabled: z.boolean().default(false),
  /** Empty falls back to the icon of the variable or prop. */
  iconAssetId: z.string().default(''),
  side: z.enum(['left', 'right']).default('right'),
  durationMs: clampedNumber(500, 8000, { int: true }).default(2000),
  /** With the placeholders "{name}" and "{delta}"; empty selects the built-in wording. */
  textTemplate: z.string().default(''),
});
export type PloqChangeToast = z.infer<typeof PloqChangeToastSchema>;

const RawPloqVariableSchema = z.object({
  /** The key in conditions, effects and the story state. */
  name: z.string(),
  displayName: z.string(),
  /** The type of this value is the variable's type. */
  initialValue: VariableValueSchema,
  /** The bounds hold for numbers only. */
  min: z.number().optional(),
  max: z.number().optional(),
  description: z.string().default(''),
  iconAssetId: z.string().default(''),
  changeToast: PloqChangeToastSchema.optional(),
});

/** A story variable. Older formats are converted. */
export const PloqVariableSchema = z.preprocess(migrateVariable, RawPloqVariableSchema);
export type PloqVariable = z.infer<typeof PloqVariableSchema>;

/** Converts variables of older works, which had other field names and stored every value as text next to its type. */
function migrateVariable(raw: unknown): unknown {
  if (!isPlainObject(raw)) return raw;
  const { displayName, initialValue = raw.defaultValue, label, type } = raw;
  return {
    ...raw,
    displayName: displayName === undefined && typeof label === 'string' ? label : displayName,
    initialValue: typeof initialValue === 'string' ? typedValue(initialValue, type) : initialValue,
  };
}

function typedValue(text: string, type: unknown): string | number | boolean {
  if (type === 'number' && Number.isFinite(Number(text))) return Number(text);
  if (type === 'boolean' && (text === 'true' || text === 'false')) return text === 'true';
  return text;
}

/** A prop or clue that the viewer can hold. */
export const PloqPropSchema = z.object({
  /** The key in conditions, effects and the story state. */
  id: z.string(),
  name: z.string(),
  description: z.string().default(''),
  defaultValue: VariableValueSchema,
  iconAssetId: z.string().default(''),
  /** If true, the viewer keeps a found prop after a jump back or a new start of the chapter. */
  isPersistent: z.boolean().default(true),
  /** Shown when the viewer looks at the prop closely. */
  detailAssetId: z.string().default(''),
  category: z.enum(['item', 'physical', 'testimony', 'timeline']).default('item'),
  relatedCharacters: z.array(z.string()).default([]),
  changeToast: PloqChangeToastSchema.optional(),
});
export type PloqProp = z.infer<typeof PloqPropSchema>;

export const PloqVariablesFileSchema = z.object({
  importantInfo: z.array(PloqVariableSchema),
  props: z.array(PloqPropSchema),
  changeToastDefaults: PloqChangeToastSchema.optional(),
  starMap: PloqButtonConfigSchema.prefault({ name: '探索进度' }),
});
export type PloqVariablesFile = z.infer<typeof PloqVariablesFileSchema>;
