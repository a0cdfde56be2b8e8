/** The entries of the gallery, and the values with which its demonstrations start. */
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';

/**
 * Keyed by the `category` of the navigation items; the gallery uses the labels as group names in
 * its sidebar.
 */
export const CATEGORY_LABELS = {
  guide: '快速入门',
  inputs: '输入控件 (Inputs)',
  actions: '动作与操作 (Actions)',
  containers: '容器与继承 (Containers)',
  examples: '实战案例 (Examples)',
};

/**
 * `as const` keeps the ids as literal types, from which `EntryId` and `DemoId` follow. A new demo
 * here therefore makes the compiler ask for a sample in `SAMPLES`.
 */
export const NAV_ITEMS = [
  { id: 'overview', title: '组件体系总览 & 接入', category: 'guide' },
  { id: 'text', title: 'Text & Textarea 文本', category: 'inputs' },
  { id: 'number', title: 'Number 数字步进', category: 'inputs' },
  { id: 'slider', title: 'Slider 滑块输入', category: 'inputs' },
  { id: 'toggle', title: 'Toggle 开关', category: 'inputs' },
  { id: 'select', title: 'Select 下拉选择', category: 'inputs' },
  { id: 'color', title: 'Color 颜色拾取', category: 'inputs' },
  { id: 'buttons', title: 'Button & Group 动作按钮', category: 'actions' },
  { id: 'section', title: 'UnityComponent 折叠卡片', category: 'containers' },
  { id: 'inheritable', title: 'InheritableSection 继承卡片', category: 'containers' },
  { id: 'complex_example', title: '综合案例：AI 批量工坊', category: 'examples' },
] as const;

export type EntryId = (typeof NAV_ITEMS)[number]['id'];
export type DemoId = Exclude<EntryId, 'overview'>;

/**
 * One flat state serves all the demos. A field appears under a card's live state only if its key
 * equals one of the card's property keys or its inherit key. The gallery replaces this object on
 * an edit and does not write to it.
 */
export const INITIAL_STATE: Readonly<Record<string, unknown>> = {
  textVal: '默认剧情梗概文本',
  textareaVal: '多行长文本介绍...',
  numVal: 10,
  sliderVal: 75,
  toggleVal: true,
  selectVal: 'option_b',
  colorVal: STUDIO_TOKEN.accent,
  inheritTheme: true,
  ownWidth: 80,
  ownColor: STUDIO_TOKEN.warn,
  prompt: '电影质感，4K，丁达尔光效',
  batchCount: 3,
  style: 'cinema',
  autoExport: true,
};

/**
 * Without `as const` the values widen to `string`, `number` and `boolean`, so `DemoParameters`
 * accepts edited values. Whether a value starts as a number or as text also decides which kind of
 * input edits it.
 */
export const INITIAL_PARAMETERS = {
  textLabel: '剧情梗概',
  textPlaceholder: '请输入文本...',
  sliderMin: 0,
  sliderMax: 100,
  sliderStep: 1,
  sliderUnit: '%',
  numberMin: 0,
  numberMax: 60,
  numberUnit: 's',
  disabled: false,
};
export type DemoParameters = typeof INITIAL_PARAMETERS;

/**
 * Pairs of label and parameter name, in display order. It is `Partial` because several demos have
 * nothing of their own to adjust, and `disabled` is excluded because the row draws a checkbox for
 * it.
 */
export const PARAMETER_CONTROLS: Partial<
  Record<DemoId, [label: string, name: Exclude<keyof DemoParameters, 'disabled'>][]>
> = {
  text: [
    ['标签文案:', 'textLabel'],
    ['占位提示:', 'textPlaceholder'],
  ],
  slider: [
    ['Min:', 'sliderMin'],
    ['Max:', 'sliderMax'],
    ['Step:', 'sliderStep'],
    ['单位:', 'sliderUnit'],
  ],
  number: [
    ['Min:', 'numberMin'],
    ['Max:', 'numberMax'],
    ['单位:', 'numberUnit'],
  ],
};
