/*
 * Keeps the scenery's list of notices: each gets a number on entry, and a timer takes it out again
 * by that number.
 */
import type { ChangeToast } from '../story/variables.ts';
import type { Scenery } from './scenery.ts';

const MESSAGE_MS = 2500;

/** Short notices to the viewer. Each disappears after its own time. */
export class Toasts {
  readonly #scenery: Scenery;
  #count = 0;

  constructor(scenery: Scenery) {
    this.#scenery = scenery;
  }

  show(toast: ChangeToast): void {
    const id = ++this.#count;
    this.#scenery.toasts = [...this.#scenery.toasts, { ...toast, id }];
    setTimeout(() => {
      // Filters the list as it is now, since other notices may have come or gone meanwhile.
      this.#scenery.toasts = this.#scenery.toasts.filter((one) => one.id !== id);
    }, toast.durationMs);
  }

  say(text: string, durationMs = MESSAGE_MS): void {
    this.show({ text, iconAssetId: '', side: 'left', durationMs });
  }
}
