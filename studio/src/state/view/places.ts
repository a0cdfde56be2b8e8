/** Places of the studio in the words that authors use for them, and the request to show one. */
import type { StudioLocation } from './navigation.ts';

export const REVEAL_STUDIO_LOCATION_EVENT = 'vts:reveal-studio-location';

interface PlaceDef extends Omit<StudioLocation, 'id'> {
  aliases: readonly string[];
}

const OUTLINE = 'builtin.panel.outline';
const VARIABLES = 'builtin.panel.variables';
const INSPECTOR = 'builtin.panel.inspector';

/** Of equally good matches the first place wins. */
export const LOCATION_DEFS: Readonly<Record<string, PlaceDef>> = {
  outline: {
    label: '编剧面板',
    hint: '左侧栏「编剧面板」：章节大纲与节点列表',
    leftPanelId: OUTLINE,
    aliases: ['编剧面板', '章节', '大纲', '章节列表'],
  },
  resources: {
    label: '资源池',
    hint: '左侧栏「故事与资产」：图片 / 视频 / 音频与章节大纲',
    leftPanelId: OUTLINE,
    aliases: ['资源池', '上传', '素材', '视频文件', '音频文件', '故事与资产'],
  },
  state: {
    label: '数值与道具',
    hint: '左侧栏「数值与道具」：变量与道具/线索',
    leftPanelId: VARIABLES,
    paneTabId: 'variables',
    aliases: ['作品状态', '数值与道具'],
  },
  'state-variables': {
    label: '变量',
    hint: '左侧栏「数值与道具」→ 切到「数值变量」',
    leftPanelId: VARIABLES,
    paneTabId: 'variables',
    aliases: ['变量', '好感度', '数值'],
  },
  'state-items': {
    label: '道具/线索',
    hint: '左侧栏「数值与道具」→ 切到「道具线索」',
    leftPanelId: VARIABLES,
    paneTabId: 'items',
    aliases: ['道具', '线索', '物品'],
  },
  starmap: {
    label: '皮肤预览',
    hint: '顶部视口「皮肤预览」：左上角下拉切换渲染目标（原版星路图 / 章节列表 / 扩展视图），原版星路图自带外观与全景排版',
    viewportTab: 'starmap',
    aliases: ['星路图', '路径图', '地图样子', '模块检视', '检视', '皮肤预览'],
  },
  'settings-manifest': {
    label: '项目元数据',
    hint: '左侧栏「作品与资产」→「全案基础」',
    leftPanelId: OUTLINE,
    paneTabId: 'manifest',
    aliases: ['项目元数据', '作品设置', '作品标题', '封面', '横屏', '竖屏', '横竖屏', '进度条'],
  },
  'settings-themes': {
    label: '主题',
    hint: '左侧栏「作品与资产」→「默认样式」',
    leftPanelId: OUTLINE,
    paneTabId: 'themes',
    themesNodeType: 'interaction',
    aliases: ['主题', '默认按钮', '全局排版'],
  },
  'settings-themes-ending': {
    label: '开始与结局',
    hint: '左侧栏「开始与结局」',
    leftPanelId: 'builtin.panel.screens',
    aliases: ['结局主题', '结局卡', '开始画面', '好结局', '坏结局', '通关画面', '失败画面', '开始与结局'],
  },
  'settings-markdown': {
    label: '剧本文档',
    hint: '左侧栏「作品与资产」→「剧本文档」',
    leftPanelId: OUTLINE,
    paneTabId: 'markdown',
    aliases: ['剧本文档', 'markdown', '大纲文稿'],
  },
  extensions: {
    label: '扩展',
    hint: '左侧栏「扩展」',
    leftPanelId: 'builtin.panel.extensions',
    aliases: ['扩展', '插件'],
  },
  inspector: {
    label: '节点属性',
    hint: '先在画布点中场景或交互节点，再看左侧「节点属性」',
    leftPanelId: INSPECTOR,
    requiresSelectedNode: true,
    aliases: [
      'inspector',
      'inspector 属性',
      '节点属性',
      '属性',
      '属性面板',
      '超时',
      '超时时间',
      '倒计时',
      '倒计时秒数',
      '条件与效果',
      '交互提示',
      '选项文本',
    ],
  },
  'inspector-layout': {
    label: '排版配置',
    hint: '先在画布点中交互节点，再看左侧「节点属性」→「界面样式」→「排版配置」。倒计时条子在弹窗「倒计时样式」',
    leftPanelId: INSPECTOR,
    requiresSelectedNode: true,
    aliases: ['排版', '排版配置', '界面样式', '外观细节', '倒计时条', '倒计时样式', '流沙', '流秒条'],
  },
  'viewport-blueprint': {
    label: '蓝图',
    hint: '中间视口切到「蓝图」',
    viewportTab: 'blueprint',
    aliases: ['蓝图', '画布'],
  },
  'viewport-play': {
    label: '试玩',
    hint: '中间视口切到「试玩」',
    viewportTab: 'play',
    aliases: ['试玩'],
  },
  'viewport-preview': {
    label: '预览',
    hint: '中间视口切到「预览」',
    viewportTab: 'preview',
    aliases: ['预览'],
  },
  'viewport-stage': {
    label: '画面编排',
    hint: '中间视口切到「画面编排」：先在画布点中交互节点或场景节点，再打开其舞台编辑监视器',
    viewportTab: 'stage',
    requiresSelectedNode: true,
    aliases: ['画面编排', '舞台', '舞台编辑', '视图编辑', '画面排版', '贴片编辑'],
  },
};

const ALIASES = Object.entries(LOCATION_DEFS).flatMap(([id, { aliases, ...place }]) =>
  aliases.map((alias) => ({ alias: alias.toLowerCase(), place: { id, ...place } satisfies StudioLocation })),
);

/** The place that is called exactly so, or else the one whose longest name occurs in the words. */
export function resolveStudioLocation(words: string): StudioLocation | undefined {
  const key = words.trim().toLowerCase();
  const exact = ALIASES.find(({ alias }) => alias === key);
  if (exact) return exact.place;
  return ALIASES.filter(({ alias }) => alias.length >= 2 && key.includes(alias)).toSorted(
    (a, b) => b.alias.length - a.alias.length,
  )[0]?.place;
}

export interface StudioRevealContext {
  /** Not while the start page shows. */
  workbenchReady: boolean;
  hasSelectedNode: boolean;
}

let revealContext: StudioRevealContext = { workbenchReady: true, hasSelectedNode: false };

export const syncStudioRevealContext = (context: StudioRevealContext): void => void (revealContext = context);

export interface StudioRevealOutcome {
  opened: boolean;
  label: string;
  /** Says how to get there by hand. */
  hint: string;
}

/** Shows a place, or says why it can't be shown now. */
export function revealStudioLocation(words: string): StudioRevealOutcome {
  const place = resolveStudioLocation(words);
  if (!place) {
    const hint = '手册没有这个落点。不要编造菜单名，按产品地图卡片口头指路即可。';
    return { opened: false, label: words.trim(), hint };
  }
  const { label, hint } = place;
  if (!revealContext.workbenchReady) {
    const startFirst = '当前还在开始页，工作台尚未打开。先新建或打开作品，再打开这个面板。';
    return { opened: false, label, hint: startFirst };
  }
  if (place.requiresSelectedNode && !revealContext.hasSelectedNode) return { opened: false, label, hint };
  globalThis.window?.dispatchEvent(new CustomEvent(REVEAL_STUDIO_LOCATION_EVENT, { detail: place }));
  return { opened: true, label, hint };
}
