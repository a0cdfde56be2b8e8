import { expect, test } from 'vitest';
import { ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { describeWork } from '../host/work.ts';
import { FakeScreen, SILENCE } from '../media/testMedia.ts';
import { PlaySession } from './playSession.ts';

const lateRule = { listenSourceType: 'time_video', timeThreshold: 2, actionType: 'show_entity' };

test.each([
  { film: 'runs on', what: 'a question', target: 'ask' },
  { film: 'runs on', what: 'a question behind a condition', target: 'check' },
  { film: 'starts over', what: 'a question with a time limit', timeoutSeconds: 30 },
  { film: 'starts over', what: 'a question with a rule for a moment of the film', receivers: [lateRule] },
])(
  'the film $film when an exit leads back to $what',
  async ({ film, target = 'ask', timeoutSeconds = -1, receivers }) => {
    const outputs = [{ id: 'take', name: '拿' }];
    const stage = { outputs, entities: [{ id: 'coin', receivers }] };
    const chapter = buildChapter({
      scenes: [buildScene('hall', { isEntry: true })],
      interactions: [
        buildInteraction('ask', { videoAssetId: 'sea.mp4', timeoutSeconds, stage }),
        buildInteraction('check', { timeoutSeconds: 0, stage: { outputs } }),
      ],
      connections: [buildConnection('ask', 'option-take', target), buildConnection('check', 'option-take', 'ask')],
    });
    let screen!: FakeScreen;
    const session = new PlaySession(
      describeWork(ingestPloqEntries(buildWork({ chapters: [chapter] })), 'studio-preview'),
      {
        screen: (events) => (screen = new FakeScreen(events)),
        sounds: () => SILENCE,
        storage: { getItem: () => null, setItem: () => undefined, removeItem: () => undefined },
        onEvent: () => undefined,
      },
    );
    session.play();
    await expect.poll(() => session.scenery.boot.completed).toBe(true);
    session.moves.jump('ask');
    await expect.poll(() => session.scenery.stage?.nodeId).toBe('ask');
    const countShown = async (move: () => unknown) => {
      screen.shown = [];
      move();
      await expect.poll(() => session.scenery.stage?.key).toBe(session.runner.execution!.nodeExecutionId);
      return screen.shown.length;
    };
    expect(await countShown(() => session.takeExit('take', 'stage'))).toBe(film === 'runs on' ? 0 : 1);
    // Who goes back to the question sees it from its beginning.
    expect(await countShown(() => session.moves.rewind('ask'))).toBe(1);
    session.dispose();
  },
);
