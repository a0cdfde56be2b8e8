/** Plays a Lottie or PAG file in an element: for stickers, previews and viewers. */
import {
  type AnimationFit,
  type AnimationKind,
  CanvasAnimation,
  fetchAnimation,
  FrameLoop,
} from '#core/drawing/index.ts';
import type { StageAnimatedProps, StagePlayMode, StageSegmentedConfig } from '#schema';
import { errorText } from '#studio/platform/errorText.ts';
import { AssetDiskCache } from './diskCache.ts';

interface AnimationPlayerOptions extends Partial<
  Pick<StageAnimatedProps, 'autoplay' | 'speed' | 'playMode' | 'segmentedConfig' | 'endBehavior' | 'freezeTimeSec'>
> {
  /** A short form for an `endBehavior` of "loop". */
  loop?: boolean;
  fit?: AnimationFit;
  initialWidth?: number;
  initialHeight?: number;
  onLoaded?: () => void;
  onStart?: () => void;
  onComplete?: () => void;
  onLoop?: () => void;
  onError?: (error: string) => void;
}

/** An address, the bytes of a file, or Lottie JSON as an object. */
type AnimationSource = string | ArrayBuffer | object;

/** The width and height of an animation whose host element has no size yet. */
const DEFAULT_SIDE = 300;

/** All animations of the page share one frame request. */
const frames = new FrameLoop();

const endBehaviorOf = (loop: boolean | undefined) => (loop ? 'loop' : 'freeze_last_frame');

abstract class AnimationAdapter {
  protected abstract readonly kind: AnimationKind;
  readonly #options: AnimationPlayerOptions;
  /** The driver reads this object at each step, so speed and looping can change without a restart. */
  readonly #config: Partial<StageAnimatedProps>;
  readonly #animation: CanvasAnimation;
  #host: HTMLElement | undefined;
  #createdCanvas: HTMLCanvasElement | undefined;
  #isDestroyed = false;

  constructor(options: AnimationPlayerOptions = {}) {
    const {
      autoplay,
      speed,
      playMode,
      segmentedConfig,
      freezeTimeSec,
      endBehavior = endBehaviorOf(options.loop),
    } = options;
    this.#options = options;
    this.#config = { autoplay, speed, playMode, segmentedConfig, freezeTimeSec, endBehavior };
    this.#animation = new CanvasAnimation({
      entityId: '',
      config: this.#config,
      loop: frames,
      onLoopCompleted: () => options.onLoop?.(),
      onEnded: () => options.onComplete?.(),
    });
    this.#animation.setFit(options.fit ?? 'contain');
  }

  /** Loads an animation into its host element. Duration and frame count are known once it has loaded. */
  async load(source: AnimationSource, host: HTMLElement, width?: number, height?: number): Promise<void> {
    if (this.#isDestroyed) return;
    this.#release();
    this.#host = host;
    this.#animation.resize(DEFAULT_SIDE, DEFAULT_SIDE);
    this.resize(width ?? this.#options.initialWidth, height ?? this.#options.initialHeight);
    try {
      if (!(await this.#animation.open(this.kind, this.#mount(host), this.#read(source)))) return;
    } catch (error) {
      this.#options.onError?.(errorText(error));
      throw error;
    }
    this.#begin();
    this.#options.onLoaded?.();
  }

  play(): void {
    if (this.isPlaying()) return;
    const { driver, goOn } = this.#animation;
    if (driver.getProgress() >= 1) driver.seekProgress(0);
    driver.play();
    goOn();
    this.#options.onStart?.();
  }

  pause = (): void => this.#animation.driver.pause();

  stop(): void {
    this.#animation.driver.initMode();
    this.pause();
  }

  isPlaying = (): boolean => this.getTotalFrames() > 0 && this.#animation.driver.isCurrentlyPlaying();
  getDuration = (): number => this.#animation.getDuration();
  getTotalFrames = (): number => this.#animation.getTotalFrames();
  getCurrentFrame = (): number => Math.round(this.#animation.driver.getProgress() * this.#lastFrame());

  setProgress = (progress: number): void => this.#animation.driver.seekProgress(progress);
  setFrame = (frame: number): void => this.setProgress(frame / (this.#lastFrame() || Infinity));
  setScaleMode = (fit: AnimationFit): void => this.#animation.setFit(fit);

  setSpeed(speed: number): void {
    if (speed > 0) this.#config.speed = speed;
  }

  setLoop(loop: boolean): void {
    this.#config.endBehavior = endBehaviorOf(loop);
  }

  setSegmentedConfig(segments: StageSegmentedConfig | undefined): void {
    this.#config.segmentedConfig = segments;
  }

  /** Changes the play mode and rewinds the animation. */
  setPlayMode(playMode: StagePlayMode): void {
    this.#config.playMode = playMode;
    if (this.getTotalFrames() > 0) this.#begin();
  }

  /** Resizes the animation, by default to the size of its host element. */
  resize(width = this.#host?.clientWidth ?? 0, height = this.#host?.clientHeight ?? 0): void {
    if (width > 0 && height > 0) this.#animation.resize(width, height);
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#release();
  }

  #lastFrame = () => Math.max(0, this.getTotalFrames() - 1);

  #begin(): void {
    this.#animation.driver.initMode();
    this.#animation.goOn();
    if (this.isPlaying()) this.#options.onStart?.();
  }

  #release(): void {
    this.#animation.close();
    this.#createdCanvas?.remove();
  }

  #mount(host: HTMLElement): HTMLCanvasElement {
    const present = host instanceof HTMLCanvasElement ? host : host.querySelector('canvas');
    if (present) return present;
    this.#createdCanvas = host.appendChild(host.ownerDocument.createElement('canvas'));
    this.#createdCanvas.style.cssText = 'display: block; width: 100%; height: 100%';
    return this.#createdCanvas;
  }

  async #read(source: AnimationSource): Promise<ArrayBuffer> {
    if (source instanceof ArrayBuffer) return source;
    if (typeof source !== 'string') {
      if (this.kind === 'pag') throw new Error('PagPlayerAdapter: 不支持的动效数据类型');
      return new Blob([JSON.stringify(source)]).arrayBuffer();
    }
    // Only files from the web are cached. A project file may be replaced under the same name, and is quick to read.
    const cache = /^https?:/i.test(source) ? AssetDiskCache.getInstance() : undefined;
    const cached = await cache?.get(source);
    if (cached?.byteLength) return cached;
    const pagFailure = (status: number) => `加载 PAG 资源失败 HTTP ${status}`;
    const bytes = await fetchAnimation(source, this.kind === 'pag' ? pagFailure : undefined);
    void cache?.put(source, bytes);
    return bytes;
  }
}

export class DotLottiePlayerAdapter extends AnimationAdapter {
  protected readonly kind = 'lottie';
}

export class PagPlayerAdapter extends AnimationAdapter {
  protected readonly kind = 'pag';
}
