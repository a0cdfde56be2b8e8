import { computeStageObjectFit } from '#core';
import type { CinematicClip } from '#schema';
import { CinematicEffects } from './cinematicEffects.ts';
import { Film } from './film.ts';
import { showPicture } from './pictureLoads.ts';
import type { FilmPicture, Picture } from './picture.ts';
import type { Screen, ScreenEvents } from './screen.ts';
import { say } from '../shell/texts.ts';

/** Room for the film on the screen, its double for loops, and the films that one step can lead to. */
const MAX_FILMS = 6;
/** So many films may keep a connection while they wait. Music and all other files need some too. */
const MAX_CONNECTED = 3;
/** The old picture stands until the next one is there; after this time the player is told that it takes a while. */
const PATIENCE_MS = 800;
/** A film that has run past the wanted moment by no more than this plays on from where it is. */
const PLAYS_ON_SEC = 0.12;
const SAME_FRAME_SEC = 0.04;
/** A page that is put away may hear of the pause before it hears that it is hidden. */
const OUTSIDE_MS = 250;
/** Two frames of the page, after which another film is on the screen. */
const CHANGE_SEC = 0.033;

/**
 * Films lie over each other, each at the moment at which it will be needed; only the one that is on can be seen and heard. A
 * change of scene therefore shows a frame that is decoded already.
 */
export class FilmScreen implements Screen {
  readonly element = document.createElement('div');
  readonly #image = document.createElement('img');
  readonly #blindNote = Object.assign(document.createElement('p'), {
    className: 'film-screen-note',
    hidden: true,
    textContent: say('film.blind'),
  });
  readonly #films: Film[] = [];
  readonly #events: ScreenEvents;
  readonly #effects: CinematicEffects;
  readonly #resizes = new ResizeObserver(() => this.#fitFilms());

  #picture: Picture = { kind: 'none' };
  #film: Film | undefined;
  /** The film that was asked for and is not on the screen yet. */
  #coming: Film | undefined;
  #wanted: FilmPicture[] = [];
  #turn = 0;
  /** The number of the last change that is over. */
  #settledTurn = 0;
  #isRunning = false;
  /** The author's volume for the film on the screen. */
  #volume = 1;
  #playing = { rate: 1, gain: 1 };

  constructor(events: ScreenEvents) {
    this.#events = events;
    this.element.className = 'film-screen';
    const pictures = document.createElement('div');
    pictures.className = 'film-screen-pictures';
    this.#image.crossOrigin = 'anonymous';
    this.#image.hidden = true;
    pictures.append(this.#image);
    this.element.append(pictures, this.#blindNote);
    this.#effects = new CinematicEffects(pictures, this.element);
    this.#resizes.observe(this.element);
  }

  get time(): number {
    if (this.#isSettled) return this.#film?.time ?? 0;
    return this.#picture.kind === 'film' ? this.#picture.from : 0;
  }

  get length(): number | undefined {
    const length = this.#film?.element.duration;
    return length !== undefined && Number.isFinite(length) ? length : undefined;
  }

  get ratio(): number | undefined {
    const { videoWidth: width, videoHeight: height } = this.#film?.element ?? { videoWidth: 0, videoHeight: 0 };
    if (width && height) return width / height;
    const { naturalWidth, naturalHeight, hidden } = this.#image;
    return !hidden && naturalHeight ? naturalWidth / naturalHeight : undefined;
  }

  /** Whether the picture that was asked for last is on the screen. Until then, events of the film before it don't count. */
  get #isSettled(): boolean {
    return this.#settledTurn === this.#turn;
  }

  async show(picture: Picture): Promise<boolean> {
    const turn = ++this.#turn;
    this.#picture = picture;
    if (picture.kind !== 'film') return this.#showImage(picture, turn);
    const film = this.#filmFor(picture);
    this.#coming = film;
    const playsOn = film === this.#film && (!picture.isStill || !film.canSeek);
    const isFresh = !playsOn && !(film.holds(picture.address, picture.from) && film.hasPicture);
    if (isFresh) this.#film?.pause();
    const ready = playsOn ? Promise.resolve() : film.prepare(picture.address, picture.from);
    try {
      await this.#await(ready, turn);
    } catch (error) {
      if (turn === this.#turn) this.#events.onFailure((error as Error).message);
      return false;
    }
    if (turn !== this.#turn) return false;
    if (film !== this.#film) {
      film.element.classList.add('is-coming');
      await nextFrame();
      await nextFrame();
      film.element.classList.remove('is-coming');
      if (turn !== this.#turn) return false;
    }
    // Sought meanwhile.
    if (picture !== this.#picture) {
      this.#coming = undefined;
      return this.show(this.#picture);
    }
    this.#settledTurn = turn;
    this.#put(film);
    this.#play();
    if (picture.isLoop) void this.#prepareFilm(picture);
    return true;
  }

  /** Tells the player when the picture that comes takes a while. */
  async #await(picture: Promise<void>, turn: number): Promise<void> {
    const tell = (isWaiting: boolean) => turn === this.#turn && this.#events.onWaiting(isWaiting);
    const impatience = setTimeout(tell, PATIENCE_MS, true);
    try {
      await picture;
    } finally {
      clearTimeout(impatience);
      tell(false);
    }
  }

  /** The film that is on plays on where the moment fits; else one that is ready, or the one least likely to be needed. */
  #filmFor({ address, from, isStill }: FilmPicture): Film {
    const current = this.#film;
    // Where films can't jump, a later frame of the current film is nearer to the wanted one than the first frame of
    // another copy.
    const mustDo = isStill && current?.canSeek === false;
    const isNear = current?.address === address && (mustDo || Math.abs(current.time - from) < PLAYS_ON_SEC);
    if (current && isNear && current.hasPicture) {
      if (isStill) this.#hold(current, from);
      return current;
    }
    return this.#spareFilm(address, from);
  }

  /** Holds the film at the moment that the author set, not at the later frame on which the player noticed it. */
  #hold(film: Film, at: number): void {
    film.pause();
    if (film.canSeek && Math.abs(film.time - at) > SAME_FRAME_SEC) film.seek(at);
  }

  get #spareFilms(): Film[] {
    return this.#films.filter((film) => film !== this.#film && film !== this.#coming);
  }

  get #freeFilms(): Film[] {
    return this.#spareFilms.filter(
      (film) => !this.#wanted.some((picture) => film.holds(picture.address, picture.from)),
    );
  }

  #spareFilm(address: string, at: number): Film {
    const spare = this.#spareFilms;
    const free = this.#freeFilms;
    return (
      spare.find((film) => film.holds(address, at)) ??
      free.find((film) => film.address === address) ??
      (this.#films.length < MAX_FILMS ? this.#addFilm() : (free[0] ?? spare[0]!))
    );
  }

  #addFilm(): Film {
    const film = new Film();
    const { element } = film;
    element.classList.add('is-waiting');
    for (const name of ['play', 'pause']) element.addEventListener(name, () => this.#followOutside(film));
    element.addEventListener('ended', () => film === this.#film && this.#endFilm());
    element.addEventListener('loadedmetadata', () => this.#fitFilms());
    const tell = (isWaiting: boolean) => film === this.#film && this.#isSettled && this.#events.onWaiting(isWaiting);
    element.addEventListener('waiting', () => tell(true));
    // Safari may say that a film waits after it has said that it plays; Chrome tells its time once more while it waits.
    for (const name of ['canplay', 'playing', 'timeupdate'])
      element.addEventListener(name, () => film.canPlayOn && tell(false));
    // As at an ending, where nothing more of the film may come.
    element.addEventListener('pause', () => tell(false));
    element.addEventListener('error', () => film === this.#film && film.address && this.#recover(film));
    film.watchForStall(() => film === this.#film && this.#recover(film));
    this.#films.push(film);
    this.#image.before(element);
    return film;
  }

  /** Whether the film on the screen is to run now. */
  get #isPlaying(): boolean {
    return this.#isRunning && this.#isSettled && this.#picture.kind === 'film' && !this.#picture.isStill;
  }

  /** Calls, other apps, headphones and media keys pause a film and may let it go on, with the page still in view. */
  #followOutside(film: Film): void {
    setTimeout(() => {
      const { paused, ended, error } = film.element;
      if (film !== this.#film || !this.#isSettled || ended || error || paused !== this.#isPlaying) return;
      this.#events.onOutsidePause(paused);
      // The story may have another reason to stand still.
      this.#play();
    }, OUTSIDE_MS);
  }

  /** The connection broke, nothing more arrives, or a part of the film cannot be read: once more from the same moment. */
  #recover(film: Film): void {
    const picture = this.#picture;
    if (this.#isSettled && picture.kind === 'film')
      void this.show(picture.isLoop ? picture : { ...picture, from: film.time });
  }

  async #showImage(picture: Exclude<Picture, FilmPicture>, turn: number): Promise<boolean> {
    if (picture.kind === 'image') {
      this.#image.style.objectFit = picture.fit;
      try {
        await this.#await(showPicture(this.#image, picture.address), turn);
      } catch {
        if (turn === this.#turn) this.#events.onWarning(`封面无法显示：${picture.address}`);
      }
      if (turn !== this.#turn) return false;
    }
    this.#events.onWaiting(false);
    this.#put(undefined);
    this.#image.hidden = picture.kind === 'none';
    return true;
  }

  #put(film: Film | undefined): void {
    const before = this.#film;
    if (film === before && film) return;
    film?.element.classList.remove('is-waiting');
    this.#image.hidden = true;
    this.#film = film;
    this.#blindNote.hidden = !film?.isBlind;
    if (film?.isBlind) this.#events.onWarning(`${say('film.blind')}：${film.address}`);
    before?.element.classList.add('is-waiting');
    if (before?.isLost) before.drop();
    else before?.pause();
  }

  /** Until the next film is there, the one before it stands at its last frame. */
  #play(): void {
    const [film, picture] = [this.#film, this.#picture];
    if (!this.#isPlaying || picture.kind !== 'film') return film?.pause();
    // Playing on from the very end would begin anew.
    if (film?.element.ended && !picture.isLoop) return void setTimeout(() => film === this.#film && this.#endFilm());
    this.setVolume(picture.volume);
    film?.play().catch((error: DOMException) => {
      if (error.name === 'NotAllowedError') this.#events.onBlocked();
      // Other refusals mean that the film was paused or replaced meanwhile, or come again as the element's own error.
    });
  }

  #endFilm(): void {
    const picture = this.#picture;
    if (!this.#isSettled) return;
    this.#events.onFilmEnd();
    if (picture === this.#picture && picture.kind === 'film' && picture.isLoop) this.#startOver(picture);
  }

  #startOver(picture: FilmPicture): void {
    const double = this.#films.find((film) => film !== this.#film && film.holds(picture.address, picture.from));
    const isShort = picture.to !== undefined && picture.to - picture.from < 2 * PLAYS_ON_SEC;
    if (double?.hasPicture && !isShort) {
      void this.show(picture);
    } else {
      this.#film?.seek(picture.from);
      this.#play();
    }
  }

  async prepare(pictures: readonly Picture[]): Promise<void> {
    for (const { address } of pictures.filter((picture) => picture.kind === 'image'))
      showPicture(Object.assign(new Image(), { crossOrigin: 'anonymous' }), address).catch(() => undefined);
    const current = this.#picture.kind === 'film' && this.#picture.isLoop ? [this.#picture] : [];
    const films = pictures.filter((picture) => picture.kind === 'film' && picture.address) as FilmPicture[];
    this.#wanted = [...current, ...films].slice(0, MAX_FILMS - 1);
    const [first] = this.#wanted.map((picture) => this.#prepareFilm(picture));
    for (const film of this.#freeFilms) film.rest();
    await first;
  }

  #prepareFilm({ address, from, isStill }: FilmPicture): Promise<void> {
    // The film that is on stands where its still will be.
    if (isStill && this.#film?.address === address) return Promise.resolve();
    const film = this.#spareFilm(address, from);
    const ready = film.prepare(address, from);
    const rest = () => this.#spareFilms.includes(film) && film.rest();
    const isCrowded = new Set(this.#wanted.map((picture) => picture.address)).size > MAX_CONNECTED;
    // The double of a loop has to be ready for each round.
    if (isCrowded && address !== this.#film?.address) ready.then(rest, () => undefined);
    return ready;
  }

  setRunning(isRunning: boolean): void {
    if (this.#isRunning === isRunning) return;
    this.#isRunning = isRunning;
    this.#play();
  }

  setVolume(volume: number): void {
    this.#volume = volume;
    this.#film?.adjust(volume * this.#playing.gain, this.#playing.rate);
  }

  adjust(playing: { rate: number; gain: number }): void {
    this.#playing = playing;
    this.setVolume(this.#volume);
  }

  seek(seconds: number): void {
    this.#film?.seek(seconds);
    // A film that is still to come, as behind a broken line, is wanted at another moment now. A loop keeps its beginning.
    const picture = this.#picture;
    if (!this.#isSettled && picture.kind === 'film' && !picture.isLoop) this.#picture = { ...picture, from: seconds };
  }

  frame(): void {
    const picture = this.#picture;
    if (!this.#isSettled || picture.kind !== 'film' || !picture.isLoop || !picture.to) return;
    if (this.time >= picture.to - CHANGE_SEC) this.#endFilm();
  }

  #fitFilms(): void {
    const { clientWidth: width, clientHeight: height } = this.element;
    if (!width || !height) return;
    for (const { element } of this.#films) {
      const ratio = element.videoWidth / element.videoHeight;
      element.style.objectFit = computeStageObjectFit(ratio, width / height, height >= width);
    }
  }

  playEffect(clip: CinematicClip): void {
    this.#effects.play(clip);
  }

  holdEffect(clip: CinematicClip | undefined): void {
    this.#effects.hold(clip);
  }

  clear(): void {
    this.#turn++;
    this.#isRunning = false;
    this.#picture = { kind: 'none' };
    this.#film = undefined;
    this.#coming = undefined;
    this.#wanted = [];
    this.#image.hidden = true;
    this.#blindNote.hidden = true;
    this.#effects.hold(undefined);
    for (const film of this.#films.splice(0)) film.release();
  }
}

/** Hidden pages draw no frames, and nobody sees what changes there. */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, 50);
    requestAnimationFrame(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
