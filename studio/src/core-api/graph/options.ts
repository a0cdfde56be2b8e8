/** Rewrites an interaction's exits from a list of options. Exits that the list leaves out stay as they are. */
import { optionHandleId } from '#core';
import {
  type InteractionLayout,
  type PloqCondition,
  type PloqVariableEffect,
  type StageOutput,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { changeBranch, withBranch } from '#studio/state/edits/branches.ts';
import { updateNodeDataInSnapshot } from '#studio/state/edits/nodes.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { givenFields } from '../givenFields.ts';
import { assertVariableReference } from '../variables/references.ts';
import { type InChapter, nodeNotFound, patchChapter, requireChapter, requireTarget } from './chapterAccess.ts';
import { newOptionId } from './nodeBuilders.ts';
import { healedInteraction, themeLayoutOf } from './reading.ts';
import { assertExitId, leavesThrough, removeConnections, upsertConnection } from './slots.ts';

interface Option {
  id?: string;
  text: string;
  /** The node to which the option leads. When absent the connection stays, an empty id removes it. */
  targetNodeId?: string;
  requiredConditions?: PloqCondition[];
  variableEffects?: PloqVariableEffect[];
}

/**
 * From withInheritedIds on each option has an id, which the stage and the connections then share.
 */
type KnownOption = Option & { id: string };

/**
 * Works in two phases: it checks the options and computes the new stage first, then changes stage
 * and connections in a single patch.
 */
export function updateInteractionOptions(
  params: InChapter & { nodeId: string; options: Option[] },
  context: StudioExecutionContext,
) {
  const { nodeId } = params;
  const found = requireChapter(params.chapterIndex, context);
  const { snapshot, chapter, index } = found;
  const interaction = chapter.interactions.find(({ id }) => id === nodeId);
  if (!interaction) throw nodeNotFound(snapshot, nodeId, `未在第 ${index + 1} 章找到交互节点: ${nodeId}`);
  // The healed form is the basis, so that options are matched against its exits. An interaction
  // without a stage starts from the schema's defaults.
  const before = healedInteraction(interaction, snapshot).stage ?? UniversalStageDataSchema.parse({});

  // Conditions and effects may also name variables of this stage, which the snapshot-wide check is
  // told of here.
  const localNames = before.localVariables.map(({ name }) => name);
  // All options are checked before the patch begins, so a bad last option can't leave the earlier
  // ones applied.
  for (const { id, text, targetNodeId, requiredConditions = [], variableEffects = [] } of params.options) {
    assertExitId(id);
    if (targetNodeId) requireTarget(found, targetNodeId, `选项「${text}」指定的目标节点 ${targetNodeId} 不存在`);
    for (const { variableName } of [...requiredConditions, ...variableEffects]) {
      assertVariableReference(variableName, snapshot, localNames);
    }
  }
  const options = withInheritedIds(params.options, before.outputs);
  const stage = withOptions(before, options, themeLayoutOf(snapshot));

  patchChapter(found, `更新交互节点 ${nodeId} 选项`, context, ({ work }) => {
    // The exits now live in the stage, so the node's own `options` list is emptied.
    Object.assign(work, updateNodeDataInSnapshot(work, nodeId, { stage, options: [] }).nextSnapshot);
    // The chapter is read again after the assignment, which may have replaced `work.chapters`. A
    // chapter taken before would miss the new exits.
    const draft = { work, chapter: work.chapters[index]! };
    for (const { id, targetNodeId: target } of options) {
      const handleId = optionHandleId(id);
      if (target) upsertConnection(draft, { source: nodeId, handleId, target, replaceExisting: true });
      else if (target === '') removeConnections(draft, leavesThrough(draft.chapter, nodeId, handleId));
    }
  });
  // The ids follow the order of the given options, so the caller learns which id each new option
  // got.
  return { success: true, nodeId, optionsCount: options.length, optionIds: options.map(({ id }) => id) };
}

/** Gives options without an id the id of the only exit with the same text, so that its connection stays. */
function withInheritedIds(options: readonly Option[], outputs: readonly StageOutput[]): KnownOption[] {
  // Ids given outright are claimed first. An earlier option with a matching text then can't take
  // the exit that a later one names by id.
  const claimed = new Set(options.map(({ id }) => id));
  return options.map((option, position) => {
    const text = option.text.trim();
    // Two free exits with the same text are ambiguous, so neither is taken and the option gets a
    // new id. An empty text matches no exit.
    const [namesake, another] = outputs.filter(({ id, name }) => text && name.trim() === text && !claimed.has(id));
    const id = option.id || (namesake && !another ? namesake.id : newOptionId(position));
    // A second option with the same text must not inherit this exit too.
    claimed.add(id);
    return { ...option, id, text };
  });
}

function withOptions(before: UniversalStageData, options: readonly KnownOption[], themeLayout?: InteractionLayout) {
  let stage = before;
  for (const { id, text, requiredConditions, variableEffects } of options) {
    const terms = givenFields({ name: text || undefined, requiredConditions, variableEffects });
    // When changeBranch finds nothing to change for the id, a new branch is added under it. The
    // default name stands before `terms`, so that a given text wins.
    stage =
      changeBranch(stage, id, terms) ??
      withBranch(stage, { name: translate('canvas.new.option', '选项'), ...terms, outputId: id, themeLayout });
  }
  const placeOf = ({ id }: StageOutput) => options.findIndex((option) => option.id === id);
  // An exit that isn't in the list has no place to sort by, so the order stays as it is. With
  // exits A and B, the list B, A reorders them, but B alone doesn't.
  if (stage.outputs.some((output) => placeOf(output) < 0)) return stage;
  return { ...stage, outputs: stage.outputs.toSorted((a, b) => placeOf(a) - placeOf(b)) };
}
