/** Turns the values that the player reports into the rows of the monitor. */
import { clamp } from '#core';
import type { PloqSnapshot, VariableValue } from '#schema';
import type { RuntimeState } from '#studio/registries/signals/runtimeState.ts';

type Values = RuntimeState['variables'];

export interface VariableReading {
  key: string;
  label: string;
  isLocal: boolean;
  text: string;
  meter: 'number' | 'boolean' | 'string';
  /** How full the bar is, from 0 to 100; for a boolean, 0 or 100. Undefined for texts and numbers without a range. */
  level: number | undefined;
}

/**
 * The first key that is present wins, in the order given. Only own keys count: a variable named
 * `constructor` would otherwise read the function that the object inherits.
 */
const readFirst = (values: Values, ...keys: string[]): VariableValue | undefined =>
  keys.filter((key) => Object.hasOwn(values, key)).map((key) => values[key])[0];

export const isPropHeld = (values: Values, id: string): boolean => readFirst(values, id) === true;

const narrowType = (value: unknown) =>
  typeof value === 'number' ? 'number' : typeof value === 'boolean' ? 'boolean' : 'string';

/**
 * The declared initial value fixes the kind of meter, so it stays the same whatever the player
 * reports. With a range of 0 to 100, a value of 150 gives a share of 1.5 and a level clamped to
 * 100. A range without width is turned away before the division.
 */
function gauge(current: VariableValue | undefined, initial: VariableValue, min = 0, max?: number) {
  const meter = narrowType(initial);
  const text = String(current ?? initial);
  if (meter === 'boolean') return { meter, text, level: current === true ? 100 : 0 } as const;
  if (meter === 'string' || max === undefined || max <= min) return { meter, text, level: undefined } as const;
  const share = ((typeof current === 'number' ? current : 0) - min) / (max - min);
  return { meter, text, level: clamp(share * 100, 0, 100) } as const;
}

/** The story's variables as declared, then those of the stage that is running. */
export function readVariables({ importantInfo, props }: PloqSnapshot['variables'], values: Values): VariableReading[] {
  // Prop ids count as declared too, or a reported prop would show up among the stage's own
  // variables.
  const declared = new Set([...importantInfo.map(({ name }) => name), ...props.map(({ id }) => id)]);
  // `local:` always means the stage. A bare key does so only if nothing declares it: `score` is
  // local, `flat` is not.
  const isLocal = (key: string) => key.startsWith('local:') || !(key.startsWith('global:') || declared.has(key));
  // Dropping the prefix inside a set merges `score` and `local:score` into one row.
  const locals = new Set(Object.keys(values).flatMap((key) => (isLocal(key) ? [key.replace(/^local:/, '')] : [])));
  return [
    ...importantInfo.map(({ name, displayName, initialValue, min, max }) => ({
      key: `global:${name}`,
      label: displayName || name,
      isLocal: false,
      ...gauge(readFirst(values, name, `global:${name}`), initialValue, min, max),
    })),
    ...[...locals].map((name) => {
      // The stage declares no initial value or range, so the value itself decides the meter, and a
      // number gets no level.
      const value = readFirst(values, `local:${name}`, name);
      return { key: `local:${name}`, label: name, isLocal: true, ...gauge(value, value ?? 0) };
    }),
  ];
}
