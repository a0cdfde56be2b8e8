/** Reads and changes the story's variables and props, and finds their uses. */
import {
  type EndingType,
  EndingTypeSchema,
  type PloqChangeToast,
  PloqChangeToastSchema,
  type PloqProp,
  PloqPropSchema,
  type PloqSnapshot,
  type PloqVariable,
  PloqVariableSchema,
  type StageOutput,
  type UniversalStageData,
  type VariableValue,
} from '#schema';
import { withoutProp, withoutVariable, namesStoryKey } from '#studio/state/document/variableDeletion.ts';
import type { StoryNode } from '#studio/state/edits/connections.ts';
import { changeEntry, ITEMS, makeNewProp, VARIABLES } from '#studio/state/edits/inventory.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { givenFields } from '../givenFields.ts';
import { requireText } from '../graph/chapterAccess.ts';
import { warningsOf } from '../parameters.ts';
import { variablesNamedIn } from './references.ts';

/**
 * Translates stored variables into the names that callers use: name becomes key and initialValue
 * becomes defaultValue, with the type read off that value. Remaining fields such as min, max and
 * changeToast appear only where they are set, and an empty icon is left out. Items are cut down to
 * id, name and description.
 */
export function listAll(context: StudioExecutionContext) {
  const { importantInfo, props } = context.getSnapshot().variables;
  return {
    variables: importantInfo.map(({ name, displayName, initialValue, description, ...optional }) => ({
      key: name,
      displayName: displayName || name,
      type: typeof initialValue,
      defaultValue: initialValue,
      description,
      ...givenFields({ ...optional, iconAssetId: optional.iconAssetId || undefined }),
    })),
    items: props.map(({ id, name, description }) => ({ id, name, description })),
  };
}

/** How a variable or a prop is shown: its icon, and the notice when its value changes. */
interface Presentation {
  iconAssetId?: string;
  /**
   * Partial because a caller may give a single setting; mergedToast takes the others from the
   * stored toast or from the schema's defaults.
   */
  changeToast?: Partial<PloqChangeToast>;
}

/**
 * Serves both a variable's or prop's own icon and the icon inside a toast. A missing or empty path
 * skips the check and comes back unchanged.
 */
const checkedIcon = ({ iconAssetId }: Presentation) => iconAssetId && assertMediaReference(iconAssetId);

/**
 * Combines the stored toast with the given settings and has the schema check and complete the
 * result: side left in the store and enabled: true in the call give a toast with both. Without a
 * given toast the result is undefined, which callers drop through givenFields, so the stored toast
 * stays as it is.
 */
function mergedToast({ changeToast }: Presentation, stored?: PloqChangeToast): PloqChangeToast | undefined {
  if (!changeToast) return undefined;
  // The spread always adds an iconAssetId, undefined if none was given. givenFields has to remove
  // it, or it would overwrite the stored icon on the next line.
  const given = givenFields({ ...changeToast, iconAssetId: checkedIcon(changeToast) });
  return PloqChangeToastSchema.parse({ ...stored, ...given });
}

// Variables

const findVariable = ({ variables }: PloqSnapshot, key: string) =>
  variables.importantInfo.find(({ name }) => name === key);

/**
 * Compares the limits with each other first. With min 5 and max 3 no value could fit, and a
 * message about the initial value would mislead. Equal limits are allowed and leave one possible
 * value.
 */
function assertWithinBounds({ initialValue, min, max }: Pick<PloqVariable, 'initialValue' | 'min' | 'max'>): void {
  if (min !== undefined && max !== undefined && min > max) {
    throw new StudioApiError('INVALID_ARGUMENT', `min(${min}) 不能大于 max(${max})`);
  }
  const breach = describeBreach({ initialValue, min, max });
  if (breach)
    throw new StudioApiError('INVALID_ARGUMENT', `${breach}；运行期变量写入会被钳制到该范围，请先修正初始值或约束`);
}

/** Describes how an initial value breaks the variable's limits; null when it doesn't. */
export function describeBreach({ initialValue, min, max }: Pick<PloqVariable, 'initialValue' | 'min' | 'max'>) {
  // Limits apply to numbers only, so an initial value of another type is never a breach.
  if (typeof initialValue !== 'number') return null;
  // Both limits are inclusive and a missing one counts as infinite. With min 0 and max 9 the
  // values 0 and 9 pass; with min 10 alone, 0 is described as outside [10, +∞].
  if (initialValue >= (min ?? -Infinity) && initialValue <= (max ?? Infinity)) return null;
  return `初始值 ${initialValue} 超出取值约束 [${min ?? '-∞'}, ${max ?? '+∞'}]`;
}

interface VariableFields extends Presentation {
  /**
   * Tells which variable is meant. An update can't change it, since updateVariable leaves it out
   * of the changes.
   */
  key: string;
  displayName?: string;
  description?: string;
  defaultValue?: number;
}

/**
 * Makes all its checks before the commit, so a refusal leaves the story as it was. Limits come
 * first, then the key is compared with existing variables and with the ids of props.
 */
export function createVariable(
  params: VariableFields & { min?: number; max?: number },
  context: StudioExecutionContext,
) {
  const { description, defaultValue = 0, min, max } = params;
  const key = requireText(params.key, '变量键名不能为空');
  // The operation's schema demands a display name, but this function doesn't rely on it: a missing
  // or blank one becomes the key.
  const displayName = params.displayName?.trim() || key;
  const fields = { name: key, displayName, initialValue: defaultValue, description, min, max };
  assertWithinBounds(fields);
  if (findVariable(context.getSnapshot(), key)) {
    const message = `变量「${key}」已存在；修改请用 variables.updateVariable（合并语义，不清引用），重建会丢失既有配置`;
    throw new StudioApiError('VARIABLE_ALREADY_EXISTS', message);
  }
  // Refuses a prop's id as the key, since conditions couldn't tell the variable from the prop.
  if (context.getSnapshot().variables.props.some(({ id }) => id === key)) {
    throw new StudioApiError('VARIABLE_ALREADY_EXISTS', `已有道具的 ID 是「${key}」，请为变量另取键名`);
  }
  // Parsing comes before the commit, so a schema error also leaves the story untouched.
  // givenFields keeps absent limits out of the stored variable.
  const variable = PloqVariableSchema.parse(givenFields({ ...fields, changeToast: mergedToast(params) }));
  // This callback changes the work in place, while the one for context.edit returns a new work.
  // void discards the length that push returns.
  context.commitSnapshotPatch((work) => void work.variables.importantInfo.push(variable), {
    description: `新增全局变量: ${displayName}`,
  });
  return { success: true, key, displayName, type: 'number', defaultValue };
}

/** Changes a variable. A limit of null is removed. */
export function updateVariable(
  params: VariableFields & { min?: number | null; max?: number | null },
  context: StudioExecutionContext,
) {
  const key = params.key.trim();
  const stored = findVariable(context.getSnapshot(), key);
  if (!stored) {
    const message = `未找到键名为「${key}」的全局变量（variables.listAll 返回 variables[].key）`;
    throw new StudioApiError('VARIABLE_NOT_FOUND', message);
  }
  // Drops undefined but keeps null, which separates a limit to remove from one to leave alone. The
  // keys that remain are reported as changedFields, so a field counts as changed when it was
  // given, even with its old value.
  const given = givenFields({
    displayName: params.displayName === undefined ? undefined : requireText(params.displayName, 'displayName 不能为空'),
    description: params.description,
    defaultValue: params.defaultValue,
    min: params.min,
    max: params.max,
    iconAssetId: checkedIcon(params),
    changeToast: mergedToast(params, stored.changeToast),
  });
  // Destructuring defaults replace undefined but not null. With 0 and 9 stored, a call with min
  // null leaves min as null and fills in max as 9; the next line turns that null into undefined.
  const { defaultValue = stored.initialValue, min = stored.min, max = stored.max, ...others } = given;
  const changes = { ...others, initialValue: defaultValue, min: min ?? undefined, max: max ?? undefined };
  // Judges the merged state, not just the given fields: a new min of 5 is refused while the
  // initial value is still 0, unless the same call raises that too.
  assertWithinBounds(changes);
  context.edit((work) => ({ ...work, variables: changeEntry(VARIABLES, work.variables, stored, changes) }), {
    description: `修改全局变量: ${stored.displayName || key}`,
  });
  return { success: true, key, changedFields: Object.keys(given) };
}

/**
 * Keeps the snapshot from before the edit, since the counts in the result come from comparing it
 * with the one afterwards.
 */
export function deleteVariable(params: { key: string }, context: StudioExecutionContext) {
  const key = requireText(params.key, '变量键名不能为空');
  const snapshot = context.getSnapshot();
  const stored = findVariable(snapshot, key);
  if (!stored) {
    const { importantInfo, props } = snapshot.variables;
    // An item's id is recognised here, so the error can name the right operation besides listing
    // the keys that exist.
    const itemHint = props.some(({ id }) => id === key) ? '该 ID 是道具/线索，请改用 variables.deleteItem。' : '';
    const known = importantInfo.map(({ name }) => name).join(', ');
    const choice = known ? `当前可用变量键名: ${known}` : '当前工程没有全局变量';
    throw new StudioApiError('VARIABLE_NOT_FOUND', `未找到键名为「${key}」的全局变量。${itemHint}${choice}`);
  }
  const displayName = stored.displayName || key;
  // Has to come before the edit, which resets the bindings of stickers; a sticker that used the
  // variable only there would no longer be found.
  const told = tellOfStickers(key, context);
  context.edit((work) => withoutVariable(work, key), { description: `删除全局变量: ${displayName}` });
  return { deletedKey: key, displayName, ...countCleaned(snapshot, context.getSnapshot()), ...told };
}

/** Gives warnings of stickers that use a variable or item. Call it before the deletion. */
function tellOfStickers(key: string, context: StudioExecutionContext) {
  // Exits are left out because the deletion removes their conditions and effects and countCleaned
  // reports how many. The warnings are for stickers, which the caller has to rewrite or remove.
  const uses = findUsages(key, context).filter(({ usageType }) => usageType === 'sticker');
  return warningsOf(uses.map(describeOrphan));
}

/**
 * Gives the full address of the sticker, with the ending slot only where there is one, so that the
 * caller can act on the warning without another search.
 */
const describeOrphan = ({ chapterIndex, interactionId, endingSlot, entityId, entityName }: VariableUse): string =>
  `贴片「${entityName}」用到了它：它的值不再显示，按它判断的条件不再成立。请用 stage_updateEntity 改写或 stage_removeEntity 删除（chapterIndex ${chapterIndex}，nodeId ${interactionId}，${endingSlot ? `endingSlot ${endingSlot}，` : ''}entityId ${entityId}）`;

/**
 * Words that the pattern in validateExpression also matches although they name no variable. A
 * function that is missing here would be reported as an unknown variable.
 */
const KEYWORDS = new Set(['true', 'false', 'null', 'undefined', 'hasItem', 'getItemCount']);

/** Checks only the names in an expression, and never evaluates it. */
export function validateExpression(expression: string, context: StudioExecutionContext) {
  // Letters of any script count, so Chinese names are found too. The set drops repeats, and it is
  // empty when match returns null, which makes an expression such as 1 > 0 valid.
  const identifiers = new Set(expression.match(/[\p{L}_][\p{L}\p{N}_]*/gu));
  const referencedVariables = [...identifiers].filter((word) => !KEYWORDS.has(word));
  const unknownVariables = referencedVariables.filter((name) => !findVariable(context.getSnapshot(), name));
  const valid = unknownVariables.length === 0;
  const error = `表达式引用了未定义的变量: ${unknownVariables.join(', ')}`;
  return { valid, referencedVariables, unknownVariables, ...(!valid && { error }) };
}

// Props

interface ItemFields extends Presentation {
  /**
   * Optional for the sake of updates; the signature of createItem makes it required there.
   */
  name?: string;
  description?: string;
  defaultValue?: VariableValue;
  isPersistent?: boolean;
}

/**
 * Collects just the fields that were given, so the result can be laid over a new prop or used as
 * the changes to a stored one. Without a stored prop, the toast is completed from the schema
 * alone.
 */
const itemFields = (params: ItemFields, stored?: PloqProp) =>
  givenFields({
    name: params.name?.trim(),
    description: params.description,
    defaultValue: params.defaultValue,
    iconAssetId: checkedIcon(params),
    isPersistent: params.isPersistent,
    changeToast: mergedToast(params, stored?.changeToast),
  });

/**
 * Ignores spaces around the given id. Callers should go on with the id of the returned prop, which
 * is the stored spelling.
 */
function requireItem(id: string, { variables }: PloqSnapshot): PloqProp {
  const item = variables.props.find((prop) => prop.id === id.trim());
  if (!item) throw new StudioApiError('ITEM_NOT_FOUND', `未找到 ID 为「${id.trim()}」的道具/线索`);
  return item;
}

export function createItem(params: ItemFields & { name: string }, context: StudioExecutionContext) {
  const name = requireText(params.name, '道具名称不能为空');
  // The given fields come second so that they win over the values of the new prop. The schema
  // checks the combination before anything is committed.
  const item = PloqPropSchema.parse({ ...makeNewProp(), ...itemFields(params) });
  context.commitSnapshotPatch((work) => void work.variables.props.push(item), {
    description: `新增道具/线索: ${name}`,
  });
  return { success: true, item };
}

export function updateItem(params: ItemFields & { id: string }, context: StudioExecutionContext) {
  const stored = requireItem(params.id, context.getSnapshot());
  // Passing the stored prop matters for the toast: without it, a call that gives one setting would
  // reset the others to their defaults.
  const changes = itemFields(params, stored);
  context.edit((work) => ({ ...work, variables: changeEntry(ITEMS, work.variables, stored, changes) }), {
    description: `修改道具/线索: ${stored.name}`,
  });
  return { id: stored.id, changedFields: Object.keys(changes) };
}

export function deleteItem(params: { id: string }, context: StudioExecutionContext) {
  const snapshot = context.getSnapshot();
  const { id, name } = requireItem(params.id, snapshot);
  // As with variables, the stickers are searched while their references to the item are still
  // there.
  const told = tellOfStickers(id, context);
  context.edit((work) => withoutProp(work, id), { description: `删除道具/线索: ${name}` });
  return { deletedId: id, name, ...countCleaned(snapshot, context.getSnapshot()), ...told };
}

// Usages

function countCleaned(before: PloqSnapshot, after: PloqSnapshot) {
  // Adds up the length of one list over the exits of all interactions; an interaction without a
  // stage adds nothing.
  const count = ({ chapters }: PloqSnapshot, list: keyof Pick<StageOutput, 'requiredConditions' | 'variableEffects'>) =>
    chapters
      .flatMap(({ interactions }) => interactions.flatMap(({ stage }) => stage?.outputs ?? []))
      .reduce((sum, output) => sum + output[list].length, 0);
  // The difference is the number removed: three conditions before the deletion and one after it
  // give 2.
  return {
    cleanedConditionsCount: count(before, 'requiredConditions') - count(after, 'requiredConditions'),
    cleanedEffectsCount: count(before, 'variableEffects') - count(after, 'variableEffects'),
  };
}

/** A use on an exit or a sticker. On an ending's stage, the "interaction" is a scene. */
interface VariableUse {
  chapterIndex: number;
  chapterUnitId: string;
  interactionId: string;
  interactionLabel: string;
  endingSlot?: EndingType;
  /**
   * Set together with optionText for a use on an exit; a use on a sticker has entityId and
   * entityName instead.
   */
  optionId?: string;
  optionText?: string;
  entityId?: string;
  entityName?: string;
  usageType: 'condition' | 'effect' | 'sticker';
}

/**
 * Goes through the chapters in order and takes interactions before scenes, which keeps the order
 * steady for reading in batches. It doesn't check that the key exists, so an unknown one can
 * simply give an empty list.
 */
export function findUsages(givenKey: string, context: StudioExecutionContext): VariableUse[] {
  const key = givenKey.trim();
  return context.getSnapshot().chapters.flatMap(({ unitId, scenes, interactions }, chapterIndex) => {
    const placeOf = ({ id, label, number }: StoryNode) => ({
      chapterIndex,
      chapterUnitId: unitId,
      interactionId: id,
      interactionLabel: label || number,
    });
    return [
      ...interactions.flatMap((node) =>
        node.stage ? usesOn(node.stage, key).map((use) => ({ ...placeOf(node), ...use })) : [],
      ),
      ...scenes.flatMap((node) =>
        EndingTypeSchema.options.flatMap((endingSlot) => {
          // Looks at each ending slot that has a stage, whichever ending the scene itself is set
          // to.
          const stage = node.endingStage?.[endingSlot];
          return stage ? usesOn(stage, key).map((use) => ({ ...placeOf(node), endingSlot, ...use })) : [];
        }),
      ),
    ];
  });
}

/**
 * Reports at most two uses for an exit, one for its conditions and one for its effects, and at
 * most one for a sticker, however often they name the key.
 */
function usesOn(stage: UniversalStageData, key: string) {
  // The stage decides what a name means: where it has a local variable trust, the bare name isn't
  // a use of the global one, but global:trust is.
  const namesIt = (written: string) => namesStoryKey(stage, written, key);
  const onExits = stage.outputs.flatMap((output) =>
    (['condition', 'effect'] as const)
      .filter((usageType) =>
        output[usageType === 'condition' ? 'requiredConditions' : 'variableEffects'].some(({ variableName }) =>
          namesIt(variableName),
        ),
      )
      .map((usageType) => ({ optionId: output.id, optionText: output.name, usageType })),
  );
  // The names in a sticker go through the same test as those on exits, so local variables hide
  // global ones here too.
  const onStickers = stage.entities
    .filter((entity) => [...variablesNamedIn(entity)].some(namesIt))
    .map(({ id, name }) => ({ entityId: id, entityName: name, usageType: 'sticker' as const }));
  return [...onExits, ...onStickers];
}
