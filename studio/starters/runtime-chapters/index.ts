// 章节列表的使命：告诉玩家有哪些章、自己在哪一章、哪些还进不去。见扩展开发文档 09-component-contracts §6.3。
// 必须：如实显示解锁与付费状态，标出当前章，提供通往星路图的入口。
// 不得：自己推算解锁状态，或让未解锁的章可以点击。
// 验收：未解锁的章置灰；当前章有标记；「进入 ›」打开星路图，打不开时有提示。
import type { RuntimeVueExtension } from 'vts-runtime-sdk';
import ChaptersView from './ChaptersView.vue';

/**
 * Declares one view for the chapter list slot. The satisfies check tests the shape at compile time
 * and keeps the literal types.
 */
export default {
  id: '__EXT_ID__',
  // Empty, because the view is declared as data below.
  activate() {},
  views: [
    {
      id: 'chapters',
      slot: 'module:chapterList',
      component: ChaptersView,
      help: '替换官方章节列表：章解锁状态如实、当前章标记、"进入 ›"通往星路图。',
    },
  ],
} satisfies RuntimeVueExtension;
