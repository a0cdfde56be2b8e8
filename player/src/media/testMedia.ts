/*
 * Lets tests run the story without real media. `FakeScreen` keeps what it is told in plain fields
 * that a test can read or change, and `SILENCE` accepts every call without effect.
 */
import type { Picture } from './picture.ts';
import type { Screen, ScreenEvents } from './screen.ts';
import type { SoundDesk } from './soundDesk.ts';

const ignore = () => undefined;

/** Shows every picture at once; the test moves the film. */
export class FakeScreen implements Screen {
  /**
   * Grows with each `show`, also for the same picture, and `clear` doesn't empty it.
   */
  shown: Picture[] = [];
  time = 0;
  rate = 1;
  length = 10;
  ratio = 16 / 9;
  volume = 1;
  isRunning = false;
  readonly events: ScreenEvents;
  constructor(events: ScreenEvents) {
    this.events = events;
  }
  async show(picture: Picture) {
    this.shown.push(picture);
    // A film begins at its own start, so one with `from` 7 sets the time to 7.
    this.time = picture.kind === 'film' ? picture.from : 0;
    return true;
  }
  async prepare() {}
  setRunning(isRunning: boolean) {
    this.isRunning = isRunning;
  }
  seek(seconds: number) {
    this.time = seconds;
  }
  adjust({ rate }: { rate: number }) {
    this.rate = rate;
  }
  setVolume(volume: number) {
    this.volume = volume;
  }
  frame = ignore;
  playEffect = ignore;
  holdEffect = ignore;
  clear = ignore;
}

export const SILENCE: SoundDesk = {
  enterZone: ignore,
  leaveZone: ignore,
  setNodeMusic: ignore,
  playOnce: ignore,
  preload: ignore,
  adjust: ignore,
  describe: () => ({ assetRef: null, playing: false }),
  setRunning: ignore,
  frame: ignore,
  clear: ignore,
};
