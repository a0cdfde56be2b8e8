import { expect, test } from 'vitest';
import { translate } from '#studio/i18n/language.tsx';
import { MenuRegistry } from '#studio/registries/menus.ts';
import type { EvalContext } from '#studio/registries/when.ts';
import { IS_MAC } from '#studio/state/shortcuts/chords.ts';
import { registerBuiltinMenus } from './builtinMenus.ts';

const menus = new MenuRegistry();
registerBuiltinMenus(menus);

/** Separators as "-", greyed items in brackets. */
const shown = (menuId: string, context: EvalContext) =>
  menus.getItemsFor(menuId, translate, context).map(({ separator, disabled, label }) => {
    if (separator) return '-';
    return disabled ? `(${String(label as string)})` : label;
  });

const three = ['a', 'b', 'c'];

test.each<[string, string, EvalContext, string[]]>([
  [
    'a scene',
    'canvas-context',
    { targetNodeId: 'a', targetNodeKind: 'scene' },
    ['添加到 AI 对话', '设置区域背景音乐', '设置节点分组', '-', '从本节点试玩', '删除此节点'],
  ],
  [
    'an interaction among three selected nodes',
    'canvas-context',
    { targetNodeId: 'a', targetNodeKind: 'interaction', selectedNodeIds: three },
    [
      '添加选中的 3 个节点到 AI 对话',
      '添加分支',
      '为选中的 3 个节点设置区域音乐',
      '为选中的 3 个节点设置分组',
      '-',
      '从本节点试玩',
      '删除选中的 3 个节点',
    ],
  ],
  [
    'the empty canvas, with a connection dropped on it',
    'canvas-context',
    { connectSource: { nodeId: 'a' } },
    ['新建并自动连合场景', '新建并自动连合交互'],
  ],
  ['files in a browser, while one is being read', 'file', { loading: true }, ['(导入中)']],
  [
    'files on the desktop without a work',
    'file',
    { desktopMode: true },
    ['打开已有作品', '(关闭作品)', '(在文件管理器中显示)', '-', '导入作品包', '-', '新建窗口'],
  ],
  ['exports of a work with faults', 'run', {}, ['(导出 .ploq)', '-', '(清空项目数据)']],
  ['languages', 'language', { lang: 'zh' }, ['(简体中文)', 'English']],
  [
    'the empty space of the asset panel',
    'resource-pool-context',
    { hasNode: false, isDir: false, canCreateFolderHere: true, isMultiSelected: false },
    ['新建文件夹', IS_MAC ? '在访达中打开项目文件夹' : '在资源管理器中打开项目文件夹'],
  ],
  [
    'an image in the asset panel',
    'resource-pool-context',
    { hasNode: true, isMedia: true, isKeyableImage: true, isMultiSelected: false, selectedCount: 1 },
    [
      '添加到 AI 对话',
      'Web 优化转码 (GPU 硬件加速)...',
      '去黑底（另存透明 PNG）',
      '去白底（另存透明 PNG）',
      '-',
      '复制',
      '-',
      '重命名',
      IS_MAC ? '在访达中显示' : '在资源管理器中打开',
      '复制路径',
      '复制绝对路径',
      '-',
      '删除',
    ],
  ],
])('the menu of %s', (_, menuId, context, labels) => {
  expect(shown(menuId, context)).toEqual(labels);
});
