/*
 * Checks, with fake elements in place of the browser's, what `startElements` does with elements
 * that were taken before any tap. Music and a loading film must start, while a film at its end
 * must keep its position until it is no longer ended.
 */
import { expect, test, vi } from 'vitest';
import { BackgroundMusicSchema } from '#schema';
import { Mixer } from './mixer.ts';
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
    this.paused = false;
  }
  pause() {
    this.paused = true;
  }
}

test('a tap starts film and music that began without one, but no film that stands at its end behind a choice', () => {
  vi.stubGlobal('document', { createElement: () => new FakeElement() });
  vi.stubGlobal('Audio', FakeElement);
  // The first `play` is refused, as before a tap. The spy also records the element it was called
  // on, which the mixer keeps private.
  const refusal = vi.spyOn(FakeElement.prototype, 'play').mockRejectedValue(new Error('No tap'));
  const mixer = new Mixer((id) => id, vi.fn());
  mixer.setRunning(true);
  mixer.setNodeMusic(BackgroundMusicSchema.parse({ audioAssetId: 'theme.mp3' }));
  const music = refusal.mock.contexts[0];
  refusal.mockRestore();
  const film = takeFilmElement() as unknown as FakeElement;
  Object.assign(film, { currentTime: 7, ended: true });
  const loading = takeFilmElement() as unknown as FakeElement;
  // Stands for a film that already plays muted while it loads.
  loading.paused = false;
  startElements();
  expect([loading.isStarted, music]).toMatchObject([true, { paused: false }]);
  expect(film).toMatchObject({ currentTime: 7, isStarted: false });
  film.ended = false;
  startElements();
  expect(film).toMatchObject({ currentTime: 7, isStarted: true });
});
