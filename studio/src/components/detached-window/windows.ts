/** The page's pop-out windows, one per window id. Each is reference-counted and closes with its last release. */
import { parseJson } from '#studio/platform/parseJson.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { mirrorDocument } from './mirror-document.ts';

const DETACHED_FRAME_PREFIX = 'hv-detached:';
const GEOMETRY_KEY_PREFIX = 'hv-detached-win:';
const CLOSED_POLL_MS = 400;

interface Entry {
  win: Window;
  refCount: number;
  closeTimer?: ReturnType<typeof setTimeout>;
  closeListeners: Set<() => void>;
  /** Tells the listeners, once, that the user closed the window. */
  noticeClose: () => void;
  cleanup: () => void;
}

export interface DetachedWindowHandle {
  window: Window;
  document: Document;
  /** Returns a function that removes the listener. */
  onUserClose: (listener: () => void) => () => void;
}

interface Geometry {
  width: number;
  height: number;
  x?: number;
  y?: number;
}

type ListListener = (windows: readonly Window[]) => void;

const entries = new Map<string, Entry>();
const listListeners = new Set<ListListener>();

/** Opens the window, or brings it to the front. Null when it can't be opened. */
export function acquireDetachedWindow(
  windowId: string,
  defaults: Pick<Geometry, 'width' | 'height'>,
): DetachedWindowHandle | null {
  const open = entries.get(windowId);
  if (open && !open.win.closed) {
    clearTimeout(open.closeTimer);
    open.refCount += 1;
    open.win.focus();
    return handleFor(open);
  }
  const win = window.open('', DETACHED_FRAME_PREFIX + windowId, featuresFor(readGeometry(windowId) ?? defaults));
  if (!win) return null;
  // If `open` is set, the user closed that window before its holders released it.
  open?.noticeClose();
  open?.cleanup();
  const entry = watch(windowId, win);
  entries.set(windowId, entry);
  notifyDetachedWindows();
  win.focus();
  return handleFor(entry);
}

/** Releases a window; the last release closes it. Does nothing if a newer window has taken the place of `win`. */
export function releaseDetachedWindow(windowId: string, win?: Window): void {
  const entry = entries.get(windowId);
  if (!entry || (win && win !== entry.win)) return;
  entry.refCount -= 1;
  if (entry.refCount > 0) return;
  // The window is closed in the next task, since a panel may release the window and acquire it again at once.
  entry.closeTimer = setTimeout(() => {
    if (entries.get(windowId) !== entry || entry.refCount > 0) return;
    entries.delete(windowId);
    entry.cleanup();
    notifyDetachedWindows();
  });
}

/** Closes all pop-out windows, for when the page is left. */
export function closeAllDetachedWindows(): void {
  const open = [...entries.values()];
  entries.clear();
  for (const { cleanup } of open) cleanup();
  notifyDetachedWindows();
}

export const getDetachedWindows = (): Window[] =>
  [...entries.values()].map(({ win }) => win).filter(({ closed }) => !closed);

/** Brings the main window to the front if the author is in a pop-out window, and not in another program. */
export function raiseOverDetachedWindows(): void {
  if (getDetachedWindows().some(({ document }) => document.hasFocus())) void globalThis.vantoroDesktop?.raiseWindow();
}

/** Calls the listener at once, and whenever a window opens or closes. */
export function subscribeDetachedWindows(listener: ListListener): () => void {
  listListeners.add(listener);
  listener(getDetachedWindows());
  return () => void listListeners.delete(listener);
}

function notifyDetachedWindows(): void {
  const windows = getDetachedWindows();
  for (const listener of listListeners) listener(windows);
}

const handleFor = ({ win, closeListeners }: Entry): DetachedWindowHandle => ({
  window: win,
  document: win.document,
  onUserClose(listener) {
    closeListeners.add(listener);
    if (win.closed) listener();
    return () => void closeListeners.delete(listener);
  },
});

function watch(windowId: string, win: Window): Entry {
  win.document.title = document.title;
  const stopMirroring = mirrorDocument(document, win.document, win);
  const closeListeners = new Set<() => void>();
  let isNoticed = false;
  const noticeClose = () => {
    if (isNoticed) return;
    isNoticed = true;
    writeGeometry(windowId, win);
    notifyDetachedWindows();
    for (const listener of closeListeners) listener();
  };
  win.addEventListener('pagehide', noticeClose);
  const poll = setInterval(() => win.closed && noticeClose(), CLOSED_POLL_MS);
  const cleanup = () => {
    clearInterval(poll);
    stopMirroring();
    win.removeEventListener('pagehide', noticeClose);
    if (win.closed) return;
    writeGeometry(windowId, win);
    win.close();
  };
  return { win, refCount: 1, closeListeners, noticeClose, cleanup };
}

/** The features for `window.open`. Without a stored position the window opens at the upper right of the main one. */
function featuresFor({ width, height, x, y }: Geometry): string {
  const left = x ?? window.screenX + window.outerWidth - Math.round(width) - 48;
  const top = y ?? window.screenY + 72;
  const place = { width, height, left, top };
  return Object.entries(place)
    .map(([key, pixels]) => `${key}=${Math.round(pixels)}`)
    .join(',');
}

function readGeometry(windowId: string): Geometry | null {
  const saved = parseJson(readStoredText(GEOMETRY_KEY_PREFIX + windowId)) as Geometry | null | undefined;
  return typeof saved?.width === 'number' && typeof saved.height === 'number' ? saved : null;
}

function writeGeometry(windowId: string, win: Window): void {
  const geometry: Geometry = { width: win.outerWidth, height: win.outerHeight, x: win.screenX, y: win.screenY };
  // A window that is already closed reports a size of 0.
  if (!geometry.width || !geometry.height) return;
  storeText(GEOMETRY_KEY_PREFIX + windowId, JSON.stringify(geometry));
}
