/*
 * Turns one-way messages to a window's page into promises. Each call gets a random id and is kept
 * in a map under it; the message leaves once the page is ready, and the reply, which comes back on
 * one channel shared by all calls, is matched by that id. A reply, a timeout, a lost page or
 * window and a shutdown all end a call through the same `settle` function, which also removes the
 * map entry, the timer and the window listeners.
 */
import { randomUUID } from 'node:crypto';
import type { Events } from '../bridge/channels.ts';
import type { Channels, DesktopWindow, EventArguments } from '../runtime/index.ts';
import type { StudioWindows } from '../windows.ts';

export type McpChannel = Extract<keyof Events, `vts:mcp-${string}`>;
export type McpRequest<Channel extends McpChannel> = Omit<Events[Channel], 'callId'>;

const NO_WINDOW = 'Studio 渲染窗口不可用或已销毁';
const PAGE_LEFT = 'Studio 页面在应答前重新载入或关闭。操作仍可能已经生效：请先用读取类工具核对';

/**
 * Carries the page's own error code along with the message, so that the server can put it in its
 * answer.
 */
export class PageCallError extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

interface PageReply {
  callId?: string;
  success?: boolean;
  data?: unknown;
  error?: string;
  code?: string;
}

interface PendingCall {
  window: DesktopWindow;
  settle: (reply: PageReply) => void;
}

/** Hands requests to a window's page, and waits for its replies. */
export class PageCalls {
  readonly #pending = new Map<string, PendingCall>();

  constructor(
    channels: Channels,
    private readonly windows: Pick<StudioWindows, 'whenReady'>,
  ) {
    channels.listen('vts:mcp-response', (from, payload) => {
      const reply = (payload ?? {}) as PageReply;
      const call = this.#pending.get(reply.callId ?? '');
      // A reply counts only if it comes from the window that was asked. One that arrives after its
      // call has ended finds no entry and is dropped.
      if (call?.window === from) call.settle(reply);
    });
  }

  invokeRenderer<Channel extends McpChannel>(
    window: DesktopWindow | null,
    channel: Channel,
    request: McpRequest<Channel>,
    timeoutMs: number,
  ): Promise<unknown> {
    if (!window?.hasPage) return Promise.reject(new Error(NO_WINDOW));
    const callId = randomUUID();
    return new Promise((resolve, reject) => {
      const settle = ({ success, data, error, code }: PageReply) => {
        this.#pending.delete(callId);
        clearTimeout(timer);
        for (const stop of listening) stop();
        if (success) resolve(data);
        else reject(new PageCallError(error || 'Renderer IPC execution failed', code));
      };
      const timer = setTimeout(() => settle({ error: `调用渲染进程超时 (${timeoutMs}ms): ${channel}` }), timeoutMs);
      const giveUp = () => settle({ error: NO_WINDOW });
      const listening = [window.on('closed', giveUp), window.on('page-gone', giveUp)];
      this.#pending.set(callId, { window, settle });
      this.windows.whenReady(window, () => {
        const payload = [{ ...request, callId }] as unknown as EventArguments<Events[Channel]>;
        // The page may become ready only after the call has timed out or failed. Sending then
        // would start work whose caller has already been told of a failure.
        if (!this.#pending.has(callId)) return;
        // Listened to only from here on: before the request is sent, a reload loses nothing, but
        // afterwards the page may have acted on it already.
        listening.push(window.on('page-left', () => settle({ error: PAGE_LEFT })));
        window.send(channel, ...payload);
      });
    });
  }

  failAll(error: string): void {
    // `settle` deletes its entry during this loop, which a Map's iterator allows.
    for (const call of this.#pending.values()) call.settle({ error });
  }
}
