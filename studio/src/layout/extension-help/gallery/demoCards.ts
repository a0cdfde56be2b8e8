/** The cards that the gallery draws live. */
import type {
  ComponentSchema,
  InspectorActionSchema,
  PropertyControlSchema,
} from '#studio/components/inspector/schema.ts';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import type { DemoId, DemoParameters } from './entries.ts';

/**
 * Fits both a button group and a card's `actions`, since the two take the same shape.
 */
const alerting = (id: string, label: string, variant: InspectorActionSchema['variant'], message: string) => ({
  id,
  label,
  variant,
  run: () => alert(message),
});

/**
 * The keys must equal the property keys of the inheritable card, because overriding spreads this
 * object into the state. The values differ from those in `INITIAL_STATE`, such as a width of 60
 * against 80, so an override shows at once.
 */
const THEME = { ownWidth: 60, ownColor: STUDIO_TOKEN.accent };

/**
 * Called twice for each render of a demo, once for the preview and once inside `buildCodeSample`,
 * so it must give equal properties for equal arguments and change nothing outside itself.
 */
export function buildDemoCard(id: DemoId, parameters: DemoParameters): ComponentSchema {
  const { textLabel, textPlaceholder, disabled } = parameters;
  // `disabled` is added only when it is true: `toSource` prints every member it finds, so a false
  // one would put `disabled: false` on each property in the sample. Being spread in last, it is
  // also printed last.
  const flat = (title: string, ...properties: PropertyControlSchema[]): ComponentSchema => ({
    id: `demo.${id}`,
    type: 'flat',
    title,
    properties: properties.map((property) => (disabled ? { ...property, disabled } : property)),
  });
  // There is no default case. Each case returns, so under strict checks a new `DemoId` without a
  // case is a compile error.
  switch (id) {
    case 'text':
      return flat(
        '文本控件',
        { key: 'textVal', label: textLabel, type: 'text', placeholder: textPlaceholder },
        { key: 'textareaVal', label: '多行描述', type: 'textarea', placeholder: '输入多行内容...' },
      );
    case 'number': {
      // The short names are those of the schema, so they pass as shorthand members. Their order in
      // the literal is the order in the printed sample.
      const { numberMin: min, numberMax: max, numberUnit: unit } = parameters;
      return flat('数字控件', { key: 'numVal', label: '场景时长', type: 'number', min, max, step: 1, unit });
    }
    case 'slider': {
      const { sliderMin: min, sliderMax: max, sliderStep: step, sliderUnit: unit } = parameters;
      return flat('滑块控件', { key: 'sliderVal', label: '音量 / 尺寸', type: 'slider', min, max, step, unit });
    }
    case 'toggle':
      return flat('开关控件', {
        key: 'toggleVal',
        label: '启用循环',
        type: 'toggle',
        help: '开启后音频/视频将循环无缝播放',
      });
    case 'select':
      return flat('下拉选择控件', {
        key: 'selectVal',
        label: '画面模式',
        type: 'select',
        options: [
          { label: '模式 A (Standard)', value: 'option_a' },
          { label: '模式 B (High Quality)', value: 'option_b' },
          { label: '模式 C (Ultra HD)', value: 'option_c' },
        ],
      });
    case 'color':
      return flat('颜色选择控件', { key: 'colorVal', label: '主题高亮色', type: 'color' });
    case 'buttons':
      // Spreads the flat card and adds `actions`, so this demo shows buttons in both places: as a
      // property within the card and as actions of the card.
      return {
        ...flat('动作按钮', {
          key: 'demo_actions',
          label: '常用操作',
          type: 'button_group',
          buttons: [
            alerting('btn_primary', '主操作 (Primary)', 'primary', '点击了主要操作！'),
            alerting('btn_default', '次要操作 (Default)', 'default', '点击了次要操作！'),
            alerting('btn_danger', '危险删除 (Danger)', 'danger', '点击了危险操作！'),
          ],
        }),
        actions: [
          {
            id: 'bottom_btn',
            label: '底部执行动作',
            variant: 'primary',
            // The gallery gives the renderer the whole state, so an action can read a field that
            // its own card does not edit. At the start `sliderVal` is 75.
            run: ({ data }) => alert(`当前滑块值: ${String(data.sliderVal)}`),
          },
        ],
      };
    // The constants returned from here on are declared further down. This works because the
    // function is called only after the module has finished loading.
    case 'section':
      return SECTION_CARD;
    case 'inheritable':
      return INHERITABLE_CARD;
    case 'complex_example':
      return WORKSHOP_CARD;
  }
}

const SECTION_CARD: ComponentSchema = {
  id: 'demo.section',
  type: 'section',
  title: 'Unity 风格折叠卡片',
  properties: [
    { key: 'textVal', label: '卡片标题属性', type: 'text' },
    { key: 'sliderVal', label: '卡片内滑块', type: 'slider', min: 0, max: 100, unit: '%' },
  ],
  actions: [
    {
      id: 'sec_act',
      label: '重置卡片内容',
      // Once this patch is merged into the gallery's state, the text and slider demos show the
      // reset values as well, since they use the same keys.
      run: (context) => context.updateFields({ textVal: '已重置', sliderVal: 50 }),
    },
  ],
};

/**
 * The card starts out inheriting, with an own width of 80. Overriding patches the state to
 * `inheritTheme: false`, width 60 and the accent colour.
 */
const INHERITABLE_CARD: ComponentSchema = {
  id: 'demo.inheritable',
  type: 'inheritable_section',
  title: '继承关系配置卡片',
  inheritance: {
    inheritKey: 'inheritTheme',
    sourceLabel: '全局默认主题',
    getParentValue: () => THEME,
    onOverride: () => ({ inheritTheme: false, ...THEME }),
    // Only the flag goes back. The own width and colour remain in the state until the next
    // override writes `THEME` over them.
    onRestore: () => ({ inheritTheme: true }),
  },
  properties: [
    { key: 'ownWidth', label: '按钮宽度', type: 'slider', min: 50, max: 100, unit: '%' },
    { key: 'ownColor', label: '背景颜色', type: 'color' },
  ],
  actions: [alerting('test_act', '独享测试按钮', 'default', '本动作仅在独享状态下可点击')],
};

/**
 * The sample for this card is the handwritten `WORKSHOP` text, so a change to the properties here
 * has to be repeated there.
 */
const WORKSHOP_CARD: ComponentSchema = {
  id: 'demo.complex',
  type: 'section',
  title: 'AI 批量生成工坊配置',
  properties: [
    { key: 'prompt', label: '核心提示词', type: 'textarea', placeholder: '输入画面描述...' },
    { key: 'batchCount', label: '单次批量', type: 'slider', min: 1, max: 10, unit: '张' },
    {
      key: 'style',
      label: '艺术风格',
      type: 'select',
      options: [
        { label: '电影写实 (Cinema)', value: 'cinema' },
        { label: '二次元插画 (Anime)', value: 'anime' },
        { label: '赛博朋克 (Cyberpunk)', value: 'cyber' },
      ],
    },
    { key: 'autoExport', label: '自动导入素材库', type: 'toggle' },
  ],
  actions: [
    {
      id: 'start_gen',
      label: '立即发起批量生成',
      variant: 'primary',
      // `String` prints a missing field as `undefined` instead of failing.
      run: ({ data: { style, batchCount, prompt } }) =>
        alert(`开始生成: 风格[${String(style)}] 数量[${String(batchCount)}] 提示词[${String(prompt)}]`),
    },
  ],
};

/** The fields of the state that a card edits. A card of buttons edits none, so it gets the whole state. */
export function liveStateOf({ properties, inheritance }: ComponentSchema, state: Record<string, unknown>) {
  // Without inheritance the first key is undefined. It matches nothing, since `Object.entries`
  // yields only string keys.
  const keys = [inheritance?.inheritKey, ...properties.map(({ key }) => key)];
  // Filtering the state, not looking up each key, keeps the state's order and skips keys it lacks.
  // The inheritable card gives `inheritTheme`, `ownWidth`, `ownColor`, in that order.
  const edited = Object.entries(state).filter(([key]) => keys.includes(key));
  // The buttons card has the single key `demo_actions`, which is not in the initial state, so it
  // ends up with an empty list here.
  return edited.length > 0 ? Object.fromEntries(edited) : state;
}
