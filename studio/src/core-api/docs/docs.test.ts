import { strToU8, zipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import { story } from '#studio/state/edits/testStory.ts';
import { agreementsInMemory } from '#studio/state/operations/testFolder.ts';
import { deletePath, listTree, readTextFile, searchCode, writeTextFile } from '../code-files/codeFiles.ts';
import { openTestStudio } from '../testStudio.ts';
import { convertWordXmlToMarkdown } from './word.ts';

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
const p = (text: string, look = '') => `<w:p><w:pPr>${look}</w:pPr>${run(text)}</w:p>`;
const table = (...rows: string[][]) =>
  `<w:tbl>${rows.map((cells) => `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('')}</w:tr>`).join('')}</w:tbl>`;

test.each([
  ['styles', p('书', '<w:pStyle w:val="Title"/>') + p('节', '<w:pStyle w:val="Heading3"/>'), '# 书\n\n### 节'],
  [
    'bold and acts',
    p('粗', '<w:b/>') + p('不粗', '<w:b w:val="0"/><w:bCs/>') + p('第三幕'),
    '## 粗\n\n不粗\n\n## 第三幕',
  ],
  ['breaks and escapes', `<w:p>${run('a&amp;lt;')}<w:br/>${run('&#x4e2d;')}</w:p>`, 'a&lt;\n中'],
  [
    'a table after an empty paragraph',
    `<w:p/>${table([p('a|b')], [p('c') + table([p('d')]), p('e')])}`,
    '| a\\|b |  |\n| --- | --- |\n| c d | e |',
  ],
  [
    'a text box',
    `<w:p>${run('前')}<mc:Choice>${p('框')}</mc:Choice><mc:Fallback>${p('框')}</mc:Fallback>${run('后')}</w:p>`,
    '框\n\n前后',
  ],
  ['paragraphs that never close', `${'<w:p>'.repeat(200_000)}${p('尾')}`, '尾'],
])('Word: %s', (_, xml, markdown) => {
  expect(convertWordXmlToMarkdown(xml)).toBe(markdown);
});

const LONG = `# 开端\n${'雨一直下。\n'.repeat(3000)}## 结局\n天亮了\n## 后记\n`;
const FILES = {
  'docs/long.md': LONG,
  'docs/a..b.md': '不可读',
  'docs/剧本.docx': zipSync({ 'word/document.xml': strToU8(p('天亮之前')) }),
  'docs/~$剧本.docx': 'lock',
  'docs/坏.doc': 'no archive',
  'docs/设定.pdf': '%PDF 天亮',
  'build/copy.md': '天亮',
  'film.mp4': '天亮',
  'interactive.md': '大纲',
};

test('documents are listed and searched past those that can not be read', async () => {
  const { call } = openTestStudio(story({}), FILES);
  const listed = await call<{ path: string; wordCount: number }[]>('docs.listDocuments');
  expect(listed[0]).toMatchObject({ title: 'interactive.md (剧本大纲总纲)' });
  expect(Object.fromEntries(listed.slice(1).map(({ path, wordCount }) => [path, wordCount]))).toEqual({
    'docs/long.md': LONG.length,
    'docs/剧本.docx': 4,
    'docs/坏.doc': 0,
    'docs/设定.pdf': 0,
  });
  expect(await call('docs.searchScript', { keyword: ' 天亮 ', contextLines: 1 })).toMatchObject({
    matches: [
      { path: 'docs/剧本.docx' },
      { line: 3003, contextSnippet: '[3002] ## 结局\n[3003] 天亮了\n[3004] ## 后记' },
    ],
  });
});

test('the text that a document replaces is kept, also one in GBK', async () => {
  const kept = new Map<string, string>();
  const writeTextFile = async (path: string, text: string) => void kept.set(path, text);
  vi.stubGlobal('vantoroDesktop', { project: { writeTextFile } });
  const { call } = openTestStudio(story({}), { 'docs/a.md': Uint8Array.of(0xb5, 0xc6, 0xcb, 0xfe) });
  expect(await call('docs.readDocument', { path: 'docs/a.md' })).toMatchObject({ content: '灯塔' });
  const { previousVersion } = await call('docs.updateDocument', { path: 'docs/a.md', content: 'months' });
  expect([...kept]).toEqual([[`/works/test/${previousVersion as string}`, '灯塔']]);
  expect(await call('docs.updateDocument', { path: 'docs/a.md', content: 'months' })).not.toHaveProperty(
    'previousVersion',
  );
});

test('what the author has written since a tool has read it is refused to the tool once, and kept after that', async () => {
  const kept: string[] = [];
  vi.stubGlobal('vantoroDesktop', {
    project: { writeTextFile: async (_: string, text: string) => void kept.push(text) },
  });
  const { call, refusal, files } = openTestStudio(story({}), { 'docs/a.md': 'old' });
  await call('docs.readDocument', { path: 'docs/a.md' });
  files['docs/a.md'] = 'the author';
  const request = { path: 'docs/a.md', content: 'a tool' };
  expect(await refusal('docs.updateDocument', request)).toMatch('CHANGED_SINCE_READ');
  expect([files['docs/a.md'], kept]).toEqual(['the author', []]);
  await call('docs.updateDocument', request);
  expect([files['docs/a.md'], kept]).toEqual(['a tool', ['the author']]);
  delete files['docs/a.md'];
  expect(await refusal('docs.updateDocument', request)).toBe('succeeded');
});

test('a script with a byte-order mark, as Windows writes it, keeps its first heading', async () => {
  const utf16 = Uint16Array.from('\ufeff# 雨夜\n## 灯塔\n她推门', (sign) => sign.charCodeAt(0));
  const { call } = openTestStudio(story({}), { 'docs/a.txt': new Uint8Array(utf16.buffer) });
  const section = await call('docs.readDocument', { path: 'docs/a.txt', sectionHeading: '雨夜' });
  expect(section).toMatchObject({ content: '# 雨夜\n## 灯塔\n她推门' });
});

test('who has an old Word file, or one with a password, is told what to do', async () => {
  const { refusal } = openTestStudio(story({}), { 'a.doc': Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0) });
  expect(await refusal('docs.readDocument', { path: 'a.doc' })).toMatch(/^DOCX_PARSE_FAILED .*另存为/);
});

test('a long script is cut, paged and outlined to its end', async () => {
  const { call } = openTestStudio(story({}), FILES);
  const path = 'docs/long.md';
  expect(await call('docs.readDocument', { path })).toMatchObject({
    isTruncated: true,
    content: LONG.slice(0, 12_000),
  });
  expect(await call('docs.readDocument', { path, sectionHeading: '## 结局' })).toMatchObject({
    content: '## 结局\n天亮了',
  });
  expect(await call('docs.readDocument', { path, sectionHeading: '尾声' })).toMatchObject({
    hint: expect.stringContaining('没有标题「尾声」'),
  });
  expect(await call('docs.readDocumentRange', { path, startLine: 2, maxLines: 500 })).toMatchObject({
    endLine: 301,
    hasMore: true,
  });
  expect(await call('docs.extractOutline', { path })).toMatchObject({
    headings: [{}, { line: 3002 }, { title: '后记' }],
  });
  expect(await call('docs.extractOutline', { path, startItem: 2 })).toMatchObject({ headings: [{ title: '后记' }] });
});

test.each([
  ['docs.readDocument', 'film.mp4', 'UNSUPPORTED_OPERATION'],
  ['docs.readDocument', 'docs/坏.doc', 'DOCX_PARSE_FAILED'],
  ['docs.readDocument', 'none.pdf', 'DOC_NOT_FOUND'],
  ['docs.updateDocument', 'docs/a.txt', 'UNSUPPORTED_OPERATION'],
  ['docs.updateDocument', 'interactive.md', 'PATH_NOT_WRITABLE'],
])('%s refuses %s', async (id, path, code) => {
  expect(await openTestStudio(story({}), { ...FILES }).refusal(id, { path, content: '' })).toMatch(code);
});

test('a task takes one checkpoint before it first changes code, and changes only extensions', async () => {
  const studio = openTestStudio(story({}), { 'docs/a.md': 'Dice', 'face.png': 'dice' });
  const seenByCheckpoint: string[][] = [];
  const createCodeCheckpoint = async () => ({ commit: String(seenByCheckpoint.push(Object.keys(studio.files))) });
  const readSourceVersions = async () => ({});
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  const [kept, moved] = [vi.fn(), vi.fn()];
  const project = {
    writeTextFile: kept,
    movePaths: moved,
    pathExists: async () => true,
    readSourceVersions,
    ...agreementsInMemory(),
  };
  vi.stubGlobal('vantoroDesktop', { project: { ...project, createCodeCheckpoint } });
  const inNewTask = () => ({ ...studio.context, caller: { source: 'agent', taskId: crypto.randomUUID() } as const });
  const context = inNewTask();

  await expect(writeTextFile('docs/a.md', '', context)).rejects.toMatchObject({ errorCode: 'PATH_NOT_WRITABLE' });
  expect(await writeTextFile('extensions-dev/d/main.ts', 'é\n dice\n', context)).toMatchObject({ bytesWritten: 9 });
  expect(await readTextFile('extensions-dev/d/main.ts', context)).toMatchObject({ linesCount: 3 });
  expect(await searchCode('DICE', '', context)).toMatchObject([
    { relativePath: 'docs/a.md' },
    { line: 2, snippet: 'dice' },
  ]);
  expect(await listTree('extensions-dev', context, { maxDepth: 0 })).toMatchObject([
    { relativePath: 'extensions-dev/d', children: [] },
  ]);
  const { previousVersion } = await deletePath('extensions-dev/d', context);
  const [sources, folder] = moved.mock.lastCall!;
  expect([sources, `${folder}/d`]).toEqual([['/works/test/extensions-dev/d'], `/works/test/${previousVersion}`]);
  expect(seenByCheckpoint).toEqual([['docs/a.md', 'face.png']]);

  // Without Git.
  vi.stubGlobal('vantoroDesktop', { project: { ...project, createCodeCheckpoint: async () => ({}) } });
  studio.files['extensions-dev/mine.ts'] = 'mine';
  await writeTextFile('extensions-dev/mine.ts', 'theirs', inNewTask());
  expect(kept).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('/.HV/originals/'), 'mine');

  // Stopped while the checkpoint was taken.
  const stopped = { ...inNewTask(), signal: AbortSignal.abort() };
  await expect(writeTextFile('extensions-dev/late.ts', '', stopped)).rejects.toThrow(/abort/);
  expect(Object.keys(studio.files)).not.toContain('extensions-dev/late.ts');
});
