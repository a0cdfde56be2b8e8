// 星路图的使命：让玩家看清走过的路，并能回到其中任何一点。
// 见扩展开发文档 09-component-contracts §6.2 与 10-starchart-replacement。
// 必须：点已走的卡回溯，标出当前位置与活线，显示探索进度，能拖动和缩放。
// 不得：默认画出没走过的节点（空壳卡也算剧透），自己推算活线，或在回溯等待确认时关闭自己。
// 验收：新存档只见起点；走过的卡点得回去；回溯后原来的路还在，但不再是活线。
import type { RuntimeVueExtension, ViewConfigSchemas, ViewResultVariables } from 'vts-runtime-sdk';
import StarChart from './StarChart.vue';

/**
 * Keyed by the id of the view below. The fog options go from least to most revealed: visited nodes
 * only, masked placeholders, then the whole chapter. The default is the first, so a player sees no
 * more unless the author chooses it.
 */
export const viewConfigSchemas: ViewConfigSchemas = {
  starchart: {
    fogMode: {
      type: 'select',
      label: '防剧透档位',
      default: 'explored',
      options: [
        { value: 'explored', label: '只画走过的（默认）' },
        { value: 'ghost', label: '打码占位' },
        { value: 'full', label: '整章全图（作者校对）' },
      ],
      description: '对玩家默认只画走过的；空壳卡也算剧透',
    },
    showOptionText: {
      type: 'boolean',
      label: '显示选项文案',
      default: true,
      description: '连线上压选项小字（edges[].label）',
    },
  },
};

/**
 * Empty: this view declares no result for branch conditions to test.
 */
export const viewResultVariables: ViewResultVariables = {};

export default {
  id: '__EXT_ID__',
  // Nothing to start here; the view is declared below.
  activate() {},
  views: [
    {
      id: 'starchart',
      slot: 'module:starchart',
      component: StarChart,
      help: '替换官方星路图：点已走节点回溯、未走不画、活线/当前标记、底部探索进度。',
    },
  ],
} satisfies RuntimeVueExtension;
