import { computeStageObjectFit } from '#core';
import type { CinematicClip } from '#schema';
import { CinematicEffects } from './cinematicEffects.ts';
import { Film } from './film.ts';
import { showPicture } from './pictureLoads.ts';
import type { FilmPicture, Picture } from './picture.ts';
import type { Screen, ScreenEvents } from './screen.ts';
import { say } from '../shell/texts.ts';

/** How many films are kept: the one on the screen, its copy for loops, and those that may come next. */
const MAX_FILMS = 6;
/** If more films than this are prepared, they free their connections: browsers have only six to a server. */
const MAX_CONNECTED = 3;
/** The old picture stays until the next one is ready. After this time, the screen reports that it is loading. */
const PATIENCE_MS = 800;
/** A film that is this close to the wanted moment plays on from where it is. */
const PLAYS_ON_SEC = 0.12;
const SAME_FRAME_SEC = 0.04;
/** The wait before a pause counts as one from outside: a film may pause before its page learns that it is hidden. */
const OUTSIDE_MS = 250;
/** Changing to another film takes two frames of the page, so a looping slice starts over this much before its end. */
const CHANGE_SEC = 0.033;

/**
 * Shows films without a gap. The films that may come next wait unseen, each at the frame where it will begin, so a
 * change of scene shows a frame that is decoded already.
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
  readonly #resizes = new ResizeObserver(() => this.#fitPictures());

  #picture: Picture = { kind: 'none' };
  #film: Film | undefined;
  /** The film that was asked for last. */
  #coming: Film | undefined;
  #wanted: FilmPicture[] = [];
  #turn = 0;
  /** The `#turn` of the last film that has reached the screen. */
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
    this.#image.addEventListener('load', () => this.#fitPictures());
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
    if (this.#film?.ratio) return this.#film.ratio;
    const { naturalWidth, naturalHeight, hidden } = this.#image;
    return !hidden && naturalHeight ? naturalWidth / naturalHeight : undefined;
  }

  /**
   * Whether the film that was asked for last is on the screen. Until then, events of the film before it don't count.
   */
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
    // A jump has changed the wanted moment meanwhile.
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

  /** Waits for a picture, and reports when that takes a while. */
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

  /**
   * Chooses the video element for a picture: the one on the screen if it is near that moment, else one that was
   * prepared for it, else a spare or a new one.
   */
  #filmFor({ address, from, isStill }: FilmPicture): Film {
    const current = this.#film;
    // If films can't jump, keeps the current one: another copy would show the film's first frame.
    const mustDo = isStill && current?.canSeek === false;
    const isNear = current?.address === address && (mustDo || Math.abs(current.time - from) < PLAYS_ON_SEC);
    if (current && isNear && current.hasPicture) {
      if (isStill) this.#hold(current, from);
      return current;
    }
    return this.#spareFilm(address, from);
  }

  /** Stops the film at the exact moment that the author set, which the player notices a few frames late. */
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
    element.addEventListener('loadedmetadata', () => this.#fitPictures());
    const tell = (isWaiting: boolean) => film === this.#film && this.#isSettled && this.#events.onWaiting(isWaiting);
    element.addEventListener('waiting', () => tell(true));
    // The order of these events differs between browsers, so `canPlayOn` decides whether the film still waits.
    for (const name of ['canplay', 'playing', 'timeupdate'])
      element.addEventListener(name, () => film.canPlayOn && tell(false));
    // A paused film waits for nothing, even if the rest of it never arrives.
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

  /**
   * Reports that something outside the page has paused or resumed the film, such as a call, another app or a media key.
   */
  #followOutside(film: Film): void {
    setTimeout(() => {
      const { paused, ended, error } = film.element;
      if (film !== this.#film || !this.#isSettled || ended || error || paused !== this.#isPlaying) return;
      this.#events.onOutsidePause(paused);
      // If the story is to stand still for another reason, this pauses the film again.
      this.#play();
    }, OUTSIDE_MS);
  }

  /** Loads the film again, after an error or when no more data arrives. */
  #recover(film: Film): void {
    const picture = this.#picture;
    if (this.#isSettled && picture.kind === 'film')
      void this.show(picture.isLoop ? picture : { ...picture, from: film.time });
  }

  async #showImage(picture: Exclude<Picture, FilmPicture>, turn: number): Promise<boolean> {
    if (picture.kind === 'image') {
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
    // A film of another shape would be seen beside the new one.
    before?.element.classList.toggle('is-below', film?.ratio === before.ratio);
    if (before?.isLost) before.drop();
    else before?.pause();
  }

  /** Plays or pauses the film on the screen. Until the next film is ready, the old one stays at its last frame. */
  #play(): void {
    const [film, picture] = [this.#film, this.#picture];
    if (!this.#isPlaying || picture.kind !== 'film') return film?.pause();
    // Playing a film that has ended would start it over, so its end is reported once more instead.
    if (film?.element.ended && !picture.isLoop) return void setTimeout(() => film === this.#film && this.#endFilm());
    this.setVolume(picture.volume);
    film?.play().catch((error: DOMException) => {
      if (error.name === 'NotAllowedError') this.#events.onBlocked();
      // Ignores other errors: the film was paused or replaced meanwhile, or the element reports the error itself.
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
    // The film on the screen will show this still itself.
    if (isStill && this.#film?.address === address) return Promise.resolve();
    const film = this.#spareFilm(address, from);
    const ready = film.prepare(address, from);
    const rest = () => this.#spareFilms.includes(film) && film.rest();
    const isCrowded = new Set(this.#wanted.map((picture) => picture.address)).size > MAX_CONNECTED;
    // A loop plays two copies of its film in turn, so the second one stays connected.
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
    // A film that is still loading has to begin at the new moment. A loop keeps its beginning.
    const picture = this.#picture;
    if (!this.#isSettled && picture.kind === 'film' && !picture.isLoop) this.#picture = { ...picture, from: seconds };
  }

  frame(): void {
    const picture = this.#picture;
    if (!this.#isSettled || picture.kind !== 'film' || !picture.isLoop || !picture.to) return;
    if (this.time >= picture.to - CHANGE_SEC) this.#endFilm();
  }

  #fitPictures(): void {
    const { clientWidth: width, clientHeight: height } = this.element;
    if (!width || !height) return;
    const fitOf = (ratio: number) => computeStageObjectFit(ratio, width / height, height >= width);
    for (const { element } of this.#films) element.style.objectFit = fitOf(element.videoWidth / element.videoHeight);
    const [image, picture] = [this.#image, this.#picture];
    if (picture.kind !== 'image') return;
    image.style.objectFit = picture.fit === 'stage' ? fitOf(image.naturalWidth / image.naturalHeight) : picture.fit;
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

/**
 * Waits for the page's next frame, which takes a busy browser up to a quarter of a second. Hidden pages draw none, so the
 * wait ends then.
 */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, 250);
    requestAnimationFrame(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
