/**
 * The official extensions, which the host brings along. A work records only that it uses them, with bindings and
 * settings.
 */
import {
  type ConfigSchema,
  type InteractionResultVariable,
  persistedConfigSchema,
  type PloqExtensionView,
  type ViewConfigSchemas,
} from '#schema';
import { ALL_TARGETS, type HostTarget, WEB_TARGETS } from './hostProfiles.ts';

export interface OfficialExtensionView extends PloqExtensionView {
  /** What an interaction game reports when it finishes. */
  resultVariables?: InteractionResultVariable[];
  /** The settings fields of a binding, including those that exist only in the inspector. */
  inspectorSchema?: ConfigSchema;
}

export type OfficialExtensionOrigin = 'official' | 'builtin';

/**
 * One entry of the catalog, joining what the inspector shows with what decides whether and where
 * the extension loads. Works keep just the id, version and bindings, so the rest can change with
 * the host without touching a saved work.
 */
export interface OfficialExtensionDefinition {
  /**
   * Must be unique in the catalog. It also goes into the default binding ids, which read
   * `official:<id>:<view id>`.
   */
  id: string;
  /**
   * Compared with the version in a work's record by `isOfficialVersionCompatible`. A catalog at
   * 1.2.0 accepts records of 1.0.0 and 1.2.0, but not 1.3.0 or 2.0.0, so raising the major number
   * shuts out existing records.
   */
  version: string;
  /** "builtin" is a community extension taken into the catalog; absent means "official". */
  origin?: OfficialExtensionOrigin;
  /** Credits the author of a "builtin" extension. */
  provenance?: { author: string };
  /** Folder of the implementation in the player. */
  sourceDir: string;
  name: string;
  description: string;
  tier: 'standard' | 'advanced';
  group: 'core' | 'interaction' | 'commerce';
  targets: readonly HostTarget[];
  capabilities: string[];
  /** Whether a work that records no official extension at all uses this one. */
  defaultEnabled: boolean;
  deprecated?: boolean;
  /** Slots by which an ordinary extension may replace this one's page. */
  legacySlots?: LegacyReplacementSlot[];
  /**
   * View ids are a contract: bindings refer to them by `viewId`, `viewConfigSchemas` is keyed by
   * them, and an adoption is refused when the ordinary extension has a view id that is absent
   * here.
   */
  views: OfficialExtensionView[];
  configSchema: ConfigSchema;
  /**
   * Keyed by view id, as with `present` and `input` below.
   */
  viewConfigSchemas?: ViewConfigSchemas;
}

/**
 * Both tables in activeViews.ts are checked against this union, so a new member does not compile
 * until each has an entry for it.
 */
export type LegacyReplacementSlot = 'module:starchart' | 'module:chapterList';

/**
 * An interface rather than the bare list, so that `resolveBuiltinAdoptions` and
 * `materializeOfficialCatalogDefaults` can be given another catalog.
 */
export interface OfficialExtensionCatalog {
  /**
   * Returns undefined for an unknown id, which adoption reports as an error while leaving the
   * ordinary extension in place.
   */
  get(id: string): OfficialExtensionDefinition | undefined;
  /** Lists the catalog in a fixed order: of two extensions that ask for the same surface, the first one gets it. */
  list(): readonly OfficialExtensionDefinition[];
}

/**
 * These ids are written into the records of works, so a changed value no longer matches the
 * records already saved.
 */
export const OFFICIAL_STARCHART_ID = 'ext.vantoro.starchart';
export const OFFICIAL_CHAPTERS_ID = 'ext.vantoro.chapters';
export const OFFICIAL_DETECTIVE_ID = 'ext.vantoro.detective-present';
/** The result of a confrontation: the id of the prop that was presented, or an empty text. */
export const PRESENTED_PROP_VARIABLE = 'presentedPropId';
export const OFFICIAL_VOICE_ID = 'ext.vantoro.voice-intent';
const OFFICIAL_COMMERCE_ID = 'ext.vantoro.commerce';

const DEFAULT_CONFRONTATION_PROMPT = '请出示证明嫌疑人不在场证明造假的物证';

/**
 * Serves twice: whole as the inspector's schema of the `present` view, and through
 * `persistedConfigSchema` as that view's config schema. A change to a field here can therefore
 * affect both.
 */
const DETECTIVE_PRESENT_INSPECTOR_SCHEMA: ConfigSchema = {
  enabled: { type: 'boolean', label: '启用证物对质模式', default: true },
  prompt: {
    type: 'string',
    label: '对质质询提问',
    description: '向玩家呈现的质问提示，引导玩家从手札中挑选关键物证。',
    default: DEFAULT_CONFRONTATION_PROMPT,
  },
};

/**
 * Serves the `input` view in the same two ways. Fields of type `host` name a control of the host
 * by id instead of describing one, and `__testBench` is marked `persist: false` because it is a
 * trial tool and holds no setting. Each select's default has to be one of its option values, and
 * the default of `leadMargin`, 30, lies on its grid of 10 to 90 in steps of 5.
 */
const VOICE_INPUT_INSPECTOR_SCHEMA: ConfigSchema = {
  hideDefaultFab: { type: 'boolean', label: '隐藏默认悬浮按钮', default: false },
  mode: {
    type: 'select',
    label: '输入方式',
    options: [
      { value: 'both', label: '打字 + 语音' },
      { value: 'voice', label: '仅语音（长按说话）' },
      { value: 'text', label: '仅打字' },
    ],
    default: 'both',
  },
  align: {
    type: 'select',
    label: '位置对齐',
    options: [
      { value: 'left', label: '靠左' },
      { value: 'center', label: '居中' },
      { value: 'right', label: '靠右' },
    ],
    default: 'right',
  },
  mergeOptions: { type: 'boolean', label: '合并选项', default: true },
  freezeMode: {
    type: 'select',
    label: '场景控制',
    description: '智能处理暂停倒计时、降低音量但保持画面播放；传统冻结暂停画面与倒计时。',
    options: [
      { value: 'smart', label: '智能处理（推荐）' },
      { value: 'freeze', label: '传统冻结' },
      { value: 'none', label: '完全不冻结' },
    ],
    default: 'smart',
  },
  placeholder: { type: 'string', label: '输入提示', placeholder: '说说你打算怎么做…' },
  optionIntents: {
    type: 'host',
    label: '识别线索',
    description: '为分支填写关键词和示例说法，优先本地免费匹配；可用 AI 扩充说法。',
    host: { id: 'option-intents' },
  },
  __testBench: {
    type: 'host',
    label: '试说与调试',
    description: '输入文字或录音，查看本地和云端的实际命中结果（只读探测，不写作品数据）。',
    host: { id: 'intent-trial', persist: false },
  },
  leadMargin: {
    type: 'number',
    label: '区分严格度（%）',
    description: '低于此置信门槛的输入会走保底分支；未配置保底分支时随机选取可用分支。',
    min: 10,
    max: 90,
    step: 5,
    default: 30,
  },
  fallbackOptionId: {
    type: 'host',
    label: '保底分支',
    description: '未命中时走向的分支；选择「未命中时随机选择」保持沉浸。',
    host: { id: 'option-picker', props: { allowRandom: true } },
  },
};

/**
 * The order is part of the behaviour, since `list()` returns this array as it stands. A button's
 * `opens` names the surface of a popup in the same extension, as `handbookButton` does with
 * `handbook`. If a work records only the detective extension, `materializeOfficialCatalogDefaults`
 * adds the three with `defaultEnabled: true`: star chart, chapters and voice. The star chart then
 * gets two bindings, but voice gets none, because its single view is an interaction and needs a
 * node.
 */
const DEFINITIONS: readonly OfficialExtensionDefinition[] = [
  {
    id: OFFICIAL_STARCHART_ID,
    version: '1.0.0',
    origin: 'official',
    sourceDir: 'starchart',
    name: '星路图',
    description: '路径图弹窗与顶栏入口一体化：按钮负责打开，弹窗负责节点回溯与章节跳转。',
    tier: 'standard',
    group: 'core',
    targets: ALL_TARGETS,
    capabilities: ['surface.open'],
    defaultEnabled: true,
    legacySlots: ['module:starchart'],
    views: [
      {
        id: 'button',
        slot: 'hudItem',
        order: 1,
        opens: 'starmap',
        button: { span: 1, modes: ['icon', 'texture', 'custom'], defaults: { icon: 'fenzhijiedian' } },
      },
      { id: 'starmap', slot: 'modal', surface: 'starmap', lane: 'content', presentation: 'fullscreen' },
    ],
    configSchema: {},
  },
  {
    id: OFFICIAL_CHAPTERS_ID,
    version: '1.0.0',
    origin: 'official',
    sourceDir: 'chapters',
    name: '章节列表',
    description: '章节选择弹窗：与星路图同属内容弹窗面，二者互换不打断播放。',
    tier: 'standard',
    group: 'core',
    targets: ALL_TARGETS,
    capabilities: ['surface.open'],
    defaultEnabled: true,
    legacySlots: ['module:chapterList'],
    views: [{ id: 'list', slot: 'modal', surface: 'chapters', lane: 'content', presentation: 'fullscreen' }],
    configSchema: {},
  },
  {
    id: OFFICIAL_DETECTIVE_ID,
    version: '1.2.0',
    origin: 'official',
    sourceDir: 'detective',
    name: '案件对质（出示证物）',
    description: '剧本杀对质审讯交互层 + 物证手札弹窗（侧抽屉外观）：从手札挑证据呈堂，按匹配度推进分支。',
    tier: 'standard',
    group: 'interaction',
    targets: ALL_TARGETS,
    capabilities: ['interaction.submit', 'surface.open'],
    defaultEnabled: false,
    views: [
      {
        id: 'present',
        slot: 'interaction',
        resultVariables: [
          { name: PRESENTED_PROP_VARIABLE, label: '出示的证物', type: 'string', defaultValue: '', description: '' },
        ],
        help: [
          '出示证物模式：替换默认的文字按钮弹窗，呈现案件对质与呈堂证供舞台。',
          '对质提问词：向玩家呈现的质问提示，引导玩家从手札中挑选关键物证。',
          '游戏只输出「出示的证物」临时结果变量；正确/错误分支与惩罚请在节点出口条件与变量效果里声明。',
        ].join('\n'),
        inspectorSchema: DETECTIVE_PRESENT_INSPECTOR_SCHEMA,
      },
      {
        id: 'handbookButton',
        slot: 'hudItem',
        order: 0,
        opens: 'handbook',
        button: { kind: 'icon', span: 1, defaults: { icon: 'a-wenjianjiawenjian' } },
      },
      { id: 'handbook', slot: 'modal', surface: 'handbook', presentation: 'drawer' },
    ],
    configSchema: {},
    viewConfigSchemas: { present: persistedConfigSchema(DETECTIVE_PRESENT_INSPECTOR_SCHEMA) },
  },
  {
    id: OFFICIAL_VOICE_ID,
    version: '1.0.0',
    origin: 'official',
    sourceDir: 'voice',
    name: '语音与打字输入',
    description: '长按录音或打字输入，由意图识别命中剧情分支；也可退化为普通选项。',
    tier: 'advanced',
    group: 'interaction',
    targets: ALL_TARGETS,
    capabilities: ['interaction.submit', 'voice.transcribe'],
    defaultEnabled: true,
    views: [
      {
        id: 'input',
        slot: 'interaction',
        interactionPresentation: 'inline',
        help: [
          '默认悬浮按钮：关闭隐藏开关时，保留麦克风/打字入口；开启后仅由舞台贴片驱动。',
          '输入方式与位置对齐：选择打字、语音或两者，并设置入口的水平位置。',
          '合并选项：默认开启，普通选项与插件输入同屏；关闭时互斥，插件独占输入并隐藏普通选项按钮，可通过「直接选择」返回普通选项。',
          '场景控制：智能处理会暂停倒计时、降低音量但保持画面播放；传统冻结会暂停画面与倒计时；完全不冻结则保持播放和计时。',
          '输入提示：玩家输入框中的占位文案。',
          '识别线索：为分支填写关键词和示例说法，优先本地免费匹配；可用 AI 扩充说法。关键词避免过短，示例说法一行一句。',
          '试说与调试：输入文字或录音，查看本地和云端的实际命中结果（只读探测，不写作品数据）。',
          '区分严格度：低于此置信门槛的输入会走保底分支；未配置保底分支时随机选取可用分支。',
        ].join('\n'),
        inspectorSchema: VOICE_INPUT_INSPECTOR_SCHEMA,
      },
    ],
    configSchema: {},
    viewConfigSchemas: { input: persistedConfigSchema(VOICE_INPUT_INSPECTOR_SCHEMA) },
  },
  {
    id: OFFICIAL_COMMERCE_ID,
    version: '1.0.0',
    origin: 'official',
    sourceDir: 'commerce',
    name: '付费与解锁',
    description: '商业授权弹窗（系统泳道）：金币/广告解锁章节与出口，压过加载层，关闭后不自动恢复被抢占的内容面。',
    tier: 'standard',
    group: 'commerce',
    targets: WEB_TARGETS,
    capabilities: ['surface.open'],
    defaultEnabled: false,
    views: [{ id: 'checkout', slot: 'modal', surface: 'commerce', lane: 'system', presentation: 'fullscreen' }],
    configSchema: {},
  },
];

/**
 * Built once when the module loads. If two definitions shared an id, the later one would win here
 * while `list()` still returned both.
 */
const BY_ID = new Map(DEFINITIONS.map((definition) => [definition.id, definition]));

/**
 * Both methods hand out the same definition objects, not copies. `resolveBuiltinAdoptions` depends
 * on that: it compares definitions by identity to notice that one is claimed twice. Callers share
 * these objects and must not change them.
 */
export const officialExtensionCatalog: OfficialExtensionCatalog = {
  get: (id) => BY_ID.get(id),
  list: () => DEFINITIONS,
};

/**
 * Looks in the built-in catalog only; code that accepts a catalog as an option should call `get`
 * on that one.
 */
export function getOfficialExtension(id: string): OfficialExtensionDefinition | undefined {
  return officialExtensionCatalog.get(id);
}

export function listOfficialExtensions(): readonly OfficialExtensionDefinition[] {
  return officialExtensionCatalog.list();
}

/**
 * Applies the default for an absent `origin`, so callers should ask here instead of reading the
 * field.
 */
export function getOfficialExtensionOrigin(definition: OfficialExtensionDefinition): OfficialExtensionOrigin {
  return definition.origin ?? 'official';
}
