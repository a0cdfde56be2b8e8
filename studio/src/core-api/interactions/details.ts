import {
  INTERACTION_SELECTION_MODEL,
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqInteraction,
  resolveActiveTheme,
} from '#schema';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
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
    '返回交互节点的倒计时、interactionLayers（官方层与普通层同一形状，是启用状态与参数的唯一来源）、完整的 stage、只取自 stage.outputs 的统一 outputs（含 source、entityIds、requiredConditions、variableEffects）以及 exits / selection。经典与高级选项已在归一化时迁移，不再作为分支返回：分支一律是舞台输出。',
  parameters: interactionAddress,
  execute: async (address, context) => {
    const work = context.getSnapshot();
    const stored = requireInteraction(work, address);
    const layout = resolveActiveTheme(work.main.themes)?.layout;
    const node = stored.options.length > 0 ? (normalizeInteractionNode(stored, layout) as PloqInteraction) : stored;
    const { id, label, choicePrompt, timeoutSeconds, options, stage } = node;
    const outputs = stage?.outputs.map((output) => ({
      ...output,
      source: 'stage',
      entityIds: entitiesBoundTo(stage, output.id).map((entity) => entity.id),
    }));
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
});
