/*
 * Checks the console texts for scene jumps and variable changes against one small ingested work
 * with a variable, a prop and two scenes, so a change to the default wording, the clipping or the
 * sort order shows up here.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries, PloqPropSchema, PloqVariableSchema } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { describeChangeReason, describeSceneChange, diffVariables, formatVariableChangeLines } from './sessionLog.ts';

const work = ingestPloqEntries(
  buildWork({
    variables: {
      importantInfo: [PloqVariableSchema.parse({ name: 'coins', displayName: '金币', initialValue: 0 })],
      props: [PloqPropSchema.parse({ id: 'key', name: '钥匙', defaultValue: false })],
    },
    chapters: [
      buildChapter({
        scenes: [
          buildScene('s1', { number: '3', label: '雨夜' }),
          buildScene('s2', { number: '', label: '长'.repeat(41) }),
        ],
      }),
    ],
  }),
);

test('scenes are told by their names, and going back as that', () => {
  expect(describeSceneChange(work, 's1', ['s1'], 's1')).toEqual({ text: '[场景] 跳转 → 3 雨夜 (s1)', rewind: false });
  // The target is the same as above, but the player now stands in s2 and has been in s1, which
  // makes the move a rewind.
  expect(describeSceneChange(work, 's1', ['s1', 's2'], 's2')).toMatchObject({ text: '[场景] 回溯 → 3 雨夜 (s1)' });
  // The 41 characters are cut to 40 plus an ellipsis, and the empty number leaves no space in
  // front.
  expect(describeChangeReason(work, 'gone', 's2')).toBe(`场景 gone → ${'长'.repeat(40)}… (s2)`);
  expect(describeChangeReason(work, null, 's1')).toBe('');
});

test('variables and props are told by what happened to them', () => {
  const before = { coins: 0, key: true, 'local:tries': 1, same: 'a' };
  const after = { coins: 10, 'local:tries': true, same: 'a', 'global:coins': 2 };
  // Lines come in key order: coins, global:coins, key, local:tries.
  expect(formatVariableChangeLines(work, diffVariables(before, after), '交互「路口 (i1)」')).toEqual([
    '[变量] 金币 0 → 10（交互「路口 (i1)」）',
    '[变量] 金币 未定义 → 2（交互「路口 (i1)」）',
    '[道具] 失去「钥匙」（交互「路口 (i1)」）',
    '[变量] [临时] tries 1 → 是（交互「路口 (i1)」）',
  ]);
  expect(diffVariables(null, after)).toEqual([]);
});
