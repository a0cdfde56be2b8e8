/**
 * Keeps extensions off that have frozen the studio. An endless loop in an editor extension stops the whole page, so a
 * note is in the browser's storage while an extension starts. If an earlier page has left a note there, the extension
 * stays off until the author reloads it.
 */
import { readStoredText, storeText } from '#studio/platform/storedText.ts';

/** Shown as the extension's error while it stays off. */
export const HAS_HUNG = '上次启动它时，Studio 停止了响应或中途退出，所以它没有再运行';

/** How long the note stays after `activate`: the registered views are drawn then, and may hang too. */
const FIRST_DRAWING_MS = 1000;

const keyOf = (id: string) => `halvenor:ext_starting:${id}`;

const startsUnderWay = new Map<string, number>();

export const hasHung = (id: string): boolean => Number(readStoredText(keyOf(id)) || Infinity) < performance.timeOrigin;

export const forgetHang = (id: string): void => storeText(keyOf(id), '');

export async function whileNoted(id: string, start: () => Promise<void>): Promise<void> {
  const count = (by: number) => {
    const left = (startsUnderWay.get(id) ?? 0) + by;
    if (left > 0) startsUnderWay.set(id, left);
    else startsUnderWay.delete(id);
    storeText(keyOf(id), left > 0 ? String(Date.now()) : '');
  };
  count(1);
  try {
    await start();
  } finally {
    setTimeout(count, FIRST_DRAWING_MS, -1);
  }
}

// A page that hangs never gets this event, so here the notes can go.
globalThis.addEventListener?.('pagehide', () => [...startsUnderWay.keys()].forEach(forgetHang));
