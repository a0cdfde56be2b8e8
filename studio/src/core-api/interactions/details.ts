/*
 * Reads one interaction node and changes nothing. The stored node is found first and, if it still
 * has options, normalized in memory, so that its branches appear as stage outputs. The full answer
 * then joins the node's fields with its exits and with the layers bound to it, which come from the
 * work and not from the node. For the model, toModel cuts this down to described exits and a
 * summary of the stage.
 */
import {
  INTERACTION_SELECTION_MODEL,
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqInteraction,
  resolveActiveTheme,
} from '#schema';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
import { describeExit, describeStage } from '../graph/forModel.ts';
import { entitiesBoundTo } from './advancedOption.ts';
import { projectInteractionLayerBindings } from './layers.ts';
import { interactionAddress, requireInteraction } from './nodes.ts';

export const getInteractionDetails = defineStudioApi({
  id: 'interaction.getInteractionDetails',
  category: 'interaction',
  access: 'query',
  writeClass: 'read',
  title: '获取交互节点高级详情',
  description:
    '返回交互节点的倒计时、exits（舞台出口，各含 handleId，以及非空的 requiredConditions、variableEffects 与 boundEntityIds）和 interactionLayers（官方层与普通层同一形状，是启用状态与参数的唯一来源）。stage 只有贴片数与局部变量名，贴片用 stage_getStageData 读取。经典与高级选项已在归一化时迁移，不再作为分支返回：分支一律是舞台输出。',
  parameters: interactionAddress,
  execute: async (address, context) => {
    const work = context.getSnapshot();
    const stored = requireInteraction(work, address);
    const layout = resolveActiveTheme(work.main.themes)?.layout;
    // The normalized node is used for this answer alone and isn't stored.
    const node = stored.options.length > 0 ? (normalizeInteractionNode(stored, layout) as PloqInteraction) : stored;
    const { id, label, choicePrompt, timeoutSeconds, options, stage } = node;
    const outputs = stage?.outputs.map((output) => ({
      ...output,
      source: 'stage',
      entityIds: entitiesBoundTo(stage, output.id).map((entity) => entity.id),
    }));
    // A stage that has outputs but no stickers gives hasStage false, while its outputs are still
    // listed.
    return {
      id,
      label,
      choicePrompt,
      timeoutSeconds,
      options,
      stage,
      outputs: outputs ?? [],
      exits: normalizeInteractionExits(node),
      selection: INTERACTION_SELECTION_MODEL,
      interactionLayers: projectInteractionLayerBindings(work, id),
      hasStage: Boolean(stage?.entities.length),
    };
  },
  toModel: ({ id, label, choicePrompt, timeoutSeconds, exits, interactionLayers, stage }) => ({
    id,
    label,
    choicePrompt,
    timeoutSeconds,
    exits: exits.map(describeExit),
    interactionLayers,
    stage: describeStage(stage),
  }),
});
