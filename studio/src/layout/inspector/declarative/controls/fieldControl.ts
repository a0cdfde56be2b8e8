import type { InspectorContext, PropertyControlSchema } from '#studio/components/inspector/schema.ts';

/** The props of every field control. */
export interface FieldControlProps {
  schema: PropertyControlSchema;
  /** The stored value, or the property's default. */
  value: unknown;
  disabled: boolean;
  onChange: (value: unknown) => void;
  context: InspectorContext;
}

const isNumber = (value: unknown) => typeof value === 'number';

/** Turns a stored value into text, to show and to compare it. */
export function asText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value as string | number | boolean);
}

/** The value if it is a number, else the default, else `otherwise`. */
export function firstNumber(value: unknown, defaultValue: unknown, otherwise: number): number {
  return [value, defaultValue].find(isNumber) ?? otherwise;
}

export function textOrDefault(value: unknown, defaultValue: unknown): string {
  return [value, defaultValue].find((text) => typeof text === 'string') ?? '';
}
