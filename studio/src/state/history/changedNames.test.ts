/*
 * Checks which names `changedNames` gives for the difference between two states of a story. Each
 * state is compared with the same starting story.
 */
import { expect, test } from 'vitest';
import { scene, story } from '../edits/testStory.ts';
import { changedNames } from './changedNames.ts';

test('what was taken back is called by its name, and not what only changed along with it', () => {
  const rain = scene('a', [10], { label: '雨夜' });
  const before = story({ scenes: [rain, scene('b', [10], { label: '车站' })] }, { scenes: [scene('c')] });
  const edited = story({ scenes: [{ ...rain, label: '雨后' }] }, { scenes: [scene('c')] });
  const [first] = before.chapters;
  // In the first two states something is missing and its neighbour has changed too; only the
  // missing scene or chapter is named. The last state merely copies `starMap`, and the new object
  // already counts as a change.
  const states = [
    { ...before, chapters: [edited.chapters[0]!, before.chapters[1]!] },
    { ...before, chapters: [{ ...first!, title: '第一夜' }] },
    { ...before, chapters: [{ ...first!, coverTextColor: '#fff' }, before.chapters[1]!] },
    { ...before, variables: { ...before.variables, starMap: { ...before.variables.starMap } } },
  ];
  const second = before.chapters[1]!;
  expect(states.map((after) => changedNames(before, after))).toEqual([
    ['车站'],
    [second.title || second.label],
    [first!.title || first!.label],
    ['星路图'],
  ]);
});
