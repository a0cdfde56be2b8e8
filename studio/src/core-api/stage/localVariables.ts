/** Operations on variables that exist only while their stage is shown. */
import { z } from 'zod';
import { type StageSignalReceiver, type UniversalStageData, VariableValueSchema } from '#schema';
import { defineStudioApi, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { deleteStageVariable, updateStageVariable } from '#studio/state/stages/outputs.ts';
import { givenFields } from '../givenFields.ts';
import { freeId, timeId } from '../parameters.ts';
import { normalizeVariableValue, validateTypedVariableValue, variableTypeSchema } from '../variables/references.ts';
import { editOrCreateStage, invalidArgument, targetSchema } from './editStage.ts';
import { conditionsOf } from './receivers.ts';

/**
 * Trimmed because addLocalVariable stores trimmed names: " count " must find "count".
 */
const existingName = z.string().trim().describe('变量名，见 stage_getStageData 的 localVariables[].name');

export const addLocalVariable = defineStudioApi({
  id: 'stage.addLocalVariable',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '添加舞台局部变量',
  description:
    '创建只在本节点显示期间存在的临时变量（解谜步骤、输入缓冲、连击计数），每次进入节点都会重置为默认值。只在本屏有效→用局部变量；要跨节点或章节读取、写入存档或用于结局条件→改用 variables_createVariable。被本舞台两个以上监听器或输出比较的固定值（密码、数字、阈值）应建成局部常量作为唯一来源：默认值即常量，比较时写 compareType=variable、compareVariable=local:{name}，不要在多处 compareValue 里重复字面量。监听器里请写 local: 前缀，以免与同名全局变量混淆。',
  parameters: targetSchema
    .extend({
      id: z.string().optional().describe('省略则自动生成'),
      name: z.string().describe('在本节点内唯一'),
      type: variableTypeSchema.default('number'),
      defaultValue: VariableValueSchema.optional().describe('必须与 type 一致；省略为 0、false 或空文本'),
      description: z.string().default('').describe('变量的含义'),
    })
    .superRefine(validateTypedVariableValue),
  // The type and default value have already been checked together by the superRefine on the
  // parameters. What is left in target only says which stage to edit.
  execute: async ({ id, name: givenName, type, defaultValue, description, ...target }, context) => {
    const name = givenName.trim();
    // z.string() lets a name of blanks through, so emptiness is tested after trimming and before a
    // stage is edited or created.
    if (!name) throw invalidArgument('局部变量名称不能为空');
    return editOrCreateStage(target, context, `添加舞台局部变量: ${givenName}`, (stage) => {
      // Names must match exactly, and the id is compared only if the caller gave one. Global
      // variables aren't consulted: a local variable may share a name with one, which receivers
      // resolve by adding the "local:" prefix.
      if (stage.localVariables.some((other) => other.name === name || (id && other.id === id))) {
        throw invalidArgument(`局部变量「${givenName}」已存在`);
      }
      // An empty id counts as omitted, because of the || operator.
      const variableId = id || freeId(timeId('lvar'), stage.localVariables);
      const variable = { id: variableId, name, ...normalizeVariableValue(type, defaultValue), description };
      stage.localVariables = [...stage.localVariables, variable];
      // The result gets its own copy, so it doesn't share the object just put into the stage.
      return { variableId, name, variable: { ...variable } };
    });
  },
});

const notFound = (name: string, advice = '') =>
  new StudioApiError('LOCAL_VARIABLE_NOT_FOUND', `未找到局部变量「${name}」${advice}`);

/**
 * The name serves only to find the variable. It can't be part of the patch, since conditions and
 * actions refer to variables by name and a rename would leave them pointing at nothing.
 */
export const updateLocalVariable = defineStudioApi({
  id: 'stage.updateLocalVariable',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '更新舞台局部变量',
  description: '修改已有局部变量的默认值或说明。不能改名，以免监听器里的引用失效。',
  parameters: targetSchema.extend({
    name: existingName,
    defaultValue: VariableValueSchema.optional().describe('新的默认值，必须与已存的类型一致'),
    description: z.string().optional(),
  }),
  execute: async ({ name, defaultValue, description, ...target }, context) =>
    editOrCreateStage(target, context, `修改舞台局部变量: ${name}`, (stage) => {
      const variable = stage.localVariables.find((other) => other.name === name);
      if (!variable) throw notFound(name, '（stage.getStageData 返回 localVariables[].name）');
      // The return value is dropped; the call is there for its check against the type already
      // stored. Comparing with undefined matters, because 0, false and an empty text are valid new
      // defaults.
      if (defaultValue !== undefined) normalizeVariableValue(variable.type, defaultValue);
      const patch = givenFields({ defaultValue, description });
      // The callback has to change the stage object it was handed, so the fields of the returned
      // stage are copied onto it.
      Object.assign(stage, updateStageVariable(stage, name, patch));
      return { success: true, name, changedFields: Object.keys(patch) };
    }),
});

export const removeLocalVariable = defineStudioApi({
  id: 'stage.removeLocalVariable',
  category: 'stage',
  access: 'mutation',
  writeClass: 'destructive',
  title: '删除舞台局部变量',
  description:
    '删除局部变量，并移除本舞台上引用它的监听器（整条）以及输出的条件与效果。用于作者改用别的计数方案后清理残留。需要确认。',
  parameters: targetSchema.extend({ name: existingName }),
  execute: async ({ name, ...target }, context) =>
    editOrCreateStage(target, context, `删除舞台局部变量: ${name}`, (stage) => {
      // An unknown name is an error here, unlike in removeOutput, which answers with a warning.
      if (!stage.localVariables.some((variable) => variable.name === name)) throw notFound(name);
      Object.assign(stage, deleteStageVariable(stage, name));
      return { success: true, deletedName: name, ...removeReferences(stage, name) };
    }),
});

/**
 * Edits the stage in place and returns how much it took away. A receiver goes whole if a single
 * condition or action names the variable, whereas an output stays and loses just the matching
 * entries: conditions on a and b become a condition on b when a is deleted.
 */
function removeReferences(stage: UniversalStageData, name: string) {
  // For "count", both "count" and "local:count" match but "global:count" doesn't, so uses of a
  // global variable with the same name survive. An undefined reference never matches.
  const hits = (reference?: string) => reference === name || reference === `local:${name}`;
  const counts = { removedReceivers: 0, cleanedConditions: 0, cleanedEffects: 0 };
  // Adds to the count instead of setting it, as it runs once per entity or output. With three
  // items and one hit, the count grows by 1 and two items come back. The test runs twice per item,
  // so it must have no side effects.
  function without<Item>(items: Item[], isHit: (item: Item) => boolean, count: keyof typeof counts): Item[] {
    counts[count] += items.filter(isHit).length;
    return items.filter((item) => !isHit(item));
  }
  const namesIt = ({ variableName }: { variableName: string }) => hits(variableName);
  for (const entity of stage.entities) {
    entity.receivers = without(entity.receivers, (receiver) => referencesOf(receiver).some(hits), 'removedReceivers');
  }
  for (const output of stage.outputs) {
    output.requiredConditions = without(output.requiredConditions, namesIt, 'cleanedConditions');
    output.variableEffects = without(output.variableEffects, namesIt, 'cleanedEffects');
  }
  return counts;
}

/**
 * Lists both sides of each condition, then the mutation target of the receiver itself and of its
 * actions, since either level can carry one. Entries are undefined where there is no such field;
 * the caller's test accepts that.
 */
const referencesOf = (receiver: StageSignalReceiver) => [
  ...conditionsOf(receiver).flatMap(({ variableName, compareVariable }) => [variableName, compareVariable]),
  ...[receiver, ...receiver.actions].map(({ variableMutation }) => variableMutation?.variableName),
];
