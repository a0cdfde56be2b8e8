// 交互位的使命：替换交互节点的交互区，玩完后通过 finish 交出结果。
// 扩展不知道选项的序号，也不自己映射分支：走哪个出口由作者的分支条件决定。
//
// 写配置的规矩：
// - 作者可能想调的每个参数都放进视图的配置，不写死在代码里；
// - label 是作者语言里的名词短语，description 用一句话说明这个值改变什么；
// - 一定给出 default，取值范围写进 min、max、step。
import type { RuntimeVueExtension, ViewConfigSchemas, ViewResultVariables } from 'vts-runtime-sdk';
import EntrySkin from './EntrySkin.vue';
import HudBar from './HudBar.vue';
import MinigameView from './MinigameView.vue';
import ShopButton from './ShopButton.vue';

/**
 * The key is the id of the view that these settings belong to, so the two must be renamed
 * together. The default widths add up to 100 (50 + 30 + 20), but each one is limited only on its
 * own, from 10 to 80. An author can therefore choose widths that add up to anything from 30 to
 * 240, and the view can't count on a sum of 100.
 */
export const viewConfigSchemas: ViewConfigSchemas = {
  minigame: {
    redScore: {
      type: 'number',
      label: '红格分数',
      default: 10,
      min: 0,
      max: 999,
      step: 1,
      description: '指针停在红色格子时得到的分数',
    },
    blueScore: {
      type: 'number',
      label: '蓝格分数',
      default: 20,
      min: 0,
      max: 999,
      step: 1,
      description: '指针停在蓝色格子时得到的分数',
    },
    goldScore: {
      type: 'number',
      label: '金格分数',
      default: 50,
      min: 0,
      max: 999,
      step: 1,
      description: '指针停在金色格子时得到的分数',
    },
    redColor: { type: 'color', label: '红格颜色', default: '#ef4444', description: '红色格子的显示颜色' },
    blueColor: { type: 'color', label: '蓝格颜色', default: '#3b82f6', description: '蓝色格子的显示颜色' },
    goldColor: { type: 'color', label: '金格颜色', default: '#fbbf24', description: '金色格子的显示颜色' },
    redWidth: {
      type: 'number',
      label: '红格宽度',
      default: 50,
      min: 10,
      max: 80,
      step: 1,
      description: '红色格子在蓄力条上占的宽度，左右两端各一半',
    },
    blueWidth: {
      type: 'number',
      label: '蓝格宽度',
      default: 30,
      min: 10,
      max: 80,
      step: 1,
      description: '蓝色格子在蓄力条上占的宽度，左右两端各一半',
    },
    goldWidth: {
      type: 'number',
      label: '金格宽度',
      default: 20,
      min: 10,
      max: 80,
      step: 1,
      description: '金色格子在蓄力条上占的宽度，越宽越容易停到高分',
    },
    sweepSpeed: {
      type: 'number',
      label: '指针往返速度',
      default: 96,
      min: 10,
      max: 400,
      step: 1,
      description: '蓄力时指针来回移动的快慢，越快越难停准',
    },
  },
};

/**
 * Uses the same key as the settings above. Branch conditions can test the score: with the default
 * settings gold is worth 50, which meets the "at least 50" example in the help text below, while
 * blue with 20 doesn't.
 */
export const viewResultVariables: ViewResultVariables = {
  minigame: [{ name: 'score', label: '总分', type: 'number', defaultValue: 0, description: '本局得分' }],
};

/**
 * Puts four views into four different slots. Only minigame has settings and a result variable,
 * which are tied to it by its id.
 */
export default {
  id: '__EXT_ID__',
  // Stays empty, because the views are declared as data and need no registration calls.
  activate() {},
  views: [
    { id: 'home', slot: 'entry', component: EntrySkin },
    // 全屏弹窗打开时常驻层会被挂起；要浮在弹窗之上，请声明 overlayLayer: 'fullscreen'。
    { id: 'hud', slot: 'overlay', component: HudBar },
    {
      id: 'minigame',
      slot: 'interaction',
      // 占位：真正的节点在挂载时由绑定给出。
      interactionId: '__bind_interaction__',
      component: MinigameView,
      // help 只写作者怎么用（玩家做什么、挂在哪里、能调什么），不超过四行。
      help: '按住蓄力、松手起跳，指针停在哪一格就按该格计分。\n挂在交互节点的「交互游戏层」上，替换该节点的默认选项弹窗。\n可调：每格分数与颜色、指针往返速度。\n要分输赢：给分支加条件，例如「总分 (临时)」大于等于 50。',
    },
    {
      id: 'shop',
      slot: 'hudItem',
      order: 2,
      button: { kind: 'custom', span: 2 },
      component: ShopButton,
      help: '顶栏控制器按钮，点击打开本扩展的商店弹窗。',
    },
  ],
} satisfies RuntimeVueExtension;
