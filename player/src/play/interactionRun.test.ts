import { expect, test, vi } from 'vitest';
import { buildInteraction } from '#schema/testing/work-builder.ts';
import type { MountedStage } from '../stage/stageHost.ts';
import type { InteractionNode } from '../story/graph.ts';
import { InteractionRun } from './interactionRun.ts';

test('a stage that is left no longer follows the variables, or what was chosen would open other options on it', () => {
  const node = { interaction: buildInteraction('ask', { timeoutSeconds: -1 }) } as unknown as InteractionNode;
  const run = new InteractionRun('1', node, new Map(), {}, () => undefined);
  const names = ['start', 'setTransportPaused', 'handleMediaStart', 'updateGlobalVariables'];
  const engine = Object.fromEntries(names.map((name) => [name, vi.fn()]));
  run.mount({ engine } as unknown as MountedStage);

  run.tellVariables(new Map([['keys', 1]]));
  run.freeze();
  run.tellVariables(new Map([['keys', 2]]));
  expect(engine.updateGlobalVariables!.mock.calls).toEqual([[{ keys: 1 }]]);
});
