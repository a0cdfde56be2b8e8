import { type Attempt, insist, renewAddress, tellArrival } from '../host/insist.ts';
import { isInStudio } from '../shell/studioMode.ts';
import { say } from '../shell/texts.ts';
import { resumeMixer, setVolume } from './loudness.ts';
import { takeFilmElement } from './startedElements.ts';

/**
 * A film that waits this long on the screen without new data is loaded again: not every browser does that by itself.
 */
const STALL_MS = 5000;
/**
 * iPhones may load only a film's length until it is played. After this long without more data, the film is played until
 * its first picture is there.
 */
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
  /** The moment at which the film was prepared and waits; undefined once it has played. */
  #heldAt: number | undefined;
  #ready: Promise<void> = Promise.resolve();
  #hasStalled = false;

  constructor() {
    // Without this attribute, a film from another origin is silent in the page's own mixer.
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

  /** Width by height; undefined until both are known. */
  get ratio(): number | undefined {
    return this.element.videoWidth / this.element.videoHeight || undefined;
  }

  /** Whether the film has data for more than the present frame. */
  get canPlayOn(): boolean {
    return this.element.readyState > HAVE_PICTURE && !this.#isAtEndOfData;
  }

  /** Whether the film has played all the data that has arrived. Firefox stops there without reporting that it waits. */
  get #isAtEndOfData(): boolean {
    const { buffered, currentTime, duration } = this.element;
    const ends = Array.from({ length: buffered.length }, (_, index) => buffered.end(index));
    return duration - currentTime > EDGE_SEC && ends.some((end) => Math.abs(end - currentTime) < EDGE_SEC);
  }

  /** Whether the film has stalled or failed, and has to be loaded again. */
  get isLost(): boolean {
    return this.#hasStalled || this.element.error !== null;
  }

  /** Calls `onStall` when the film waits for data and none arrives. */
  watchForStall(onStall: () => void): void {
    const { element } = this;
    let silence: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      silence = undefined;
      if (element.paused || this.canPlayOn) return;
      this.#hasStalled = true;
      renewAddress(this.address);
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

  /**
   * Whether the film has sound but no picture. That happens with a format that the device can't decode, and is no error
   * for the browser.
   */
  get isBlind(): boolean {
    return this.element.readyState >= HAVE_PICTURE && this.element.videoWidth === 0;
  }

  /** Whether the film can jump. If the server sends only whole files, every jump ends at the film's beginning. */
  get canSeek(): boolean {
    const { seekable } = this.element;
    return seekable.length > 0 && seekable.end(0) > 0;
  }

  holds(address: string, at: number): boolean {
    return this.address === address && this.#heldAt !== undefined && Math.abs(this.#heldAt - at) < SAME_FRAME_SEC;
  }

  /**
   * Loads a film and moves it to a moment. Fulfilled once that frame can be shown, or needs a tap first; rejected when
   * the film fails.
   */
  prepare(address: string, at: number): Promise<void> {
    if (this.holds(address, at)) return this.#ready;
    this.#heldAt = at;
    const ready = this.#load(address, at);
    this.#ready = ready;
    // If no picture has come, the next call tries again. The caller that shows the film handles the error.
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
        // Firefox may forget a jump that came before it knew the film's length, as after a broken connection.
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
    // Without `load`, iPhones fetch only the film's length.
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

  /**
   * Frees the film's connection, since browsers have only six to a server. Chrome closes it at the next jump, so the
   * film jumps to where it is.
   */
  rest(): void {
    this.element.preload = 'metadata';
    if (this.hasPicture && this.canSeek) this.element.currentTime = this.time;
  }

  /** Unloads the film and closes its connection. */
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
      // A film that isn't paused would be heard, unseen, as soon as more data arrives.
      element.pause();
      element.muted = false;
      answer();
    };
    const coax = () => {
      // Nobody may hear a film that isn't on the screen yet.
      element.muted = true;
      // Browsers may refuse `play` before the first tap. That tap then brings the picture.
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
  // The browser's message is technical, so it goes to the console.
  if (message) console.warn('[player] 视频错误:', message);
  if (code === MediaError.MEDIA_ERR_NETWORK || !navigator.onLine) return say('film.interrupted');
  return say(isInStudio ? 'film.unreadable_source' : 'film.unreadable');
}
