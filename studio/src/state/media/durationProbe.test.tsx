/*
 * Records a canvas in the browser and checks that the probe finds a length for the result.
 */
import { expect, test } from 'vitest';
import { detectVideoDuration } from './durationProbe.ts';

test("a browser's recording has a length, though its file doesn't state one", async () => {
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d')!;
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  // Without a time slice the recorder hands over its data once, after `stop`.
  const recorded = new Promise<Blob>((resolve) => (recorder.ondataavailable = ({ data }) => resolve(data)));
  recorder.start();
  // Twenty waits of 25 ms give about half a second, well above the 0.1 expected.
  for (let frame = 0; frame < 20; frame++) {
    pen.fillRect(frame, 0, 9, 9);
    await new Promise((resolve) => setTimeout(resolve, 25));
  }
  recorder.stop();
  const address = URL.createObjectURL(await recorded);
  expect(await detectVideoDuration(address)).toBeGreaterThan(0.1);
  URL.revokeObjectURL(address);
});
