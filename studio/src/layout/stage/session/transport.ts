import { clamp, EMPTY_STAGE_MEDIA, resolveStageVideoTime, roundTo, sliceLengthOf, type StageMedia } from '#core';
import { isUntimed } from './background.ts';
import { SEEK_TOLERANCE_SEC, seekVideo } from './seekVideo.ts';

export interface StageTransportState {
  state: 'idle' | 'playing' | 'scrubbing';
  videoTime: number;
  duration: number;
  isPlaying: boolean;
  isScrubbing: boolean;
}

/** The player page, while the stage is in trial mode. */
export interface StageRemote {
  command: (action: 'play' | 'pause' | 'seek', time?: number) => void;
}

const SHORTEST_DURATION_SEC = 0.1;
const END_TOLERANCE_SEC = 0.05;
/** How far before its slice the video may be without a seek to the slice's start. */
const SLICE_LEAD_SEC = 0.5;

class Listeners<Value> {
  readonly #all = new Set<(value: Value) => void>();

  add(listener: (value: Value) => void): () => void {
    this.#all.add(listener);
    return () => void this.#all.delete(listener);
  }

  /** Calls all listeners. One that throws stops neither the others nor the playhead. */
  tell(value: Value): void {
    for (const listener of new Set(this.#all)) {
      try {
        listener(value);
      } catch (error) {
        console.error('[stage] 播放头订阅者出错:', error);
      }
    }
  }
}

/** The stage editor's playhead. Time comes from the video or a clock, and in trial mode from the player page. */
export class StageTransportController {
  #state: StageTransportState['state'] = 'idle';
  #time = 0;
  #activeTime = 0;
  #duration: number;
  #background: StageMedia = EMPTY_STAGE_MEDIA;
  #filmSpan = 0;
  /** Whether the author looks for a place to cut: from a move of the playhead by hand until a sticker is touched. */
  #isBrowsing = false;
  #video: HTMLVideoElement | null = null;
  #videoEvents: AbortController | undefined;
  #remote: StageRemote | null = null;
  #frame = 0;
  /** Counts each play, pause and change of video, so that results of earlier plays can be ignored. */
  #generation = 0;
  readonly #onError: ((error: unknown) => void) | undefined;
  readonly #times = new Listeners<number>();
  readonly #activeTimes = new Listeners<number>();
  readonly #states = new Listeners<StageTransportState>();
  readonly #passes = new Listeners<'start' | 'end'>();
  readonly #resets = new Listeners<void>();

  constructor(duration = 10, onError?: (error: unknown) => void) {
    this.#duration = Math.max(SHORTEST_DURATION_SEC, duration);
    this.#onError = onError;
  }

  getTime = (): number => this.#time;
  /** Whether the film at the playhead is shown, in place of the still that viewers get. */
  isOffStill = (): boolean => this.#isBrowsing && this.#time > 0 && this.#time < this.#filmSpan;
  /** The moment of the film that is shown. */
  getFilmTime = (): number => (this.isOffStill() ? this.#time : resolveStageVideoTime(this.#time, this.#background));
  getActiveTime = (): number => this.#activeTime;
  getDuration = (): number => this.#duration;
  isPlaying = (): boolean => this.#state === 'playing';
  isScrubbing = (): boolean => this.#state === 'scrubbing';
  getState = (): StageTransportState => ({
    state: this.#state,
    videoTime: this.#time,
    duration: this.#duration,
    isPlaying: this.isPlaying(),
    isScrubbing: this.isScrubbing(),
  });

  subscribeTime = (listener: (seconds: number) => void) => (listener(this.#time), this.#times.add(listener));
  subscribeActiveTime = (listener: (seconds: number) => void) => (
    listener(this.#activeTime),
    this.#activeTimes.add(listener)
  );
  subscribeState = (listener: (state: StageTransportState) => void) => (
    listener(this.getState()),
    this.#states.add(listener)
  );
  subscribeMediaLifecycle = (listener: (event: 'start' | 'end') => void) => this.#passes.add(listener);
  subscribeReset = (listener: () => void) => this.#resets.add(listener);

  updateContext(background: StageMedia, seconds: number, filmSpan = 0): void {
    const duration = Math.max(SHORTEST_DURATION_SEC, seconds);
    const hasChanged = Math.abs(duration - this.#duration) > 0.001;
    if (background !== this.#background) this.#isBrowsing = false;
    this.#background = background;
    this.#filmSpan = filmSpan;
    this.#duration = duration;
    if (!this.#remote && this.#time > duration) this.#setTime(duration);
    if (hasChanged) this.#states.tell(this.getState());
    if (!this.#remote) this.#syncMedia(true);
  }

  attachMedia(video: HTMLVideoElement | null): void {
    if (video !== this.#video) {
      if (this.#video) this.pause();
      this.#generation++;
    }
    this.#videoEvents?.abort();
    this.#video = video;
    if (!video) return;
    video.muted = video.defaultMuted = true;
    const { signal } = (this.#videoEvents = new AbortController());
    video.addEventListener('loadedmetadata', () => this.#syncMedia(true), { signal });
    video.addEventListener('timeupdate', () => this.#isOnFilm() && !video.seeking && this.#readTime(video), { signal });
    video.addEventListener('ended', () => this.#passEnded(video), { signal });
    this.#syncMedia(true);
  }

  attachRemote(remote: StageRemote): void {
    this.attachMedia(null);
    cancelAnimationFrame(this.#frame);
    this.#remote = remote;
    this.#isBrowsing = false;
  }

  detachRemote(remote: StageRemote): void {
    if (remote !== this.#remote) return;
    this.#remote = null;
    this.#setState('idle');
  }

  reportRemoteState(videoTime: number, isPlaying: boolean, activeTime: number): void {
    if (!this.#remote || !Number.isFinite(videoTime) || !Number.isFinite(activeTime) || activeTime < 0) return;
    this.#time = Math.max(0, videoTime);
    if (activeTime !== this.#activeTime) this.#activeTimes.tell((this.#activeTime = activeTime));
    if (!this.isScrubbing()) this.#state = isPlaying ? 'playing' : 'idle';
    this.#times.tell(this.#time);
    this.#states.tell(this.getState());
  }

  play = async (): Promise<void> => {
    if (this.isPlaying()) return;
    this.#generation++;
    this.#isBrowsing = false;
    const isCurrent = this.#watchPlay();
    if (!this.#remote && this.#time >= this.#duration - END_TOLERANCE_SEC) this.#setTime(0);
    this.#setState('playing');
    if (this.#remote) return this.#remote.command('play');
    if (!isCurrent()) return;
    this.#startClock();
    this.#syncMedia(false, false);
    if (!this.#isOnFilm()) return;
    await this.#startFilm();
  };

  pause = (): void => {
    if (this.#state === 'idle') return;
    this.#generation++;
    cancelAnimationFrame(this.#frame);
    this.#state = 'idle';
    this.#remote?.command('pause');
    this.#video?.pause();
    this.#states.tell(this.getState());
  };

  togglePlay = (): void => (this.isPlaying() ? this.pause() : void this.play());

  seek = (seconds: number): void => this.#moveTo(seconds, true);
  scrub = (seconds: number): void => this.#moveTo(seconds, false);
  /**
   * Moves a little. The first step of a search for a place to cut leads from a question's still into its film. On an
   * ending page the search begins with a press on the timeline, since its film would start over under the stickers.
   */
  step(seconds: number, looksForCut: boolean): void {
    const isSearch = this.#isBrowsing || (looksForCut && isUntimed(this.#background));
    if (!isSearch) return this.seek(this.#time + seconds);
    const isAtRest = this.#time === 0 && !this.#isBrowsing && !this.#remote;
    this.scrub((isAtRest ? Math.min(this.getFilmTime(), this.#filmSpan) : this.#time) + seconds);
  }

  /** Shows the still again. A field that commits because of a press on the timeline doesn't end what the press began. */
  returnToStill(): void {
    if (!this.#isBrowsing || this.isScrubbing()) return;
    this.#isBrowsing = false;
    this.#syncMedia(true);
    this.#times.tell(this.#time);
  }

  startScrubbing(): void {
    if (this.isPlaying()) this.pause();
    this.#setState('scrubbing');
  }

  stopScrubbing(): void {
    if (!this.isScrubbing()) return;
    this.#state = 'idle';
    this.#syncMedia(true);
    this.#states.tell(this.getState());
  }

  reset = (): void => {
    this.pause();
    this.seek(0);
    this.#resets.tell();
  };

  #setTime(seconds: number): void {
    this.#times.tell((this.#time = seconds));
  }

  #setState(state: StageTransportState['state']): void {
    this.#state = state;
    this.#states.tell(this.getState());
  }

  #moveTo(seconds: number, isForced: boolean): void {
    if (!Number.isFinite(seconds)) return;
    this.#isBrowsing = !isForced && !this.#remote && !this.isPlaying();
    this.#setTime(roundTo(clamp(seconds, 0, this.#duration), 3));
    this.#syncMedia(isForced);
  }

  /** Returns a function that tells whether the current playback still goes on. */
  #watchPlay(): () => boolean {
    const generation = this.#generation;
    return () => generation === this.#generation && this.isPlaying();
  }

  #isLoop = () => this.#background.mode === 'scene_loop_slice';

  /** Whether the video gives the time. After its end only the clock runs, or the video would start over. */
  #isOnFilm(): boolean {
    const video = this.#video;
    if (!video || this.#background.bgMediaType !== 'video' || this.#background.mode === 'scene_freeze_frame')
      return false;
    return !video.error && (this.#isLoop() || !(this.#time >= video.duration - SEEK_TOLERANCE_SEC));
  }

  #syncMedia(isForced: boolean, resumes = true): void {
    if (this.#remote) return this.#remote.command('seek', this.#time);
    const video = this.#video;
    if (!video) return;
    const target = Math.min(this.getFilmTime(), video.duration || Infinity);
    if (isForced || video.seeking || Math.abs(video.currentTime - target) > SEEK_TOLERANCE_SEC)
      seekVideo(video, target);
    if (!this.#isOnFilm()) video.pause();
    else if (resumes && this.isPlaying() && video.paused) void this.#startFilm();
  }

  async #startFilm(): Promise<void> {
    const isCurrent = this.#watchPlay();
    try {
      await this.#video?.play();
    } catch (error) {
      // A seek past the video's end interrupts the video, but not the playback of the stage.
      if (!isCurrent() || (error instanceof DOMException && error.name === 'AbortError')) return;
      this.pause();
      return this.#onError?.(error);
    }
    if (isCurrent()) this.#passes.tell('start');
  }

  #startClock(): void {
    cancelAnimationFrame(this.#frame);
    let last = performance.now();
    const step = (now: number) => {
      if (!this.isPlaying()) return;
      this.#frame = requestAnimationFrame(step);
      const elapsed = Math.max(0, now - last) / 1000;
      last = now;
      const video = this.#video;
      if (!video || video.ended || !this.#isOnFilm()) this.#advance(elapsed);
      else if (!video.paused && !video.seeking) this.#readTime(video);
    };
    this.#frame = requestAnimationFrame(step);
  }

  #advance(seconds: number): void {
    const next = this.#time + seconds;
    if (next < this.#duration) return this.#setTime(roundTo(next, 3));
    if (this.#isLoop()) return this.seek(0);
    this.#setTime(this.#duration);
    this.pause();
  }

  #readTime(video: HTMLVideoElement): void {
    if (!this.isPlaying()) return;
    if (this.#isLoop()) return this.#readLoopTime(video, this.#background);
    const time = roundTo(video.currentTime, 3);
    if (time < this.#duration) return this.#setTime(time);
    const isCurrent = this.#watchPlay();
    this.#setTime(this.#duration);
    if (video.ended || video.duration <= this.#duration + END_TOLERANCE_SEC) this.#passes.tell('end');
    if (isCurrent()) this.pause();
  }

  #readLoopTime(video: HTMLVideoElement, slice: StageMedia): void {
    const { start, end } = slice.timeRange;
    const isAtEnd = video.currentTime >= end - END_TOLERANCE_SEC;
    if (!isAtEnd && video.currentTime >= start - SLICE_LEAD_SEC) {
      return this.#setTime(roundTo(clamp(video.currentTime - start, 0, sliceLengthOf(slice)), 3));
    }
    const isRoundDone = isAtEnd && this.#time > 0;
    const isCurrent = this.#watchPlay();
    seekVideo(video, start);
    this.#setTime(0);
    if (isRoundDone) this.#passes.tell('end');
    if (isRoundDone && isCurrent()) this.#passes.tell('start');
  }

  #passEnded(video: HTMLVideoElement): void {
    if (!this.isPlaying()) return;
    const isCurrent = this.#watchPlay();
    this.#passes.tell('end');
    if (!isCurrent()) return;
    if (this.#isLoop()) {
      seekVideo(video, this.#background.timeRange.start);
      this.#setTime(0);
      void this.#startFilm();
    } else if (this.#time >= this.#duration - END_TOLERANCE_SEC) {
      this.#setTime(this.#duration);
      this.pause();
    }
  }
}
