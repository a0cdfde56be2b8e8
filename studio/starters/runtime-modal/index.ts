// Esc 确认小窗的使命：玩家想离开时，说清后果并给出去处。见扩展开发文档 09-component-contracts §6.4。
// 必须：提供继续、回开始页、退出三个出口，全部通过 navigation 完成。
// 不得：自己监听 Esc 或自己暂停剧情，这些由播放器负责。
// 验收：在「Esc 弹窗」里选中本视图；播放中按 Esc 弹出，再按一次关闭；三个按钮各去该去的地方。
import type { RuntimeVueExtension, ViewConfigSchemas } from 'vts-runtime-sdk';
import ModalView from './ModalView.vue';

/**
 * Both texts can be changed by the author and have defaults that work as they are. The key confirm
 * is the id of the view below, so rename them together.
 */
export const viewConfigSchemas: ViewConfigSchemas = {
  confirm: {
    title: { type: 'string', label: '标题', default: '要离开这里吗？', description: '纸片最上面一行' },
    body: { type: 'string', label: '正文', default: '走的话，停在最近一次自动存档。', description: '一句话交代后果' },
  },
};

export default {
  id: '__EXT_ID__',
  // Needs no work, since the only view is declared in the list below.
  activate() {},
  views: [
    {
      id: 'confirm',
      slot: 'modal',
      surface: 'confirm',
      presentation: 'fullscreen',
      component: ModalView,
      help: '按 Esc 或顶栏按钮弹出的离开确认小窗：继续、回开始页、退出三个出口。',
    },
  ],
} satisfies RuntimeVueExtension;
