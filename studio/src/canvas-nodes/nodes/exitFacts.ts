/** What a branch asks for and what it changes, in a few characters each. */
import type { PloqCondition, PloqVariableEffect } from '#schema';
import type { InteractionNodeData } from '../graph/model.ts';

export interface VariableNames {
  nameOf: (variableName: string) => string;
  isProp: (variableName: string) => boolean;
}

/** The stage's own variables come before those of the work with the same name. */
export function collectVariableNames({
  stage,
  variables,
}: Pick<InteractionNodeData, 'stage' | 'variables'>): VariableNames {
  const props = variables?.props ?? [];
  const names = new Map<string, string>();
  const add = (key: string, name: string | undefined) => name && !names.has(key) && names.set(key, name);
  for (const { name, label, description } of stage?.localVariables ?? []) add(name, label || description || name);
  for (const { name, displayName } of variables?.importantInfo ?? []) add(name, displayName);
  for (const { id, name } of props) add(id, name);
  const propIds = new Set(props.map(({ id }) => id));
  return { nameOf: (name) => names.get(name) ?? name, isProp: (name) => propIds.has(name) };
}

const isTrue = (value: unknown): boolean => value === true || value === 'true';

interface Words {
  owned: string;
  notOwned: string;
  gain: string;
  lose: string;
}

export function describeCondition(
  { variableName, operator, value }: PloqCondition,
  { nameOf, isProp }: VariableNames,
  words: Words,
): string {
  const name = nameOf(variableName);
  if (isProp(variableName)) return `${name} : ${isTrue(value) ? words.owned : words.notOwned}`;
  return `${name} ${operator === '==' ? '=' : operator}${value ?? ''}`;
}

const EFFECT_SIGNS: Partial<Record<PloqVariableEffect['operator'], string>> = { '=': ' =', '*': '×', '/': '÷' };

export function describeEffect(
  { variableName, operator, value }: PloqVariableEffect,
  { nameOf, isProp }: VariableNames,
  words: Words,
): string {
  const name = nameOf(variableName);
  if (isProp(variableName)) return `${isTrue(value) ? words.gain : words.lose}${name}`;
  // A negative number brings its own sign.
  const sign = operator === '+' && Number(value) < 0 ? '' : (EFFECT_SIGNS[operator] ?? operator);
  return `${name}${sign}${value ?? ''}`;
}
