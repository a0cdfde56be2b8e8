/*
 * Exercises the voice code in a real browser, where only `getUserMedia` is replaced, by a function
 * that gives a generated tone. Recorder, level display and pointer events are the browser's own,
 * so results are polled for instead of expected at once. The open microphone is module state that
 * the tests share, so it is released after each of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { clearLogs, getRecentLogs } from '#studio/diagnostics/consoleLog.ts';
import { pickBestDefaultMicrophone } from './microphones.ts';
import {
  getPrewarmedMicrophoneStream,
  isStreamLive,
  prewarmMicrophone,
  releaseMicrophone,
} from './microphoneStream.ts';
import { toneStream } from './testMicrophone.ts';
import { useVoiceHoldToTalk } from './useVoiceHoldToTalk.ts';

const capture = vi.fn<typeof navigator.mediaDevices.getUserMedia>();
beforeEach(() => {
  // The reset also drops call counts and rejections left by the previous test.
  capture.mockReset().mockImplementation(async () => toneStream());
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(capture);
});
// Test files share the page, and so its console.
beforeEach(clearLogs);
afterEach(() => {
  // A microphone left open for the same id would be given back without a call to `capture`.
  releaseMicrophone();
  clearLogs();
});

test('one microphone is opened for all who ask, and closed also when the system answers late', async () => {
  // The second call comes while 'a' is still being opened, so it gets that stream although it asks
  // for 'b'.
  const [first, second] = await Promise.all([prewarmMicrophone('a'), prewarmMicrophone('b')]);
  expect(first).toBe(second);
  expect(capture).toHaveBeenCalledTimes(1);
  expect(getPrewarmedMicrophoneStream('a')).toBe(first);
  // The open stream belongs to 'a', and asking for another id gives null.
  expect(getPrewarmedMicrophoneStream('b')).toBeNull();

  const late = toneStream();
  capture.mockImplementation(async () => late);
  // Since 'a' is open and 'b' is wanted, the first stream is closed and a new request starts. The
  // release on the next line comes before its answer.
  const opening = prewarmMicrophone('b');
  releaseMicrophone();
  expect(await opening).toBeNull();
  expect(isStreamLive(late)).toBe(false);
});

test('a device that can’t be had exactly is asked for as a preference', async () => {
  // Rejects one call only; the second try falls back to the tone.
  capture.mockRejectedValueOnce(new Error('gone'));
  expect(await prewarmMicrophone('usb')).not.toBeNull();
  expect(capture.mock.calls).toMatchObject([
    [{ audio: { deviceId: { exact: 'usb' } } }],
    [{ audio: { deviceId: { ideal: 'usb' } } }],
  ]);
  // 'default' is never asked for exactly, so its refusal gives null without a second try.
  capture.mockRejectedValue(new Error('refused'));
  expect(await prewarmMicrophone('default')).toBeNull();
});

test('what the computer plays is no microphone while there is one', () => {
  // The first label has words of both lists, and the loopback word decides. '内建' has none, so it
  // counts as a microphone but loses to 'USB Mic', which is named as one.
  const devices = ['STEREO MIX mic', '内建', 'USB Mic'].map((label) => ({ label, deviceId: label, groupId: '' }));
  expect(pickBestDefaultMicrophone(devices)).toBe('USB Mic');
  expect(pickBestDefaultMicrophone(devices.slice(0, 1))).toBe('STEREO MIX mic');
  expect(pickBestDefaultMicrophone([])).toBe('');
});

test('a held button records; a short press and letting go beside it do not', async () => {
  const heard = vi.fn<(recording: Blob) => void>();
  const refused = vi.fn<(reason: string) => void>();
  function Button() {
    const voice = useVoiceHoldToTalk({ minDurationMs: 250, onRecordEnd: heard, onRefused: refused });
    return (
      <button type="button" style={{ margin: 40 }} onPointerDown={voice.handlePointerDown}>
        {voice.isWillCancel ? '松开取消' : voice.state}
      </button>
    );
  }
  const screen = await render(<Button />);
  const button = screen.getByRole('button').element();
  // The events bubble because React listens at its root. The test takes x = 60 as inside the
  // button and 2000 as beside it.
  const point = (type: string, x = 60) => {
    const { top } = button.getBoundingClientRect();
    button.dispatchEvent(new PointerEvent(type, { bubbles: true, button: 0, clientX: x, clientY: top + 4 }));
  };
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

  // Sound plays only after a real gesture.
  await screen.getByRole('button').click();
  // Both events come in one go, so the press lasts about 0 ms of the 250 needed.
  point('pointerdown');
  point('pointerup');
  await expect.poll(() => getRecentLogs(1)[0]?.msg ?? '').toContain('按压时间过短');
  expect(refused).toHaveBeenLastCalledWith(expect.stringContaining('按压时间过短'));

  // With the microphone open, recording starts within the pointer event, and the 400 ms pause is
  // enough for several chunks of 100 ms.
  await prewarmMicrophone();
  point('pointerdown');
  await expect.element(screen.getByRole('button')).toHaveTextContent('recording');
  await pause(400);
  point('pointerup');
  await expect.poll(() => heard.mock.calls.length).toBe(1);
  expect(heard.mock.calls[0]![0].size).toBeGreaterThan(0);

  point('pointerdown');
  point('pointermove', 2000);
  await expect.element(screen.getByRole('button')).toHaveTextContent('松开取消');
  // Longer than the 250 ms needed, so it is the position and not the length that loses this
  // recording.
  await pause(300);
  point('pointerup', 2000);
  await expect.poll(() => getRecentLogs(1)[0]?.msg).toContain('取消了本次录音');
  expect(heard).toHaveBeenCalledTimes(1);

  await screen.unmount();
  expect(getPrewarmedMicrophoneStream()).toBeNull();

  // The system may still be asking when the button goes.
  const late = toneStream();
  capture.mockImplementation(async () => late);
  const again = await render(<Button />);
  again
    .getByRole('button')
    .element()
    .dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, button: 0 }));
  // Whether the stream arrives before or after the unmount, its tracks must end.
  await again.unmount();
  await expect.poll(() => isStreamLive(late)).toBe(false);
});
