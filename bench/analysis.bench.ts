/*
 * Times two analyses of a heavily linked story against compiling that same story. The story is
 * built once, when the module loads; each timed run then gets fresh copies of its scenes and
 * interactions from edited, so that nothing remembered for a record can be used again.
 * againstCompile takes the fastest of nine runs on each side and divides them.
 */
import { ingestPloqEntries, type PloqSnapshot, ploqToVts } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { analyzeConnectivity } from '#studio/connectivity/analyze.ts';
import { calculateBlueprintDurations } from '#studio/state/document/storyDurations.ts';
import { type BenchRow, fastest } from './row.ts';

const SCENES = 1000;
const WAYS = 5;

/** Every scene ends in a choice whose exits lead all over the chapter and count what was taken. */
function buildTangle(): PloqSnapshot {
  const ids = Array.from({ length: SCENES }, (_, index) => `scene-${index}`);
  const counters = Array.from({ length: WAYS }, (_, way) => `counter-${way}`);
  // One stage serves all choices. A counter starts at 0, rises by 1 when its exit is taken and has
  // to be below 1,000, so an exit can be taken 1,000 times before it closes.
  const stage = {
    outputs: counters.map((variableName, way) => ({
      id: `way-${way}`,
      name: variableName,
      requiredConditions: [{ variableName, operator: '<', value: SCENES }],
      variableEffects: [{ variableName, operator: '+', value: 1 }],
    })),
  };
  // Six connections for each scene, 6,000 in all. The factor way + 2 spreads the targets: from
  // scene 10, way 0 leads to 10 * 2 + 0 + 1 = 21 and way 2 to 10 * 4 + 14 + 1 = 55. The remainder
  // keeps the index inside ids: scene 999 by way 4 gives 6,023, hence scene 23.
  const connections = ids.flatMap((id, index) => [
    buildConnection(id, `${id}-end`, `choice-${id}`),
    ...counters.map((_, way) =>
      buildConnection(`choice-${id}`, `option-way-${way}`, ids[(index * (way + 2) + 7 * way + 1) % SCENES]!),
    ),
  ]);
  return ingestPloqEntries(
    buildWork({
      variables: {
        importantInfo: counters.map((name) => ({ name, displayName: name, initialValue: 0 })),
        props: [],
      },
      resources: pool,
      chapters: [
        buildChapter({
          scenes: ids.map((id, index) => buildScene(id, { isEntry: index === 0, videoAssetId: 'clip' })),
          interactions: ids.map((id) => buildInteraction(`choice-${id}`, { stage })),
          connections,
        }),
      ],
    }),
  );
}

const folder = (name: string, assets: object[] = []) => ({ id: name, name, children: [], assets });
const pool = {
  images: folder('images'),
  videos: folder('videos', [{ id: 'clip', name: 'clip', url: 'https://example.com/clip.mp4' }]),
  audios: folder('audios'),
};

/**
 * Has to stay below pool, a const that buildTangle reads: called earlier, it would fail.
 */
const tangle = buildTangle();
/** New records, for which nothing is worked out yet. */
const edited = (): PloqSnapshot => {
  // Copies one level deep. What lies inside a record is still shared with tangle, so an analysis
  // must not change it.
  const copies = <T extends object>(records: readonly T[]) => records.map((record) => ({ ...record }));
  const chapters = tangle.chapters.map((chapter) => ({
    ...chapter,
    scenes: copies(chapter.scenes),
    interactions: copies(chapter.interactions),
  }));
  return { ...tangle, chapters };
};

/**
 * The copying is timed on both sides, which draws the ratio a little towards 1.
 */
const againstCompile = async (work: (snapshot: PloqSnapshot) => unknown) =>
  (await fastest(9, () => work(edited()))) / (await fastest(9, () => ploqToVts(edited())));

export const rows: BenchRow[] = [
  {
    name: `what a player can reach of ${SCENES} tangled scenes, against compiling them`,
    limit: 8,
    run: () => againstCompile(analyzeConnectivity),
  },
  {
    name: `the longest way through ${SCENES} tangled scenes, against compiling them`,
    limit: 8,
    run: () => againstCompile(calculateBlueprintDurations),
  },
];
