import type { Screen } from '../media/screen.ts';
import type { MusicName, SoundDesk } from '../media/soundDesk.ts';
import type { StoryRunner } from '../story/runner.ts';
import type { Scenery } from './scenery.ts';

/** The rates that the viewer can choose, fastest first. */
export const PLAYBACK_RATES = [2, 1.5, 1.25, 1, 0.8, 0.5] as const;
const [SLOWEST_RATE, FASTEST_RATE] = [0.25, 16];
/** A scene's slice that loops behind a choice plays at this rate, for which its author has cut it. */
const LOOP_PINNED_RATE = 1;
/** The share of the film's and the music's volume that is left in the listening mode "smart". */
const LOWERED_GAIN = 0.2;

interface Level {
  volume: number;
  muted: boolean;
  isPaused: boolean;
}

interface Playing {
  runner: StoryRunner;
  scenery: Scenery;
  screen: Screen;
  sounds: SoundDesk;
  setPaused(isPaused: boolean): void;
}

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));
const fullLevel = (): Level => ({ volume: 1, muted: false, isPaused: false });

/** Applies the rates and volumes that viewer and extensions set, on top of the author's. */
export class MediaControls {
  readonly #playing: Playing;
  readonly #levels = { video: fullLevel(), bgm: fullLevel(), zoneMusic: fullLevel() };
  #isLowered = false;

  readonly video = {
    /** Moves within the scene, but never past a choice. False: the viewer can't move the picture now. */
    seek: (seconds: number): boolean => this.#playing.runner.scrub(seconds),
    play: (): boolean => {
      this.#playing.setPaused(false);
      return this.#playing.runner.isRunning;
    },
    pause: (): void => this.#playing.setPaused(true),
    ...this.#loudness('video'),
  };
  readonly bgm = this.#music('bgm');
  readonly zoneMusic = this.#music('zoneMusic');

  constructor(playing: Playing) {
    this.#playing = playing;
  }

  #loudness(name: MusicName | 'video') {
    return {
      setVolume: (volume: number): void => {
        if (Number.isFinite(volume)) this.#change(name, { volume: within(volume, 0, 1) });
      },
      setMuted: (muted: boolean): void => this.#change(name, { muted }),
    };
  }

  #music(name: MusicName) {
    return {
      play: (): void => this.#change(name, { isPaused: false }),
      pause: (): void => this.#change(name, { isPaused: true }),
      ...this.#loudness(name),
    };
  }

  #change(name: MusicName | 'video', change: Partial<Level>): void {
    Object.assign(this.#levels[name], change);
    this.apply();
  }

  setBgmVolume(volume: number): void {
    this.bgm.setVolume(volume);
  }

  lower(isLowered: boolean): void {
    this.#isLowered = isLowered;
    this.apply();
  }

  // ---- Rates

  get #isLooping(): boolean {
    const { view } = this.#playing.runner;
    return view?.kind === 'interaction' && view.background.kind === 'slice';
  }

  /** Sets the rate that the viewer has chosen. False while a slice loops, and nothing changes then. */
  setUserPlaybackRate(rate: number): boolean {
    if (this.#isLooping || !Number.isFinite(rate)) return false;
    this.#playing.scenery.userRate = within(rate, SLOWEST_RATE, FASTEST_RATE);
    this.apply();
    return true;
  }

  /** A press that is held speeds a running scene up, as far as the author allows it. */
  hold(isHeld: boolean): void {
    const { runner, scenery } = this.#playing;
    scenery.isSpeeding = isHeld && runner.isRunning && scenery.work.snapshot.main.meta.longPressSpeed.enabled;
    this.apply();
  }

  /**
   * Sets the present rate and volumes. Also called after every change of node, since a choice ends a speed-up and may
   * have a fixed rate.
   */
  apply(): void {
    const { runner, scenery, screen, sounds } = this.#playing;
    if (runner.view?.kind !== 'scene' || !runner.isRunning) scenery.isSpeeding = false;
    const heldRate = scenery.isSpeeding ? scenery.work.snapshot.main.meta.longPressSpeed.rate : 0;
    const rate = this.#isLooping ? LOOP_PINNED_RATE : Math.max(scenery.userRate, heldRate);
    scenery.rate = rate;
    const gainOf = ({ volume, muted }: Level) => (muted ? 0 : volume * (this.#isLowered ? LOWERED_GAIN : 1));
    const musicOf = (level: Level) => ({ gain: gainOf(level), isPaused: level.isPaused });
    const { video, bgm, zoneMusic } = this.#levels;
    screen.adjust({ rate, gain: gainOf(video) });
    sounds.adjust({ rate, bgm: musicOf(bgm), zoneMusic: musicOf(zoneMusic) });
  }

  get() {
    const { runner, scenery, screen, sounds } = this.#playing;
    const { view, origin } = runner;
    const scene = runner.graph.find((view?.kind === 'interaction' ? origin?.sceneId : view?.node.id) ?? '');
    const ownFilm = view?.kind === 'interaction' && view.background.kind === 'video' && view.background.videoAssetId;
    const loudnessOf = ({ volume, muted }: Level) => ({ volume, muted });
    const musicOf = (name: MusicName) => ({ ...sounds.describe(name), ...loudnessOf(this.#levels[name]) });
    return {
      bgmVolume: this.#levels.bgm.volume,
      playbackRate: scenery.rate,
      userPlaybackRate: scenery.userRate,
      playbackState: runner.playbackState,
      video: {
        sceneId: scene?.id ?? null,
        assetRef: ownFilm || (scene?.kind === 'scene' && scene.scene.videoAssetId) || null,
        currentTime: screen.time,
        duration: screen.length ?? 0,
        paused: !runner.isRunning,
        ...loudnessOf(this.#levels.video),
      },
      bgm: musicOf('bgm'),
      zoneMusic: musicOf('zoneMusic'),
    };
  }
}
