/** The rules for each part of an extension that a model can write. */
import { INTERACTION_SELECTION_MODEL } from '#schema';

const CONTRACTS = [
  {
    id: 'entry',
    title: '开始页 / 游戏主页',
    hostProvides: [
      'sdk.phase',
      'sdk.work',
      'sdk.saves',
      'sdk.media（引擎装载之前以 NOT_READY 失败）',
      'sdk.storage',
      'navigation.openPlayback',
      'resolveAsset',
    ],
    must: ['每个作品一个', '明确给出开始决策 new、continue 或 load', '不依赖当前交互', '设置入口画在 entry 视图内'],
    mustNot: ['在开始页渲染 overlay', '伪造开始按钮', '假设引擎已加载', '复用游戏内的设置按钮'],
  },
  {
    id: 'overlay',
    title: '常驻悬浮层',
    hostProvides: ['visible', 'playbackState', 'snapshot', 'overlayLayer：hud 或 fullscreen'],
    must: ['不可见时停止动画与计时器', '只写语义层级', '弹窗打开时按宿主指示挂起'],
    mustNot: ['写 z-index', '把 overlay 当开始页', '弹窗打开时继续计时'],
  },
  {
    id: 'interaction',
    title: '交互游戏层（宿主通用模块）',
    hostProvides: [
      'snapshot.currentInteraction',
      'variables',
      '物化到 stage.localVariables 的结果变量',
      'finish(values)',
      '现有分支条件与自动选择出口',
      '媒体原语（video、bgm、zoneMusic）',
      'audio.capture',
      '官方意图调用 ai.intent',
    ],
    must: [
      '只写玩法',
      '在入口声明结果变量',
      '以 finish 和变量值结束',
      '处理当前交互为空的情况',
      '编译与预览不需要节点，进入作品才需要真实 nodeId',
    ],
    mustNot: [
      '使用选项下标',
      '维护出口或分支映射',
      '应用变量效果',
      '提交 timeout、已禁用或已结算的出口',
      '直接按 optionId 选择分支',
    ],
  },
  {
    id: 'hudItem',
    title: '控制器按钮',
    hostProvides: ['mode：button 或 popup', 'closeModal', '弹层期间由宿主冻结媒体'],
    must: [
      '声明 opens（只能是扩展自己的弹窗面）',
      '弹层自行关闭',
      '关闭是幂等的',
      '游戏内设置 = 本按钮 + modal；由作者选为 Esc 弹窗，且必须提供回主页与退出',
    ],
    mustNot: ['把设置按钮当成独立挂载位', '自行暂停播放', '与开始页共用一个设置视图'],
  },
  {
    id: 'modal',
    title: '全屏弹窗面',
    hostProvides: ['surface', 'lane', 'presentation', 'Esc 路由', 'openSurface'],
    must: [
      '声明自己的 surface',
      'Esc 的关闭交给宿主',
      '关闭是幂等的',
      '可以打开任何已注册的弹窗面，包括官方的与其他扩展的',
    ],
    mustNot: ['写 z-index', '自己监听 Esc', '打开不存在的弹窗面', '关闭别人的弹窗面'],
  },
  {
    id: 'drawer',
    title: '抽屉弹窗面',
    hostProvides: ['surface', 'presentation', '抽屉方位', 'Esc 路由'],
    must: ['声明自己的 surface', '关闭是幂等的'],
    mustNot: ['写 z-index', '关闭别人的弹窗面'],
  },
  {
    id: 'surface',
    title: '弹窗能力 surface.open',
    hostProvides: ['openSurface(id)', 'closeSurface()', '宿主已注册的全部弹窗面'],
    must: ['在清单的 capabilities 中声明 surface.open', '打开前确认目标存在', '只关闭自己的弹窗面'],
    mustNot: ['伪造弹窗面 id', '假设目标已加载', '写 z-index'],
  },
  {
    id: 'media',
    title: '媒体能力 media.control',
    hostProvides: ['media.get()', 'setBgmVolume（0 到 1）', 'setUserPlaybackRate（0.25 到 16）'],
    must: ['声明 media.control', '写入前先读当前值，并提供恢复方式'],
    mustNot: ['直接操作 video 元素或宿主播放器', '假设写入一定生效（锁定片段会拒绝）'],
  },
  {
    id: 'storage',
    title: '存储能力 storage.project',
    hostProvides: ['get、set、remove', '按作品与扩展隔离的命名空间'],
    must: ['声明 storage.project', '以文本存值', '存储不可用时处理 NOT_READY'],
    mustNot: ['存放凭据或隐私数据', '把存储当作存档'],
  },
  {
    id: 'config',
    title: '配置面板',
    hostProvides: [
      'configSchema 与 viewConfigSchemas',
      '每个绑定一份配置',
      '真实舞台出口下拉框',
      '出口条件与效果摘要',
      '来自 views[].help 的「?」帮助气泡',
      '挂载时把视图配置复制为绑定的初始配置',
    ],
    must: [
      '每个视图只声明自己的字段',
      '每个字段都有默认值',
      '视图自行兜底',
      '只放玩法参数',
      'help 只写用法（玩法与操作、挂载位置、可调项）',
    ],
    mustNot: [
      '把一份扩展级 schema 摊给所有视图',
      '在配置中写分支或出口映射',
      '硬编码可调参数',
      '在 help 中写实现细节（变量名、类型、提交时机、分支边界）',
      '在 help 中写剧情、计分规则或宣传文案',
    ],
  },
  {
    id: 'binding',
    title: '交互结果变量与分支',
    hostProvides: ['物化到 stage.localVariables 的结果变量', '现有的分支条件编辑器', '现有的自动选择出口'],
    must: [
      '结果变量是数字、布尔或文本标量',
      '分支条件写在 stage.outputs 的 requiredConditions',
      '条件之间是 AND',
      '结果只通过 finish 提交',
    ],
    mustNot: ['在绑定上写 mode、branches 或默认选项', '使用选项下标或序号', '在扩展代码中写出口表', '自留兜底出口'],
  },
];

const EXTENSION_COMPONENT_SPECS = CONTRACTS.map(({ id, ...contract }) => ({ id, slot: id, ...contract }));

const NOTES = [
  '交互候选集只有 stage.outputs；旧 options 在归一化阶段迁移。',
  'slot:interaction 被宿主 RuntimeInteractionModule 包裹，扩展只写玩法并 finish(values)。',
  '结果变量由 viewResultVariables 声明，宿主物化到当前交互节点的 stage.localVariables（临时，离开重置）。',
  '分支条件写在现有 stage.outputs.requiredConditions，作者直接引用结果变量；扩展不声明出口/分支。',
  '条件 AND；variableEffects 由宿主在提交时应用一次，扩展不得重复应用。',
  'finish(values) 后宿主按出口声明顺序选择第一个条件满足的舞台出口并提交。',
];

export const getExtensionComponentSpecs = (component?: string) => ({
  contractVersion: 4,
  selection: INTERACTION_SELECTION_MODEL,
  components: EXTENSION_COMPONENT_SPECS.filter(({ id }) => !component || id === component),
  notes: NOTES,
});
