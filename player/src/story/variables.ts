import { type StoryVariables, toDecimal } from '#core';
import type { PloqChangeToast, PloqVariablesFile, VariableValue } from '#schema';

/** A change of a variable or prop, of which the viewer may be told. */
export interface VariableChange {
  name: string;
  from: VariableValue | undefined;
  to: VariableValue;
}

export type DeclaredVariables = Pick<PloqVariablesFile, 'importantInfo' | 'props'>;

export const NONE_DECLARED: DeclaredVariables = { importantInfo: [], props: [] };

/** Adds declarations. If a name was declared before, the new declaration counts. */
export function withDeclared(known: DeclaredVariables, more: DeclaredVariables): DeclaredVariables {
  const names = new Set([...more.importantInfo.map(({ name }) => name), ...more.props.map(({ id }) => id)]);
  return {
    importantInfo: [...known.importantInfo.filter(({ name }) => !names.has(name)), ...more.importantInfo],
    props: [...known.props.filter(({ id }) => !names.has(id)), ...more.props],
  };
}

/** Returns earlier variables with the viewer's present props, except props that don't persist. */
export function withPersistentProps(
  { props }: Pick<DeclaredVariables, 'props'>,
  earlier: Record<string, VariableValue> | undefined,
  now: StoryVariables,
): Record<string, VariableValue> {
  const found = props.flatMap(({ id, isPersistent }) => {
    const value = isPersistent === false ? undefined : now.get(id);
    return value ? [[id, value] as const] : [];
  });
  return { ...earlier, ...Object.fromEntries(found) };
}

export function listChanges(before: StoryVariables, after: StoryVariables): VariableChange[] {
  if (before === after) return [];
  return [...after]
    .filter(([name, value]) => before.get(name) !== value)
    .map(([name, to]) => ({ name, from: before.get(name), to }));
}

export interface ChangeToast {
  text: string;
  iconAssetId: string;
  side: PloqChangeToast['side'];
  durationMs: number;
}

/** The notice that tells the viewer about a change; none unless the author has switched it on. */
export function describeChange(file: PloqVariablesFile, { name, from, to }: VariableChange): ChangeToast | undefined {
  const variable = file.importantInfo.find((one) => one.name === name);
  const entry = variable ?? file.props.find(({ id }) => id === name);
  const toast = entry?.changeToast ?? file.changeToastDefaults;
  if (!entry || !toast?.enabled) return undefined;
  const label = 'displayName' in entry ? entry.displayName : entry.name;
  const delta = describeDelta(from, to);
  const text = toast.textTemplate || '{name} {delta}';
  return {
    text: text.replaceAll('{name}', () => label).replaceAll('{delta}', () => delta),
    iconAssetId: toast.iconAssetId || entry.iconAssetId,
    side: toast.side,
    durationMs: toast.durationMs,
  };
}

function describeDelta(from: VariableValue | undefined, to: VariableValue): string {
  if (typeof to === 'number') {
    const delta = toDecimal(to - (typeof from === 'number' ? from : 0));
    return `${delta < 0 ? '−' : '+'}${Math.abs(delta)}`;
  }
  if (typeof to === 'boolean') return to ? '✓' : '✕';
  return to;
}
