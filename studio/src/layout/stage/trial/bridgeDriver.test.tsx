/*
 * Plays the player page's part against the bridge driver: the frame's `postMessage` is mocked to
 * record what the driver sends, and replies are dispatched on `window` with the frame as their
 * source. `connect` hands over a payload at once, so the page's announcement is all that the first
 * start still waits for. The tests then replay orders of load, announcement and report, and check
 * both the sent messages and the calls of `receive`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { STAGE_PREVIEW_PLAYER_SOURCE, type StagePreviewPayload } from '#core';
import { StagePreviewBridgeDriver } from './bridgeDriver.ts';

function connect() {
  const frame = document.body.appendChild(document.createElement('iframe'));
  const posted = vi.spyOn(frame.contentWindow!, 'postMessage').mockImplementation(() => {});
  const receive = vi.fn();
  const driver = new StagePreviewBridgeDriver(frame, receive);
  onTestFinished(() => (driver.destroy(), frame.remove()));
  driver.update({ videoTime: 0, playing: false } as StagePreviewPayload);

  const messages = () =>
    posted.mock.calls.map(
      ([message]) => message as { type: string; sessionId: string; action?: string; videoTime?: number },
    );
  // A reply carries the session of the last message sent, or undefined before there is one.
  // `fields` is spread last, so a test can override the session or the version.
  const say = (type: string, fields = {}, source = frame.contentWindow) => {
    const data = {
      source: STAGE_PREVIEW_PLAYER_SOURCE,
      version: 2,
      sessionId: messages().at(-1)?.sessionId,
      type,
      ...fields,
    };
    window.dispatchEvent(new MessageEvent('message', { data, source, origin: location.origin }));
  };
  const load = () => frame.dispatchEvent(new Event('load'));
  // An undefined time joins as an empty string, which `trim` removes: a seek to 3 gives "seek 3",
  // a play just "play".
  const sent = () => messages().map(({ type, action, videoTime }) => [action ?? type, videoTime].join(' ').trim());
  return { driver, receive, say, load, announce: () => say('PREVIEW_BRIDGE_READY'), sent, messages };
}

test.each([
  ['announce', 'load'],
  ['load', 'announce'],
] as const)('%s, then %s: one start for each load of the page', (...steps) => {
  const page = connect();
  for (const step of [...steps, ...steps]) page[step]();
  expect(page.sent()).toEqual(['INIT_STAGE_PREVIEW', 'INIT_STAGE_PREVIEW']);
  page.say('PREVIEW_READY', { sessionId: page.messages()[0]!.sessionId });
  expect(page.receive).not.toHaveBeenCalled();
});

test('what was asked for while the page loaded reaches it once it is ready, and only current reports count', () => {
  const { driver, receive, say, announce, sent } = connect();
  announce();
  driver.command('seek', 3);
  driver.command('play');
  say('PREVIEW_READY');
  say('PREVIEW_READY');
  // The seek and the play were kept in the payload and replayed as revisions 1 and 2. The second
  // ready report adds nothing.
  expect(sent()).toEqual(['INIT_STAGE_PREVIEW', 'UPDATE_STAGE_PREVIEW', 'seek 3', 'play']);

  receive.mockClear();
  const state = { videoTime: 3, activeTime: 1, playing: true, revision: 2 };
  for (const flaw of [{ revision: 1 }, { playing: 'yes' }, { activeTime: -1 }, { version: 3 }])
    say('PREVIEW_STATE', { ...state, ...flaw });
  say('PREVIEW_STATE', state, window);
  say('PREVIEW_STATE', { version: 1, time: 3, elapsedTime: 1, playing: true, revision: 2 });
  expect(receive.mock.calls).toMatchObject([[state]]);
});
