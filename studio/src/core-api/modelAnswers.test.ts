/*
 * Checks that answers to a model fit in a given number of characters and that what is left out is
 * announced or can still be read. The first tests run operations in a test studio and follow the
 * hints in the answers from part to part until nothing is missing. Others call `withinRoom` and
 * `endingOf` directly with lists, texts and records that are too long. The last one checks that a
 * record stripped of its defaults parses back to the same record.
 */
import { expect, test, vi } from 'vitest';
import { type PloqConnection, StageEntitySchema } from '#schema';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { agreementsInMemory } from '#studio/state/operations/testFolder.ts';
import { endingOf, withinRoom } from './modelAnswers.ts';
import { openTestStudio } from './testStudio.ts';
import { withoutDefaults } from './withoutDefaults.ts';

/**
 * Counted in characters of JSON, where "雨" is one character but a quote inside a text takes two.
 */
const ROOM = 8000;

/** Twenty scenes, and behind each a fork whose ways lead to the next scene and back to the first. */
function longChapter(name: string) {
  const numbers = Array.from({ length: 20 }, (_, place) => place + 1);
  const stickers = Array.from({ length: 12 }, (_, place) => ({ id: `sticker-${place}`, visual: { text: '雨夜' } }));
  // Each number gives three connections, 60 for a chapter. `(n % 20) + 1` leads fork 19 to scene
  // 20 and fork 20 back to scene 1, so no connection points to a scene that doesn't exist.
  return {
    scenes: numbers.map((n) =>
      scene(`${name}-scene-${n}`, [10], { isEntry: n === 1, summary: '雨一直下。'.repeat(9) }),
    ),
    interactions: numbers.map((n) => {
      const outputs = ['on', 'back'].map((id) => ({ id, name: id }));
      return choice(`${name}-fork-${n}`, [], { stage: { entities: stickers, outputs } });
    }),
    connections: numbers.flatMap((n) => [
      `${name}-scene-${n} at-10 ${name}-fork-${n}`,
      `${name}-fork-${n} option-on ${name}-scene-${(n % 20) + 1}`,
      `${name}-fork-${n} option-back ${name}-scene-1`,
    ]),
  };
}

test('a model reads every connection of a long chapter, part by part, and changes one', async () => {
  const { call, read, work } = openTestStudio(story(longChapter('a'), longChapter('b'), longChapter('c')));
  const connections: PloqConnection[] = [];
  let startNode: number | undefined = 0;
  // The hint of each part names the node at which the next one starts, and a part without a hint
  // is the last. A hint without a number makes the match null, and the test fails there.
  while (startNode !== undefined) {
    const answer = await read('graph.getChapter', { chapterIndex: 2, startNode }, ROOM);
    expect(answer.length).toBeLessThanOrEqual(ROOM);
    const part = JSON.parse(answer) as { connections: PloqConnection[]; hint?: string };
    connections.push(...part.connections);
    startNode = part.hint ? Number(/startNode: (\d+)/.exec(part.hint)![1]) : undefined;
  }
  const key = ({ source, sourceHandle }: PloqConnection) => `${source} ${sourceHandle}`;
  // A function, so that the chapter is read anew after the change below.
  const chapter = () => work().chapters[2]!;
  // Both full lists are compared, so a connection that is read twice fails the test just like one
  // that is missing.
  expect(connections.map(key).toSorted()).toEqual(chapter().connections.map(key).toSorted());

  // Either exit of this fork will do: one leads to scene 16, the other to scene 1. Neither is
  // scene 3, so connecting it to scene 3 is a real change, as the check on `target` confirms.
  const { source, sourceHandle, target } = connections.find(({ source: id }) => id === 'c-fork-15')!;
  const ends = { chapterIndex: 2, sourceNodeId: source, sourceHandleId: sourceHandle, targetNodeId: 'c-scene-3' };
  await call('graph.connectNodes', { ...ends, replaceExisting: true });
  expect(target).not.toBe('c-scene-3');
  expect(chapter().connections).toContainEqual({ source, sourceHandle, target: 'c-scene-3' });
});

test('a long file is read to its end, and a line of compiled code does not fill a search', async () => {
  // About 23,000 characters, so at least three reads are needed.
  const text = Array.from({ length: 900 }, (_, place) => `const line${place} = "needle";`).join('\n');
  const compiled = `${'x'.repeat(50_000)}needle${'x'.repeat(50_000)}`;
  // The copies in "build/a.ts" and "runtime-extensions.json" contain the keyword too, but must not
  // turn up in the search.
  const files = { 'a.ts': text, 'b.js': compiled, 'build/a.ts': text, 'runtime-extensions.json': compiled };
  const { call, read } = openTestStudio(story({}), files);
  let content = '';
  for (let startLine = 1; startLine > 0;) {
    const part = JSON.parse(await read('fs.readTextFile', { relativePath: 'a.ts', startLine }, ROOM));
    // A part ends before its line break, so the break is put back between two parts, but not
    // before the first.
    content += `${content && '\n'}${part.content}`;
    // Without a hint, `exec` gets undefined, reads it as the text "undefined" and finds no match.
    // The 0 then ends the loop.
    startLine = Number(/startLine: (\d+)/.exec(part.hint)?.[1] ?? 0);
  }
  expect(content).toBe(text);

  // Changes the object that was handed to the studio, which takes the 900 hits of this file out of
  // the search.
  files['a.ts'] = '';
  const hits = await call<{ relativePath: string; snippet: string }[]>('fs.searchCode', { keyword: 'Needle' });
  // `toMatchObject` also compares the length of the list, so a second hit would fail.
  expect(hits).toMatchObject([{ relativePath: 'b.js', snippet: expect.stringMatching(/^…x+needlex+…$/) }]);
  expect(hits[0]!.snippet.length).toBeLessThan(250);
});

test('the longest part of an answer is cut, and what stands behind it stays', () => {
  // Nearly 9,900 characters as JSON, too many even without the fields around the list.
  const logs = Array.from({ length: 500 }, (_, place) => ({ line: `step ${place}` }));
  const answer = withinRoom({ status: 'done', report: { logs }, outputDir: '/out' }, ROOM);
  expect(JSON.stringify(answer).length).toBeLessThanOrEqual(ROOM);
  expect(answer).toMatchObject({
    outputDir: '/out',
    truncated: expect.stringMatching(/report\.logs 的前 \d+ 项（共 500 项）/),
  });
  const stickers = Array.from({ length: 60 }, (_, place) => ({ id: `sticker-${place}`, text: '雨'.repeat(200) }));
  const partly = withinRoom({ stickers }, ROOM) as { stickers: object[] };
  expect(JSON.stringify(partly).length).toBeLessThanOrEqual(ROOM);
  // Items are cut from the end and numbered from 0, so the count of those kept is also the number
  // of the first one left out.
  expect(partly).toMatchObject({ truncated: expect.stringContaining(`未列出 sticker-${partly.stickers.length}、`) });
  expect(withinRoom({ text: '雨'.repeat(9000), end: 1 }, ROOM)).toMatchObject({ end: 1 });
  const values = (count: number, value: unknown) =>
    Object.fromEntries(Array.from({ length: count }, (_, place) => [`value-${place}`, value]));
  // Many long texts, very many small numbers, and small records: each is to lose whole members
  // from its end.
  for (const variables of [values(200, '雨'.repeat(150)), values(600, 1), values(60, { name: '雨'.repeat(250) })]) {
    const state = withinRoom({ variables, scene: '灯室' }, ROOM) as { variables: object };
    expect(JSON.stringify(state).length).toBeLessThanOrEqual(ROOM);
    // Guards against cutting far more than needed: over 5,600 of the 8,000 characters must be
    // used.
    expect(JSON.stringify(state).length).toBeGreaterThan(ROOM * 0.7);
    const shown = Object.keys(state.variables).length;
    expect(state).toMatchObject({ scene: '灯室', truncated: expect.stringContaining(`variables 的前 ${shown} 项`) });
  }
  const lists = withinRoom({ first: logs, second: logs }, ROOM) as Record<string, object[]>;
  // With 0 digits, `toBeCloseTo` allows a difference below 0.5, so neither list may bear the whole
  // cut alone.
  expect(lists.first!.length / lists.second!.length).toBeCloseTo(1, 0);
  // In JSON each four-character line takes seven, so the last 268 characters of the text fill the
  // room of 500. Line breaks are escaped there, which lets the dot in the pattern match across
  // them.
  expect(JSON.stringify(endingOf(`${'"雨"\n'.repeat(9000)}failed`, 500))).toMatch(
    /^"…（省略前 \d+ 字）.{300,490}failed"$/,
  );
});

test('a model reads how its command ended, however long the script that it ran, and that the story is another now', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} });
  // The script alone takes 9,900 characters as JSON, so the command has to be shortened as well as
  // its output.
  const argv = ['node', '-e', '"rain";\n'.repeat(900)];
  const runSandboxCommand = async () => ({ ok: false, argv, stdout: `${'ok\n'.repeat(9000)}1 failed`, stderr: '' });
  // The first call reports no change, and each later one another version, which the answer has to
  // mention.
  const markOutsideChanges = vi.fn().mockResolvedValueOnce(null).mockResolvedValue('another version');
  const project = {
    readSourceVersions: async () => ({}),
    ...agreementsInMemory(),
    runSandboxCommand,
    markOutsideChanges,
  };
  vi.stubGlobal('vantoroDesktop', { project });
  const answer = await openTestStudio(story({})).read('exec.runCommand', { argv }, ROOM);
  expect(answer.length).toBeLessThanOrEqual(ROOM);
  expect(answer).toContain('1 failed');
  expect(answer).toContain('载入新版本');
  // With no room at all, only the note on the four omitted characters is left.
  expect(endingOf('rain', 0)).not.toContain('rain');
});

test('a record without its defaults is read as the same record', () => {
  const entity = StageEntitySchema.parse({
    id: 'a',
    type: 'progress',
    visibilityCondition: { variableName: 'rain' },
    transform: { x: 0.2 },
  });
  const brief = withoutDefaults(StageEntitySchema, entity);
  const { id, type, visibilityCondition } = entity;
  // Defaults are taken out of nested records too: of the transform only `x` remains.
  expect(brief).toEqual({ id, type, visibilityCondition, transform: { x: 0.2 } });
  expect(StageEntitySchema.parse(brief)).toEqual(entity);
});
