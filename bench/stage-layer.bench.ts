/*
 * Measures whether the player keeps up its frame rate while a film runs under many animated
 * overlays. A small chapter is built whose scene leads to an interaction holding `busyStage`; the
 * player is sent there, and `smoothestStretch` then times frames inside the player's own frame.
 * Timing starts only once every overlay moves and the film shows.
 */
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { begin, say, withPlayer } from './player.bench.ts';
import type { BenchRow } from './row.ts';

const OVERLAYS = 50;
const TYPES = ['button', 'image', 'counter', 'progress', 'polygon'];

/** The scene's film plays on behind the interaction. */
const waitingFilm = { id: 'a-end', label: '', timestamp: 1, loopDuration: 15 };

export const rows: BenchRow[] = [
  {
    name: 'a frame of a 1080p film under 50 moving overlays',
    limit: 17,
    unit: 'ms',
    run: () => {
      const chapter = buildChapter({
        scenes: [buildScene('a', { isEntry: true, videoAssetId: 'a.mp4', handles: [waitingFilm] })],
        interactions: [buildInteraction('ask', { stage: busyStage(), timeoutSeconds: -1 })],
        connections: [buildConnection('a', 'a-end', 'ask')],
      });
      return withPlayer([chapter], async (frame, snapshot) => {
        await frame.page().setViewportSize({ width: 1920, height: 1080 });
        await frame.evaluate(begin, snapshot);
        await frame.evaluate(say, { type: 'JUMP_TO_SCENE', sceneId: 'ask' });
        // Both waits are needed: frames counted before the overlays move or the film appears would
        // be too easy and flatter the result.
        await frame.waitForFunction((count) => document.querySelectorAll('[data-moving]').length === count, OVERLAYS);
        await frame.waitForFunction(() => document.querySelector('.film-screen video:not(.is-waiting)'));
        return frame.evaluate(smoothestStretch);
      });
    },
  },
];

function busyStage(): object {
  const entities = Array.from({ length: OVERLAYS }, (_, i) => {
    const channels = {
      x: { from: -20, to: 20 },
      y: { from: 10, to: -10 },
      rotation: { from: -6, to: 6 },
      scale: { from: 0.9, to: 1.1 },
    };
    // Durations run from 1 s to 2.2 s in steps of 0.2, so the overlays drift out of step. A
    // thousand rounds last over 1000 s, far longer than the measurement.
    const motionSpec = { durationSec: 1 + (i % 7) / 5, loop: { count: 1000, yoyo: true }, channels };
    return {
      id: `overlay-${i}`,
      type: TYPES[i % TYPES.length],
      transform: { x: ((i % 10) - 4.5) / 10, y: (Math.floor(i / 10) - 2) / 6, w: 0.08, h: 0.09 },
      visual: {
        text: `贴片 ${i}`,
        fontSize: 28,
        backgroundType: 'color',
        backgroundColor: '#1e3a5f',
        borderRadius: 16,
      },
      receivers: [{ listenSourceType: 'stage_enter', actionType: 'play_motion', motionSpec }],
    };
  });
  return { entities, baseWidth: 1920, baseHeight: 1080 };
}

/** Mean time between two frames in the smoothest of many stretches: what else the machine does can only make it longer. */
async function smoothestStretch(): Promise<number> {
  // Kept inside the function, since it is sent to the page and can't see constants of this module.
  const [stretches, frames] = [30, 30];
  let best = Infinity;
  for (let stretch = 0; stretch < stretches; stretch++) {
    const start = await new Promise(requestAnimationFrame);
    let now = start;
    for (let i = 0; i < frames; i++) now = await new Promise(requestAnimationFrame);
    // Thirty gaps in 500 ms make 16.7 ms a frame, the pace of a 60 Hz screen and just within the
    // limit of 17.
    best = Math.min(best, (now - start) / frames);
  }
  return best;
}
