import { expect, test } from 'vitest';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildConnection, buildInteraction, buildWork } from '#schema/testing/work-builder.ts';
import { removeInteractionStageOutput } from './outputRemoval.ts';

const trigger = (targetOutputId: string) => ({ actionType: 'trigger_output', targetOutputId });

function workWithExits(...outputIds: string[]) {
  const stage = {
    outputs: outputIds.map((id) => ({ id, name: id })),
    entities: [
      {
        id: 'button',
        triggerBinding: { mode: 'output', outputId: outputIds[0] },
        receivers: [
          { id: 'only', ...trigger(outputIds[0]!) },
          { id: 'listed', actions: [trigger(outputIds[0]!)] },
          { id: 'mixed', actions: [trigger(outputIds[0]!), { actionType: 'emit_signal', signalName: 'S' }] },
          { id: 'other', ...trigger(outputIds[1]!) },
        ],
      },
      { id: 'label' },
    ],
  };
  const connections = outputIds.map((id) => buildConnection('i', `option-${id}`, `to-${id}`));
  return ingestPloqEntries(
    buildWork({
      main: { globalConnections: [buildConnection('i', outputIds[0]!, 'elsewhere')] },
      chapters: [buildChapter({ interactions: [buildInteraction('i', { stage })], connections }), buildChapter()],
    }),
  );
}

test('an exit goes with all that led to it', () => {
  const work = workWithExits('a', 'b');
  const { chapters, main } = removeInteractionStageOutput(work, 'i', 'a');
  const [button, label] = chapters[0]!.interactions[0]!.stage!.entities;
  expect(button!.triggerBinding).toEqual({ mode: 'none' });
  expect(button!.receivers.map(({ id, actions }) => [id, actions.map(({ actionType }) => actionType)])).toEqual([
    ['mixed', ['emit_signal']],
    ['other', []],
  ]);
  expect(label).toBe(work.chapters[0]!.interactions[0]!.stage!.entities[1]);
  expect(chapters[0]!.connections.map(({ target }) => target)).toEqual(['to-b']);
  expect(main.globalConnections).toEqual([]);
  expect(chapters[1]).toBe(work.chapters[1]);
  expect(removeInteractionStageOutput(work, 'i', 'gone')).toBe(work);
});

test.each(['timeout', 'out'])('removing exit %s leaves the connection of the countdown', (removed) => {
  const work = workWithExits(removed, 'kept');
  work.chapters[0]!.connections.push({ source: 'i', sourceHandle: 'timeout', target: 'late' });
  const { chapters } = removeInteractionStageOutput(work, 'i', removed);
  expect(chapters[0]!.connections.map(({ target }) => target)).toEqual(['to-kept', 'late']);
});

test.each([
  ['1', 'out-1'],
  ['out-1', '1'],
])('removing exit %s leaves the connections of exit %s', (removed, kept) => {
  const { chapters } = removeInteractionStageOutput(workWithExits(removed, kept), 'i', removed);
  expect(chapters[0]!.connections.map(({ target }) => target)).toEqual([`to-${kept}`]);
});
