import { type Attempt, giveUp, insist, tellArrival } from '../host/insist.ts';
import { isInStudio } from '../shell/studioMode.ts';
import { say } from '../shell/texts.ts';
import { resumeMixer, setVolume } from './loudness.ts';
import { takeFilmElement } from './startedElements.ts';

/** So long without one while the film waits on the screen, and it is fetched again: not every browser does that by itself. */
const STALL_MS = 5000;
/** iPhones may fetch a film's length alone, until it is played. After so long without more, it is, until the picture is there. */
const HELD_BACK_MS = 1000;
const HAVE_LENGTH = 1;
const HAVE_PICTURE = 2;
const SAME_FRAME_SEC = 0.02;
const EDGE_SEC = 0.1;
const PROGRESS_EVENTS = ['loadedmetadata', 'loadeddata', 'seeked', 'canplay', 'progress', 'error'] as const;

/** One video element, which holds a film at a moment and can go on from there at once. */
export class Film {
  readonly element = takeFilmElement();
  address = '';
  /** The moment at which the film waits, prepared; undefined once it has played. */
  #heldAt: number | undefined;
  #ready: Promise<void> = Promise.resolve();
  #hasStalled = false;

  constructor() {
    // Without this attribute, sound that passes through the page's own mixer is silent.
    this.element.crossOrigin = 'anonymous';
    this.element.playsInline = true;
    this.element.disablePictureInPicture = true;
  }

  get time(): number {
    return this.element.currentTime;
  }

  get hasPicture(): boolean {
    const { readyState, seeking } = this.element;
    return readyState >= HAVE_PICTURE && !seeking && !this.isLost;
  }

  /** Whether it holds more than the present frame. */
  get canPlayOn(): boolean {
    return this.element.readyState > HAVE_PICTURE && !this.#isAtEndOfData;
  }

  /** Firefox stands there without a word, as if it had enough. */
  get #isAtEndOfData(): boolean {
    const { buffered, currentTime, duration } = this.element;
    const ends = Array.from({ length: buffered.length }, (_, index) => buffered.end(index));
    return duration - currentTime > EDGE_SEC && ends.some((end) => Math.abs(end - currentTime) < EDGE_SEC);
  }

  /** What the element holds leads no further. */
  get isLost(): boolean {
    return this.#hasStalled || this.element.error !== null;
  }

  /** Tells when the film waits and nothing more of it comes. */
  watchForStall(onStall: () => void): void {
    const { element } = this;
    let silence: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      silence = undefined;
      if (element.paused || this.canPlayOn) return;
      this.#hasStalled = true;
      giveUp(this.address);
      onStall();
    };
    const wait = () => {
      clearTimeout(silence);
      silence = setTimeout(look, STALL_MS);
    };
    for (const name of ['waiting', 'progress']) element.addEventListener(name, wait);
    element.addEventListener('progress', tellArrival);
    element.addEventListener('timeupdate', () => silence ?? wait());
  }

  /** A film in a format that this device can't decode plays its sound all the same, and reports no error. */
  get isBlind(): boolean {
    return this.element.readyState >= HAVE_PICTURE && this.element.videoWidth === 0;
  }

  /** From a server that sends only whole files, every jump ends at the film's beginning. */
  get canSeek(): boolean {
    const { seekable } = this.element;
    return seekable.length > 0 && seekable.end(0) > 0;
  }

  holds(address: string, at: number): boolean {
    return this.address === address && this.#heldAt !== undefined && Math.abs(this.#heldAt - at) < SAME_FRAME_SEC;
  }

  /** Fulfilled once the frame of that moment can be shown, or only playing brings it; rejected when the film fails. */
  prepare(address: string, at: number): Promise<void> {
    if (this.holds(address, at)) return this.#ready;
    this.#heldAt = at;
    const ready = this.#load(address, at);
    this.#ready = ready;
    // The caller that shows the film gets the rejection. A preload that brought no picture is tried again then.
    const release = () => {
      if (this.#ready === ready && !this.hasPicture) this.#heldAt = undefined;
    };
    ready.then(release, release);
    return ready;
  }

  async #load(address: string, at: number): Promise<void> {
    const { element } = this;
    if (!address) throw new Error(say('film.missing'));
    let isThere = this.address === address && !this.isLost;
    this.address = address;
    element.preload = 'auto';
    // The element may be given another film or moment meanwhile.
    const isWanted = () => this.address === address && this.#heldAt === at;
    try {
      await insist(async (attempt) => {
        if (!isWanted()) return;
        if (!isThere) this.#fetch(attempt.source);
        isThere = false;
        if (Math.abs(element.currentTime - at) > SAME_FRAME_SEC) element.currentTime = at;
        await untilPicture(element, at, attempt);
        // Firefox may forget a moment that was set before it knew the film, as after a broken line.
        if (this.#heldAt === at && at > SAME_FRAME_SEC && element.currentTime === 0 && this.canSeek) {
          element.currentTime = at;
          await untilPicture(element, at, attempt);
        }
      }, address);
    } catch (error) {
      if (isWanted()) this.drop();
      throw error;
    }
  }

  #fetch(source: string): void {
    this.#hasStalled = false;
    this.element.src = source;
    // Without this, iPhones fetch no more than the length.
    this.element.load();
  }

  adjust(volume: number, rate: number): void {
    setVolume(this.element, volume);
    this.element.playbackRate = rate;
  }

  async play(): Promise<void> {
    this.#heldAt = undefined;
    resumeMixer();
    await this.element.play();
  }

  pause(): void {
    this.element.pause();
  }

  seek(seconds: number): void {
    this.#heldAt = undefined;
    this.element.currentTime = seconds;
  }

  /** Frees the film's connection: browsers have six for all that a page loads. Chrome ends it with the next jump. */
  rest(): void {
    this.element.preload = 'metadata';
    if (this.hasPicture && this.canSeek) this.element.currentTime = this.time;
  }

  /** Lets go of the film and of its connection. */
  drop(): void {
    this.address = '';
    this.#heldAt = undefined;
    this.#hasStalled = false;
    this.element.removeAttribute('src');
    this.element.load();
  }

  release(): void {
    this.drop();
    this.element.remove();
  }
}

function untilPicture(element: HTMLVideoElement, at: number, { signal, hear }: Attempt): Promise<void> {
  return new Promise((resolve, reject) => {
    let patience: ReturnType<typeof setTimeout>;
    const settle = (answer: () => void) => {
      clearTimeout(patience);
      for (const name of PROGRESS_EVENTS) element.removeEventListener(name, look);
      // It would sound unseen, once more of it arrives.
      element.pause();
      answer();
    };
    const coax = () => {
      // Refused before the first tap, which then brings the picture.
      element.play().catch(() => settle(resolve));
    };
    const look = () => {
      const { error, readyState, seeking } = element;
      if (error) return settle(() => reject(new Error(describeError(error))));
      if (readyState >= HAVE_PICTURE && !seeking) {
        if (element.paused) return settle(resolve);
        element.pause();
        element.currentTime = at;
      }
      hear();
      clearTimeout(patience);
      if (readyState === HAVE_LENGTH) patience = setTimeout(coax, HELD_BACK_MS);
    };
    for (const name of PROGRESS_EVENTS) element.addEventListener(name, look);
    signal.addEventListener('abort', () => settle(() => reject(signal.reason as Error)));
    look();
  });
}

function describeError({ code, message }: MediaError): string {
  // The browser's own words are nothing for viewers.
  if (message) console.warn('[player] 视频错误:', message);
  if (code === MediaError.MEDIA_ERR_NETWORK || !navigator.onLine) return say('film.interrupted');
  return say(isInStudio ? 'film.unreadable_source' : 'film.unreadable');
}
