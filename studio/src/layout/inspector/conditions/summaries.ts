/** Describes conditions and effects in words. */
import type { PloqCondition, PloqVariableEffect } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { asText } from '../declarative/controls/fieldControl.ts';
import { type BranchTargets, type EventTarget, findTarget } from './targets.ts';

/**
 * Accepts the text 'true' as well as the boolean; anything else, even 1, counts as false.
 */
const isTrue = (value: unknown) => value === true || value === 'true';

/**
 * Operators left out here, such as >, are printed as they are stored.
 */
const COMPARISONS: Partial<Record<PloqCondition['operator'], string>> = { '==': '=', '!=': '≠', '>=': '≥', '<=': '≤' };
const OPERATIONS: Partial<Record<PloqVariableEffect['operator'], string>> = { '*': '×', '/': '÷' };

export function describeCondition(condition: PloqCondition, targets: BranchTargets, t: TranslateFn): string {
  const { variableName, operator, value } = condition;
  const target = findTarget(targets, variableName);
  const { name, isProp, isMissing } = target;
  // Must come before the other wording, as a missing target poses as a number and would read like
  // a valid comparison.
  if (isMissing) return describeMissing(name, t);
  if (isProp && operator === '==') {
    return isTrue(value)
      ? t('inspector.interaction.summary_prop_own', '拥有{name}', { name })
      : t('inspector.interaction.summary_prop_not_own', '未持有{name}', { name });
  }
  return `${name} ${COMPARISONS[operator] ?? operator} ${describeValue(value, target, t)}`;
}

export function describeEffect(effect: PloqVariableEffect, targets: BranchTargets, t: TranslateFn): string {
  const { variableName, operator, value } = effect;
  const target = findTarget(targets, variableName);
  const { name, isProp, isMissing } = target;
  if (isMissing) return describeMissing(name, t);
  if (isProp) {
    return isTrue(value)
      ? t('inspector.interaction.summary_prop_gain', '获得{name}', { name })
      : t('inspector.interaction.summary_prop_lose', '失去{name}', { name });
  }
  // Adding a negative amount reads as a subtraction: + with -3 becomes - 3.
  if (operator === '+' && Number(value) < 0) return `${name} - ${asText(-Number(value))}`;
  return `${name} ${OPERATIONS[operator] ?? operator} ${describeValue(value, target, t)}`;
}

const describeMissing = (name: string, t: TranslateFn) =>
  t('inspector.interaction.summary_var_missing', '[变量已失效] {name}', { name });

function describeValue(value: unknown, { type, choices }: EventTarget, t: TranslateFn): string {
  // Turns a prop's id into its name. Where choices exist, an empty value matches the entry for
  // none here, before the quotes below are reached. An id without a matching choice falls through
  // to its plain text.
  const chosen = choices?.find((choice) => choice.value === value);
  if (chosen) return chosen.label;
  // An empty text appears as a pair of quotes, so the sentence doesn't break off after the
  // operator.
  if (type !== 'boolean') return asText(value) || '""';
  return isTrue(value) ? t('inspector.interaction.bool_yes', '是') : t('inspector.interaction.bool_no', '否');
}
