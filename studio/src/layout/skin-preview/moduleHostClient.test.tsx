/*
 * Runs a ModuleHostClient against a real iframe whose `postMessage` is replaced by a recorder, and
 * plays the page's part by dispatching message events on the window. The steps build on one
 * another: the readiness, story and address left by one are what the next relies on. Emptying
 * `sent` with `splice(0)` lets an expectation see just the messages posted since the last one.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { PLAYER_BRIDGE_SOURCE, WORK_CHANGES } from '#core';
import { createMinimalPloqSnapshot } from '#schema';
import { ModuleHostClient } from './moduleHostClient.ts';

test('the client believes its own page alone, repeats no story, and takes no request for an answer', async () => {
  const frame = document.body.appendChild(document.createElement('iframe'));
  const client = new ModuleHostClient(frame, '/rain');
  onTestFinished(() => {
    client.destroy();
    frame.remove();
  });
  const sent: Record<string, unknown>[] = [];
  vi.spyOn(frame.contentWindow!, 'postMessage').mockImplementation((message) => void sent.push(message));
  const answer = (event: object, source: Window | null = frame.contentWindow) => {
    const data = { source: PLAYER_BRIDGE_SOURCE, version: 1, sessionId: 'any', ...event };
    window.dispatchEvent(new MessageEvent('message', { data, source }));
  };

  const work = createMinimalPloqSnapshot();
  // The data is right but the source is the studio's own window, so the link drops it and the
  // client stays unready.
  answer({ type: 'PREVIEW_READY' }, window);
  client.patchStory(work);
  expect([client.isReady(), await client.capture(), sent]).toEqual([false, null, []]);

  answer({ type: 'PREVIEW_READY' });
  client.followStory(work);
  client.followStory({ ...work, chapters: [] });
  expect(sent.splice(0)).toMatchObject([
    { revision: expect.any(String), snapshot: work },
    { revision: expect.any(String), snapshot: { chapters: [] } },
  ]);
  answer({ type: 'PREVIEW_READY', capabilities: [WORK_CHANGES] });
  client.patchStory(work);
  // The clone is another object with equal content. It gives the same revision, so one message is
  // expected for two calls.
  client.patchStory(structuredClone(work));
  expect(sent.splice(0)).toMatchObject([{ type: 'PATCH_STORY', snapshot: work }]);
  client.followStory({ ...work, markdown: '雨' });
  const address = { module: 'ext:a:b', target: { kind: 'work' } } as const;
  client.mountModule(address);
  expect(sent).toMatchObject([
    { type: 'PATCH_STORY', changes: { parts: { markdown: '雨' } } },
    { type: 'MOUNT_MODULE', projectRoot: '/rain' },
  ]);
  answer({ type: 'VIEW_MOUNTED', address, extensionId: 'a', viewId: 'b', slot: 'modal' });
  expect(client.getMountedView()).toEqual({ extensionId: 'a', viewId: 'b', slot: 'modal' });
  client.mountModule(address);
  expect(client.getMountedView()).toBeNull();

  // Both requests are posted before the answer below, so `sent.at(-1)` is the second one. The
  // first gets no answer and resolves to null after 1 ms.
  const [unanswered, answered] = [client.capture(1), client.capture()];
  answer({ type: 'CAPTURE_RESULT', requestId: sent.at(-1)?.requestId, dto: { width: 4 } });
  expect([await unanswered, await answered]).toEqual([null, { width: 4 }]);
});
