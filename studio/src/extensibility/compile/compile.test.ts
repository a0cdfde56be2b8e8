/*
 * Tests both extension compilers on files held in memory. Runtime extensions are compiled, and
 * where the result matters also run with the real Vue, as the player would. Editor extensions are
 * bundled and their text is examined. The tables of refused sources fix the wording and line
 * numbers of messages that authors see, so a changed message needs a changed row.
 */
import { describe, expect, test } from 'vitest';
import * as Vue from 'vue';
import { renderToString } from 'vue/server-renderer';
import { DEV_EXTENSION_TEMPLATES } from '../starters/catalogue.ts';
import { toEnglish } from '../starters/english.ts';
import type { SourceReader } from './bundler.ts';
import { bundleExtensionEntry } from './editorBundle.ts';
import { compileRuntimeExtension } from './runtimeBundle.ts';

type Files = Record<string, string>;

/** Like the disk, it fails on a folder. */
const readerOf =
  (files: Files): SourceReader =>
  async (path) => {
    // With `views/index.ts` among the files, reading `views` throws. `readingOnce` recognises
    // EISDIR and gives null, which lets the search go on to the next suffix.
    if (Object.keys(files).some((other) => other.startsWith(`${path}/`))) throw new Error('EISDIR: a folder');
    return files[path] ?? null;
  };

const entryWith = (head: string, value = '0') =>
  `${head}\nexport default { id: 'ext.a.b', activate() {}, views: [], value: ${value} };`;
const manifestWith = (runtime: object) => JSON.stringify({ id: 'ext.a.b', runtime: { entry: 'index.ts', ...runtime } });
/**
 * Without a profile this is a dev build, with an inline source map.
 */
const compile = (files: Files, profile?: 'release') =>
  compileRuntimeExtension('./index.ts', readerOf(files), { profile });
// oxlint-disable-next-line typescript/no-implied-eval -- as the player runs it
const run = ({ code }: { code: string }) => new Function('Vue', code)(Vue);

describe('runtime extensions', () => {
  test.each(DEV_EXTENSION_TEMPLATES.filter(({ runtime }) => runtime))('the starter $id runs', async (template) => {
    const files = template.buildFiles({ id: 'ext.dev.x', name: '' });
    // The same files are compiled twice at once, to show that the result depends on nothing but
    // the files.
    const [dev, again, release] = await Promise.all([compile(files), compile(files), compile(files, 'release')]);
    expect(again).toEqual(dev);
    expect(dev.warnings).toEqual([]);
    expect(dev.code).toMatch(/\n\/\/# sourceMappingURL=\S+\s*$/);
    expect(release.code).not.toContain('sourceMappingURL');
    expect([run(dev).id, run(release).id]).toEqual(['ext.dev.x', 'ext.dev.x']);
  });

  test.each(DEV_EXTENSION_TEMPLATES)(
    'the starter $id has an English text for each of its Chinese ones',
    async (template) => {
      const files = Object.entries(template.buildFiles({ id: 'ext.dev.x', name: '' }));
      const english = Object.fromEntries(files.map(([path, text]) => [path, toEnglish(text)]));
      const bundle = template.runtime
        ? (await compile(english)).code
        : await bundleExtensionEntry('./index.tsx', readerOf(english));
      // The sources are checked beside the bundle, which needn't keep their comments. The `.*` at
      // both ends makes a failure show the whole line.
      expect([bundle, ...Object.values(english)].join('\n')).not.toMatch(/.*[\p{Script=Han}，。：；、「」（）].*/u);
    },
  );

  test('own modules, folders and packages are joined, and the packages locked', async () => {
    const files = {
      'manifest.json': manifestWith({ dependencies: { unused: '~2' } }),
      'index.ts': entryWith(
        `import * as Vue from 'vue'; import a from './views'; import b from 'lib'; import c from '@s/v';`,
        '[a, b, c, typeof Vue.ref]',
      ),
      'views/index.ts': `export default 'own' as string;`,
      'node_modules/lib/package.json': '{"main":"./dist/main.js","version":"1.2.3"}',
      'node_modules/lib/dist/main.js': `module.exports = require('./inner');`,
      'node_modules/lib/dist/inner.cjs': `module.exports = 'lib';`,
      'vendor/@s/v/index.js': `export default 'vendor';`,
    };
    const artifact = await compile(files);
    // One import for each way to find a module: a folder's index, a package's `main` with a
    // `require` that lacks its suffix, and the vendor folder. Vue comes from the caller.
    expect(run(artifact).value).toEqual(['own', 'lib', 'vendor', 'function']);
    // A declared dependency stays as written even if nothing imports it. The others are added: a
    // version from `package.json` gets a caret, and a vendored package points to its folder.
    expect(artifact.dependencies).toEqual({ unused: '~2', lib: '^1.2.3', '@s/v': 'file:vendor' });
    // This `main` has neither "./" nor a suffix, and must still be found.
    const newer = { ...files, 'node_modules/lib/package.json': '{"main":"dist/main","version":"1.3.0"}' };
    expect((await compile(newer)).dependencyLock).not.toBe(artifact.dependencyLock);
  });

  test('compiling runs no expression of a template, however constant it looks', async () => {
    const attack = `''['constructor']['constructor']('globalThis.intruder = 1')()`;
    // Vue's compiler evaluates constant expressions when it turns a long static stretch into a
    // string. Thirty copies are enough for that, so this fails if hoisting is switched on.
    await compile({
      'index.ts': entryWith(`import View from './View.vue';`, 'View'),
      'View.vue': `<template><p>${`<b :title="${attack}">{{ ${attack} }}</b>`.repeat(30)}</p></template>`,
    });
    expect('intruder' in globalThis).toBe(false);
  });

  test('a component is scoped, and its media are addresses of the pool', async () => {
    const artifact = await compile({
      'manifest.json': manifestWith({ assets: { 'ui/a.png': 'assets/ext/a.png' } }),
      'index.ts': entryWith(`import View from './ui/View.vue';`, 'View'),
      'ui/View.vue': `<script setup lang="ts">const n: number = 1; const render = 2;</script>
        <template><p>{{ (n as number) + render }}<img src="a.png"><img src="./b.png"><img src="game-asset://local/c.png"></p></template>
        <style scoped>p { background: url(./a.png), url(#clip) }</style>
        <style>@media print { div, .a { color: red } }</style>`,
    });
    const html = await renderToString(Vue.createSSRApp(run(artifact).value));
    // The scope attribute is on every element, so it is removed before the markup is compared.
    const mark = /data-v-ext-\w+/.exec(html)![0];
    // `a.png` is looked up beside the component, as `ui/a.png`. The unregistered `b.png` leaves an
    // empty `src`, and an address that is already in the pool stays as it is.
    expect(html.replaceAll(` ${mark}`, '')).toBe(
      '<p>3<img src="game-asset://local/assets/ext/a.png"><img src><img src="game-asset://local/c.png"></p>',
    );
    expect(artifact.css).toContain('url("game-asset://local/assets/ext/a.png"), url(#clip)');
    // The block without `scoped` is scoped too; leaving the word out only brings the warning
    // below.
    expect(artifact.css).toContain(`div[${mark}]`);
    expect(artifact.warnings).toEqual([
      expect.stringContaining('根前缀：div；'),
      expect.stringContaining('缺失：ui/b.png'),
    ]);
  });

  test.each<[string, Files, string]>([
    ['\nconst a = ;', {}, 'Unexpected ";"（index.ts 第 2 行）'],
    [`import 'lodash';`, {}, '不支持的外部模块：lodash'],
    [`import 'node:fs';`, {}, '不支持的外部模块：node:fs'],
    [`import './a';`, {}, '找不到运行扩展源码：a（index.ts 第 1 行）'],
    [`import './a.json';`, { 'a.json': '1' }, '不支持运行扩展文件类型：a.json'],
    [`import '../a';`, { '../a': '' }, '不能引用扩展目录之外的文件'],
    [`import 'lib/../../../a';`, {}, '不能引用扩展目录之外的文件'],
    [`import 'lib';`, { 'vendor/lib/package.json': '{"main":"../../../a.js"}' }, '不能引用扩展目录之外的文件'],
    [`import 'vue/a';`, { 'node_modules/vue/a.js': 'f()' }, 'Vue 的副本（node_modules/vue/a.js）'],
    [`import 'copy';`, { 'vendor/copy.js': 'a.__v_isVNode = 1' }, 'Vue 的副本（__v_isVNode）'],
  ])('%j is refused', async (head, files, message) => {
    // The entry comes last so that no row can replace it. A string given to `toThrow` need only be
    // part of the message.
    await expect(compile({ ...files, 'index.ts': entryWith(head) })).rejects.toThrow(message);
  });

  test.each<[string, RegExp]>([
    ['\n<template>\n<p></template>', /^A\.vue: Element is missing end tag.（第 3 行）$/],
    ['\n\n<template>\n<p v-else /></template>', /^A\.vue: v-else.*（第 4 行）$/],
    ['<template />\n<style>\n.a {</style>', /^A\.vue: Unclosed block（第 3 行）$/],
    ['<script setup>\nconst a = ;</script>', /Unexpected token.*A\.vue.*2 +\| +const a = ;/s],
    ['<template /><docs>a</docs>', /不支持 SFC 自定义块/],
    ['<template src="./a.html" />', /不支持 SFC src/],
    ['<script setup lang="tsx">1</script>', /不支持脚本语言 tsx/],
    ['<template lang="pug">p</template>', /不支持模板预处理器/],
    ['<template /><style lang="scss">a{}</style>', /不支持样式预处理器/],
    ['<template /><style module>a{}</style>', /不支持 CSS modules/],
    ['<template /><style>@IMPORT "a";</style>', /不支持 CSS @import/],
    ['<template /><style>.a{top:url(a.png)}</style>', /未登记进 manifest.assets：a.png/],
    [`<script setup lang="ts">import type { P } from 'x'; defineProps<P>()</script>`, /运行时写法.*原始错误/s],
  ])('the component %j is refused', async (source, message) => {
    await expect(compile({ 'A.vue': source, 'index.ts': entryWith(`import './A.vue';`) })).rejects.toThrow(message);
  });

  test('a large artifact only warns, and one without an extension fails when it is run', async () => {
    // The limit is 512,000 characters. The release build stays below it with about 300,000, while
    // the dev build holds the text again in its source map.
    const files = { 'index.ts': `export default { text: '${'a'.repeat(300_000)}' };` };
    const [dev, release] = await Promise.all([compile(files), compile(files, 'release')]);
    expect([dev.warnings, release.warnings]).toEqual([[expect.stringContaining('超过 500KB')], []]);
    // The missing extension is noticed by the compiled code itself, so compiling succeeds.
    expect(() => run(dev)).toThrow('Runtime entry must default-export a RuntimeVueExtension');
  });
});

describe('editor extensions', () => {
  test('the panel starter becomes one module whose markup calls `h`', async () => {
    const files = DEV_EXTENSION_TEMPLATES.find(({ id }) => id === 'panel')!.buildFiles({ id: 'ext.dev.x', name: '' });
    // `MyPanel.ts` isn't valid code, so the bundle would fail if it were chosen. The suffix `.tsx`
    // is tried first.
    const text = await bundleExtensionEntry('./index.tsx', readerOf({ ...files, 'MyPanel.ts': 'wrong(' }));
    expect(text).toMatch(/h\(\s*"div".*"ext\.dev\.x\.panel\.hello".*export \{\s*activate/s);
    expect(text).not.toMatch(/^import /m);
  });

  test.each([
    ['index.js', `import 'react';`, '相对路径引用同一扩展目录下的其它源文件，不能导入 npm 包或绝对模块："react"'],
    ['index.js', `import '../x';`, '不能用 "../" 引用扩展目录之外的文件'],
    ['index.js', String.raw`import './..\\x';`, '非法扩展相对路径'],
    ['../index.js', '', '不能引用扩展目录之外的文件'],
    ['index.js', `import './sub';`, '找不到扩展源文件："sub"（尝试过：sub.tsx、sub.ts、sub.jsx、sub.js）'],
  ])('%s with %j is refused', async (entry, source, message) => {
    // `sub/index.js` exists, yet `./sub` is refused: unlike runtime extensions, these get no index
    // file from a folder.
    const read = readerOf({ [entry]: source, 'sub/index.js': '' });
    await expect(bundleExtensionEntry(entry, read)).rejects.toThrow(message);
  });
});
