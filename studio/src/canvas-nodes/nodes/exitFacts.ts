/** Describes the conditions and effects of a branch in a few characters each. */
import { PRESENTED_PROP_VARIABLE } from '#core';
import type { PloqCondition, PloqVariableEffect } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { localVariableName } from '#studio/state/stages/localVariableName.ts';
import type { InteractionNodeData } from '../graph/model.ts';

export interface VariableNames {
  nameOf: (variableName: string) => string;
  isProp: (variableName: string) => boolean;
  /** A variable's value as text. For a presented prop this is its name, not its id. */
  textOf: (variableName: string, value: PloqCondition['value'] | undefined) => string;
}

/** Collects the names of variables and props. A stage's own variable hides one of the work with the same name. */
export function collectVariableNames({
  stage,
  variables,
}: Pick<InteractionNodeData, 'stage' | 'variables'>): VariableNames {
  const props = variables?.props ?? [];
  const names = new Map<string, string>();
  const add = (key: string, name: string | undefined) => name && !names.has(key) && names.set(key, name);
  for (const variable of stage?.localVariables ?? []) add(variable.name, localVariableName(variable));
  for (const { name, displayName } of variables?.importantInfo ?? []) add(name, displayName);
  for (const { id, name } of props) add(id, name);
  const propNames = new Map(props.map(({ id, name }) => [id, name]));
  return {
    nameOf: (name) => names.get(name) ?? name,
    isProp: (name) => propNames.has(name),
    textOf: (name, value) => {
      const text = String(value ?? '');
      if (name !== PRESENTED_PROP_VARIABLE) return text;
      return text ? (propNames.get(text) ?? text) : translate('inspector.interaction.no_item', '无');
    },
  };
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
  { nameOf, isProp, textOf }: VariableNames,
  words: Words,
): string {
  const name = nameOf(variableName);
  if (isProp(variableName)) return `${name} : ${isTrue(value) ? words.owned : words.notOwned}`;
  return `${name} ${operator === '==' ? '=' : operator}${textOf(variableName, value)}`;
}

const EFFECT_SIGNS: Partial<Record<PloqVariableEffect['operator'], string>> = { '=': ' =', '*': '×', '/': '÷' };

export function describeEffect(
  { variableName, operator, value }: PloqVariableEffect,
  { nameOf, isProp }: VariableNames,
  words: Words,
): string {
  const name = nameOf(variableName);
  if (isProp(variableName)) return `${isTrue(value) ? words.gain : words.lose}${name}`;
  // A negative number already has a sign.
  const sign = operator === '+' && Number(value) < 0 ? '' : (EFFECT_SIGNS[operator] ?? operator);
  return `${name}${sign}${value ?? ''}`;
}
