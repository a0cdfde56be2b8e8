import { expect, test } from 'vitest';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { describeStory } from './dataSource.ts';

/** What the star chart calls a question and its way out. */
function namesOf(question: object, sticker: object, exit = '离开'): (string | undefined)[] {
  const triggerBinding = { mode: 'output', outputId: 'go' };
  const stage = { entities: [{ id: 's', ...sticker, triggerBinding }], outputs: [{ id: 'go', name: exit }] };
  const chapter = buildChapter({
    scenes: [buildScene('hall', { isEntry: true })],
    interactions: [buildInteraction('ask', { ...question, stage })],
    connections: [buildConnection('hall', 'hall-end', 'ask'), buildConnection('ask', 'option-go', 'hall')],
  });
  const { nodes, edges } = describeStory(ingestPloqEntries(buildWork({ chapters: [chapter] })));
  return [nodes.find(({ id }) => id === 'ask')?.label, edges.find(({ source }) => source === 'ask')?.label];
}

test('questions and choices are called by what the author wrote, not by names that the studio made up', () => {
  const wayOf = (sticker: object, exit?: string) => namesOf({}, sticker, exit)[1];
  expect(wayOf({ name: '绿琴' })).toBe('绿琴');
  expect(wayOf({ name: '绿琴 2' }, '分支 2')).toBe('绿琴 2');
  expect(wayOf({ name: '进度条 5' }, '失去耐心')).toBe('失去耐心');
  expect(wayOf({ name: 'Progress bar 5' }, 'Out of patience')).toBe('Out of patience');
  expect(wayOf({ name: '红琴 副本' }, '绿琴')).toBe('绿琴');
  expect(wayOf({ name: '分支 2', visual: { text: '往左走' } }, '分支 2')).toBe('往左走');
  expect(wayOf({ name: '红琴 副本' }, '分支 2')).toBe('红琴 副本');

  const stopOf = (label: string, choicePrompt: string) => namesOf({ label, choicePrompt }, {})[0];
  expect(stopOf('新交互分流 1.1', '你喜欢什么？')).toBe('你喜欢什么？');
  expect(stopOf('岔路口', '你喜欢什么？')).toBe('岔路口');
  expect(stopOf('New interaction 1.1', ' ')).toBe('New interaction 1.1');
});
