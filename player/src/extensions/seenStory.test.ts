/*
 * Builds a small work with two choices that lead to the same scene, one of them bound to an
 * extension's view, and checks which labels survive in the story described for viewers.
 */
import { expect, test } from 'vitest';
import { OFFICIAL_DETECTIVE_ID } from '#core';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { prepareWork } from '../host/work.ts';
import { StoryGraph } from '../story/graph.ts';
import { describeSeenStory } from './seenStory.ts';

test('the star map tells what viewers were asked in a confrontation, not what solves it', () => {
  const choice = (id: string, label: string) =>
    buildInteraction(id, { label, stage: { outputs: [{ id: `${id}-out`, name: `${label}的出口` }] } });
  // Only "accuse" is bound; "ask" has no view and shows that its names are left alone.
  const bindings = [{ id: 'b', viewId: 'present', nodeId: 'accuse', config: { prompt: '请出示铁证！' } }];
  const snapshot = ingestPloqEntries(
    buildWork({
      officialExtensions: [{ id: OFFICIAL_DETECTIVE_ID, version: '1.0.0', bindings }],
      chapters: [
        buildChapter({
          scenes: [buildScene('end')],
          interactions: [choice('ask', '问话'), choice('accuse', '出示「密令」')],
          connections: ['ask', 'accuse'].map((id) => buildConnection(id, `option-${id}-out`, 'end')),
        }),
      ],
    }),
  );
  const { nodes, edges } = describeSeenStory(prepareWork(snapshot, 'standalone-web'), new StoryGraph(snapshot));
  expect(nodes.map(({ label }) => label)).toEqual(['end', '问话', '请出示铁证！']);
  // The exit of "accuse" is named after its label and would repeat 密令, so its edge must lose the
  // label rather than get the prompt.
  expect(edges.map(({ label }) => label)).toEqual(['问话的出口', undefined]);
});
