/** The variables and props that the conditions and effects of a branch can refer to. */
import { PRESENTED_PROP_VARIABLE } from '#core';
import type { PloqVariablesFile, UniversalStageData } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { localVariableName } from '#studio/state/stages/localVariableName.ts';

type WorkVariables = Partial<Pick<PloqVariablesFile, 'importantInfo' | 'props'>> | null | undefined;
type Stage = Pick<UniversalStageData, 'localVariables'> | null | undefined;

export interface VariableOption {
  /** The key by which conditions and effects store the variable. */
  key: string;
  label: string;
  type: 'number' | 'boolean' | 'string';
  isProp: boolean;
  /** Lives only while the node's stage runs. */
  isTemporary?: true;
  fromExtension?: true;
  /** The variable's value is the id of a prop. */
  namesProp?: true;
}

export interface BranchTargets {
  variableOptions: readonly VariableOption[];
  /** Names by key, also of extensions' variables that aren't offered now. */
  variableDisplayNames: ReadonlyMap<string, string>;
}

/**
 * Lists the stage's own variables, then the story's variables and props. A stage variable hides the story's with the
 * same key. Variables that an extension fills are listed only while its view is on the node.
 */
export function extractVariableOptions(
  variables: WorkVariables,
  stage: Stage,
  activeExtensionVariables?: ReadonlySet<string>,
): VariableOption[] {
  const ofStage = (stage?.localVariables ?? []).flatMap((variable): VariableOption[] => {
    const { name, type, source } = variable;
    const fromExtension = source === 'extension';
    if (!name || (fromExtension && !activeExtensionVariables?.has(name))) return [];
    return [
      {
        key: name,
        label: translate('inspector.interaction.temporary', '{name} (临时)', { name: localVariableName(variable) }),
        type: type ?? 'number',
        isProp: false,
        isTemporary: true,
        ...(fromExtension && { fromExtension }),
        ...(fromExtension && name === PRESENTED_PROP_VARIABLE && { namesProp: true }),
      },
    ];
  });
  const taken = new Set(ofStage.map(({ key }) => key));
  const ofStory = (variables?.importantInfo ?? []).map(({ name, displayName, initialValue }): VariableOption => ({
    key: name,
    label: displayName,
    type: kindOf(initialValue),
    isProp: false,
  }));
  const props = (variables?.props ?? []).map(({ id, name }): VariableOption => ({
    key: id,
    label: name,
    type: 'boolean',
    isProp: true,
  }));
  return [...ofStage, ...[...ofStory, ...props].filter(({ key }) => !taken.has(key))];
}

function kindOf(value: unknown): VariableOption['type'] {
  const kind = typeof value;
  return kind === 'number' || kind === 'boolean' ? kind : 'string';
}

export function buildVariableDisplayNames(variables: WorkVariables, stage: Stage): Map<string, string> {
  const names = new Map<string, string>();
  const add = (key: string, name: string) => {
    if (key && !names.has(key)) names.set(key, name || key);
  };
  for (const variable of stage?.localVariables ?? []) add(variable.name, localVariableName(variable));
  for (const { name, displayName } of variables?.importantInfo ?? []) add(name, displayName);
  for (const { id, name } of variables?.props ?? []) add(id, name);
  return names;
}

/** The variable or prop that a condition or effect refers to. A missing one is treated as a number. */
export interface EventTarget extends Pick<VariableOption, 'type' | 'isProp'> {
  name: string;
  /** The variable or prop is no longer offered. */
  isMissing: boolean;
  /** Prop ids to choose the value from, with their names. */
  choices?: readonly { value: string; label: string }[];
}

export function findTarget({ variableOptions, variableDisplayNames }: BranchTargets, key: string): EventTarget {
  const option = variableOptions.find((candidate) => candidate.key === key);
  if (!option) {
    return { type: 'number', isProp: false, isMissing: key !== '', name: variableDisplayNames.get(key) ?? key };
  }
  const { label, type, isProp, isTemporary, namesProp } = option;
  const name = (isTemporary && variableDisplayNames.get(key)) || label;
  const props = variableOptions.filter((candidate) => candidate.isProp);
  const choices = namesProp && [
    { value: '', label: translate('inspector.interaction.no_item', '无') },
    ...props.map((prop) => ({ value: prop.key, label: prop.label })),
  ];
  return { type, isProp, isMissing: false, name, ...(choices && { choices }) };
}
