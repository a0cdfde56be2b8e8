import { StageAnimationDriver, type StageAnimationDriverOptions } from '#core';
import type { FrameLoop } from './frameLoop.ts';
import { type AnimationFit, type AnimationKind, type FramePlayer, importPlayer } from './players.ts';

export interface CanvasAnimationOptions extends Omit<StageAnimationDriverOptions, 'player' | 'externallyDriven'> {
  loop: FrameLoop;
  /** Whether the stage stands still. The animation then stops until `goOn` is called. */
  isHeld?: () => boolean;
}

/** An animation on a canvas. The driver picks each frame, so studio and player show the same. */
export class CanvasAnimation {
  readonly driver: StageAnimationDriver;
  readonly #options: CanvasAnimationOptions;
  #canvas: HTMLCanvasElement | undefined;
  #player: FramePlayer | undefined;
  #opening = 0;
  #size = { width: 1, height: 1 };
  #fit: AnimationFit = 'contain';

  constructor(options: CanvasAnimationOptions) {
    this.#options = options;
    this.driver = new StageAnimationDriver({ ...options, externallyDriven: true });
  }

  /** Duration and number of frames are 0 while no animation is open. */
  getDuration = (): number => this.#player?.getDuration() ?? 0;
  getTotalFrames = (): number => this.#player?.getTotalFrames() ?? 0;

  /** Loads and shows an animation. Returns false if it was closed meanwhile. */
  async open(kind: AnimationKind, canvas: HTMLCanvasElement, bytes: Promise<ArrayBuffer>): Promise<boolean> {
    this.close();
    const mine = this.#opening;
    try {
      // The player is imported last: a game's `bytes` arrive only once it has loaded, after all retries.
      const data = await bytes;
      const { open } = await importPlayer(kind);
      if (mine !== this.#opening) return false;
      this.#canvas = canvas;
      this.#fitCanvas();
      const player = await open(canvas, data);
      if (mine !== this.#opening) {
        player.destroy();
        return false;
      }
      this.#player = player;
    } catch (error) {
      if (mine !== this.#opening) return false;
      throw error;
    }
    this.#player.setFit(this.#fit);
    this.#redraw();
    this.driver.setPlayer(this.#player);
    return true;
  }

  close(): void {
    this.#opening++;
    this.#options.loop.stop(this.#step);
    this.driver.setPlayer(undefined);
    this.#player?.destroy();
    this.#player = undefined;
  }

  /** Asks for frames while the driver plays. Call it after anything that may have started the driver. */
  goOn = (): void => {
    if (this.driver.isCurrentlyPlaying()) this.#options.loop.run(this.#step);
  };

  setFit(fit: AnimationFit): void {
    this.#fit = fit;
    this.#player?.setFit(fit);
    this.#redraw();
  }

  /** Sets the size of the drawing, in CSS pixels. */
  resize(width: number, height: number): void {
    if (width === this.#size.width && height === this.#size.height) return;
    this.#size = { width, height };
    this.#redraw();
  }

  readonly #step = (deltaSec: number): boolean => {
    if (!this.#player || this.#options.isHeld?.()) return false;
    this.driver.tick(deltaSec);
    return this.driver.isCurrentlyPlaying();
  };

  #redraw(): void {
    if (!this.#player) return;
    this.#fitCanvas();
    this.#player.resize();
    this.#player.setProgress(this.driver.getProgress());
  }

  /** Gives the canvas at least two dots for each pixel, so that fine lines stay fine. */
  #fitCanvas(): void {
    const density = Math.max(2, devicePixelRatio);
    for (const side of ['width', 'height'] as const) {
      const dots = Math.max(1, Math.round(this.#size[side] * density));
      if (this.#canvas![side] !== dots) this.#canvas![side] = dots;
    }
  }
}
