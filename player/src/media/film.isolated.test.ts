import { expect, test, vi } from 'vitest';

/** Knows its length, and gets no more. */
class SilentElement extends EventTarget {
  readyState = 1;
  paused = true;
  async play() {
    this.paused = false;
  }
  pause() {
    this.paused = true;
  }
  load() {
    this.pause();
  }
}

test('a film that was given up does not sound unseen when the rest of it arrives', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('location', { search: '' });
  vi.stubGlobal('document', { createElement: () => new SilentElement() });
  vi.stubGlobal('fetch', async () => new Response());
  const { Film } = await import('./film.ts');
  const film = new Film();
  const isGivenUp = film.prepare('rain.mp4', 0).catch(() => true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await isGivenUp, film.element.paused]).toEqual([true, true]);
});
