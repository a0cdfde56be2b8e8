/*
 * Checks how unlock rules follow the chapters and exits of a work, and how the service writes
 * them. All tests share one chapter whose interaction has a real exit and a sticker that is not an
 * exit. The reconcile tests compare object identity as well as content, while the service tests
 * run on a small context that holds the latest snapshot.
 */
import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot, createStageBranch, type PloqInteraction, type PloqSnapshot } from '#schema';
import { newCommercialPoint, reconcileCommercialDraft, reconcileCommercialSnapshot } from './rules.ts';
import { CommercialService } from './service.ts';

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
  // Neither work has defaults, so no entry rule is added and the very same object must come back.
  for (const untouched of [work, workWith(undefined)]) expect(reconcileCommercialSnapshot(untouched)).toBe(untouched);

  // Each of these fails at another level: the id of a sticker, an unknown interaction and an
  // unknown chapter.
  const gone = [
    newCommercialPoint({ ...exit, exitId: button.id }, '贴片'),
    newCommercialPoint({ ...exit, interactionId: 'nt-2' }, '已删除'),
    newCommercialPoint({ kind: 'enterChapter', chapterUnitId: '2' }, '已删除'),
  ];
  // Live and dead rules are mixed, which shows that the survivors keep their order.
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
  // The chapter now has its entry rule, so a second run must not create another one with new
  // random ids.
  expect(reconcileCommercialSnapshot(reconciled)).toBe(reconciled);
});

function contextOf(start: PloqSnapshot) {
  let work = start;
  return {
    getSnapshot: () => work,
    getActiveChapterIndex: () => 0,
    commitSnapshotPatch(updater: (draft: PloqSnapshot) => void) {
      // The updater works on a copy, and the copy replaces the work after it returns. An updater
      // that throws therefore leaves the old object in place.
      const draft = structuredClone(work);
      updater(draft);
      work = draft;
    },
  };
}

test('a rule that is written again keeps its identity and moves to the end', () => {
  const context = contextOf(workWith(undefined));
  expect(CommercialService.getConfiguration(context)).toBeNull();
  const exit = { interactionId: 'nt-1', exitId: output.id };
  const { point } = CommercialService.setTargetRule({ ...exit, policy: { mode: 'free' } }, context);
  CommercialService.setDefaults({ freeChapterCount: 1, policy: { mode: 'free' } }, context);
  CommercialService.setTargetRule({ ...exit, policy: { mode: 'restricted', methods: ['ad'] } }, context);
  // The first write gives the exit's rule, the defaults add the chapter's entry behind it, and the
  // second write moves the exit's rule last. Spreading the first point checks that its ids
  // survived.
  expect(CommercialService.getConfiguration(context)?.points).toMatchObject([
    { target: { kind: 'enterChapter' }, policy: { mode: 'inherit' } },
    { ...point, label: '上船', policy: { mode: 'restricted', methods: ['ad'] } },
  ]);
});

// The empty target means the entry of the active chapter, whose rule has the scope session and so
// counts as advanced. The last target is valid, and its policy fails for want of a price.
test.each([
  [{ chapterIndex: 3 }, '章节不存在'],
  [{ exitId: output.id }, '交互与出口必须一起指定'],
  [{ interactionId: 'nt-1', exitId: button.id }, '不是贴片实体'],
  [{}, '已有非永久或共享权益策略'],
  [{ interactionId: 'nt-1', exitId: output.id }, 'Coins require an explicit price'],
])('a refused rule leaves the work alone: %j', (target, message) => {
  const rented = newCommercialPoint({ kind: 'enterChapter', chapterUnitId: '1' }, '序章');
  const work = workWith({ points: [{ ...rented, scope: 'session' }] });
  const context = contextOf(work);
  expect(() =>
    CommercialService.setTargetRule({ ...target, policy: { mode: 'restricted', methods: ['coins'] } }, context),
  ).toThrow(message);
  expect(context.getSnapshot()).toBe(work);
});
