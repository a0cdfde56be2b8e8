import { isInStudio } from '../shell/studioMode.ts';
import { say } from '../shell/texts.ts';

const RETRY_DELAYS_MS = [300, 1500];
/** So long without a single byte, and the film counts as dead. */
const SILENCE_MS = 15_000;
const HAVE_PICTURE = 2;
const SAME_FRAME_SEC = 0.02;
const PROGRESS_EVENTS = ['loadeddata', 'seeked', 'canplay', 'progress', 'error'] as const;

/** One video element, which holds a film at a moment and can go on from there at once. */
export class Film {
  readonly element = document.createElement('video');
  address = '';
  /** The moment at which the film waits, prepared; undefined once it has played. */
  #heldAt: number | undefined;
  #ready: Promise<void> = Promise.resolve();

  constructor() {
    // Without this attribute, sound that passes through the page's own mixer is silent.
    this.element.crossOrigin = 'anonymous';
    this.element.preload = 'auto';
    this.element.playsInline = true;
    this.element.disablePictureInPicture = true;
  }

  get time(): number {
    return this.element.currentTime;
  }

  get hasPicture(): boolean {
    const { readyState, seeking, error } = this.element;
    return readyState >= HAVE_PICTURE && !seeking && !error;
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

  /** Fulfilled once the frame of that moment can be shown; rejected when the film cannot be played. */
  prepare(address: string, at: number): Promise<void> {
    if (this.holds(address, at)) return this.#ready;
    this.#heldAt = at;
    const ready = this.#load(address, at);
    this.#ready = ready;
    // The caller that shows the film gets the rejection; a failed preload is retried when the film is shown.
    ready.catch(() => {
      if (this.#ready === ready) this.#heldAt = undefined;
    });
    return ready;
  }

  async #load(address: string, at: number): Promise<void> {
    const { element } = this;
    if (!address) throw new Error(say('film.missing'));
    if (this.address !== address || element.error) {
      this.address = address;
      element.src = address;
    }
    for (const delay of [...RETRY_DELAYS_MS, undefined]) {
      if (Math.abs(element.currentTime - at) > SAME_FRAME_SEC) element.currentTime = at;
      try {
        return await untilPicture(element);
      } catch (error) {
        if (delay === undefined) throw error;
        await new Promise((resolve) => setTimeout(resolve, delay));
        if (this.address !== address) return;
        element.src = address;
      }
    }
  }

  adjust(volume: number, rate: number): void {
    this.element.volume = Math.min(1, Math.max(0, volume));
    this.element.playbackRate = rate;
  }

  async play(): Promise<void> {
    this.#heldAt = undefined;
    await this.element.play();
  }

  pause(): void {
    this.element.pause();
  }

  seek(seconds: number): void {
    this.#heldAt = undefined;
    this.element.currentTime = seconds;
  }

  release(): void {
    this.address = '';
    this.#heldAt = undefined;
    this.element.removeAttribute('src');
    this.element.load();
    this.element.remove();
  }
}

function untilPicture(element: HTMLVideoElement): Promise<void> {
  return new Promise((resolve, reject) => {
    let silence: ReturnType<typeof setTimeout>;
    const settle = (answer: () => void) => {
      clearTimeout(silence);
      for (const name of PROGRESS_EVENTS) element.removeEventListener(name, look);
      answer();
    };
    const look = () => {
      const { error, readyState, seeking } = element;
      if (error) return settle(() => reject(new Error(describeError(error))));
      if (readyState >= HAVE_PICTURE && !seeking) return settle(resolve);
      clearTimeout(silence);
      silence = setTimeout(() => settle(() => reject(new Error(say('film.stalled')))), SILENCE_MS);
    };
    for (const name of PROGRESS_EVENTS) element.addEventListener(name, look);
    look();
  });
}

function describeError({ code, message }: MediaError): string {
  // The browser's own words are nothing for viewers.
  if (message) console.warn('[player] 视频错误:', message);
  if (code === MediaError.MEDIA_ERR_NETWORK || !navigator.onLine) return say('film.interrupted');
  return say(isInStudio ? 'film.unreadable_source' : 'film.unreadable');
}
