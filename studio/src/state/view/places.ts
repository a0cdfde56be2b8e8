/** Finds places of the studio by the words that authors use for them, and asks the workbench to show one. */
import { translate } from '#studio/i18n/language.tsx';
import type { StudioLocation } from './navigation.ts';
import { getView } from './viewState.ts';

/**
 * The event's `detail` is the matched place with its id, but without its aliases.
 */
export const REVEAL_STUDIO_LOCATION_EVENT = 'vts:reveal-studio-location';

interface PlaceDef extends Omit<StudioLocation, 'id'> {
  /**
   * Compared in lower case. An alias also matches inside a longer text, so a short or common one
   * can catch sentences that mean another place.
   */
  aliases: readonly string[];
}

const OUTLINE = 'builtin.panel.outline';
const VARIABLES = 'builtin.panel.variables';

/** If several places match equally well, the first one wins. */
const LOCATION_DEFS: Readonly<Record<string, PlaceDef>> = {
  outline: {
    label: '编剧面板',
    hint: '左侧栏「作品与资产」→「章节大纲」',
    leftPanelId: OUTLINE,
    aliases: ['编剧面板', '章节', '大纲', '章节列表', '作品与资产', 'outline', 'chapters', 'project & assets'],
  },
  resources: {
    label: '资源池',
    hint: '左侧栏「作品与资产」下半部分：视频 / 图片 / 音频 / 动效，顶部有「导入素材」',
    leftPanelId: OUTLINE,
    aliases: [
      '资源池',
      '上传',
      '素材',
      '视频文件',
      '音频文件',
      '故事与资产',
      'resource pool',
      'assets',
      'import assets',
      'upload',
    ],
  },
  state: {
    label: '数值与道具',
    hint: '左侧栏「数值与道具」：「数值变量」与「道具线索」',
    leftPanelId: VARIABLES,
    paneTabId: 'variables',
    aliases: ['作品状态', '数值与道具', 'variables & props'],
  },
  'state-variables': {
    label: '变量',
    hint: '左侧栏「数值与道具」→ 切到「数值变量」',
    leftPanelId: VARIABLES,
    paneTabId: 'variables',
    aliases: ['变量', '好感度', '数值', 'variables'],
  },
  'state-items': {
    label: '道具/线索',
    hint: '左侧栏「数值与道具」→ 切到「道具线索」',
    leftPanelId: VARIABLES,
    paneTabId: 'items',
    aliases: ['道具', '线索', '物品', 'props', 'items', 'clues'],
  },
  starmap: {
    label: '皮肤预览',
    hint: '中间视口切到「皮肤预览」：左上角下拉选「星路图」等画面，外观在左侧栏「路径图外观」',
    viewportTab: 'starmap',
    aliases: [
      '星路图',
      '路径图',
      '地图样子',
      '模块检视',
      '检视',
      '皮肤预览',
      'skin preview',
      'star map',
      'map appearance',
    ],
  },
  'settings-manifest': {
    label: '项目元数据',
    hint: '左侧栏「作品与资产」→ 作品卡片的「设置」→「全案基础」',
    leftPanelId: OUTLINE,
    paneTabId: 'manifest',
    aliases: [
      '项目元数据',
      '作品设置',
      '作品标题',
      '封面',
      '横屏',
      '竖屏',
      '横竖屏',
      '进度条',
      '全案基础',
      'project meta',
      'work settings',
      'cover',
      'orientation',
    ],
  },
  'settings-themes': {
    label: '主题',
    hint: '左侧栏「作品与资产」→ 作品卡片的「设置」→「选项风格」',
    leftPanelId: OUTLINE,
    paneTabId: 'themes',
    themesNodeType: 'interaction',
    aliases: ['主题', '默认按钮', '全局排版', '选项风格', 'option style', 'theme'],
  },
  'settings-themes-ending': {
    label: '开始与结局',
    hint: '左侧栏「开始与结局」',
    leftPanelId: 'builtin.panel.screens',
    aliases: [
      '结局主题',
      '结局卡',
      '开始画面',
      '好结局',
      '坏结局',
      '通关画面',
      '失败画面',
      '结局',
      '开始与结局',
      'start & endings',
      'start screen',
      'ending screen',
      'endings',
    ],
  },
  'settings-markdown': {
    label: '剧本文档',
    hint: '左侧栏「作品与资产」→ 顶部的「目录树列表视图」，点文档即可打开',
    leftPanelId: OUTLINE,
    paneTabId: 'markdown',
    aliases: ['剧本文档', '剧本', 'markdown', '大纲文稿', 'script documents', 'script'],
  },
  extensions: {
    label: '扩展',
    hint: '左侧栏「扩展」',
    leftPanelId: 'builtin.panel.extensions',
    aliases: ['扩展', '插件', 'extensions', 'plugins'],
  },
  inspector: {
    label: '节点属性',
    hint: '先在画布点中场景或交互节点，再看左侧「节点属性」',
    leftPanelId: 'builtin.panel.inspector',
    // In other tabs the panel may show something else.
    viewportTab: 'blueprint',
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
      '条件',
      '效果',
      '选项',
      '分支',
      '背景音乐',
      'bgm',
      '交互提示',
      '选项文本',
      '中途触发',
      'node properties',
      'timeout',
      'countdown',
      'conditions',
      'effects',
      'choices',
      'branches',
      'background music',
    ],
  },
  'inspector-layout': {
    label: '排版配置',
    hint: '左侧栏「作品与资产」→ 作品卡片的「设置」→「选项风格」→「打开排版设计器」，对整部作品生效；倒计时条在其中的「倒计时样式」。只改一个节点或选项，用分支卡片上的「进入画面排版」',
    leftPanelId: OUTLINE,
    paneTabId: 'themes',
    themesNodeType: 'interaction',
    aliases: [
      '排版',
      '排版配置',
      '界面样式',
      '外观细节',
      '倒计时条',
      '倒计时样式',
      '流沙',
      '流秒条',
      'layout designer',
      'countdown style',
      'countdown bar',
    ],
  },
  'viewport-blueprint': {
    label: '蓝图',
    hint: '中间视口切到「蓝图」',
    viewportTab: 'blueprint',
    aliases: ['蓝图', '画布', '场景', 'blueprint', 'canvas', 'scenes'],
  },
  'viewport-play': {
    label: '试玩',
    hint: '中间视口切到「试玩」',
    viewportTab: 'play',
    aliases: ['试玩', 'play', 'playtest'],
  },
  'viewport-preview': {
    label: '预览',
    hint: '在左侧栏「作品与资产」双击一个素材，中间视口就切到「素材预览」',
    viewportTab: 'preview',
    aliases: ['预览', '素材预览', 'asset preview'],
  },
  'viewport-stage': {
    label: '画面编排',
    hint: '先在画布点中交互节点，再点「节点属性」里的「进入画面排版」；结局场景点「自定义本场景排版」',
    viewportTab: 'stage',
    requiresSelectedNode: true,
    aliases: [
      '画面编排',
      '舞台',
      '舞台编辑',
      '视图编辑',
      '画面排版',
      '贴片编辑',
      '贴片属性',
      '排版属性',
      'screen layout',
      'stage editor',
    ],
  },
};

/**
 * Flattens the definitions into one list in the order they are written, which is what settles ties
 * later. The aliases are taken out of `place`, so that they don't travel along in the event.
 */
const ALIASES = Object.entries(LOCATION_DEFS).flatMap(([id, { aliases, ...place }]) =>
  aliases.map((alias) => ({ alias: alias.toLowerCase(), place: { id, ...place } satisfies StudioLocation })),
);

/** Finds the place with exactly this name, else the place with the longest name that occurs in the text. */
export function resolveStudioLocation(words: string): StudioLocation | undefined {
  // The aliases are in lower case too, so ' BGM ' becomes 'bgm' and finds the inspector. Empty
  // text equals no alias and contains none, so the result is undefined.
  const key = words.trim().toLowerCase();
  // An alias of a single character could match only here, because the search below skips aliases
  // shorter than two.
  const exact = ALIASES.find(({ alias }) => alias === key);
  if (exact) return exact.place;
  // Asks whether the text contains the alias, not the reverse, so '变' doesn't find '变量'. '倒计时条的颜色'
  // contains '倒计时' (3 characters, inspector) and '倒计时条' (4, inspector-layout), and the longer one
  // wins. Sorting is stable: in '场景属性' both '场景' and '属性' have 2 characters, and the inspector
  // wins because it is defined before the blueprint. Word boundaries don't count, so 'display'
  // finds 'play'.
  return ALIASES.filter(({ alias }) => alias.length >= 2 && key.includes(alias)).toSorted(
    (a, b) => b.alias.length - a.alias.length,
  )[0]?.place;
}

/**
 * What the reveal check needs to know about the workbench but doesn't read from the view state
 * itself. It has to be synced whenever one of the two facts changes, or places are refused or
 * shown on old facts.
 */
export interface StudioRevealContext {
  /** False while the start page shows. */
  workbenchReady: boolean;
  /**
   * Matters only for places with `requiresSelectedNode`.
   */
  hasSelectedNode: boolean;
}

/**
 * Until the first sync the workbench counts as ready with nothing selected, so only places that
 * need a node or a previewed asset are refused.
 */
let revealContext: StudioRevealContext = { workbenchReady: true, hasSelectedNode: false };

/**
 * Replaces the whole context, so callers pass both facts each time. The outer `void` drops the
 * value of the assignment.
 */
export const syncStudioRevealContext = (context: StudioRevealContext): void => void (revealContext = context);

export interface StudioRevealOutcome {
  /**
   * True once the request has been sent. It doesn't report what a listener made of it.
   */
  opened: boolean;
  /**
   * The place's translated name, or the trimmed words themselves if no place matched.
   */
  label: string;
  /** The way to the place, or why it can't be shown. */
  hint: string;
}

/** Shows a place, or says why it can't be shown now. */
export function revealStudioLocation(words: string): StudioRevealOutcome {
  const place = resolveStudioLocation(words);
  if (!place) {
    const hint = '这个名称没有可以直接打开的面板。不要编造菜单名，按产品地图卡片口头指路即可。';
    return { opened: false, label: words.trim(), hint };
  }
  // The label and the hint are translated, since the author's screen shows the translated names.
  const key = place.id.replaceAll('-', '_');
  // Ids have hyphens and translation keys have underscores: 'settings-themes-ending' reads
  // `places.settings_themes_ending.label`. Renaming an id therefore changes its translation keys
  // too.
  const label = translate(`places.${key}.label`, place.label);
  const hint = translate(`places.${key}.hint`, place.hint);
  // Checked before the other conditions: on the start page there is no canvas to pick a node on,
  // so the place's own hint would lead nowhere.
  if (!revealContext.workbenchReady) {
    const startFirst = '当前还在开始页，工作台尚未打开。先新建或打开作品，再打开这个面板。';
    return { opened: false, label, hint: startFirst };
  }
  // The preview tab has nothing to draw without an asset, whether local or remote.
  const isEmpty = place.viewportTab === 'preview' && !getView().previewAsset;
  // The place's own hint serves as the reason, since for these places it names the missing step,
  // such as picking a node first.
  if (isEmpty || (place.requiresSelectedNode && !revealContext.hasSelectedNode)) return { opened: false, label, hint };
  // Listeners run during this call, before the outcome is returned. They get the same object that
  // `ALIASES` holds, so they must not change it. Without a `window` nothing is sent.
  globalThis.window?.dispatchEvent(new CustomEvent(REVEAL_STUDIO_LOCATION_EVENT, { detail: place }));
  return { opened: true, label, hint };
}
