/*
 * Measures loading and transpiling of one large chapter, each against a simpler task on the same
 * data, so the limits hold on fast and slow machines alike. The entries are built once, outside
 * the timings.
 */
import { ingestPloqEntries, ploqToVts } from '#schema';
import { buildWork } from '#schema/testing/work-builder.ts';
import { largeChapter } from './large-chapter.ts';
import { type BenchRow, fastest } from './row.ts';

const RUNS = 12;

const chapter = largeChapter();
const entries = buildWork({ chapters: [chapter] });
const chapterText = entries['chapters/01.json']!;
/**
 * Without an argument it loads the undamaged entries, which is the yardstick of the later rows.
 */
const load = (work = entries) => ingestPloqEntries(work);

const damaged = buildWork({
  chapters: [
    {
      ...chapter,
      interactions: (chapter.interactions as object[]).map((node, index) =>
        index % 10 === 0 ? { ...node, summary: null } : node,
      ),
    },
  ],
});

export const rows: BenchRow[] = [
  {
    name: `load a chapter of ${(chapterText.length / 1e6).toFixed(1)} MB, against JSON.parse`,
    limit: 8,
    run: async () => (await fastest(RUNS, load)) / (await fastest(RUNS, () => JSON.parse(chapterText))),
  },
  {
    name: 'load the same chapter with 50 repairs, against the clean load',
    limit: 2,
    run: async () => (await fastest(RUNS, () => load(damaged))) / (await fastest(RUNS, load)),
  },
  {
    name: 'transpile the same chapter, against its load',
    limit: 1,
    run: async () => {
      // What was built of a record once isn't built again.
      const works = Array.from({ length: RUNS }, () => load());
      // `pop` gives each run a work of its own, loaded before the clock starts; there are exactly
      // as many as runs.
      return (await fastest(RUNS, () => ploqToVts(works.pop()!))) / (await fastest(RUNS, load));
    },
  },
];
