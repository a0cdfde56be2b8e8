/** The recurring structures of a murder mystery, as tables of nodes and their connections. */
import type { EndingType, PloqProp } from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';

/**
 * What scenes and choices have in common. The key lives only as long as the insertion: insert maps
 * it to a fresh id, so it must be unique within its table but may recur in others, as start does.
 */
interface PresetNode {
  /** Names the node within its preset. */
  key: string;
  /** The position relative to the preset's anchor. */
  at: readonly [x: number, y: number];
  /**
   * Is stored twice in the finished node, as its label and as its slugline.
   */
  label: string;
  /**
   * Copied unchanged into the node's summary.
   */
  summary: string;
  /**
   * Names as plain text, not ids. A node that omits them gets an empty list.
   */
  characters?: string[];
}

/**
 * A node that plays for a set time and has a single exit. It is told from a choice by the lack of
 * options, so a scene must not get a property of that name.
 */
export interface PresetScene extends PresetNode {
  /**
   * Becomes the scene's total duration and is also handed to createEndExit for the exit.
   */
  seconds: number;
  /**
   * The key of the node that follows. Without it the scene still gets its exit, but no connection
   * leaves it, as with merge, wrapUp and the two outcomes of an interrogation.
   */
  next?: string;
  /** The scene's exit keeps the default id. */
  hasDefaultExit?: boolean;
  /**
   * The insertion fills in failure where this is missing, so only a scene that ends in another way
   * has to name it. In these tables that is truth, with victory.
   */
  endingType?: EndingType;
}

/**
 * A node at which the viewer picks a way. The presence of options marks it as a choice, and it
 * becomes an interaction with a stage.
 */
export interface PresetChoice extends PresetNode {
  /**
   * The question put to the viewer, stored as the interaction's choicePrompt.
   */
  prompt: string;
  /**
   * Each option becomes one exit and one button, in this order, and next is the key of the node
   * its exit leads to. An option with a clue also registers a prop and sets that prop's variable
   * to true when chosen.
   */
  options: { text: string; next: string; clue?: PresetClue }[];
}

/** The clue that the viewer finds by choosing the option. */
export type PresetClue = Pick<PloqProp, 'name' | 'category' | 'relatedCharacters' | 'description'>;

/**
 * The order counts. Nodes are numbered as they stand here, the first one receives the focus after
 * the insertion, and only the first can become the chapter's entry scene. Every next must be a key
 * of the same table, because the insertion looks it up without a check.
 */
export type StoryPreset = readonly (PresetScene | PresetChoice)[];

/**
 * Like the tables, this takes the translator as an argument and so resolves its texts at each
 * insertion. The inserted nodes then hold plain text in the language in force at that moment.
 */
const everybody = (t: TranslateFn) => [
  t('mystery.detective', '侦探'),
  t('mystery.ruby', '露比'),
  t('mystery.mayor', '市长'),
];

/**
 * One scene opens into three parallel lines that meet again. The columns stand at x 0, 360, 740
 * and 1120, and the lines are spread over y -240, 0 and 240. That makes 7 connections: 1 into the
 * choice, 3 out of it and 3 into merge. In an empty chapter, where the anchor is x 200, merge
 * lands at x 1320.
 */
export const multiCharacter = (t: TranslateFn): StoryPreset => [
  {
    key: 'start',
    at: [0, 0],
    characters: everybody(t),
    seconds: 15,
    next: 'choice',
    label: t('mystery.everyone_moment_crime', '公共主线：案发时刻 (全员在场)'),
    summary: t('mystery.murder_happens_while', '命案发生瞬间，所有嫌疑人与侦探共同在场，公共主线开启。'),
  },
  {
    key: 'choice',
    at: [360, 0],
    label: t('mystery.choose_whose_story', '分流：认领调查视角'),
    summary: t('mystery.players_choose_character', '玩家在此选择本局扮演或调查的角色，进入各自独立的视角暗线。'),
    prompt: t('mystery.whose_story_do', '请选择你本局扮演或调查的角色：'),
    options: [
      { text: t('mystery.detective_searches', '侦探视角（勘查案发现场）'), next: 'detective' },
      { text: t('mystery.ruby_hides', '露比视角（隐瞒走廊行踪）'), next: 'ruby' },
      { text: t('mystery.mayor_covers', '市长视角（遮掩密室账目）'), next: 'mayor' },
    ],
  },
  {
    key: 'detective',
    at: [740, -240],
    characters: [t('mystery.detective', '侦探')],
    seconds: 15,
    next: 'merge',
    label: t('mystery.detective_body_wound', '侦探线：勘查尸体与致命伤'),
    summary: t('mystery.only_detective_sees', '侦探独享剧情：近距离查验死者胸部致命伤口。'),
  },
  {
    key: 'ruby',
    at: [740, 0],
    characters: [t('mystery.ruby', '露比')],
    seconds: 15,
    next: 'merge',
    label: t('mystery.ruby_letter_burns', '露比线：走廊暗处销毁信件'),
    summary: t('mystery.only_ruby_sees', '露比独享剧情：惊慌中在壁炉前销毁带有指纹的密信。'),
  },
  {
    key: 'mayor',
    at: [740, 240],
    characters: [t('mystery.mayor', '市长')],
    seconds: 15,
    next: 'merge',
    label: t('mystery.mayor_hidden_room', '市长线：书房密室转移资产'),
    summary: t('mystery.only_mayor_sees', '市长独享剧情：赶回书房转移公馆秘密账册与印章。'),
  },
  {
    key: 'merge',
    at: [1120, 0],
    characters: everybody(t),
    seconds: 20,
    hasDefaultExit: true,
    label: t('mystery.everyone_round_table', '公共主线：全员大厅圆桌公聊'),
    summary: t('mystery.secret_lines_end', '各自暗线结束，所有角色带着各自掌握的信息重新齐聚大厅，展开公聊对质。'),
  },
];

/**
 * Has the same shape and spacing as multiCharacter, but each of the three options carries a clue.
 * The insertion thus adds 3 props to the work, and the scene behind an option tells of the find
 * that its clue describes. Clue and scene are separate texts, so a change to one, such as the time
 * on the watch, has to be made in the other as well.
 */
export const investigation = (t: TranslateFn): StoryPreset => [
  {
    key: 'start',
    at: [0, 0],
    characters: [t('mystery.detective', '侦探')],
    seconds: 12,
    next: 'search',
    label: t('mystery.crime_scene_study', '案发现场：书房全景取证'),
    summary: t('mystery.detective_closes_off', '侦探封锁案发现场，准备对死者周边与可疑死角展开取证勘查。'),
  },
  {
    key: 'search',
    at: [360, 0],
    label: t('mystery.search_scene', '搜证调查：勘查现场细节'),
    summary: t('mystery.players_choose_where', '玩家在此选择先勘查哪个可疑点，搜出关键物证并点亮手札。'),
    prompt: t('mystery.where_study_do', '你想优先勘查书房的哪处可疑区域？'),
    options: [
      {
        text: t('mystery.secret_drawer_desk', '仔细搜查书桌抽屉暗格'),
        next: 'knife',
        clue: {
          name: t('mystery.weapon_bloody_paper', '凶器-带血裁纸刀'),
          category: 'physical',
          relatedCharacters: [t('mystery.murderer', '凶手')],
          description: t('mystery.found_deep_desk', '在书桌抽屉深处搜出，刀刃带有死者血迹与暗红指纹。'),
        },
      },
      {
        text: t('mystery.what_victim_carried', '检视死者遗留贴身物品'),
        next: 'watch',
        clue: {
          name: t('mystery.victims_stopped_gold', '死者停摆的金怀表'),
          category: 'timeline',
          relatedCharacters: [t('mystery.victim', '死者')],
          description: t('mystery.glass_broke_fall', '表盖在坠地时摔碎，指针精准停留在十点零五分。'),
        },
      },
      {
        text: t('mystery.window_garden', '探查临近花园的落地窗台'),
        next: 'footprint',
        clue: {
          name: t('mystery.muddy_footprint_sill', '窗台湿泥鞋印'),
          category: 'physical',
          relatedCharacters: [t('mystery.suspect', '嫌疑人')],
          description: t('mystery.rain_has_left', '窗台雨水冲刷下残存的 42 码雨靴花纹，指向公馆后院。'),
        },
      },
    ],
  },
  {
    key: 'knife',
    at: [740, -240],
    characters: [t('mystery.detective', '侦探')],
    seconds: 10,
    next: 'wrapUp',
    label: t('mystery.found_paper_knife', '搜证结果：取得凶器裁纸刀'),
    summary: t('mystery.bloody_paper_knife', '在暗格底部搜出带血裁纸刀，物证已录入调查手札。'),
  },
  {
    key: 'watch',
    at: [740, 0],
    characters: [t('mystery.detective', '侦探')],
    seconds: 10,
    next: 'wrapUp',
    label: t('mystery.found_stopped_watch', '搜证结果：勘验停摆的金怀表'),
    summary: t('mystery.fixes_time_crime', '锁定案发时间线证据（10:05），线索已录入调查手札。'),
  },
  {
    key: 'footprint',
    at: [740, 240],
    characters: [t('mystery.detective', '侦探')],
    seconds: 10,
    next: 'wrapUp',
    label: t('mystery.found_muddy_footprint', '搜证结果：提取窗台湿泥鞋印'),
    summary: t('mystery.plaster_cast_size', '石膏拓印 42 码雨靴花纹，关键逃逸物证已录入手札。'),
  },
  {
    key: 'wrapUp',
    at: [1120, 0],
    characters: [t('mystery.detective', '侦探')],
    seconds: 15,
    hasDefaultExit: true,
    label: t('mystery.search_over', '搜证完毕：案情线索整理归档'),
    summary: t('mystery.new_evidence_time', '搜证环节收束，带着最新物证进入对质与公聊阶段。'),
  },
];

/**
 * Takes the evidence instead of a translator, since only the label of the confrontation depends on
 * it. The order of the two options is a rule for the callers: insertInterrogationPreset records
 * the first as correct and the second as fallback, and withEvidenceTray puts the condition on the
 * first. Swapping them would send the right evidence to the denial.
 */
export const interrogationAbout = (evidence: PloqProp | undefined): StoryPreset => [
  {
    key: 'provocation',
    at: [0, 0],
    characters: [translate('mystery.detective', '侦探'), translate('mystery.suspect', '嫌疑人')],
    seconds: 12,
    next: 'confrontation',
    label: translate('mystery.suspects_taunt', '审讯前奏：嫌疑人对峙挑衅'),
    summary: translate('mystery.suspect_claims_have', '嫌疑人态度嚣张，声称自己当时全无作案机会，要求侦探拿出实证。'),
  },
  {
    key: 'confrontation',
    at: [360, 0],
    characters: [translate('mystery.detective', '侦探'), translate('mystery.suspect', '嫌疑人')],
    label: evidence
      ? translate('mystery.confront_suspect', '对质质询：出示「{name}」', { name: evidence.name })
      : translate('mystery.interrogation_present_evidence', '对质审讯：呈堂出示关键物证'),
    summary: translate('mystery.heart_interrogation_choose', '审讯核心：从手札中挑选针对嫌疑人不在场证明的致命铁证！'),
    prompt: translate('mystery.suspect_insists_alibi', '嫌疑人咬定不在场，请从调查手札中出示击破其谎言的关键物证：'),
    options: [
      { text: translate('mystery.suspect_breaks_down', '击溃防线 (出示对应物证)'), next: 'confession' },
      { text: translate('mystery.suspect_denies', '狡辩抵赖 (证物不符/未出示)'), next: 'denial' },
    ],
  },
  {
    key: 'confession',
    at: [740, -120],
    characters: [translate('mystery.suspect', '嫌疑人')],
    seconds: 15,
    label: translate('mystery.suspect_breaks_down_2', '对质成功：嫌疑人心理防线崩溃'),
    summary: translate('mystery.faced_proof_suspect', '铁证如山，嫌疑人哑口无言，惊慌中承认了案发隐情与作案动机！'),
  },
  {
    key: 'denial',
    at: [740, 120],
    characters: [translate('mystery.suspect', '嫌疑人')],
    seconds: 15,
    label: translate('mystery.suspect_denies_everything', '对质失败：嫌疑人矢口否认反讥'),
    summary: translate(
      'mystery.evidence_proves_nothing',
      '证物不痛不痒被嫌疑人无情驳回，侦探信誉度受挫，嫌疑人侥幸逃过。',
    ),
  },
];

/**
 * Begins with a choice, so inserting it never marks an entry scene, not even in an empty chapter.
 * Two of the three options lead to unsolved, which gives 3 connections but only 2 scenes. The
 * table fixes the first option as the right accusation, and an author with another culprit has to
 * redirect the connections.
 */
export const votingDebrief = (t: TranslateFn): StoryPreset => [
  {
    key: 'vote',
    at: [0, 0],
    characters: [t('mystery.everyone', '全员')],
    label: t('mystery.vote_who_did', '终局决议：全员投票指认凶手'),
    summary: t('mystery.case_nears_end', '案情进入尾声，全员综合所有搜证线索与对质口供，背靠背投出致命一票！'),
    prompt: t('mystery.truth_near_who', '公馆命案真相揭晓在即，谁是杀害死者的幕后真凶？'),
    options: [
      { text: t('mystery.accuse_ruby', '指控露比（行踪隐秘且密函被毁）'), next: 'truth' },
      { text: t('mystery.accuse_mayor', '指控市长（债务危机与定制凶器）'), next: 'unsolved' },
      { text: t('mystery.accuse_nobody_link', '线索链断裂，放弃指控'), next: 'unsolved' },
    ],
  },
  {
    key: 'truth',
    at: [400, -120],
    characters: [t('mystery.detective', '侦探'), t('mystery.murderer', '凶手')],
    seconds: 30,
    hasDefaultExit: true,
    endingType: 'victory',
    label: t('mystery.truth', '真相大白：案件真相还原长视频'),
    summary: t(
      'mystery.right_one_murderer',
      '指控正确！真凶束手就擒，播放案件从策划、作案到伪装全程的真实真相还原短片！',
    ),
  },
  {
    key: 'unsolved',
    at: [400, 120],
    characters: [t('mystery.detective', '侦探')],
    seconds: 18,
    hasDefaultExit: true,
    label: t('mystery.case_stays_open', '悬案未决：真凶逍遥法外'),
    summary: t('mystery.innocent_accused_murderer', '无辜者含冤被指控，真凶在夜色中冷笑逃离，案件沦为未解之谜。'),
  },
];
