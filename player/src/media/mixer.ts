/*
 * Plays the story's music on two tracks, one for the zone and one for the node, beside short
 * sounds that run once. Each track or sound takes an element from the shared reserve and gives it
 * back when it is stopped or over. A new track, a new adjustment and a change of the running state
 * all go through `#applyToMusic`, which sets rate and gain and then plays or pauses. Fades don't
 * run on a timer: `frame` must be called with the seconds passed, or the volume stays where it is.
 */
import type { BackgroundMusic, PloqZoneMusic } from '#schema';
import { resumeMixer, setVolume } from './loudness.ts';
import { giveBackSound, takeSoundElement } from './startedElements.ts';
import type { MusicName, SoundAdjustment, SoundDesk } from './soundDesk.ts';

const ZONE_GLIDE_SEC = 0.5;
const AS_AUTHORED = { gain: 1, isPaused: false };

/** A piece of music. Its fades go on only while the story runs. */
class Track {
  readonly element = takeSoundElement();
  readonly assetId: string;
  /** A factor on the author's volume. */
  gain = 1;
  /**
   * The last fraction given to `frame`. Kept so that `frame(0)` from `#applyToMusic` doesn't jump
   * back to full volume during a fade-out.
   */
  #part = 1;
  #volume = 0;
  #target = 0;
  #perSecond = 0;

  constructor(assetId: string, address: string, isLoop: boolean) {
    this.assetId = assetId;
    this.element.crossOrigin = 'anonymous';
    this.element.loop = isLoop;
    this.element.src = address;
  }

  /**
   * Takes 0 to 100 and sets only target and speed; the element hears the change at the next
   * `frame`. From 0 to 80 in 2 seconds gives 0.4 per second, so a frame of 0.5 seconds adds 0.2.
   */
  glide(percent: number, seconds: number): void {
    // The same target again must not change the speed of a fade that is under way.
    if (this.#target === percent / 100) return;
    this.#target = percent / 100;
    if (seconds <= 0) this.#volume = this.#target;
    this.#perSecond = seconds > 0 ? Math.abs(this.#target - this.#volume) / seconds : 0;
  }

  /** Moves the volume towards its target. While the music fades out, `part` is the fraction that is left. */
  frame(passed: number, part = this.#part): void {
    this.#part = part;
    const step = this.#perSecond * passed;
    const rest = this.#target - this.#volume;
    // Lands exactly on the target when the step would pass it: from 0.75 towards 0.8, a step of
    // 0.2 gives 0.8. The sign lets the same line fade up and down.
    this.#volume = Math.abs(rest) <= step ? this.#target : this.#volume + Math.sign(rest) * step;
    setVolume(this.element, this.#volume * part * this.gain);
  }

  /**
   * The track must not be used after this, because its element may soon play something else.
   */
  stop(): void {
    giveBackSound(this.element);
  }
}

export class Mixer implements SoundDesk {
  readonly #addressOf: (assetId: string) => string;
  readonly #onWarning: (message: string) => void;
  readonly #sounds = new Set<HTMLAudioElement>();
  /**
   * The settings stay beside the track, since `frame` needs the fade-out time and `#applyToMusic`
   * the choice about the rate.
   */
  #zone: { track: Track; music: PloqZoneMusic } | undefined;
  #node: Track | undefined;
  #isRunning = false;
  #adjustment: SoundAdjustment = { rate: 1, bgm: AS_AUTHORED, zoneMusic: AS_AUTHORED };

  constructor(addressOf: (assetId: string) => string, onWarning: (message: string) => void) {
    this.#addressOf = addressOf;
    this.#onWarning = onWarning;
  }

  enterZone(music: PloqZoneMusic | undefined): void {
    if (music && music.audioAssetId === this.#zone?.track.assetId) {
      this.#zone.track.glide(music.volume, ZONE_GLIDE_SEC);
      this.#zone.music = music;
      return this.#applyToMusic();
    }
    this.leaveZone();
    // An empty asset id gives no track, so the zone stays silent.
    const track = music && this.#start(music.audioAssetId, true);
    if (!track) return;
    track.glide(music.volume, music.fadeInSec);
    this.#zone = { track, music };
    this.#applyToMusic();
  }

  leaveZone(): void {
    this.#zone?.track.stop();
    this.#zone = undefined;
  }

  setNodeMusic(music: BackgroundMusic | undefined): void {
    // Without the first check, no track and no music would count as the same piece, as both ids
    // are undefined.
    if (this.#node && this.#node.assetId === music?.audioAssetId) {
      this.#node.element.loop = music.loop;
      return this.#node.glide(music.volume, ZONE_GLIDE_SEC);
    }
    this.#node?.stop();
    this.#node = music && this.#start(music.audioAssetId, music.loop);
    // Node music has no fade-in. Zero seconds jumps to its volume, which `#applyToMusic` then
    // passes to the element.
    this.#node?.glide(music?.volume ?? 0, 0);
    this.#applyToMusic();
  }

  /**
   * Only prepares the track; `#applyToMusic` makes it play.
   */
  #start(assetId: string, isLoop: boolean): Track | undefined {
    if (!assetId) return undefined;
    const track = new Track(assetId, this.#addressOf(assetId), isLoop);
    track.element.onerror = () => this.#onWarning(`音乐无法播放：${assetId}`);
    return track;
  }

  #trackOf(name: MusicName): Track | undefined {
    return name === 'bgm' ? this.#node : this.#zone?.track;
  }

  adjust(adjustment: SoundAdjustment): void {
    this.#adjustment = adjustment;
    this.#applyToMusic();
  }

  #applyToMusic(): void {
    const zone = this.#zone;
    if (zone) zone.track.element.playbackRate = zone.music.followPlaybackRate ? this.#adjustment.rate : 1;
    for (const name of ['bgm', 'zoneMusic'] as const) {
      const track = this.#trackOf(name);
      if (!track) continue;
      track.gain = this.#adjustment[name].gain;
      // Zero seconds move no fade, but the new gain is heard at once.
      track.frame(0);
      this.#run(track.element, this.describe(name).playing);
    }
  }

  describe(name: MusicName): { assetRef: string | null; playing: boolean } {
    const track = this.#trackOf(name);
    // A piece without a loop that has ended must not count as playing. Otherwise the next
    // adjustment would start it over.
    const playing = track !== undefined && !track.element.ended && this.#isRunning && !this.#adjustment[name].isPaused;
    return { assetRef: track?.assetId ?? null, playing };
  }

  preload(assetIds: readonly string[]): void {
    for (const src of assetIds.map(this.#addressOf).filter(Boolean)) {
      Object.assign(new Audio(), { crossOrigin: 'anonymous', preload: 'auto', src });
    }
  }

  playOnce(assetId: string, volume = 1): void {
    const address = this.#addressOf(assetId);
    if (!address) return this.#onWarning(`找不到音效：${assetId}`);
    const sound = takeSoundElement();
    sound.crossOrigin = 'anonymous';
    sound.loop = false;
    sound.src = address;
    setVolume(sound, volume);
    this.#sounds.add(sound);
    sound.onended = () => this.#forget(sound);
    sound.onerror = () => {
      this.#forget(sound);
      this.#onWarning(`音效无法播放：${assetId}`);
    };
    this.#run(sound, true);
  }

  #forget(sound: HTMLAudioElement): void {
    this.#sounds.delete(sound);
    giveBackSound(sound);
  }

  setRunning(isRunning: boolean): void {
    if (this.#isRunning === isRunning) return;
    this.#isRunning = isRunning;
    this.#applyToMusic();
    // Sounds that are over have left the set already, so none of them starts again here.
    for (const sound of this.#sounds) this.#run(sound, isRunning);
  }

  /**
   * Plays or pauses a sound. A refused start needs no handling: the next tap starts what has `autoplay`, and the element
   * reports errors.
   */
  #run(element: HTMLAudioElement, isOn: boolean): void {
    element.autoplay = isOn;
    if (!isOn) return element.pause();
    resumeMixer();
    element.play().catch(() => undefined);
  }

  frame(passed: number, untilZoneEnds = Infinity): void {
    if (this.#zone) {
      const { track, music } = this.#zone;
      // With a fade-out of 4 seconds and 1 second left, a quarter of the volume remains. A
      // fade-out of 0 is kept out of the division.
      track.frame(passed, music.fadeOutSec > 0 ? Math.min(1, untilZoneEnds / music.fadeOutSec) : 1);
    }
    this.#node?.frame(passed);
  }

  clear(): void {
    this.leaveZone();
    this.setNodeMusic(undefined);
    for (const sound of this.#sounds) this.#forget(sound);
    // Nothing is left to pause, so the field is set directly. The next `setRunning(true)` then
    // counts as a change.
    this.#isRunning = false;
  }
}
