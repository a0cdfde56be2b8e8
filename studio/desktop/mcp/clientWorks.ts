/** A model may ask for many calls at once: those that come so soon after the first were meant for the same work. */
const SAME_THOUGHT_MS = 1500;

/** The work that each outside client is at, by the id that its server script gives itself. */
export class ClientWorks {
  readonly #known = new Map<string, { projectRoot: string | null; changedAt: number }>();

  /** The client has been told which work is open. */
  tell(client: string, projectRoot: string | null): void {
    this.#known.set(client, { projectRoot, changedAt: -Infinity });
  }

  /** Whether the client still means another work. */
  isMistaken(client: string, projectRoot: string | null): boolean {
    const known = this.#known.get(client);
    if (!known?.projectRoot) this.tell(client, projectRoot);
    else if (known.projectRoot !== projectRoot) this.#known.set(client, { projectRoot, changedAt: Date.now() });
    return Date.now() - this.#known.get(client)!.changedAt < SAME_THOUGHT_MS;
  }
}
