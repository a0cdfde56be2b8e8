/*
 * Checks how layout time grows with the length of a chain: twice the scenes may take three times
 * as long, while quadratic growth would come to about four.
 */
import { layoutBlueprintNodes } from '#core';
import { type BenchRow, fastest } from './row.ts';

function layoutChain(scenes: number) {
  const ids = Array.from({ length: scenes }, (_, index) => `scene-${index}`);
  // slice(1) shifts the index by one: scene-1 comes at index 0 and gets ids[0], the scene before
  // it, as its source.
  const edges = ids.slice(1).map((target, index) => ({ source: ids[index]!, target }));
  return () => layoutBlueprintNodes(ids, edges, { entryIds: ids.slice(0, 1) });
}

export const rows: BenchRow[] = [
  {
    name: 'lay out a chain of 2,000 scenes, against one of 1,000',
    limit: 3,
    run: async () => {
      // Ids and edges are made here, outside the timed calls.
      const layouts = [layoutChain(2000), layoutChain(1000)];
      const best = [Infinity, Infinity];
      // In turns, so that the warm-up and what else the machine does fall on both.
      for (let turn = 0; turn < 80; turn++) {
        for (const [index, layout] of layouts.entries()) best[index] = Math.min(best[index]!, await fastest(1, layout));
      }
      return best[0]! / best[1]!;
    },
  },
];
