// 由「Vue 互动小游戏」模板改成。小游戏只交出结果，走哪个出口由「划火柴」节点的分支条件决定。
import type { RuntimeVueExtension, ViewConfigSchemas, ViewResultVariables } from 'vts-runtime-sdk';
import MatchGame from './MatchGame.vue';

/**
 * The key `game` is also the `id` of the view below and the key in `viewResultVariables`, so keep
 * the three equal. Each default lies within its own `min` and `max`, for example 3 tries within 1
 * to 9.
 */
export const viewConfigSchemas: ViewConfigSchemas = {
  game: {
    tries: { type: 'number', label: '火柴根数', default: 3, min: 1, max: 9, step: 1, description: '观众可以试几次' },
    zoneWidth: {
      type: 'number',
      label: '亮区宽度',
      default: 26,
      min: 5,
      max: 50,
      step: 1,
      description: '亮区在磷面上占的百分比，越宽越容易划着',
    },
    speed: {
      type: 'number',
      label: '火柴速度',
      default: 60,
      min: 10,
      max: 300,
      step: 1,
      description: '按住时火柴来回移动的快慢，越快越难停准',
    },
  },
};

/**
 * The branch conditions that choose the exit depend on `lit`, so renaming it or changing its type
 * affects them too.
 */
export const viewResultVariables: ViewResultVariables = {
  game: [{ name: 'lit', label: '划着了', type: 'boolean', defaultValue: false, description: '火柴用完之前是否划着' }],
};

export default {
  id: 'ext.author.match',
  activate() {},
  views: [
    {
      id: 'game',
      slot: 'interaction',
      interactionId: '__bind_interaction__',
      component: MatchGame,
      help: '按住让火柴划过磷面，在亮区松手就能划着。\n可调：火柴根数、亮区宽度、火柴速度。',
    },
  ],
} satisfies RuntimeVueExtension;
