/*
 * Wraps the page's console functions and listens for uncaught errors, so that each call is still
 * written here and then posted to the studio. Values pass through describe() first, which turns
 * them into short, plain data.
 */
import { PLAYER_CONSOLE_SOURCE, type PlayerConsoleMessage } from '#core';
import type { StudioLink } from './studioLink.ts';

const LEVELS = ['log', 'info', 'warn', 'error', 'debug'] as const;
const MAX_TEXT = 20_000;

/** Sends this page's console output and uncaught errors to the studio. */
export function relayConsole(studio: Pick<StudioLink, 'post'>, page: Window & { console: Console }): void {
  const send = (level: PlayerConsoleMessage['level'], args: unknown[]) =>
    studio.post({ source: PLAYER_CONSOLE_SOURCE, level, args: args.map((value) => describe(value)) });
  for (const level of LEVELS) {
    // Taken before the replacement below; looked up later, it would be the wrapper, which would
    // call itself without end.
    const write = page.console[level].bind(page.console);
    page.console[level] = (...args: unknown[]) => {
      write(...args);
      send(level, args);
    };
  }
  page.addEventListener('error', ({ error, message }) => send('error', [error ?? message]));
  page.addEventListener('unhandledrejection', ({ reason }) => send('error', [reason]));
}

function describe(value: unknown): unknown {
  if (value instanceof Error) {
    return { __type: 'Error', name: value.name, message: value.message.slice(0, MAX_TEXT) };
  }
  if (typeof value === 'string') return value.slice(0, MAX_TEXT);
  if (typeof value !== 'object' || value === null) return typeof value === 'function' ? `${value.name}()` : value;
  try {
    const text = JSON.stringify(value);
    // Cut JSON no longer parses, so a long value goes as text.
    return text.length > MAX_TEXT ? text.slice(0, MAX_TEXT) : JSON.parse(text);
  } catch {
    // Circular values and BigInts make JSON.stringify throw; a plain circular object becomes
    // "[object Object]".
    return Object.prototype.toString.call(value);
  }
}
