import type { CinematicClip } from '#schema';
import type { Picture } from './picture.ts';

export interface ScreenEvents {
  /** A film is over. A looping film then starts over, unless this call has shown another picture. */
  onFilmEnd(): void;
  /** The film cannot be played, also after further attempts. */
  onFailure(message: string): void;
  /** True while there is nothing to show yet, or the film waits for data. */
  onWaiting(isWaiting: boolean): void;
  /** The browser wants a tap before it plays sound. */
  onBlocked(): void;
  /** Something outside the page has paused the film, or lets it go on. */
  onOutsidePause(isPaused: boolean): void;
  onWarning(message: string): void;
}

/** Shows pictures of the story one after the other, without a gap between them. */
export interface Screen {
  /** Gives false if a film failed, or if another picture was asked for meanwhile. */
  show(picture: Picture): Promise<boolean>;
  /** Loads the pictures that may follow. Fulfilled when the first film could be shown. */
  prepare(pictures: readonly Picture[]): Promise<void>;
  setRunning(isRunning: boolean): void;
  setVolume(volume: number): void;
  /** Sets the rate of every film from now on, and the fraction of its own volume that is heard. */
  adjust(playing: { rate: number; gain: number }): void;
  seek(seconds: number): void;
  /** Called with each frame while the story runs. */
  frame(): void;
  /** Seconds into the film that was asked for last, also while the one before it is still shown. */
  readonly time: number;
  /** The length of the film on the screen, once it is known. */
  readonly length: number | undefined;
  /** Width by height. */
  readonly ratio: number | undefined;
  /** Plays a short effect once, and a lasting one for a moment. */
  playEffect(clip: CinematicClip): void;
  holdEffect(clip: CinematicClip | undefined): void;
  clear(): void;
}
