/** The built-in documents that can be listed and searched. Their texts are in `texts.ts`, which loads on first use. */

export const DOC_CATEGORIES = ['product-guide', 'extension-sdk', 'architecture-spec', 'system-design'] as const;
/**
 * Derived from the array, so a new category is added there alone: this type and the filter of
 * help.listOfficialDocs both follow it. The filter's 'all' is added in that schema and is no
 * category, so an entry can't carry it.
 */
export type DocCategory = (typeof DOC_CATEGORIES)[number];

/**
 * Describes a document without holding its text. All fields are required, so the compiler refuses
 * a partial entry. The design guide has only an address and a path and thus doesn't fit this
 * shape, which is why help.readOfficialDoc names its address beside the ids.
 */
export interface OfficialDoc {
  /**
   * Must be unique, as help.readOfficialDoc accepts it to pick one document. It isn't derived from
   * the file name: 'ext-index' stands for a README.md, and 'ext-getting-started' for a file whose
   * name begins with 01. Renumbering a manual can therefore leave its id alone, while changing an
   * id breaks callers that still use the old one.
   */
  docId: string;
  /**
   * The numbered SDK manuals repeat in their title the number that starts their file name, 00 to
   * 10. Nothing ties the two together, so renumbering means changing both by hand, and also the
   * summary of 'ext-five-regions-data-dict', which names that range.
   */
  title: string;
  /**
   * Set by hand, and not to be inferred from the id: 'ext-five-regions-data-dict' begins like the
   * SDK manuals but belongs to 'architecture-spec', so a filter on 'extension-sdk' shouldn't be
   * expected to give it.
   */
  category: DocCategory;
  /**
   * Written by hand, not taken from the document, so a change to the document's scope has to be
   * repeated here. For the two product guides it begins with the questions from authors that the
   * guide answers; for the others it tells what they cover.
   */
  summary: string;
  /**
   * Mixes Chinese terms, English words and identifiers from code. A keyword needn't belong to one
   * document: '试玩' stands both in the product map and in the simulator's rules, so a lookup by
   * keyword has to allow for several hits.
   */
  keywords: string[];
  /** From the root of the repository. */
  repoPath: string;
}

/** A guide outside the catalog: descriptions of tool operations give the model its address. */
export const DESIGN_GUIDE = { address: 'vantoro://help/blueprint-design', repoPath: 'docs/互动影游蓝图设计心智.md' };

/**
 * Splits at a comma followed by one space and trims nothing. 'getting started, activate' gives two
 * keywords, the first with its inner space kept, but 'a,b' stays one, and a trailing separator
 * would add an empty keyword. The catalog calls this while the module loads, so the constant has
 * to stay above it: moved below, it would throw a ReferenceError.
 */
const words = (list: string) => list.split(', ');

/**
 * The address is taken from DESIGN_GUIDE as the module loads, so this has to stay below that
 * constant. The operation's name, however, is plain text, written with an underscore where the id
 * in the help operations has a dot; renaming the operation means changing it here by hand, or the
 * note would send the model to a tool that doesn't exist.
 */
export const GUIDE_NOTE = `设计指南（用 help_readOfficialDoc 读取）：${DESIGN_GUIDE.address}`;

/** Lists keep this order, so the guides for authors stand first. */
export const OFFICIAL_DOCS_CATALOG: readonly OfficialDoc[] = [
  {
    docId: 'studio-product-map',
    title: '产品地图: Studio 功能逐步落点',
    category: 'product-guide',
    summary: '创作者问功能在哪、怎么点时的权威路径：左侧栏、Inspector、排版弹窗、超时、条件与效果、主题、试玩与导出。',
    keywords: words(
      '超时, 倒计时, 排版, 选项, 条件, 效果, BGM, 背景音乐, 资源池, 变量, 道具, 星路图, 主题, 试玩, 导出, Inspector, 交互提示, 封面, 横竖屏',
    ),
    repoPath: 'docs/studio-product-map.md',
  },
  {
    docId: 'studio-sales-faq',
    title: '产品 FAQ: Studio 是什么、怎么开始、能做什么',
    category: 'product-guide',
    summary:
      '创作者问这是什么、怎么开始、能不能做某事时的售前口径：制作端定位、本地作品、AI 聊天不改图、能做的分支/变量/主题/导出，以及不要承诺的能力。',
    keywords: words(
      '这是什么, 售前, 入门, 怎么开始, 第一次, 制作端, 播放端, 工程, 文件夹, 导入, 一键生成, 上架, 发布, Vantoro, Halvenor, 新手',
    ),
    repoPath: 'docs/studio-sales-faq.md',
  },
  {
    docId: 'ext-index',
    title: 'Extension SDK: 总览与阅读路径',
    category: 'extension-sdk',
    summary: '扩展开发文档入口：先读哪篇、三句话心智、能力地图、快速开始、发布边界与版本废弃说明。',
    keywords: words('总览, 索引, 入口, 快速开始, 阅读路径, extensions'),
    repoPath: 'studio/docs/extension-sdk/README.md',
  },
  {
    docId: 'ext-mental-model',
    title: 'Extension SDK 00: 心智模型（扩展/视图/绑定）',
    category: 'extension-sdk',
    summary: '三层解耦：编译不需要交互节点；视图可绑 0..N 个节点；上架、启用、导出的边界与术语。',
    keywords: words('心智模型, 解耦, 绑定, 视图, 节点, 上架, 基数'),
    repoPath: 'studio/docs/extension-sdk/00-mental-model.md',
  },
  {
    docId: 'ext-getting-started',
    title: 'Extension SDK 01: 快速起步与开发流程',
    category: 'extension-sdk',
    summary: '讲解开发中扩展 (extensions-dev/) 的目录布局、manifest 规范与 activate(host) 入口基础。',
    keywords: words('起步, 开始, 入门, getting started, activate, extensions-dev'),
    repoPath: 'studio/docs/extension-sdk/01-getting-started.md',
  },
  {
    docId: 'ext-manifest-reference',
    title: 'Extension SDK 02: manifest.json 清单参考',
    category: 'extension-sdk',
    summary: '详细定义 id、name、version、main、engines、description 等清单配置规则。',
    keywords: words('manifest, 清单, 配置, package, engines, 版本'),
    repoPath: 'studio/docs/extension-sdk/02-manifest-reference.md',
  },
  {
    docId: 'ext-host-api-reference',
    title: 'Extension SDK 03: 创作端宿主 API (Host API)',
    category: 'extension-sdk',
    summary: '覆盖 commandRegistry、panelRegistry、menuRegistry、statusBarRegistry 与 readExtensionState 本地存储。',
    keywords: words('host, api, commandRegistry, panelRegistry, statusBarRegistry, 命令, 面板, 状态存储'),
    repoPath: 'studio/docs/extension-sdk/03-host-api-reference.md',
  },
  {
    docId: 'ext-player-extensibility',
    title: 'Extension SDK 04: 运行扩展挂载位与方法边界',
    category: 'extension-sdk',
    summary: '运行扩展的挂载位一览、编译/预览/上架边界、运行时文档索引与旧接口移除说明。',
    keywords: words('运行扩展, 挂载位, slot, preview, binding, 废弃, Vue'),
    repoPath: 'studio/docs/extension-sdk/04-player-extensibility.md',
  },
  {
    docId: 'ext-constraints-faq',
    title: 'Extension SDK 05: 运行约束与常见问答 (FAQ)',
    category: 'extension-sdk',
    summary: '阐述 Vue 运行时与编辑器扩展边界、热更新机制及废弃接口错误排查。',
    keywords: words('约束, 限制, faq, 问答, 安全, 单槽位, 热更新'),
    repoPath: 'studio/docs/extension-sdk/05-constraints-and-faq.md',
  },
  {
    docId: 'ext-api-reference',
    title: 'Extension SDK 06: API 完整类型参考与接口清单',
    category: 'extension-sdk',
    summary:
      'ExtensionHostApi 与编辑器注册表参考；交互创作期注册表与旧 React 页面/媒体类型已物理删除，交互游戏层走运行扩展 interaction 视图 + binding.config。',
    keywords: words('类型, types, 接口, reference, ExtensionHostApi, ConfigSchema, host 控件'),
    repoPath: 'studio/docs/extension-sdk/06-api-reference.md',
  },
  {
    docId: 'ext-building-ui',
    title: 'Extension SDK 07: 自定义 UI 与 TSX 扩展实战',
    category: 'extension-sdk',
    summary: '如何使用真实 JSX/TSX 编写美观的 UI 组件、使用图标库与设计优雅的扩展界面。',
    keywords: words('ui, tsx, jsx, 组件, 样式, 图标, 实战'),
    repoPath: 'studio/docs/extension-sdk/07-building-ui-extensions.md',
  },
  {
    docId: 'ext-vue-runtime',
    title: 'Extension SDK 08: Vue 运行扩展（开始页/游戏层/常驻层/弹窗）',
    category: 'extension-sdk',
    summary:
      'Vue runtime 入口、views/slot、SDK（media/storage/surface.open）、configSchema、finish 结算、设置与 Esc、作品持久化。',
    keywords: words('vue, runtime, 运行扩展, 小游戏, interaction, finish, configSchema, viewConfigSchemas'),
    repoPath: 'studio/docs/extension-sdk/08-vue-runtime-extensions.md',
  },
  {
    docId: 'ext-component-contracts',
    title: 'Extension SDK 09: 组件契约（挂载位/交互分支/配置面板）',
    category: 'extension-sdk',
    summary:
      '每个挂载位给什么、交互候选集为什么只有舞台出口、扩展如何声明 viewResultVariables 并用 finish 交卷、分支条件如何读取临时结果变量。',
    keywords: words(
      '组件, 契约, 分支, 出口, 条件, 变量效果, viewResultVariables, finish, 配置面板, stage.outputs, 临时变量',
    ),
    repoPath: 'studio/docs/extension-sdk/09-component-contracts.md',
  },
  {
    docId: 'ext-starchart-replacement',
    title: 'Extension SDK 10: 星路图 / 章节列表替换指南',
    category: 'extension-sdk',
    summary:
      'module:* 槽位接管、StoryDataSource 数据契约、打点链规则、活线与防剧透口径、sdk.starchart 语义 API 与排版结果直取。',
    keywords: words('星路图, 章节列表, starchart, module, dataSource, 活线, 打点, 回溯, layout'),
    repoPath: 'studio/docs/extension-sdk/10-starchart-replacement.md',
  },
  {
    docId: 'ext-five-regions-data-dict',
    title: '实现速查: 扩展挂载位与 SDK 数据字典（内部实现级）',
    category: 'architecture-spec',
    summary:
      '挂载位、RuntimeVueViewProps、configSchema、StoryDataSource、能力与生命周期的实现级速查（面向内核维护者，第三方作者请看 Extension SDK 00-10）。',
    keywords: words('五区, 挂载, 数据字典, RuntimeVueViewProps, StoryDataSource, 能力, 生命周期'),
    repoPath: 'docs/扩展五区挂载与SDK数据字典.md',
  },
  {
    docId: 'timeline-decouple-spec',
    title: '架构规范: 互动影游时间轴分段与进度条解耦',
    category: 'architecture-spec',
    summary: '规范场景节点 totalDuration、时间轴锚点 handles、待机循环片段 loopDuration 与播放器进度条解耦设计。',
    keywords: words('时间轴, 进度条, handles, loopDuration, 循环切片, 分段, 锚点'),
    repoPath: 'docs/互动影游时间轴分段与进度条解耦架构规范.md',
  },
  {
    docId: 'creator-mental-model-spec',
    title: '架构规范: 功能设计与创作者心智规范铁律',
    category: 'architecture-spec',
    summary: '规范自然工作流时间序、默认完备渐进暴露、概念精确隔离、显式意图与5-Icon上限等心智准则。',
    keywords: words('心智, 设计规范, 创作者, 工作流, 铁律, 5-Icon'),
    repoPath: 'docs/功能设计与创作者心智架构规范铁律.md',
  },
  {
    docId: 'simulator-spec',
    title: '架构规范: 试玩模拟器沙箱架构与运行原则',
    category: 'architecture-spec',
    summary: '定义试玩器会话生命周期、虚拟存档沙箱、路由栈以及与创作端的隔离原则。',
    keywords: words('试玩, 模拟器, 沙箱, simulator, sandbox, 存档, 路由'),
    repoPath: 'docs/试玩模拟器设计原则.md',
  },
  {
    docId: 'inspector-declarative-spec',
    title: '架构规范: 声明式 Inspector 组件系统与层级继承',
    category: 'architecture-spec',
    summary: '规范属性面板级联管道、全局主题继承与节点私有配置的解耦模型。',
    keywords: words('inspector, 属性面板, 继承, 主题, theme, 声明式'),
    repoPath: 'docs/声明式Inspector组件系统与层级继承解耦方案.md',
  },
  {
    docId: 'credits-billing-spec',
    title: '系统设计: 积分计费系统',
    category: 'system-design',
    summary:
      '积分以万分制整数点存储，调用模型前预检余额、调用后按实际用量扣费的两阶段计费，预检闸门，以及智能体任务用量的汇总结算。',
    keywords: words('积分, 计费, credits, 万分制, 结算, settle, 账本'),
    repoPath: 'docs/积分计费系统设计与执行方案.md',
  },
  {
    docId: 'core-api-spec',
    title: '系统设计: 创作端统一 API 契约与智能体上下文规范',
    category: 'system-design',
    summary: '六大核心领域服务、工具操作的声明式 Schema 契约、@ 引用系统、事务回滚与三层上下文架构。',
    keywords: words('api, core-api, 领域服务, mention, 事务, 回滚, 三层上下文, kv cache'),
    repoPath: 'docs/创作端统一API与智能体上下文架构规范.md',
  },
];
