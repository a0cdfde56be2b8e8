/*
 * Checks how a documentation name resolves to a text, how a search orders its hits, and where a
 * section ends. The reading tests go through a test studio by operation id; the others call the
 * functions of help.ts directly.
 */
import { expect, test } from 'vitest';
import { story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';
import { DESIGN_GUIDE } from './catalog.ts';
import { extractSection, searchOfficialDocs } from './help.ts';

// The rows cover the ways a name resolves: exact id, end of a catalog path, full path with a
// bundled text but no catalog entry, the guide's address, and a project file.
test.each([
  ['simulator-spec', 'simulator-spec', '# 试玩模拟器'],
  ['README.md', 'ext-index', '# '],
  ['规范.md', 'timeline-decouple-spec', '# 互动影游时间轴'],
  ['docs/组件库规范.md', 'docs/组件库规范.md', '# 组件库规范'],
  [DESIGN_GUIDE.address, DESIGN_GUIDE.repoPath, '# 互动影游蓝图设计心智'],
  ['notes/cast.md', 'notes/cast.md', '# Cast'],
])('"%s" reads %s', async (name, docId, beginning) => {
  const studio = openTestStudio(story({}), { 'notes/cast.md': '# Cast' });
  const read = await studio.call<{ docId: string; content: string }>('help.readOfficialDoc', { docId: name });
  expect([read.docId, read.content.slice(0, beginning.length)]).toEqual([docId, beginning]);
});

test('outside the catalog the end of a path finds nothing, and the refusal names the ids', async () => {
  // Bundled texts are keyed by full path, so without its folder this name falls through to the
  // project, which lacks it.
  const refusal = await openTestStudio(story({})).refusal('help.readOfficialDoc', { docId: '组件库规范.md' });
  expect(refusal).toMatch(/^DOC_NOT_FOUND .*studio-product-map, .*core-api-spec$/);
});

test('a search lists hits in the catalog, then the first line of each text that has one, and nothing outside the catalog', async () => {
  const [first, ...rest] = await searchOfficialDocs(' STORYDATASOURCE ');
  expect(first).toMatchObject({ docId: 'ext-starchart-replacement' });
  expect(first).not.toHaveProperty('snippet');
  expect(rest.at(-1)?.snippet).toContain('StoryDataSource');
  expect(await searchOfficialDocs('VTS_ENABLE_COCOS_PLAYER')).toEqual([]);
});

test('a section of the help ends at a heading, not at a comment in its code', () => {
  // Read as a heading, "# install" would be level 1 and end this level 2 section early.
  const setup = '## Setup\n```sh\n# install\n```\n### Details\nmore';
  expect(extractSection(`## Setup hints\nx\n${setup}\n## Next`, 'setup')).toBe(setup);
});
