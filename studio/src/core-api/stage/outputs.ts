/** Adds, replaces and removes the exits of a stage. */
import { z } from 'zod';
import { removeInteractionStageOutput, withoutStageOutput } from '#core';
import { PloqConditionSchema } from '#schema';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { defineStudioApi, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { updateStageOutput } from '#studio/state/stages/outputs.ts';
import { assertExitId } from '../graph/slots.ts';
import { freeId, timeId } from '../parameters.ts';
import { assertVariableReference, variableEffectSchema } from '../variables/references.ts';
import { editOrCreateStage, editStage, interactionOf, invalidArgument, targetSchema } from './editStage.ts';
import { resolveTargetStage } from './targets.ts';

export const addOutput = defineStudioApi({
  id: 'stage.addOutput',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '添加舞台输出连线桩',
  description:
    '为交互舞台定义一个逻辑分支输出，可带准入条件或变量效果，并可在蓝图上连到下游节点。新出口没有按钮：要让观众选到它，再用 stage_addEntity 添加按钮，并传 triggerBinding: {"outputId": 出口 id}。传入已有输出的 outputId 会整体替换它：未传的条件与效果将被清空，要保留就必须一并传入。',
  parameters: targetSchema.extend({
    outputId: z.string().optional().describe('省略则自动生成；不能是 timeout，也不能与同节点普通选项的 ID 相同'),
    name: z
      .string()
      .describe('显示名称，如「拿到钥匙」。给已有输出改名时，仍显示旧名的文字贴片会跟着改，作者改过的文字不会被覆盖'),
    requiredConditions: z.array(PloqConditionSchema).default([]).describe('准入条件'),
    variableEffects: z.array(variableEffectSchema).default([]).describe('走此出口时施加的变量效果'),
  }),
  // Requests that can be refused without looking at the stage fail first. Variable names and id
  // conflicts need the draft, so they are checked inside the edit, before outputs is touched.
  execute: async ({ outputId, name, requiredConditions, variableEffects, ...target }, context) => {
    // This has to precede editOrCreateStage, or a refused request could already have started
    // creating a stage.
    if (target.targetType === 'loading') throw invalidArgument('启动画面不支持剧情出口，请使用 vts.boot 动作');
    assertExitId(outputId);
    return editOrCreateStage(target, context, `添加/更新舞台输出桩: ${name}`, (stage, draft) => {
      const localNames = stage.localVariables.map((variable) => variable.name);
      // Conditions and effects both name their variable in variableName, so one loop covers them.
      // The first unknown name throws and the output isn't stored.
      for (const { variableName } of [...requiredConditions, ...variableEffects]) {
        assertVariableReference(variableName, draft, localNames);
      }
      // freeId compares only with the stage's outputs; the next check covers the ordinary options
      // of the node.
      const id = outputId || freeId(`${timeId('out')}_${randomDigits(3)}`, stage.outputs);
      // Outputs and options share one space of ids: receivers look up a target exit in both lists
      // together, so a duplicate would be ambiguous. A target without an interaction has no
      // options to compare.
      if (interactionOf(draft, target)?.options.some((option) => option.id === id)) {
        throw new StudioApiError('OUTPUT_ID_CONFLICT', `舞台出口 ID ${id} 已被普通选项占用`);
      }
      const output = { id, name, requiredConditions, variableEffects };
      // A replacement goes through updateStageOutput instead of a plain swap in the array, because
      // renaming an output also has to update text stickers that still show the old name.
      if (stage.outputs.some((other) => other.id === id)) Object.assign(stage, updateStageOutput(stage, id, output));
      else stage.outputs = [...stage.outputs, output];
      return { outputId: id };
    });
  },
});

export const removeOutput = defineStudioApi({
  id: 'stage.removeOutput',
  category: 'stage',
  access: 'mutation',
  writeClass: 'destructive',
  title: '删除舞台输出桩',
  description: '删除舞台输出，并断开使用它的贴片动作以及章节内、跨章节的蓝图连线。需要确认。',
  parameters: targetSchema.extend({ outputId: z.string().describe('要删除的输出 ID') }),
  // Looks in the snapshot before starting an edit, so removing an output that doesn't exist, or
  // one from a stage that doesn't exist, changes nothing and still succeeds with a warning.
  // Repeating a removal is therefore harmless.
  execute: async ({ outputId, ...target }, context) => {
    const outputs = resolveTargetStage(context.getSnapshot(), target)?.outputs;
    if (!outputs?.some(({ id }) => id === outputId)) {
      return { success: true, warnings: [`未找到舞台输出 ${outputId}，未做任何修改`] };
    }
    // Plain editStage is enough: the lookup above has shown that the stage exists.
    return editStage(target, context, `删除舞台输出桩: ${outputId}`, (stage, draft) => {
      // Links in the blueprint lie outside the stage, so for an interaction the whole draft is
      // rewritten. Elsewhere the change stays within the stage itself.
      if (interactionOf(draft, target))
        Object.assign(draft, removeInteractionStageOutput(draft, target.nodeId, outputId));
      else Object.assign(stage, withoutStageOutput(stage, outputId));
      return { success: true };
    });
  },
});
