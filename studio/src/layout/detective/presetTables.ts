/** The recurring structures of a murder mystery, as tables of nodes and the ways between them. */
import type { EndingType, PloqProp } from '#schema';

interface PresetNode {
  /** Names the node within its preset. */
  key: string;
  /** From the preset's anchor. */
  at: readonly [x: number, y: number];
  label: string;
  summary: string;
  characters?: string[];
}

export interface PresetScene extends PresetNode {
  seconds: number;
  next?: string;
  /** Its exit keeps the id that every new scene's has. */
  hasDefaultExit?: boolean;
  endingType?: EndingType;
}

export interface PresetChoice extends PresetNode {
  prompt: string;
  options: { text: string; next: string; clue?: PresetClue }[];
}

/** Choosing the option finds it. */
export type PresetClue = Pick<PloqProp, 'name' | 'category' | 'relatedCharacters' | 'description'>;

export type StoryPreset = readonly (PresetScene | PresetChoice)[];

const EVERYBODY = ['侦探', '露比', '市长'];

export const MULTI_CHARACTER: StoryPreset = [
  {
    key: 'start',
    at: [0, 0],
    characters: EVERYBODY,
    seconds: 15,
    next: 'choice',
    label: '公共主线：案发时刻 (全员在场)',
    summary: '命案发生瞬间，所有嫌疑人与侦探共同在场，公共主线开启。',
  },
  {
    key: 'choice',
    at: [360, 0],
    label: '分流：认领调查视角',
    summary: '玩家在此选择本局扮演或调查的角色，进入各自独立的视角暗线。',
    prompt: '请选择你本局扮演或调查的角色：',
    options: [
      { text: '侦探视角（勘查案发现场）', next: 'detective' },
      { text: '露比视角（隐瞒走廊行踪）', next: 'ruby' },
      { text: '市长视角（遮掩密室账目）', next: 'mayor' },
    ],
  },
  {
    key: 'detective',
    at: [740, -240],
    characters: ['侦探'],
    seconds: 15,
    next: 'merge',
    label: '侦探线：勘查尸体与致命伤',
    summary: '侦探独享剧情：近距离查验死者胸部致命伤口。',
  },
  {
    key: 'ruby',
    at: [740, 0],
    characters: ['露比'],
    seconds: 15,
    next: 'merge',
    label: '露比线：走廊暗处销毁信件',
    summary: '露比独享剧情：惊慌中在壁炉前销毁带有指纹的密信。',
  },
  {
    key: 'mayor',
    at: [740, 240],
    characters: ['市长'],
    seconds: 15,
    next: 'merge',
    label: '市长线：书房密室转移资产',
    summary: '市长独享剧情：赶回书房转移公馆秘密账册与印章。',
  },
  {
    key: 'merge',
    at: [1120, 0],
    characters: EVERYBODY,
    seconds: 20,
    hasDefaultExit: true,
    label: '公共主线：全员大厅圆桌公聊',
    summary: '各自暗线结束，所有角色带着各自掌握的信息重新齐聚大厅，展开公聊对质。',
  },
];

export const INVESTIGATION: StoryPreset = [
  {
    key: 'start',
    at: [0, 0],
    characters: ['侦探'],
    seconds: 12,
    next: 'search',
    label: '案发现场：书房全景取证',
    summary: '侦探封锁案发现场，准备对死者周边与可疑死角展开取证勘查。',
  },
  {
    key: 'search',
    at: [360, 0],
    label: '搜证调查：勘查现场细节',
    summary: '玩家在此选择先勘查哪个可疑点，搜出关键物证并点亮手札。',
    prompt: '你想优先勘查书房的哪处可疑区域？',
    options: [
      {
        text: '仔细搜查书桌抽屉暗格',
        next: 'knife',
        clue: {
          name: '凶器-带血裁纸刀',
          category: 'physical',
          relatedCharacters: ['凶手'],
          description: '在书桌抽屉深处搜出，刀刃带有死者血迹与暗红指纹。',
        },
      },
      {
        text: '检视死者遗留贴身物品',
        next: 'watch',
        clue: {
          name: '死者停摆的金怀表',
          category: 'timeline',
          relatedCharacters: ['死者'],
          description: '表盖在坠地时摔碎，指针精准停留在十点零五分。',
        },
      },
      {
        text: '探查临近花园的落地窗台',
        next: 'footprint',
        clue: {
          name: '窗台湿泥鞋印',
          category: 'physical',
          relatedCharacters: ['嫌疑人'],
          description: '窗台雨水冲刷下残存的 42 码雨靴花纹，指向公馆后院。',
        },
      },
    ],
  },
  {
    key: 'knife',
    at: [740, -240],
    characters: ['侦探'],
    seconds: 10,
    next: 'wrapUp',
    label: '搜证结果：取得凶器裁纸刀',
    summary: '在暗格底部搜出带血裁纸刀，物证已录入调查手札。',
  },
  {
    key: 'watch',
    at: [740, 0],
    characters: ['侦探'],
    seconds: 10,
    next: 'wrapUp',
    label: '搜证结果：勘验停摆的金怀表',
    summary: '锁定案发时间线证据（10:05），线索已录入调查手札。',
  },
  {
    key: 'footprint',
    at: [740, 240],
    characters: ['侦探'],
    seconds: 10,
    next: 'wrapUp',
    label: '搜证结果：提取窗台湿泥鞋印',
    summary: '石膏拓印 42 码雨靴花纹，关键逃逸物证已录入手札。',
  },
  {
    key: 'wrapUp',
    at: [1120, 0],
    characters: ['侦探'],
    seconds: 15,
    hasDefaultExit: true,
    label: '搜证完毕：案情线索整理归档',
    summary: '搜证环节收束，带着最新物证进入对质与公聊阶段。',
  },
];

export const interrogationAbout = (evidence: PloqProp | undefined): StoryPreset => [
  {
    key: 'provocation',
    at: [0, 0],
    characters: ['侦探', '嫌疑人'],
    seconds: 12,
    next: 'confrontation',
    label: '审讯前奏：嫌疑人对峙挑衅',
    summary: '嫌疑人态度嚣张，声称自己当时全无作案机会，要求侦探拿出实证。',
  },
  {
    key: 'confrontation',
    at: [360, 0],
    characters: ['侦探', '嫌疑人'],
    label: evidence ? `对质质询：出示「${evidence.name}」` : '对质审讯：呈堂出示关键物证',
    summary: '审讯核心：从手札中挑选针对嫌疑人不在场证明的致命铁证！',
    prompt: '嫌疑人咬定不在场，请从调查手札中出示击破其谎言的关键物证：',
    options: [
      { text: '击溃防线 (出示对应物证)', next: 'confession' },
      { text: '狡辩抵赖 (证物不符/未出示)', next: 'denial' },
    ],
  },
  {
    key: 'confession',
    at: [740, -120],
    characters: ['嫌疑人'],
    seconds: 15,
    label: '对质成功：嫌疑人心理防线崩溃',
    summary: '铁证如山，嫌疑人哑口无言，惊慌中承认了案发隐情与作案动机！',
  },
  {
    key: 'denial',
    at: [740, 120],
    characters: ['嫌疑人'],
    seconds: 15,
    label: '对质失败：嫌疑人矢口否认反讥',
    summary: '证物不痛不痒被嫌疑人无情驳回，侦探信誉度受挫，嫌疑人侥幸逃过。',
  },
];

export const VOTING_DEBRIEF: StoryPreset = [
  {
    key: 'vote',
    at: [0, 0],
    characters: ['全员'],
    label: '终局决议：全员投票指认凶手',
    summary: '案情进入尾声，全员综合所有搜证线索与对质口供，背靠背投出致命一票！',
    prompt: '公馆命案真相揭晓在即，谁是杀害死者的幕后真凶？',
    options: [
      { text: '指控露比（行踪隐秘且密函被毁）', next: 'truth' },
      { text: '指控市长（债务危机与定制凶器）', next: 'unsolved' },
      { text: '线索链断裂，放弃指控', next: 'unsolved' },
    ],
  },
  {
    key: 'truth',
    at: [400, -120],
    characters: ['侦探', '凶手'],
    seconds: 30,
    hasDefaultExit: true,
    endingType: 'victory',
    label: '真相大白：案件真相还原长视频',
    summary: '指控正确！真凶束手就擒，播放案件从策划、作案到伪装全程的真实真相还原短片！',
  },
  {
    key: 'unsolved',
    at: [400, 120],
    characters: ['侦探'],
    seconds: 18,
    hasDefaultExit: true,
    label: '悬案未决：真凶逍遥法外',
    summary: '无辜者含冤被指控，真凶在夜色中冷笑逃离，案件沦为未解之谜。',
  },
];
