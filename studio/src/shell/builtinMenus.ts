// The studio's own menu items. A menu shows an item if its `when` clauses hold where the menu was opened.
import { Clapperboard, FolderPlus, GitBranch, MessageSquarePlus, Music, Play, Trash2 } from 'lucide-react';
import { createElement, type ReactNode } from 'react';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { MenuItemDescriptor, MenuRegistry } from '#studio/registries/menus.ts';
import type { EvalContext, WhenClause } from '#studio/registries/when.ts';
import { IS_MAC } from '#studio/state/shortcuts/chords.ts';

type Item = Omit<MenuItemDescriptor, 'menuId'>;
type Options = Partial<Pick<Item, 'when' | 'enabledWhen' | 'icon' | 'danger'>>;
/** A dictionary key with its Chinese text, or a rule for the label. */
type Label = readonly [key: string, fallback: string] | Item['getLabel'];

const item = (id: string, order: number, commandId: string, label: Label, options: Options = {}): Item => ({
  id,
  order,
  commandId,
  getLabel: typeof label === 'function' ? label : (t) => t(label[0], label[1]),
  ...options,
});

const separator = (id: string, order: number, when?: WhenClause[]): Item => ({
  id,
  order,
  separator: true,
  getLabel: () => null,
  ...(when && { when }),
});

const has = (key: string): WhenClause => ({ key, truthy: true });
const hasNo = (key: string): WhenClause => ({ key, truthy: false });
const glyph = (icon: typeof Play): ReactNode => createElement(icon, { size: 13 });

/** Makes a label for one item, and another with the count for several. */
const counted =
  (countOf: (context: EvalContext) => number, many: readonly [string, string], one: readonly [string, string]) =>
  (t: TranslateFn, context: EvalContext) => {
    const count = countOf(context);
    return count > 1 ? t(many[0], many[1], { count }) : t(one[0], one[1]);
  };

const selectedNodes = ({ selectedNodeIds }: EvalContext) => (selectedNodeIds as string[] | undefined)?.length ?? 0;
const selectedAssets = ({ selectedCount }: EvalContext) => (selectedCount as number | undefined) ?? 0;

const onNode = [has('targetNodeId')];
const onEmptyCanvas = [hasNo('targetNodeId')];

/** The label for a new node, which is connected when the menu was opened by dragging from an exit. */
const newNode =
  (connected: readonly [string, string], plain: readonly [string, string]) =>
  (t: TranslateFn, { connectSource }: EvalContext) =>
    t(...(connectSource ? connected : plain));

const CANVAS_ITEMS: Item[] = [
  item(
    'builtin.menu.canvasContext.addToChat',
    -1,
    'builtin.canvas.addToChat',
    counted(
      selectedNodes,
      ['canvas.context_menu.add_to_chat_bulk', '添加选中的 {count} 个节点到 AI 对话'],
      ['canvas.context_menu.add_to_chat', '添加到 AI 对话'],
    ),
    { when: onNode, icon: glyph(MessageSquarePlus) },
  ),
  item(
    'builtin.menu.canvasContext.addBranch',
    -0.8,
    'builtin.canvas.addBranch',
    ['canvas.context_menu.add_branch', '添加分支'],
    {
      when: [{ key: 'targetNodeKind', equals: 'interaction' }],
      icon: glyph(GitBranch),
    },
  ),
  item(
    'builtin.menu.canvasContext.batchZoneMusic',
    -0.6,
    'builtin.canvas.batchZoneMusic',
    counted(
      selectedNodes,
      ['canvas.context_menu.zone_music_bulk', '为选中的 {count} 个节点设置区域音乐'],
      ['canvas.context_menu.zone_music', '设置区域背景音乐'],
    ),
    { when: onNode, icon: glyph(Music) },
  ),
  item(
    'builtin.menu.canvasContext.batchGroupName',
    -0.55,
    'builtin.canvas.batchGroupName',
    counted(
      selectedNodes,
      ['canvas.context_menu.group_name_bulk', '为选中的 {count} 个节点设置分组'],
      ['canvas.context_menu.group_name', '设置节点分组'],
    ),
    { when: onNode, icon: glyph(FolderPlus) },
  ),
  item(
    'builtin.menu.canvasContext.playFromNode',
    -0.4,
    'builtin.canvas.playFromNode',
    ['canvas.context_menu.play_from_node', '从本节点试玩'],
    { when: onNode, icon: glyph(Play) },
  ),
  separator('builtin.menu.canvasContext.sepAddToChat', -0.5, onNode),
  item(
    'builtin.menu.canvasContext.addScene',
    0,
    'builtin.canvas.addSceneNode',
    newNode(
      ['canvas.context_menu.add_scene_connect', '新建并自动连合场景'],
      ['canvas.context_menu.add_scene', '新建场景节点'],
    ),
    { when: onEmptyCanvas, icon: glyph(Clapperboard) },
  ),
  item(
    'builtin.menu.canvasContext.addInteraction',
    1,
    'builtin.canvas.addInteractionNode',
    newNode(
      ['canvas.context_menu.add_interaction_connect', '新建并自动连合交互'],
      ['canvas.context_menu.add_interaction', '新建交互节点'],
    ),
    { when: onEmptyCanvas, icon: glyph(GitBranch) },
  ),
  item(
    'builtin.menu.canvasContext.delete',
    0,
    'builtin.canvas.deleteSelection',
    counted(
      selectedNodes,
      ['canvas.context_menu.delete_bulk', '删除选中的 {count} 个节点'],
      ['canvas.context_menu.delete_single', '删除此节点'],
    ),
    { when: onNode, icon: glyph(Trash2), danger: true },
  ),
];

const inDesktop = [has('desktopMode')];
const inBrowser = [hasNo('desktopMode')];
const whenIdle = [hasNo('loading')];
const withFolder = [has('projectRoot')];
const withPackage = [has('hasResult')];

/** Makes an item that has the id of its command. */
const own = (id: string, order: number, label: Label, options?: Options) => item(id, order, id, label, options);

const FILE_ITEMS: Item[] = [
  own('builtin.menu.file.openFolder', 0, ['topbar.file.open_folder', '打开已有作品'], {
    when: inDesktop,
    enabledWhen: whenIdle,
  }),
  own('builtin.menu.file.closeProject', 1, ['topbar.file.close_project', '关闭作品'], {
    when: inDesktop,
    enabledWhen: withFolder,
  }),
  own('builtin.menu.file.revealProjectFolder', 2, ['topbar.file.reveal_project_folder', '在文件管理器中显示'], {
    when: inDesktop,
    enabledWhen: withFolder,
  }),
  separator('builtin.menu.file.sepOpen', 3, inDesktop),
  own(
    'builtin.menu.file.openPloq',
    4,
    (t, { loading }) => (loading ? t('topbar.file.parsing', '导入中') : t('topbar.file.open_ploq', '导入作品包')),
    { enabledWhen: whenIdle },
  ),
  separator('builtin.menu.file.sepPloq', 5, inDesktop),
  own('builtin.menu.file.newWindow', 6, ['topbar.file.new_window', '新建窗口'], { when: inDesktop }),
];

const EDIT_ITEMS: Item[] = [
  own('builtin.menu.edit.recycleBin', 0, ['topbar.edit.recycle_bin', '回收池'], {
    enabledWhen: [has('projectRoot'), has('currentChapterUnitId')],
  }),
];

const RUN_ITEMS: Item[] = [
  own('builtin.menu.run.downloadPloq', 0, ['topbar.run.download_ploq', '导出 .ploq'], { enabledWhen: withPackage }),
  own('builtin.menu.run.exportBuildDist', 1, ['topbar.run.export_build_dist', '导出构建文件'], {
    when: inDesktop,
    enabledWhen: withPackage,
  }),
  own('builtin.menu.run.packageAndroid', 2, ['topbar.run.package_android', '打包为 Android (.apk)'], {
    when: inDesktop,
    enabledWhen: withPackage,
  }),
  separator('builtin.menu.run.sepClear', 3, inBrowser),
  own('builtin.menu.run.clearProject', 4, ['topbar.run.clear_project', '清空项目数据'], {
    when: inBrowser,
    enabledWhen: withPackage,
    danger: true,
  }),
];

const LANGUAGE_ITEMS: Item[] = [
  item('builtin.menu.language.zh', 0, 'builtin.menu.language.setZh', ['settings.lang_zh', '简体中文'], {
    enabledWhen: [{ key: 'lang', notEquals: 'zh' }],
  }),
  item('builtin.menu.language.en', 1, 'builtin.menu.language.setEn', ['settings.lang_en', 'English'], {
    enabledWhen: [{ key: 'lang', notEquals: 'en' }],
  }),
];

const SETTINGS_ITEMS: Item[] = [
  own('builtin.menu.settings.shortcuts', 0, ['settings.shortcuts.menu_item', '快捷键']),
  own('builtin.menu.settings.mcpConfig', 0.5, ['settings.mcp_config.menu_item', '外部智能体 (MCP) 协同配置']),
  own('builtin.menu.settings.canvasAssetKeys', 0.6, ['settings.canvas_asset_keys.menu_item', '秘钥配置']),
  own('builtin.menu.settings.performance', 0.7, ['settings.performance.menu_item', '性能配置']),
  own('builtin.menu.settings.draftsLocation', 1, ['settings.drafts_location.menu_item', '更改草稿保存位置'], {
    when: inDesktop,
  }),
];

const HELP_ITEMS: Item[] = [
  own('builtin.menu.help.about', 0, ['topbar.help.about', '关于']),
  own('builtin.menu.help.extensionDocs', 1, ['topbar.help.extension_docs', '扩展开发文档']),
  own('builtin.menu.help.extensionApiReference', 2, ['topbar.help.extension_api', '扩展 API']),
  own('builtin.menu.help.uiComponentsGallery', 3, ['topbar.help.ui_components_gallery', 'UI 组件库与交互预览']),
  separator('builtin.menu.help.sepDiagnostics', 4, inDesktop),
  own('builtin.menu.help.openLogFolder', 5, ['topbar.help.open_log_folder', '打开诊断日志文件夹'], { when: inDesktop }),
  own('builtin.menu.help.resetOnboarding', 6, ['topbar.help.reset_onboarding', '重置新手引导与提示']),
];

const asset = (commandId: string, order: number, label: Label, options?: Options) =>
  item(commandId.replace('builtin.', 'builtin.menu.'), order, commandId, label, options);

const onAsset = [has('hasNode')];
const onOneAsset: WhenClause = { key: 'isMultiSelected', equals: false };
const onOneImage = [has('isKeyableImage'), onOneAsset];

function revealLabel(t: TranslateFn, { hasNode }: EvalContext): string {
  if (IS_MAC) {
    return hasNode
      ? t('left_sidebar.resources.ctx_reveal_mac', '在访达中显示')
      : t('left_sidebar.resources.ctx_reveal_mac_project', '在访达中打开项目文件夹');
  }
  return hasNode
    ? t('left_sidebar.resources.ctx_reveal', '在资源管理器中打开')
    : t('left_sidebar.resources.ctx_reveal_project', '在资源管理器中打开项目文件夹');
}

const RESOURCE_POOL_ITEMS: Item[] = [
  asset(
    'builtin.resourcePool.addToChat',
    0,
    counted(
      selectedAssets,
      ['left_sidebar.resources.ctx_add_to_chat_n', '添加选中的 {count} 项到 AI 对话'],
      ['left_sidebar.resources.ctx_add_to_chat', '添加到 AI 对话'],
    ),
    { when: onAsset },
  ),
  asset(
    'builtin.resourcePool.transcodeMedia',
    1,
    counted(
      selectedAssets,
      ['left_sidebar.resources.ctx_transcode_n', 'Web 优化转码 (选中的 {count} 项)...'],
      ['left_sidebar.resources.ctx_transcode', 'Web 优化转码 (GPU 硬件加速)...'],
    ),
    { when: [has('isMedia')] },
  ),
  asset(
    'builtin.resourcePool.removeBlackBackground',
    1.1,
    ['left_sidebar.resources.ctx_remove_black_bg', '去黑底（另存透明 PNG）'],
    {
      when: onOneImage,
    },
  ),
  asset(
    'builtin.resourcePool.removeWhiteBackground',
    1.2,
    ['left_sidebar.resources.ctx_remove_white_bg', '去白底（另存透明 PNG）'],
    {
      when: onOneImage,
    },
  ),
  separator('builtin.menu.resourcePool.sepAiTools', 2, onAsset),
  asset('builtin.resourcePool.newFolder', 3, ['left_sidebar.resources.ctx_new_folder', '新建文件夹'], {
    when: [has('canCreateFolderHere')],
  }),
  asset('builtin.resourcePool.copy', 4, ['left_sidebar.resources.ctx_copy', '复制'], { when: onAsset }),
  asset('builtin.resourcePool.paste', 5, ['left_sidebar.resources.ctx_paste', '粘贴'], { when: [has('hasClipboard')] }),
  separator('builtin.menu.resourcePool.sepClipboard', 6, onAsset),
  asset('builtin.resourcePool.rename', 7, ['left_sidebar.resources.ctx_rename', '重命名'], {
    when: [...onAsset, onOneAsset],
  }),
  asset('builtin.resourcePool.revealInFileManager', 8, revealLabel),
  asset('builtin.resourcePool.copyPath', 9, ['left_sidebar.resources.ctx_copy_path', '复制路径'], { when: onAsset }),
  asset('builtin.resourcePool.copyAbsolutePath', 10, ['left_sidebar.resources.ctx_copy_abs_path', '复制绝对路径'], {
    when: onAsset,
  }),
  separator('builtin.menu.resourcePool.deleteSeparator', 11, onAsset),
  asset(
    'builtin.resourcePool.delete',
    12,
    counted(selectedAssets, ['left_sidebar.resources.ctx_delete_n', '删除 {count} 项'], ['common.delete', '删除']),
    { when: onAsset, danger: true },
  ),
];

const ADD_TO_CHAT: Label = ['left_sidebar.outline.ctx_add_to_chat', '添加到 AI 对话'];

const CHAPTER_ITEMS: Item[] = [
  item('builtin.menu.chapterOutline.addToChat', 0, 'builtin.chapter.addToChat', ADD_TO_CHAT, {
    when: [has('chapter')],
  }),
  separator('builtin.menu.chapterOutline.sep', 1, [has('canDelete')]),
  item(
    'builtin.menu.chapterOutline.delete',
    2,
    'builtin.chapter.delete',
    ['topbar.confirm.delete_chapter.title', '删除章节'],
    {
      when: [has('canDelete')],
      danger: true,
    },
  ),
];

const NODE_INDEX_ITEMS: Item[] = [
  item('builtin.menu.nodeIndex.addToChat', 0, 'builtin.nodeIndex.addToChat', ADD_TO_CHAT, { when: [has('label')] }),
];

function registerMenu(registry: MenuRegistry, menuId: string, items: Item[]): void {
  for (const entry of items) registry.register({ ...entry, menuId });
}

function registerBuiltinResourcePoolMenus(registry: MenuRegistry): void {
  registerMenu(registry, 'resource-pool-context', RESOURCE_POOL_ITEMS);
}

export function registerBuiltinMenus(registry: MenuRegistry): void {
  registerMenu(registry, 'canvas-context', CANVAS_ITEMS);
  registerMenu(registry, 'file', FILE_ITEMS);
  registerMenu(registry, 'edit', EDIT_ITEMS);
  registerMenu(registry, 'run', RUN_ITEMS);
  registerMenu(registry, 'language', LANGUAGE_ITEMS);
  registerMenu(registry, 'settings', SETTINGS_ITEMS);
  registerMenu(registry, 'help', HELP_ITEMS);
  registerBuiltinResourcePoolMenus(registry);
  registerMenu(registry, 'chapter-outline-context', CHAPTER_ITEMS);
  registerMenu(registry, 'node-index-context', NODE_INDEX_ITEMS);
}
