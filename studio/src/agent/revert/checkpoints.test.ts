/*
 * Saves and reloads task checkpoints through a project folder that is only a map from path to
 * text. The keep helper puts a task's checkpoints in openCheckpoints, persists them and removes
 * them from there, so that loading can't simply read that map. On this rest the cases for shared
 * storage, a full disk and the older file formats.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { forgetCheckpoints, loadCheckpoint, openCheckpoints, persistStepCheckpoints } from './checkpoints.ts';

/**
 * Both are shared by all the tests here and reset before each of them.
 */
const files = new Map<string, string>();
let isFull = false;
beforeEach(() => {
  files.clear();
  isFull = false;
  const project = {
    readTextFileIfExists: async (path: string) => files.get(path) ?? null,
    // Lists each path below the folder by its remainder, so work/x.json in the folder work appears
    // as x.json.
    readDirTreeIfExists: async (folder: string) => {
      const inside = [...files.keys()].filter((path) => path.startsWith(`${folder}/`));
      return { isDir: true, children: inside.map((path) => ({ name: path.slice(folder.length + 1) })) };
    },
    pathExists: async (path: string) => files.has(path),
    readMeta: async () => null,
    writeTextFile: async (path: string, text: string) => {
      // Only writing fails on a full disk; reading and deleting go on working.
      if (isFull) throw new Error('ENOSPC');
      files.set(path, text);
    },
    deletePath: async (path: string) => void files.delete(path),
  };
  vi.stubGlobal('vantoroDesktop', { apiRequest: true, project });
});

async function keep(taskId: string, anchor: PloqSnapshot, steps: Record<string, PloqSnapshot>): Promise<void> {
  openCheckpoints.set(taskId, { anchor, steps: new Map(Object.entries(steps)) });
  // The entry is deleted before the save is awaited, so persistStepCheckpoints has to take hold of
  // the checkpoints before its first pause.
  const kept = persistStepCheckpoints('work', taskId);
  openCheckpoints.delete(taskId);
  await kept;
}

test('what the checkpoints of several tasks have in common is kept once, and goes with the last of them', async () => {
  // The label of 999 equal characters is a marker that can be searched for in the written files.
  const first = {
    ...story({ scenes: [scene('甲'), scene('乙')] }, { interactions: [choice('长'.repeat(999), ['a'])] }),
  };
  const [opening, long] = first.chapters as [PloqSnapshot['chapters'][0], PloqSnapshot['chapters'][0]];
  const [a, b] = opening.scenes;
  // Reorders the scenes and adds a relabelled copy beside the original, so two scenes differ in
  // their label alone.
  const changed = { ...opening, title: '雨夜', scenes: [b!, { ...a!, label: '丙' }, a!] };
  // Moves the long chapter to the front and adds a copy of the first under another unitId, so
  // neither position nor content alone identifies a chapter.
  const second = {
    ...first,
    markdown: 'data:image/png;base64,AAAA',
    chapters: [long, changed, { ...opening, unitId: 'new' }],
  };
  const third = { ...first, chapters: [changed, long] };
  await keep('one', first, { a: first, b: second, c: third });
  await keep('two', third, { a: third });

  // The long chapter occurs in each of the checkpoints, yet only one file may contain it.
  const texts = [...files.values()].filter((text) => /长{999}/.test(text));
  expect(texts.length).toBe(1);
  // Without a step id the anchor is loaded, the state before the task.
  expect(await Promise.all([undefined, 'a', 'b', 'c'].map((step) => loadCheckpoint('work', 'one', step)))).toEqual([
    first,
    first,
    second,
    third,
  ]);
  // Task two shares parts that were first saved for task one, and these must outlive it.
  await forgetCheckpoints('work', ['one']);
  expect([await loadCheckpoint('work', 'one'), await loadCheckpoint('work', 'two')]).toEqual([null, third]);
  await forgetCheckpoints('work', ['two']);
  // With the last task gone, no shared part may be left behind.
  expect(files.size).toBe(0);
});

test('deleting an old conversation to make room on a full disk leaves the newest task its way back', async () => {
  const work = story({ scenes: [scene('甲')] });
  await keep('old', work, { a: work });
  // Stays on to the end of the test, so the new task's checkpoints must be found although no file
  // can be written any more.
  isFull = true;
  await keep('new', work, { a: work });
  await forgetCheckpoints('work', ['old']);
  expect(await loadCheckpoint('work', 'new')).toEqual(work);
});

/**
 * Two works that differ by one scene: the first has 甲, the second 甲 and 乙.
 */
const [before, after] = [['甲'], ['甲', '乙']].map((scenes) => ({ markdown: '', chapters: [{ title: '一', scenes }] }));

// In the formats with parts, numbers are indexes. In the last one, step a points to chapters[1],
// whose title 1 and scenes 2 and 3 select 一, 甲 and 乙 from parts, which gives the second work.
test.each([
  ['whole', { anchor: before, steps: { a: after } }],
  [
    'in parts',
    {
      parts: ['', ...before!.chapters, ...after!.chapters],
      anchor: { markdown: 0, chapters: [1] },
      steps: { a: { markdown: 0, chapters: [2] } },
    },
  ],
  [
    'in parts of chapters',
    {
      parts: ['', '一', '甲', '乙'],
      chapters: [
        { title: 1, scenes: [2] },
        { title: 1, scenes: [2, 3] },
      ],
      anchor: { markdown: 0, chapters: [0] },
      steps: { a: { markdown: 0, chapters: [1] } },
    },
  ],
])('checkpoints that an earlier version has written %s can still be taken back', async (_, file) => {
  // Written straight into the map, because the current code is only asked to read these formats.
  files.set('work/.HV/agent-checkpoints/old.json', JSON.stringify({ taskId: 'old', ...file }));
  expect([await loadCheckpoint('work', 'old'), await loadCheckpoint('work', 'old', 'a')]).toEqual([before, after]);
});
