/** Sets the cinematic effects of nodes. Effects that a call leaves out stay as they are. */
import { z } from 'zod';
import { CinematicClipSchema } from '#schema';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
import { givenFields } from '../givenFields.ts';
import { warningsOf } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import { commitNodeFields, interactionAddress, requireInteraction, requireScene, sceneAddress } from './nodes.ts';

const clip = (meaning: string) => CinematicClipSchema.optional().describe(meaning);
/**
 * Has the same schema as enter; the description refers there instead of explaining the fields for
 * every slot.
 */
const clipLikeEnter = (meaning: string) =>
  describedElsewhere(CinematicClipSchema, `${meaning}；字段同 enter`).optional();

export const updateFx = defineStudioApi({
  id: 'interaction.updateFx',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置交互成片视觉效果',
  description:
    '设置交互节点的镜头语言（入场、等待、倒计时末段的压迫、命中反馈与离场），作用于视频层与交互层。传入的槽位整体替换，其余保持不变。节点自己的效果只在 inheritThemeFx=false 时生效。',
  parameters: interactionAddress.extend({
    inheritThemeFx: z.boolean().optional().describe('是否跟随全局主题的效果；省略则保持不变'),
    fx: z.object({
      enter: clip('入场一次性效果，常用 fade、dipBlack、shake、flash'),
      idle: clipLikeEnter('等待玩家期间的持续效果，常用 blurScrim、vignette、grain、heartbeat'),
      listening: clipLikeEnter('系统处理玩家输入期间的过渡效果'),
      urgency: clipLikeEnter('倒计时末段的持续效果，常用 heartbeat、vignette'),
      hit: clipLikeEnter('选项确认时的一次性效果，常用 flash、shake'),
      exit: clipLikeEnter('离场的一次性转场'),
    }),
  }),
  // Merges the given slots into the node's effects and commits them. If the node follows the
  // theme, the effects are saved all the same, and the answer carries a warning.
  execute: async ({ fx, inheritThemeFx, ...address }, context) => {
    const node = requireInteraction(context.getSnapshot(), address);
    // The merge goes one level deep: a given slot replaces the whole stored clip. With enter fade
    // and hit flash stored, a call with enter { intensity: 'l' } gives enter the schema's default
    // preset none, while hit stays flash. The flag is written only if the call has it.
    const fields = { fx: { ...node.fx, ...givenFields(fx) }, ...givenFields({ inheritThemeFx }) };
    commitNodeFields(context, node, fields, { description: `配置交互成片效果: ${node.id}` });
    // This judges the state after the call. With ?? a given false counts and isn't replaced by the
    // stored value.
    const isHidden = inheritThemeFx ?? node.inheritThemeFx;
    const warnings = isHidden
      ? ['节点仍跟随主题的效果，观众看不到这次的设置；要让它生效，请传 inheritThemeFx: false']
      : [];
    return { success: true, interactionId: node.id, ...warningsOf(warnings) };
  },
});

export const updateSceneFx = defineStudioApi({
  id: 'interaction.updateSceneFx',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置场景成片镜头效果',
  description: '设置场景节点入场与离场的转场效果，例如黑场、淡入淡出或强烈震动。',
  parameters: sceneAddress.extend({ fx: z.object({ enter: clip('入场效果'), exit: clipLikeEnter('离场效果') }) }),
  execute: async ({ fx, ...address }, context) => {
    const scene = requireScene(context.getSnapshot(), address);
    const description = `配置场景成片镜头效果: ${scene.id}`;
    // Spreading the stored effects first keeps exit when a call gives only enter. Leaving the
    // spread out would erase the slots not named.
    commitNodeFields(context, scene, { fx: { ...scene.fx, ...givenFields(fx) } }, { description });
    return { success: true, sceneId: scene.id };
  },
});
