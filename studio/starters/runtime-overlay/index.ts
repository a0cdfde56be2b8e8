// 常驻层的使命：在整个游玩过程中显示信息。visible 为 false 时停下自己的计时器和动画；它不替换播放内核。
import type { RuntimeVueExtension } from 'vts-runtime-sdk';
import OverlayView from './OverlayView.vue';

export default {
  id: '__EXT_ID__',
  // Empty, since the only view is declared as data in the list below.
  activate() {},
  views: [{ id: 'hud', slot: 'overlay', order: 10, component: OverlayView }],
} satisfies RuntimeVueExtension;
