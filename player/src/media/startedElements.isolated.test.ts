import { expect, test, vi } from 'vitest';
import { startElements, takeFilmElement } from './startedElements.ts';

/** Plays anew from its end, as browsers do. */
class FakeElement {
  currentTime = 0;
  ended = false;
  paused = true;
  isStarted = false;
  async play() {
    if (this.ended) this.currentTime = 0;
    this.ended = false;
    this.isStarted = true;
  }
  pause() {}
}

test('a tap starts a film that began without one, but not while it stands at its end behind a choice', () => {
  vi.stubGlobal('document', { createElement: () => new FakeElement() });
  vi.stubGlobal('Audio', FakeElement);
  const film = takeFilmElement() as unknown as FakeElement;
  Object.assign(film, { currentTime: 7, ended: true });
  const loading = takeFilmElement() as unknown as FakeElement;
  loading.paused = false;
  startElements();
  expect(loading.isStarted).toBe(true);
  expect(film).toMatchObject({ currentTime: 7, isStarted: false });
  film.ended = false;
  startElements();
  expect(film).toMatchObject({ currentTime: 7, isStarted: true });
});
