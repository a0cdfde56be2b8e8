import { expect, test } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot, type PloqSnapshot, ploqToVts } from '#schema';
import { useDerivedData } from './derived.ts';

function workWith(title: string, chapterCount = 2): PloqSnapshot {
  const work = createMinimalPloqSnapshot({ bundleId: `work-${title}`, title });
  const props = [{ ...work.variables.props[0]!, id: 'key', name: '钥匙', description: '', defaultValue: false }];
  const chapters = Array.from({ length: chapterCount }, () => work.chapters[0]!);
  return { ...work, chapters, variables: { ...work.variables, props } };
}

test('the figures follow the selected chapter and the open work', async () => {
  const work = workWith('first');
  const derive = (snapshot: PloqSnapshot | null, selectedChapterIndex: number) => ({
    snapshot,
    vtsResult: snapshot && ploqToVts(snapshot),
    selectedChapterIndex,
  });
  const { result, rerender } = await renderHook((input) => useDerivedData(input!), { initialProps: derive(work, 1) });
  expect(result.current).toMatchObject({ nodeCount: 1, edgeCount: 0, projectName: 'first' });
  expect(result.current.chapterSnapshot?.chapters).toEqual([work.chapters[1]]);
  expect(result.current.rows.itemsRows).toMatchObject([{ id: 'key', type: 'item', name: '钥匙' }]);

  await rerender(derive(work, 7));
  expect(result.current).toMatchObject({ nodeCount: 2, chapterSnapshot: work });
  await rerender(derive(workWith('second', 1), 0));
  expect(result.current.chapterSnapshot?.main.meta.title).toBe('second');

  const broken = { ...work, main: { ...work.main, meta: { bundleId: 'broken' } } } as unknown as PloqSnapshot;
  await rerender({ snapshot: broken, vtsResult: null, selectedChapterIndex: 0 });
  expect(result.current).toMatchObject({ chapterVtsResult: null, rows: { variablesRows: [], itemsRows: [] } });
  await rerender(derive(null, 0));
  expect(result.current).toMatchObject({ chapterSnapshot: null, nodeCount: 0, formattedMaxPathDuration: '0秒' });
});
