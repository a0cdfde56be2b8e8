import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot, createStageBranch, type PloqInteraction, type PloqSnapshot } from '#schema';
import { newCommercialPoint, reconcileCommercialDraft, reconcileCommercialSnapshot } from './rules.ts';

const { output, button } = createStageBranch({ name: '上船', existingEntities: [] });
const harbour = { id: 'nt-1', stage: { outputs: [output], entities: [button] } } as unknown as PloqInteraction;

function workWith(commercial: PloqSnapshot['main']['commercial']): PloqSnapshot {
  const work = createMinimalPloqSnapshot();
  const [chapter] = work.chapters;
  return { ...work, main: { ...work.main, commercial }, chapters: [{ ...chapter!, interactions: [harbour] }] };
}

test('points go with what they sell; all others keep the snapshot as it is', () => {
  const enter = newCommercialPoint({ kind: 'enterChapter', chapterUnitId: '1' }, '序章');
  const exit = { kind: 'selectExit', chapterUnitId: '1', interactionId: 'nt-1', exitId: output.id } as const;
  const board = newCommercialPoint(exit, '上船');
  const work = workWith({ points: [enter, board] });
  for (const untouched of [work, workWith(undefined)]) expect(reconcileCommercialSnapshot(untouched)).toBe(untouched);

  const gone = [
    newCommercialPoint({ ...exit, exitId: button.id }, '贴片'),
    newCommercialPoint({ ...exit, interactionId: 'nt-2' }, '已删除'),
    newCommercialPoint({ kind: 'enterChapter', chapterUnitId: '2' }, '已删除'),
  ];
  const draft = workWith({ points: [gone[0]!, board, gone[1]!, gone[2]!, enter] });
  reconcileCommercialDraft(draft);
  expect(draft.main.commercial?.points).toEqual([board, enter]);
});

test('with defaults every chapter has an entry point of its own', () => {
  const work = workWith({ points: [], defaults: { freeChapterCount: 1, policy: { mode: 'free' } } });
  const reconciled = reconcileCommercialSnapshot(work);
  expect(reconciled.main.commercial?.points).toMatchObject([
    { target: { kind: 'enterChapter', chapterUnitId: '1' }, label: '第一章 序章', policy: { mode: 'inherit' } },
  ]);
  expect(reconcileCommercialSnapshot(reconciled)).toBe(reconciled);
});
