/*
 * Measures extensions inside the real player. Both rows go through `playing`, which starts a
 * looping film under a question with the given extensions, hands the player's frame to a measuring
 * function and tears the story down afterwards. One row compares frame times with and without
 * extensions; the other gets at the star chart through a small probe extension and compares two
 * sizes of it.
 */
import type { Frame } from '@playwright/test';
import type { PloqRuntimeExtension } from '#schema';
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { compileFolder, compileStarter, starterFiles } from '#studio/player-extensibility/saving/testStarter.ts';
import { frameTime } from './canvas.bench.ts';
import { begin, say, withPlayer } from './player.bench.ts';
import type { BenchRow } from './row.ts';

export const rows: BenchRow[] = [
  {
    name: '95 % of frames with the mini-game charging and five overlays, against the bare scene',
    limit: 1.2,
    run: async () => (await playing(await gameAndOverlays(), chargingFrame)) / (await playing([], slowFrame)),
  },
  {
    name: 'the star chart’s model and one `live` for each edge at 3,000 nodes, against 300',
    limit: 12,
    // Ten times the nodes cost 10 times as much if the work grows in step with them, and about 100
    // times if it grows with their square. The limit of 12 tells the two apart.
    run: async () => {
      // Puts the SDK's star chart on the frame's global object, where `chartTime` finds it. The
      // view draws nothing.
      const entry = `export default { id: 'ext.dev.probe', activate(sdk) { globalThis.starchart = sdk.starchart; },
        views: [{ id: 'hud', slot: 'overlay', component: () => null }] };`;
      const probe = await compileFolder({ ...starterFiles('runtime-overlay', 'ext.dev.probe'), 'index.ts': entry });
      return playing([probe], async (frame) => {
        // A run whose result is dropped, so that neither measured size pays for warming up the
        // code.
        await frame.evaluate(chartTime, 3000);
        return (await frame.evaluate(chartTime, 3000)) / (await frame.evaluate(chartTime, 300));
      });
    },
  },
];

async function gameAndOverlays(): Promise<PloqRuntimeExtension[]> {
  const game = await compileStarter('runtime-minigame', 'ext.dev.game');
  const overlays = [1, 2, 3, 4, 5].map((number) => compileStarter('runtime-overlay', `ext.dev.overlay-${number}`));
  // Ties the game to `ask`, the question that `playing` builds; the two ids must stay the same.
  const bindings = [{ id: 'game', viewId: 'minigame', nodeId: 'ask', config: {}, enabled: true }];
  return [{ ...game, bindings }, ...(await Promise.all(overlays))];
}

/** A film that loops under a question. */
function playing(runtimeExtensions: PloqRuntimeExtension[], measure: (frame: Frame) => Promise<number>) {
  const handles = [{ id: 'loop', label: '', timestamp: 0.5, loopDuration: 15 }];
  const chapter = buildChapter({
    scenes: [buildScene('a', { isEntry: true, videoAssetId: 'a.mp4', totalDuration: 20, handles })],
    interactions: [buildInteraction('ask', { stage: { outputs: [{ id: 'on', name: 'on' }] }, timeoutSeconds: -1 })],
    connections: [buildConnection('a', 'loop', 'ask')],
  });
  return withPlayer([chapter], async (frame, snapshot) => {
    await frame.evaluate(begin, { ...snapshot, runtimeExtensions });
    const result = await measure(frame);
    await frame.evaluate(say, { type: 'TEARDOWN' });
    return result;
  });
}

const slowFrame = (frame: Frame) => frameTime(frame.page(), (page) => page.waitForTimeout(2000), frame);

async function chargingFrame(frame: Frame): Promise<number> {
  await frame.getByRole('button', { name: '按住蓄力' }).hover();
  // The button is not released, so the game is still charging while the frames are timed.
  await frame.page().mouse.down();
  // Waits for a label whose number starts with 1 to 9, which means that the charge has left zero.
  await frame.getByRole('button', { name: /^蓄力 [1-9]/ }).waitFor();
  return slowFrame(frame);
}

/** Milliseconds for one chain of scenes, all of it walked. */
function chartTime(count: number): number {
  // Runs in the frame through `evaluate`, so it can use nothing from this module.
  const { starchart } = globalThis as unknown as {
    starchart: { model(source: object): object; live(model: object, route: object): boolean };
  };
  const ids = Array.from({ length: count }, (_, index) => `scene-${index}`);
  // After `slice(1)` the index points one scene back: `scene-1` comes with index 0 and so gets
  // `scene-0` as its source. 300 scenes give 299 edges.
  const edges = ids
    .slice(1)
    .map((target, index) => ({ id: `to-${target}`, source: ids[index], target, chapterIndex: 0 }));
  const edgeIds = edges.map(({ id }) => id);
  const source = {
    meta: { title: '' },
    chapters: [{ index: 0 }],
    nodes: ids.map((id) => ({ id, type: 'scene', chapterIndex: 0, label: id })),
    edges,
    sceneExits: Object.fromEntries(ids.map((id) => [id, { handles: [] }])),
    endings: [],
    entitlement: { paidChapterIndexes: [] },
    progress: {
      visitedNodeIds: ids,
      exploredEdgeIds: edgeIds,
      liveEdgeIds: edgeIds,
      activeNodeIds: [],
      completion: {},
      chapterAccessible: [true],
    },
  };
  // Many charts in one measurement, as the page's clock is coarse.
  const charts = 60_000 / count;
  let best = Infinity;
  for (let run = 0; run < 10; run++) {
    const start = performance.now();
    for (let chart = 0; chart < charts; chart++) {
      // A fresh source object each time, so that a model remembered by identity could not be
      // handed out again.
      const model = starchart.model({ ...source });
      for (const id of edgeIds) starchart.live(model, { edgeIds: [id] });
    }
    best = Math.min(best, (performance.now() - start) / charts);
  }
  return best;
}
