/*
 * Runs `Film` on fake timers against an element that stays at `readyState` 1, and checks the muted
 * playback, the rejection and the state left behind.
 */
import { expect, test, vi } from 'vitest';

/** Knows its length, and gets no more. */
class SilentElement extends EventTarget {
  readyState = 1;
  paused = true;
  muted = false;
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

test('on a silent line a film is given up in time, and does not sound unseen when the rest of it arrives', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('window', new EventTarget());
  vi.stubGlobal('location', { search: '' });
  vi.stubGlobal('document', { createElement: () => new SilentElement() });
  // A static import would be hoisted above the stubs, so modules that read these globals while
  // loading would miss them.
  const { Film } = await import('./film.ts');
  // The server itself is there.
  vi.stubGlobal('fetch', async () => new Response());
  const film = new Film();
  const onGivenUp = vi.fn();
  film.prepare('rain.mp4', 0).catch(onGivenUp);
  await vi.advanceTimersByTimeAsync(2000);
  // After 1000 ms without a picture, `coax` has muted and played the element.
  expect(film.element).toMatchObject({ paused: false, muted: true });
  await vi.advanceTimersByTimeAsync(63_000);
  expect(onGivenUp).toHaveBeenCalled();
  expect(film.element).toMatchObject({ paused: true, muted: false });

  // Viewers of a slow film aren't told that nothing comes.
  const { silenceMs } = await import('../host/insist.ts');
  // Once settled, `untilPicture` no longer listens, so `progress` reaches `tellArrival` through
  // this call.
  film.watchForStall(() => undefined);
  await vi.advanceTimersByTimeAsync(20_000);
  film.element.dispatchEvent(new Event('progress'));
  expect(silenceMs()).toBe(0);
});
