/** The code samples of the gallery, for copying. Each is a whole module of an editor extension. */
import { buildDemoCard } from './demoCards.ts';
import type { DemoId, DemoParameters, EntryId } from './entries.ts';

/**
 * The one sample that owes nothing to a card: `buildCodeSample` returns it unchanged, whatever the
 * parameters are.
 */
const OVERVIEW = `// 类型只在编写时存在，编译时会被擦除
import type { ComponentSchema, InspectorContext, PropertyControlSchema } from 'vts-extension-sdk';

// 组件由 Studio 提供，不需要安装，也不会打进扩展
const {
  InspectorSchemaRenderer,
  UnityComponent,
  InheritableSection,
  PropertyControlDispatcher,
  PropertyRow,
  StudioButton,
} = (window as any).__VTS_EXTENSION_UI__;`;

const IMPORT = "import type { ComponentSchema } from 'vts-extension-sdk';";

/**
 * Opens both panel samples. React and the renderer are read from `window`, so the copied module
 * imports nothing but a type.
 */
const GLOBALS = `const { createElement: h, useState } = (window as any).__VTS_EXTENSION_REACT__;
const { InspectorSchemaRenderer } = (window as any).__VTS_EXTENSION_UI__;`;

/**
 * With the `m` flag, `^` matches the empty string at the start of each line, so the indent goes
 * before every line; `replaceAll` throws a TypeError for a pattern without `g`. With four spaces,
 * `/>` becomes `    />` and `components` moves from two spaces to six. The template stands flush
 * left so that the indent alone sets its depth.
 */
const renderer = (indent: string) =>
  `<InspectorSchemaRenderer
  components={[schema]}
  data={state}
  onUpdateNode={(patch: object) => setState((latest: object) => ({ ...latest, ...patch }))}
/>`.replaceAll(/^/gm, indent);

/**
 * The state's keys must equal the property keys of the text card, because the schema printed above
 * the panel binds to them.
 */
const TEXT_PANEL = `${GLOBALS}

export function TextPanel() {
  const [state, setState] = useState({ textVal: '', textareaVal: '' });
  return (
${renderer('    ')}
  );
}`;

/**
 * Written by hand because the live buttons hold functions, which `toSource` would print as their
 * runtime source through `String`. The text brings the card's `actions` along with its
 * `properties`, so this sample needs no `extras`.
 */
const BUTTONS = `  properties: [
    {
      key: 'action_group',
      label: '快捷按钮组',
      type: 'button_group',
      buttons: [
        { id: 'primary', label: '主要操作', variant: 'primary', run: () => console.log('主要操作') },
        { id: 'default', label: '次要操作', variant: 'default', run: () => console.log('次要操作') },
        { id: 'danger', label: '危险操作', variant: 'danger', run: () => console.log('危险操作') },
      ],
    },
  ],
  actions: [
    { id: 'bottom_run', label: '卡片底部执行动作', variant: 'primary', run: () => alert('底部动作已触发') },
  ],`;

/**
 * Goes inside the object literal after the properties, so it is indented by two spaces and ends
 * with a comma.
 */
const SECTION_EXTRAS = `  defaultCollapsed: false,
  actions: [
    {
      id: 'reset_action',
      label: '重置卡片数据',
      variant: 'default',
      run: (ctx) => ctx.updateFields({ textVal: '默认值', sliderVal: 50 }),
    },
  ],`;

/**
 * Here the parent's values come from the context's `baseTheme`, while the live card uses a
 * constant. `onOverride` copies them into the card's own fields, and `onRestore` touches only the
 * flag.
 */
const INHERITABLE_EXTRAS = `  inheritance: {
    inheritKey: 'inheritTheme',
    sourceLabel: '全局默认主题',
    getParentValue: (ctx) => (ctx.baseTheme as { layout?: object } | undefined)?.layout,
    onOverride: (parent) => ({ inheritTheme: false, ...(parent as object) }),
    onRestore: () => ({ inheritTheme: true }),
    onJumpToSource: (ctx) => ctx.onJumpToThemes?.('interaction'),
  },
  actions: [{ id: 'test_act', label: '独享测试按钮', run: () => alert('本动作仅在独享状态下可点击') }],`;

/**
 * Changes to the live workshop card do not reach this text. Its keys must also match the initial
 * state in `WORKSHOP_PANEL`.
 */
const WORKSHOP = `  properties: [
    { key: 'prompt', label: '提示词', type: 'textarea' },
    { key: 'batchCount', label: '单次批量', type: 'slider', min: 1, max: 10, unit: '张' },
    {
      key: 'style',
      label: '风格',
      type: 'select',
      options: [
        { label: '电影写实', value: 'cinema' },
        { label: '二次元插画', value: 'anime' },
      ],
    },
    { key: 'autoExport', label: '自动导入', type: 'toggle' },
  ],
  actions: [{ id: 'start', label: '立即生成', variant: 'primary', run: (ctx) => console.log(ctx.data) }],`;

const WORKSHOP_PANEL = `${GLOBALS}

export function WorkshopPanel() {
  const [state, setState] = useState({
    prompt: '电影质感，4K',
    batchCount: 3,
    style: 'cinema',
    autoExport: true,
  });
  return (
    <div style={{ padding: 12, overflow: 'auto' }}>
${renderer('      ')}
    </div>
  );
}`;

/**
 * What a sample adds to its live card. The section type and, without a `body`, the properties are
 * taken from the card itself.
 */
interface Sample {
  /**
   * Written between single quotes without escaping, as is `title`, so neither may contain a quote
   * or a backslash.
   */
  id: string;
  title: string;
  /** Source text to show in place of the live card's properties. */
  body?: string;
  /** Source text of further members, after the properties. */
  extras?: string;
  /** The source of the component that draws the card. */
  panel?: string;
}

const SAMPLES: Record<DemoId, Sample> = {
  text: { id: 'my_text_fields', title: '文本输入组件', panel: TEXT_PANEL },
  number: { id: 'my_number_field', title: '数字参数配置' },
  slider: { id: 'my_slider_field', title: '滑块调节配置' },
  toggle: { id: 'my_toggle_field', title: '开关选项' },
  select: { id: 'my_select_field', title: '模式选择' },
  color: { id: 'my_color_field', title: '主题色彩配置' },
  buttons: { id: 'my_action_buttons', title: '常用操作区', body: BUTTONS },
  section: { id: 'my_unity_section', title: 'Unity 风格折叠卡片', extras: SECTION_EXTRAS },
  inheritable: { id: 'my_inheritable_card', title: '继承关系配置卡片', extras: INHERITABLE_EXTRAS },
  complex_example: { id: 'ai_panel_schema', title: 'AI 批量生成工坊', body: WORKSHOP, panel: WORKSHOP_PANEL },
};

/**
 * Joins the type import, the schema and an optional panel into one module. Generated properties
 * come from the same `buildDemoCard` call that feeds the live preview, so a `sliderMax` of 80
 * appears as `max: 80` in the sample too.
 */
export function buildCodeSample(entry: EntryId, parameters: DemoParameters): string {
  if (entry === 'overview') return OVERVIEW;
  const { id, title, body, extras, panel } = SAMPLES[entry];
  // The card is built even when `body` replaces its properties, because `inheritance` decides the
  // type that is written. The live type `flat` does not carry over: such a card is written as a
  // `section`.
  const { properties, inheritance } = buildDemoCard(entry, parameters);
  const schema = [
    'export const schema: ComponentSchema = {',
    `  id: '${id}',`,
    `  type: '${inheritance ? 'inheritable_section' : 'section'}',`,
    `  title: '${title}',`,
    body ?? `  properties: ${toSource(properties, '  ')},`,
    extras,
    '};',
  ];
  // Both filters drop undefined parts, so a sample without extras or panel has no stray gaps. The
  // slider's sample is the import, one empty line and the schema.
  return [IMPORT, schema.filter(Boolean).join('\n'), panel].filter(Boolean).join('\n\n');
}

/** Writes plain data as source text, with each member on its own line. */
function toSource(value: unknown, indent: string): string {
  // Puts a backslash before quotes and backslashes, so `it's` becomes `'it\'s'`. Line breaks are
  // not escaped, so the string must be a single line.
  if (typeof value === 'string') return `'${value.replace(/['\\]/g, '\\$&')}'`;
  if (typeof value !== 'object' || !value) return String(value);
  const inner = `${indent}  `;
  const isList = Array.isArray(value);
  // For a list, `Object.entries` gives the indexes as keys, and these are left out. Object keys
  // are written without quotes, so they must be valid identifiers. With an indent of two spaces,
  // `{ min: 0 }` becomes `{`, then `    min: 0,`, then `  }`.
  const lines = Object.entries(value).map(
    ([key, member]) => `${inner}${isList ? '' : `${key}: `}${toSource(member, inner)},\n`,
  );
  return `${isList ? '[' : '{'}\n${lines.join('')}${indent}${isList ? ']' : '}'}`;
}
