// 开始页的使命：让玩家决定从头开始还是继续。作出决定之前，播放器不加载任何游戏内容。
// 完整约定见扩展开发文档 09-component-contracts §6.1。
import type { RuntimeVueExtension } from 'vts-runtime-sdk';
import EntryView from './EntryView.vue';

// 这份代码作为受信代码在播放器里运行，没有隔离沙箱。
export default {
  id: '__EXT_ID__',
  // Nothing to set up: the view is declared in the list below, so no call has to register it.
  activate() {},
  views: [{ id: 'entry', slot: 'entry', component: EntryView }],
} satisfies RuntimeVueExtension;
