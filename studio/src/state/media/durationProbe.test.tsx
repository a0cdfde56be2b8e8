import { expect, test } from 'vitest';
import { detectVideoDuration } from './durationProbe.ts';

test("a browser's recording has a length, though its file doesn't state one", async () => {
  const canvas = document.createElement('canvas');
  const pen = canvas.getContext('2d')!;
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  const recorded = new Promise<Blob>((resolve) => (recorder.ondataavailable = ({ data }) => resolve(data)));
  const drawing = setInterval(() => pen.fillRect(Math.random() * 99, 0, 9, 9), 20);
  recorder.start();
  setTimeout(() => recorder.stop(), 500);
  const address = URL.createObjectURL(await recorded);
  clearInterval(drawing);
  expect(await detectVideoDuration(address)).toBeGreaterThan(0.1);
  URL.revokeObjectURL(address);
});
