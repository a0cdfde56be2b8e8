/*
 * Checks that settings, result variables and views are read from the text of an extension's entry
 * without running it. The accepted sources hold things that would mislead a plain text search, or
 * a call to `make()` that nothing defines. The tables pair a refused source with a part of its
 * error message, since `toThrow` looks for a given string anywhere in the message.
 */
import { expect, test } from 'vitest';
import { extractStaticSchemas } from './schemaDeclarations.ts';
import { readRuntimeArtifactViews } from './viewDeclarations.ts';

// Names count only as name tokens, so `viewResultVariables` inside a string doesn't demand a
// declaration. The `=>` in the type would mislead a search for the first `=`, but the syntax tree
// gives the start of the value.
test('settings are read from their literal, whatever stands around it', () => {
  const source = String.raw`
    const quote = /['"]/; // export const viewConfigSchemas = 1
    const text = 'viewResultVariables';
    export const configSchema: Of<(a: 1) => void> = {
      /* a */ 'a-b': { type: "number", label: '\u4e2d\n\'', default: -0x10, max: undefined, }, // b
      list: { type: 'select', label: ${'`$x`'}, options: [{ value: 'v', label: 'l' },] },
    } as const;`;
  // `toEqual` ignores undefined keys, so `max` needn't be listed.
  expect(extractStaticSchemas(source)).toEqual({
    configSchema: {
      'a-b': { type: 'number', label: "中\n'", default: -16 },
      list: { type: 'select', label: '$x', options: [{ value: 'v', label: 'l' }] },
    },
  });
});

/**
 * Makes `levels + 1` pairs of brackets, so the innermost array is read at level `levels`. 32 is
 * still within the limit and fails later for not being an object, while 33 is too deep.
 */
const nested = (levels: number) => `${'['.repeat(levels + 1)}${']'.repeat(levels + 1)}`;

// Error recovery in the parser lets a `const` without a value get as far as the reader's own
// message.
test.each([
  ['const configSchema = {}; export { configSchema };', 'CONFIG_SCHEMA_INVALID: configSchema 必须在 runtime 入口用'],
  [
    'export default { viewResultVariables: {} };',
    'RESULT_VARIABLES_INVALID: viewResultVariables 必须在 runtime 入口用',
  ],
  ['export const viewConfigSchemas;', 'viewConfigSchemas 声明缺少「= {…}」初始化'],
  ['export const configSchema = { a: b };', '不支持标识符/表达式 b'],
  ['export const configSchema = { ...a };', '不支持展开运算符'],
  ['export const configSchema = { a };', '（不支持简写）：a'],
  ['export const configSchema = { [a]: 1 };', 'key 不合法'],
  ['export const configSchema = { a: 1 + 1 };', '缺少 "," 或 "}"："+"'],
  ['export const configSchema = [1,,2];', '不支持的取值起始字符 ","'],
  ['export const configSchema = `${a}`;', '不支持模板插值'],
  [String.raw`export const configSchema = '\u{41}';`, '转义不合法：{41}'],
  [`export const configSchema = ${nested(32)};`, 'configSchema 必须是对象映射'],
  [`export const viewResultVariables = ${nested(33)};`, 'RESULT_VARIABLES_INVALID: viewResultVariables 嵌套层级过深'],
])('%s is refused', (source, message) => {
  expect(() => extractStaticSchemas(source)).toThrow(message);
});

test('views are read through assertions and one name, without their components', () => {
  const source = `
    const extension = ({ activate() {}, id: 'ext.a.b', views: [
      { id: 'a' as const, slot: 'hudItem', order: -1, component: make(), button: { span: 2, modes: ['icon'], defaults: { icon: 'i' } } },
      { 'id': 'b', slot: 'interaction', interactionPresentation: 'inline', help: '' },
    ] as const }) satisfies Extension;
    export default extension;`;
  expect(readRuntimeArtifactViews(source, 'ext.a.b')).toEqual([
    { id: 'a', slot: 'hudItem', order: -1, button: { span: 2, modes: ['icon'], defaults: { icon: 'i' } } },
    { id: 'b', slot: 'interaction', interactionPresentation: 'inline', help: '' },
  ]);
});

/**
 * The text goes in unchanged, so "," leaves a hole in the array, and "{}, {…}" makes two views,
 * which is why one message names `views[1]`.
 */
const withView = (view: string) => `export default { id: 'ext.a.b', views: [${view}] };`;

// The position in the template row counts lines from 1 but columns from 0: the backtick is the
// 22nd character, at column 21.
test.each([
  ['export const a = {}; export default a;', '运行入口缺少 default-export'],
  ['export default make();', 'default export 必须是静态对象'],
  [
    'export default { id: `ext.a.b` };',
    '元数据字段 必须是静态字面量，不能执行包代码读取元数据（实际是 TemplateLiteral，第 1 行第 21 列）',
  ],
  [`export default { id: 'ext.a.c' };`, 'id 与 manifest.id 不一致'],
  [`export default { id: 'ext.a.b', views };`, 'views 必须是静态数组'],
  [withView(','), '必须是可静态读取的对象字面量'],
  [withView('{ ...a }'), '不支持展开或动态属性'],
  [withView('{ component() {} }'), '不支持展开或动态属性'],
  [withView('{}, { order: 1 + 1 }'), 'views[1].order 必须是静态字面量'],
  [withView(`{ overlayLayer: 'top' }`), `views[0].overlayLayer 只能是 'hud'（缺省`],
  [withView('{ button: { span: 4 } }'), 'views[0].button.span 只能是 1 / 2 / 3'],
  [withView(`{ button: { modes: ['a'] } }`), `button.modes[0] 只能是 'icon' / 'texture' / 'custom'`],
  [withView(`{ button: { defaults: { label: ' ' } } }`), 'button.defaults.label 必须是非空字符串字面量'],
])('%s has no readable views', (source, message) => {
  expect(() => readRuntimeArtifactViews(source, 'ext.a.b')).toThrow(message);
});
