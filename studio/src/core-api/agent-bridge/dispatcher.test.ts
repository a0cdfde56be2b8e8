/*
 * Plays hosts that come and go against the dispatcher: the host registered last gets the
 * instruction, and once none is left, a task and a chat end as errors and the task stays readable
 * in the transcript.
 */
import { expect, test } from 'vitest';
import { AgentBridgeDispatcher, type AgentBridgeHost, type BridgeMessage } from './dispatcher.ts';

test('a request that no panel runs is written down and answered as an error', async () => {
  const dispatcher = new AgentBridgeDispatcher();
  const stored: Record<string, BridgeMessage[]> = {};
  dispatcher.setConversations({
    getActiveSessionId: () => 'active',
    getSessionMessages: (id) => stored[id] ?? [],
    appendMessages: (id, messages) => (stored[id] = messages),
    leaveReport: async () => {},
  });
  const host = (steers: boolean) => ({ steer: () => steers }) as unknown as AgentBridgeHost;
  const leaveFirst = dispatcher.registerHost(host(false));
  const leaveSecond = dispatcher.registerHost(host(true));
  // The second host has already replaced this one, so leaving late must not unregister it: steer
  // below still gives true.
  leaveFirst();
  expect(dispatcher.steer('task', '停')).toBe(true);
  leaveSecond();

  expect(await dispatcher.dispatchTask({ prompt: '写一章' })).toMatchObject({ status: 'error' });
  expect(await dispatcher.chat({ message: '好了', sessionId: 'other' })).toMatchObject({
    status: 'error',
    sessionId: 'other',
  });
  // The task named no conversation, so its two messages went to 'active', which is also the
  // transcript's default.
  expect(dispatcher.getSessionTranscript()).toMatchObject([{ text: '写一章', sender: { type: 'external_agent' } }, {}]);
});
