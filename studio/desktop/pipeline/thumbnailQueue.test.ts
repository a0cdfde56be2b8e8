import { expect, onTestFinished, test, vi } from 'vitest';
import { ThumbnailQueue } from './thumbnailQueue.ts';

test('films at which ffmpeg hangs give up their places, and are tried once more when the others are done', async () => {
  // On a busy machine, a pause would pass for silence.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const queue = new ThumbnailQueue<string>(2, 50);
  const begun: string[] = [];
  const add = (name: string, work: Parameters<typeof queue.enqueue>[1]) =>
    queue.enqueue(name, (token) => (begun.push(name), work(token)), '/rain', 'none');
  let tries = 0;
  const answers = Promise.all([
    add('hangs', () => new Promise(() => {})),
    add('hangs once', (token) =>
      ++tries > 1 ? Promise.resolve('still') : new Promise((end) => token.onCancel(() => end('killed'))),
    ),
    add('large', async (token) => {
      for (let part = 0; part < 10; part++) {
        await new Promise((resolve) => setTimeout(resolve, 20));
        if (token.isCancelled) return 'cancelled';
      }
      return 'still';
    }),
    add('small', async () => 'still'),
  ]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answers).toEqual(['none', 'still', 'still', 'still']);
  expect(begun).toEqual(['hangs', 'hangs once', 'large', 'small', 'hangs', 'hangs once']);
  expect(queue.getStats()).toEqual({ running: 0, queued: 0, totalInFlight: 0 });
});
