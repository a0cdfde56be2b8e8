/*
 * Tests how an interaction's stage follows variables and time, and when its stickers lose their
 * time windows. The first test records calls on a fake engine, the second runs the real one, and
 * the last calls `playedNode` alone.
 */
import { expect, test, vi } from 'vitest';
import { StageRuntimeEngine } from '#core';
import { UniversalStageDataSchema } from '#schema';
import { buildInteraction } from '#schema/testing/work-builder.ts';
import type { MountedStage } from '../stage/stageHost.ts';
import type { InteractionNode } from '../story/graph.ts';
import { InteractionRun, type InteractionView, playedNode } from './interactionRun.ts';

test('a stage that is left no longer follows the variables, or what was chosen would open other options on it', () => {
  // Without a time limit, `mount` skips `handleCountdownStart`, which the fake engine lacks.
  const node = { interaction: buildInteraction('ask', { timeoutSeconds: -1 }) } as unknown as InteractionNode;
  const run = new InteractionRun('1', node, new Map(), {}, () => undefined);
  // The methods that `mount`, `freeze` and `tellVariables` call between them. A further engine
  // call in one of these needs its name here.
  const names = ['start', 'setTransportPaused', 'handleMediaStart', 'updateGlobalVariables'];
  const engine = Object.fromEntries(names.map((name) => [name, vi.fn()]));
  run.mount({ engine } as unknown as MountedStage);

  run.tellVariables(new Map([['keys', 1]]));
  run.freeze();
  run.tellVariables(new Map([['keys', 2]]));
  // Only the update from before `freeze` arrives, with the map turned into a plain object.
  expect(engine.updateGlobalVariables!.mock.calls).toEqual([[{ keys: 1 }]]);
});

test('a sticker that appears at 2 s of the film also appears over a still picture', () => {
  const receivers = [{ listenSourceType: 'time_video', timeThreshold: 2, actionType: 'show_entity' }];
  const stage = UniversalStageDataSchema.parse({ entities: [{ id: 'go', defaultVisibility: 'hidden', receivers }] });
  const node = { interaction: buildInteraction('ask', { stage }) } as unknown as InteractionNode;
  const run = new InteractionRun('1', node, new Map(), {}, () => undefined);
  const engine = new StageRuntimeEngine({ stage });
  run.mount({ engine } as unknown as MountedStage);
  const isShownAt = (elapsed: number) => {
    // With no film time, `frame` hands the elapsed seconds to the engine as the film's time too,
    // and the receiver's threshold is compared with that.
    run.frame({ elapsed, filmTime: undefined, countdown: undefined });
    return engine.isEntityVisible(stage.entities[0]!);
  };
  // Both moments run in order on the same engine: at 1 s the sticker is still hidden, and at 2 s
  // the threshold is reached.
  expect([1, 2].map(isShownAt)).toEqual([false, true]);
});

// Both backgrounds have a film, so only their `kind` decides whether the time window goes.
test.each([
  ['a still of a film', { kind: 'still', scene: { videoAssetId: 'rain.mp4' } }, undefined],
  ['a moving background', { kind: 'slice', scene: { videoAssetId: 'rain.mp4' } }, { from: 0, to: 5 }],
])('over %s, a sticker set to 5 s has the time window %j', (_, background, timeWindow) => {
  const entities = [{ id: 'go', timeWindow: { from: 0, to: 5 } }];
  // Holds just the fields that `playedNode` reads, hence the cast.
  const view = { node: { interaction: { stage: { entities } } }, background } as unknown as InteractionView;
  expect(playedNode(view).interaction.stage?.entities).toEqual([{ id: 'go', timeWindow }]);
});
