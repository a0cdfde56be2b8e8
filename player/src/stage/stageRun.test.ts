/*
 * Clicks twice on a sticker whose own signal both counts a coin and hides it, and checks that the
 * second click is refused and not counted.
 */
import { expect, test, vi } from 'vitest';
import { UniversalStageDataSchema } from '#schema';
import { StageRun } from './stageRun.ts';

test('a sticker that is leaving takes no second press from the keyboard', () => {
  vi.useFakeTimers();
  // The callback is not called, so no frame is drawn between the clicks.
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const [emitter, hides] = [
    { signalName: 'taken', mutation: { variableName: 'coins' } },
    { actionType: 'hide_entity' },
  ];
  const coin = { id: 'coin', emitters: [emitter], receivers: [{ listenSignal: 'taken', ...hides }] };
  const stage = UniversalStageDataSchema.parse({ localVariables: [{ name: 'coins' }], entities: [coin] });
  const run = new StageRun({ host: {}, input: () => ({ stage }) as never, show: () => undefined });
  expect([run.click('coin'), run.click('coin'), run.engine.getVariableValue('coins')]).toEqual(['', 'HIDDEN', 1]);
});
