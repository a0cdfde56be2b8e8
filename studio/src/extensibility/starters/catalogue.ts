/** The templates for new extensions. Their files are in `studio/starters`, where they are type-checked. */
import type { PloqExtensionCapability } from '#schema';
import { inAuthorsLanguage } from './english.ts';

/**
 * Keep this tuple in step with DEV_EXTENSION_TEMPLATES by hand. The compiler refuses a template
 * whose id is missing here, but it doesn't notice an id that has no template.
 */
export const DEV_EXTENSION_TEMPLATE_IDS = [
  'blank',
  'interaction-layer',
  'panel',
  'runtime-entry',
  'runtime-minigame',
  'runtime-overlay',
  'runtime-modal',
  'runtime-starchart',
  'runtime-chapters',
] as const;
/**
 * The union of the literals above, which `as const` keeps from widening to string. Adding an id to
 * the tuple is enough to extend it.
 */
export type DevExtensionTemplateId = (typeof DEV_EXTENSION_TEMPLATE_IDS)[number];

export interface DevExtensionTemplateParams {
  /**
   * Put as it stands in place of `__EXT_ID__` in the starter's files.
   */
  id: string;
  name: string;
}

/**
 * What a choice of template needs: the texts to show, and a function that makes the files once the
 * author's id is known. Nothing is read or translated before buildFiles is called, so the files
 * follow the language of that moment.
 */
export interface DevExtensionTemplate {
  id: DevExtensionTemplateId;
  labelFallback: string;
  descriptionFallback: string;
  /** The runtime section of the manifest; absent for editor extensions. */
  runtime?: { entry: string; capabilities: PloqExtensionCapability[] };
  /** Gives the files' texts by their paths in the extension's folder, in the order of writing. */
  buildFiles: (params: DevExtensionTemplateParams) => Record<string, string>;
}

/**
 * Has to match the start of the glob pattern below, since the keys of TEXTS begin with it. The
 * pattern can't be built from this constant, because Vite accepts literals only.
 */
const STARTERS = '../../../starters';
/**
 * The texts are bundled as plain strings, so buildFiles can answer without waiting. The pattern
 * reaches one folder deep: a file in a subfolder of a starter would not be found.
 */
const TEXTS = import.meta.glob<string>('../../../starters/*/*', { query: '?raw', import: 'default', eager: true });

/**
 * The translation comes first, so that it can't touch the id. The id is given by a function, since
 * replaceAll would read signs such as `$&` in a plain string as a pattern.
 */
const fillTemplate = (text: string, { id }: DevExtensionTemplateParams) =>
  inAuthorsLanguage(text).replaceAll('__EXT_ID__', () => id);

/**
 * Fixes the folder and names now and fills in the texts at each call. For example,
 * `filesOf('panel', 'index.tsx')` looks up `../../../starters/panel/index.tsx` and files the
 * result under `index.tsx`. A name without a file in that folder isn't noticed on loading: its
 * text is undefined, and buildFiles throws when it is called. The order of the names becomes the
 * order of writing.
 */
const filesOf =
  (folder: string, ...names: string[]): DevExtensionTemplate['buildFiles'] =>
  (params) =>
    Object.fromEntries(names.map((name) => [name, fillTemplate(TEXTS[`${STARTERS}/${folder}/${name}`]!, params)]));

/**
 * The id is also the name of the starter's folder, so the two must be renamed together. The labels
 * are left out and have to be added where the result is spread. Without further arguments the
 * capabilities are an empty list.
 */
const runtimeStarter = (id: DevExtensionTemplateId, views: string[], ...capabilities: PloqExtensionCapability[]) => ({
  id,
  runtime: { entry: 'index.ts', capabilities },
  buildFiles: filesOf(id, 'index.ts', ...views),
});

/**
 * Kept apart from the list below because interaction-layer spreads it too. That copy changes the
 * id and the texts, but its buildFiles still reads the folder `runtime-minigame`, which was fixed
 * when filesOf was called.
 */
const RUNTIME_MINIGAME_TEMPLATE: DevExtensionTemplate = {
  ...runtimeStarter(
    'runtime-minigame',
    ['MinigameView.vue', 'EntrySkin.vue', 'HudBar.vue', 'ShopButton.vue'],
    'interaction.submit',
  ),
  labelFallback: 'Vue 互动小游戏（一包多位）',
  descriptionFallback:
    '蓄力小游戏，在交互节点的「添加组件」里挂载。附带示例开始页、常驻 HUD 和商店按钮，创建后即生效，可在「皮肤预览」里关闭。',
};

/**
 * A starter asks for a capability where its view calls for one: the mini-game submits a result,
 * the star chart rewinds and the chapter list opens another surface. The others declare none. The
 * list is spread at the end of DEV_EXTENSION_TEMPLATES, so its order is kept there.
 */
const RUNTIME_EXTENSION_TEMPLATES: readonly DevExtensionTemplate[] = [
  {
    ...runtimeStarter('runtime-entry', ['EntryView.vue']),
    labelFallback: 'Vue 作品开始页',
    descriptionFallback: '受信 Vue 运行扩展；使用真实 navigation 打开播放页，编译后需要保存并绑定作品。',
  },
  RUNTIME_MINIGAME_TEMPLATE,
  {
    ...runtimeStarter('runtime-overlay', ['OverlayView.vue']),
    labelFallback: 'Vue 常驻信息层',
    descriptionFallback: '显示真实场景与变量；遵循 visible，不替换播放内核。',
  },
  {
    ...runtimeStarter('runtime-modal', ['ModalView.vue']),
    labelFallback: 'Vue 弹窗（Esc 确认小窗）',
    descriptionFallback: '按 Esc 弹出的离开确认小窗：继续、回开始页、退出三个出口，标题与正文可配置。',
  },
  {
    ...runtimeStarter('runtime-starchart', ['StarChart.vue'], 'story.rewind'),
    labelFallback: 'Vue 星路图替换（最小参考实现）',
    descriptionFallback:
      '星路图替换点示例：点卡回溯（rewind→closeSurface）、防剧透三档、活线/当前标记（currentNodeId）、探索进度、拖动缩放视口、数据自行塑形示范。',
  },
  {
    ...runtimeStarter('runtime-chapters', ['ChaptersView.vue'], 'surface.open'),
    labelFallback: 'Vue 章节列表替换',
    descriptionFallback:
      '章节列表替换点示例：解锁/付费状态如实、当前章标记、「进入 ›」开星路图（跨面开面需 surface.open，已声明并示范 await/catch）。',
  },
];

/** The templates to choose from. The first one is the default. */
export const DEV_EXTENSION_TEMPLATES: readonly DevExtensionTemplate[] = [
  {
    id: 'blank',
    labelFallback: '空白扩展',
    descriptionFallback: '只有一个空的 activate(host)，从零开始自己写。',
    buildFiles: filesOf('blank', 'index.tsx'),
  },
  {
    ...RUNTIME_MINIGAME_TEMPLATE,
    id: 'interaction-layer',
    labelFallback: '交互游戏层（Vue 运行扩展）',
    descriptionFallback:
      '挂到交互节点上代替选项按钮，参数在节点属性里调。文件与下面的小游戏模板相同，也附带示例开始页、HUD 和商店按钮。',
  },
  {
    id: 'panel',
    labelFallback: '左侧栏面板',
    descriptionFallback: '在 Studio 编辑器左侧活动栏加一个自定义面板（带一个可点击的计数器示例）。',
    buildFiles: filesOf('panel', 'index.tsx', 'MyPanel.tsx'),
  },
  ...RUNTIME_EXTENSION_TEMPLATES,
];
