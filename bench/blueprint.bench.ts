import { layoutBlueprintNodes } from '#core';
import { type BenchRow, fastest } from './row.ts';

function layoutChain(scenes: number) {
  const ids = Array.from({ length: scenes }, (_, index) => `scene-${index}`);
  const edges = ids.slice(1).map((target, index) => ({ source: ids[index]!, target }));
  return () => layoutBlueprintNodes(ids, edges, { entryIds: ids.slice(0, 1) });
}

export const rows: BenchRow[] = [
  {
    name: 'lay out a chain of 2,000 scenes, against one of 1,000',
    limit: 3,
    run: async () => (await fastest(40, layoutChain(2000))) / (await fastest(40, layoutChain(1000))),
  },
];
