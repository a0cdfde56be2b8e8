import type { BrowserWindow, Reply } from './browserWindow.ts';
import type { Channels, DesktopWindow, Off } from './index.ts';
import type { PageMessage } from './pageMessages.ts';

type Handler = (from: DesktopWindow, ...args: unknown[]) => unknown;
type Listener = (from: DesktopWindow, payload: unknown) => void;

/** The channel on which the page script reports the keys of the application menu. */
export const MENU_CHANNEL = 'menu:key';

/** Routes the pages' messages to their handlers. */
export class PageChannels implements Channels {
  private readonly handlers = new Map<string, Handler>();
  private readonly listeners = new Map<string, Set<Listener>>();

  readonly handle = ((channel: string, handler: Handler) => {
    if (this.handlers.has(channel)) throw new Error(`A handler for '${channel}' is already registered`);
    this.handlers.set(channel, handler);
  }) as Channels['handle'];

  listen(channel: string, listener: Listener): Off {
    const all = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, all.add(listener));
    return () => void all.delete(listener);
  }

  take(window: BrowserWindow, [kind, ...message]: PageMessage, reply: Reply): void {
    if (kind === 'window') window.take(...(message as [string, unknown]));
    else if (kind === 'post') this.tell(window, ...(message as [string, unknown]));
    else if (kind === 'call') void this.answer(window, reply, ...(message as [number, string, unknown[], number[]]));
  }

  private tell(window: BrowserWindow, channel: string, payload: unknown): void {
    for (const listener of this.listeners.get(channel) ?? []) listener(window, payload);
  }

  private async answer(
    window: BrowserWindow,
    reply: Reply,
    id: number,
    channel: string,
    args: unknown[],
    missing: number[],
  ): Promise<void> {
    for (const index of missing) args[index] = undefined;
    try {
      const handler = this.handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      const answer = await handler(window, ...args);
      if (answer instanceof Uint8Array) reply.text(id, answer);
      else reply.message('answer', id, answer);
    } catch (error) {
      reply.message('refusal', id, String(error));
    }
  }
}
