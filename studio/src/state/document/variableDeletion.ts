/**
 * Deletes variables and props. Exits lose the conditions and effects that use them; texts, progress bars and animations
 * lose their bindings to a deleted variable.
 */
import {
  type PloqSnapshot,
  type StageEntity,
  type StageNumericInput,
  stageVariableScope,
  type UniversalStageData,
} from '#schema';
import { filterChanged, mapChanged, withFields, withoutField } from '../edits/records.ts';
import { changeStages } from '../stages/changeStages.ts';

export function withoutVariable(snapshot: PloqSnapshot, name: string): PloqSnapshot {
  const importantInfo = snapshot.variables.importantInfo.filter((variable) => variable.name !== name);
  const story = changeStages(snapshot, (stage) => {
    const entities = mapChanged(stage.entities ?? [], (entity) => withoutBindings(entity, name, stage));
    return withoutEvents(stage.entities ? withFields(stage, { entities }) : stage, name);
  });
  return { ...story, variables: { ...snapshot.variables, importantInfo } };
}

export function withoutProp(snapshot: PloqSnapshot, propId: string): PloqSnapshot {
  const props = snapshot.variables.props.filter(({ id }) => id !== propId);
  const story = changeStages(snapshot, (stage) => withoutEvents(stage, propId));
  return { ...story, variables: { ...snapshot.variables, props } };
}

/** Whether a stage has its own variable of this name, which hides the story's one. */
const hasOwn = ({ localVariables }: UniversalStageData, key: string): boolean =>
  localVariables?.some(({ name }) => name === key) ?? false;

/** Whether a name written on a stage means the story's variable or prop. */
export function namesStoryKey(stage: UniversalStageData, written: string, key: string): boolean {
  const { name, scope } = stageVariableScope(written);
  return name === key && (scope ? scope === 'global' : !hasOwn(stage, key));
}

/** Removes the exits' conditions and effects that use the variable or prop. */
function withoutEvents(stage: UniversalStageData, key: string): UniversalStageData {
  if (!stage.outputs) return stage;
  const isOther = ({ variableName }: { variableName: string }) => !namesStoryKey(stage, variableName, key);
  const outputs = mapChanged(stage.outputs, (output) => {
    const { requiredConditions, variableEffects } = output;
    return withFields(output, {
      ...(requiredConditions && { requiredConditions: filterChanged(requiredConditions, isOther) }),
      ...(variableEffects && { variableEffects: filterChanged(variableEffects, isOther) }),
    });
  });
  return withFields(stage, { outputs });
}

/** Unbinds texts, progress bars and animations from the variable. */
function withoutBindings(entity: StageEntity, key: string, stage: UniversalStageData): StageEntity {
  const { dataBinding, progress, animated } = entity;
  const isBound = (source: { sourceType: string; variableName: string } | undefined) =>
    source?.sourceType === 'global_var' && stageVariableScope(source.variableName).name === key;
  const fixed = (input: StageNumericInput) =>
    isBound(input) ? { ...input, sourceType: 'fixed' as const, variableName: '' } : input;
  const isFollowed = namesStoryKey(stage, animated?.variableBinding?.variableName ?? '', key);
  return withFields(entity, {
    ...(isBound(dataBinding) && { dataBinding: { ...dataBinding, sourceType: 'none' as const, variableName: '' } }),
    ...(progress && {
      progress: withFields(progress, { input: fixed(progress.input), fullValue: fixed(progress.fullValue) }),
    }),
    ...(animated && isFollowed && { animated: withoutField(animated, 'variableBinding') }),
  });
}
