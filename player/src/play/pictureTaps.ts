const HOLD_MS = 500;
const DOUBLE_TAP_MS = 280;

export interface TapHost {
  hasControls(): boolean;
  setControls(isShown: boolean): void;
  onDoubleTap(): void;
  onHold(isHeld: boolean): void;
}

/** Tells a single tap on the picture from a double tap, and both from a held press. */
export class PictureTaps {
  readonly #host: TapHost;
  #press: 'none' | 'first' | 'second' | 'held' = 'none';
  /** Whether the controls were shown at the first press, which decides whether the tap hides or shows them. */
  #hadControls = false;
  #holding: ReturnType<typeof setTimeout> | undefined;
  /** Runs while a second tap would count as a double tap. */
  #waiting: ReturnType<typeof setTimeout> | undefined;

  constructor(host: TapHost) {
    this.#host = host;
  }

  press(): void {
    const isSecond = this.#waiting !== undefined;
    this.cancel();
    this.#press = isSecond ? 'second' : 'first';
    if (!isSecond) this.#hadControls = this.#host.hasControls();
    this.#holding = setTimeout(() => {
      this.#press = 'held';
      this.#host.onHold(true);
    }, HOLD_MS);
  }

  release(): void {
    const press = this.#press;
    this.cancel();
    if (press === 'first') this.#tap();
    if (press !== 'second') return;
    // The first tap has hidden the controls, so they come back.
    if (this.#hadControls) this.#host.setControls(true);
    this.#host.onDoubleTap();
  }

  /** Hides the controls at once, but waits before it shows them: else every double tap would flash them. */
  #tap(): void {
    if (this.#hadControls) this.#host.setControls(false);
    this.#waiting = setTimeout(() => {
      this.#waiting = undefined;
      if (!this.#hadControls) this.#host.setControls(true);
    }, DOUBLE_TAP_MS);
  }

  cancel(): void {
    clearTimeout(this.#holding);
    clearTimeout(this.#waiting);
    this.#waiting = undefined;
    if (this.#press === 'held') this.#host.onHold(false);
    this.#press = 'none';
  }
}
