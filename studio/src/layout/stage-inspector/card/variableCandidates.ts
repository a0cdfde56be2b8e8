/** The variables that a sticker may name: the story's, the stage's own, and those that the player provides. */
import {
  getSystemVariable,
  type PloqVariable,
  type StageLocalVariable,
  systemVariablesForContext,
  type VariableValue,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';

export interface VariableCandidate {
  /** The name with its scope, as conditions, variable changes and media sources store it. */
  name: string;
  /** The bare name, as text and progress bindings store it beside `sourceType`. */
  rawName: string;
  label: string;
  type: StageLocalVariable['type'];
  sourceType: 'global_var' | 'local_var';
  readOnly: boolean;
  initialValue: VariableValue;
}

export function stageVariableCandidates(
  storyVariables: readonly PloqVariable[],
  locals: readonly StageLocalVariable[],
  isLoadingScreen: boolean,
): VariableCandidate[] {
  const isOwn = ({ name }: { name: string }) => !getSystemVariable(name);
  return [
    ...storyVariables.filter(isOwn).map(({ name, displayName, initialValue }) => ({
      ...named('global_var', name),
      label: translate('stage.inspector.story', '[全局] {displayName}', { displayName: displayName || name }),
      type: typeof initialValue as VariableCandidate['type'],
      initialValue,
    })),
    ...locals.filter(isOwn).map(({ name, type, defaultValue }) => ({
      ...named('local_var', name),
      label: translate('stage.inspector.stage', '[临时] {name}', { name }),
      type,
      initialValue: defaultValue,
    })),
    ...systemVariablesForContext(isLoadingScreen ? 'loading' : 'stage').map(({ name, label, type, defaultValue }) => ({
      ...named('global_var', name),
      label: translate('stage.inspector.system_read_only', '[系统 · 只读] {label}', {
        label: translateReport(label),
      }),
      type,
      initialValue: defaultValue,
      readOnly: true,
    })),
  ];
}

const scoped = (sourceType: string | undefined, name: string) =>
  `${sourceType === 'local_var' ? 'local' : 'global'}:${name}`;

function named(sourceType: VariableCandidate['sourceType'], rawName: string) {
  return { name: scoped(sourceType, rawName), rawName, sourceType, readOnly: false };
}

/** The key under which a binding finds its variable among the candidates. */
export const bindingCandidateKey = (sourceType: string | undefined, name: string): string =>
  /^(global|local):/.test(name) ? name : scoped(sourceType, name);

/** The stage's own variables, the only ones that the editor lets signals change. */
export const localCandidates = (candidates: readonly VariableCandidate[]): VariableCandidate[] =>
  candidates.filter(({ sourceType }) => sourceType === 'local_var');

export const candidateOptions = (candidates: readonly VariableCandidate[]) =>
  candidates.map(({ name, label }) => ({ value: name, label }));
