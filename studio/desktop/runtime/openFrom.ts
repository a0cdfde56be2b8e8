// Opens a window from an existing one: windows that a script opens from an app window have no tabs or address bar.
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserWindow } from './browserWindow.ts';
import type { Off, Rectangle, WindowOptions } from './index.ts';
import type { Attached } from './outsidePage.ts';
import { BrowserGoneError, type Session } from './pipeClient.ts';

const ATTEMPTS = 20;
const AFTER_FAILURE_MS = 50;
/** The browser reports the new page before the opening script returns, or within this time after it. */
const ARRIVAL_MS = 1000;

/**
 * Returns `nextPage`, or undefined if the opener closes or crashes first. While the opener changes its document, as the
 * very first window does, a request can fail or get lost without an error, so it is repeated.
 */
export async function openFrom(
  opener: BrowserWindow,
  place: Rectangle,
  { address = 'about:blank', show = true }: WindowOptions,
  nextPage: Promise<Attached>,
): Promise<Attached | undefined> {
  const { session } = opener.page;
  const listeners: Off[] = [];
  const gone = new Promise<'gone'>((resolve) => {
    const go = () => resolve('gone');
    listeners.push(opener.on('closed', go), opener.on('page-gone', go));
  });
  try {
    let failure: unknown = new Error('The browser opens no window');
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const asking = askForWindow(session, address, place, show).then(
        () => sleep(ARRIVAL_MS, undefined, { ref: false }),
        (error: unknown) => {
          if (error instanceof BrowserGoneError) throw error;
          failure = error;
          return sleep(AFTER_FAILURE_MS);
        },
      );
      const outcome = await Promise.race([nextPage, gone, asking]);
      if (outcome) return outcome === 'gone' ? undefined : outcome;
    }
    throw failure;
  } finally {
    for (const off of listeners) off();
  }
}

async function askForWindow(
  session: Session,
  address: string,
  { x, y, width, height }: Rectangle,
  show: boolean,
): Promise<void> {
  const features = `noopener,popup,width=${width},height=${height},left=${x},top=${y}`;
  // Our page scripts replace window.open, but document.open with three arguments still opens a window.
  await session.run(`void document.open(${JSON.stringify(address)}, '_blank', '${features}')`);
  // Keeps the new window behind its opener while it loads.
  if (!show) await session.send('Page.bringToFront');
}
