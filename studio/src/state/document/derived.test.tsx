import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { useChapterSnapshot, useDerivedData } from './derived.ts';

function workWith(title: string, chapterCount = 2): PloqSnapshot {
  const work = createMinimalPloqSnapshot({ bundleId: `work-${title}`, title });
  const chapters = Array.from({ length: chapterCount }, (_, index) => ({ ...work.chapters[0]!, unitId: `c${index}` }));
  return { ...work, chapters };
}

test('the figures follow the selected chapter and the open work', async () => {
  const work = workWith('first');
  const derive = (snapshot: PloqSnapshot | null, selectedChapterIndex: number) => ({
    snapshot,
    selectedChapterIndex,
  });
  const { result, rerender } = await renderHook(
    ({ snapshot, selectedChapterIndex: index }: ReturnType<typeof derive> = derive(null, 0)) => ({
      ...useDerivedData(snapshot, index),
      chapterSnapshot: useChapterSnapshot(snapshot, index),
    }),
    { initialProps: derive(work, 1) },
  );
  expect(result.current).toMatchObject({ nodeCount: 1, edgeCount: 0, projectName: 'first' });
  expect(result.current.chapterSnapshot?.chapters).toEqual([work.chapters[1]]);

  await rerender(derive(work, 7));
  expect(result.current).toMatchObject({ nodeCount: 2, chapterSnapshot: work });
  await rerender(derive(workWith('second', 1), 0));
  expect(result.current.chapterSnapshot?.main.meta.title).toBe('second');

  await rerender(derive(null, 0));
  expect(result.current).toMatchObject({ chapterSnapshot: null, nodeCount: 0, formattedMaxPathDuration: '0秒' });
});
