export interface SteeringItem {
  id: string;
  content: string;
}

let sequence = 0;

/** Holds messages that arrive while a task runs. The loop adds them to the history before a later model call. */
export class InputQueue {
  readonly #items = new Map<string, SteeringItem>();

  get size(): number {
    return this.#items.size;
  }

  enqueue(text: string): string | null {
    const content = text.trim();
    if (!content) return null;
    const id = `steer_${Date.now().toString(36)}_${++sequence}`;
    this.#items.set(id, { id, content });
    return id;
  }

  drain(): SteeringItem[] {
    const items = [...this.#items.values()];
    this.#items.clear();
    return items;
  }

  remove(id: string): boolean {
    return this.#items.delete(id);
  }
}
