// Prepares the browser page of a window: its events, addresses and page script.
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { EMPTY_PAGE } from './browserProcess.ts';
import type { BrowserWindow, Page } from './browserWindow.ts';
import { answerPaths } from './filePaths.ts';
import { type InterceptedPage, type Loopback, PAGE_ORIGIN } from './loopback.ts';
import pageScript from './pageScript.js?raw';
import type { PipeClient, Session } from './pipeClient.ts';

export interface BridgeSettings {
  /** Source of a function: (transport) => the page's global object. */
  source: string;
  constants: Record<string, unknown>;
}

export interface PageSettings {
  client: PipeClient;
  loopback: Loopback;
  bridge: BridgeSettings;
  isPackaged: boolean;
  /** Keys of the application menu, as the page script writes them: "c-s-n". */
  menuKeys: string[];
}

export const HTML_ADDRESS = 'data:text/html;charset=utf-8,';

/** Proves to a page that a message comes from the page script in a frame. The pages' own code can't read it. */
const KEY_SECRET = randomUUID();

/** A "beforeunload" this soon after an announced navigation is part of it. Any other means a close. */
const ANNOUNCED_MS = 10_000;

export async function prepareWindow(
  window: BrowserWindow,
  settings: PageSettings,
  socket: string | null,
): Promise<void> {
  const { session } = window.page;
  const { background = '#121214', kind = 'studio' } = window.options;
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((at) => Number.parseInt(background.slice(at, at + 2), 16));
  reportPage(window);
  answerDialogs(window, settings.isPackaged);
  session.on('Debugger.paused', (pause) => {
    answerPaths(window, pause)
      .catch((error: unknown) => console.warn('[runtime] finding the path of a file failed:', error))
      .finally(() => session.tell('Debugger.resume'));
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } }),
    ...(kind === 'studio'
      ? [session.send('Debugger.enable'), prepareDocuments(window, session, settings, socket)]
      : []),
    ...(kind === 'plain' ? [refuseWindows(window)] : []),
    ...(settings.isPackaged || kind === 'plain' ? [] : [relayConsole(window)]),
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
}

function reportPage(window: BrowserWindow): void {
  const { session, targetId } = window.page;
  // The empty page of a new window doesn't count as loaded.
  let isFilled = false;
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return;
    isFilled = frame.url !== 'about:blank' && !frame.url.startsWith(EMPTY_PAGE);
    if (isFilled) window.arriveAt(frame.url);
    window.hasPage = true;
  });
  session.on('Page.windowOpen', ({ windowName, windowFeatures }) => {
    window.lastPopOut = { name: windowName, features: windowFeatures.join(',') };
  });
  session.on('Page.lifecycleEvent', ({ name, frameId }) => {
    if (!isFilled || frameId !== targetId) return;
    if (name === 'firstPaint') window.emit('ready-to-show');
    if (name !== 'load') return;
    // The script counts as a click of the user. Without one, the browser closes a page without asking.
    session.run('0').catch(() => {});
    // A mouse's "back" button would lead to the empty page that the window began with.
    session.tell('Page.resetNavigationHistory');
    window.emit('load-finished');
  });
}

function answerDialogs(window: BrowserWindow, isPackaged: boolean): void {
  const { session, targetId } = window.page;
  let navigating = 0;
  let destination = '';
  const announce = (address: string, isReload: boolean) => {
    navigating = Date.now();
    destination = address.split('#')[0]!;
    // In development a page loads itself anew when its code has changed.
    if (isReload && !isPackaged) window.destination = destination;
  };
  session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
    // A change of the hash alone doesn't leave the page.
    if (frameId === targetId && !/sameDocument/i.test(navigationType))
      announce(url, navigationType.startsWith('reload'));
  });
  session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition, reason }) => {
    if (frameId === targetId && disposition === 'currentTab') announce(url, reason === 'reload');
  });
  session.on('Page.frameNavigated', ({ frame }) => {
    if (!frame.parentId) navigating = 0;
  });
  session.on('Page.javascriptDialogClosed', () => {
    window.isAsking = false;
    window.isLeaving = false;
  });
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    window.isAsking = true;
    // Leaves alert, confirm and prompt to the user, and "beforeunload" during an agreed close.
    if (type !== 'beforeunload' || window.isLeaving) return;
    const isNavigation = Date.now() - navigating < ANNOUNCED_MS;
    // Keeps a later close from counting as a navigation.
    navigating = 0;
    const accept = isNavigation && window.mayGoTo(destination);
    void session
      .send('Page.handleJavaScriptDialog', { accept })
      .catch(() => {})
      .then(() => {
        if (!isNavigation) window.close();
      });
  });
}

/** Sets up addresses and page script for a window's documents, and for its frames with processes of their own. */
async function prepareDocuments(
  window: BrowserWindow,
  session: Session,
  settings: PageSettings,
  socket: string | null,
): Promise<void> {
  const { loopback, bridge, client } = settings;
  const { popOuts, minWidth = 0, minHeight = 0 } = window.options;
  const config = {
    schemes: loopback.schemes,
    pageOrigin: PAGE_ORIGIN,
    keySecret: KEY_SECRET,
    socket,
    constants: bridge.constants,
    popOutPrefix: popOuts?.prefix,
    menuKeys: settings.menuKeys,
    refuseDeveloperTools: settings.isPackaged,
    minWidth,
    minHeight,
  };
  const source = pageScript
    .replace('= CONFIG', () => `= ${JSON.stringify(config)}`)
    .replace('BRIDGE(', () => `(${bridge.source})(`);
  // Windows that frames want to open. For the page itself, the page script reports them.
  session.on('Page.windowOpen', ({ url: address, windowName: name, userGesture }) => {
    if (!userGesture || address === 'about:blank' || loopback.isOurs(address)) return;
    // Code in a frame can use any click to open an address, so the author must have allowed its host.
    const open = (isAllowed: boolean) => isAllowed && window.emit('open-refused', { address, name });
    void loopback.isAllowed(address, (window.owner ?? window).id).then(open);
  });
  await Promise.all([
    loopback.intercept(session, interceptedPage(window, loopback)),
    session.send('Page.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    client.prepareChildren(session, (child, type) =>
      type === 'iframe' ? prepareDocuments(window, child, settings, null) : prepareWorker(child, client),
    ),
  ]);
}

/** Removes `WebTransport` from workers, since the main process can't hold back what this class sends. */
const prepareWorker = (session: Session, client: PipeClient): Promise<unknown> =>
  Promise.allSettled([
    session.run(`Object.defineProperty(globalThis, 'WebTransport', { value: undefined })`),
    client.prepareChildren(session, (child) => prepareWorker(child, client)),
  ]);

function interceptedPage(window: BrowserWindow, loopback: Loopback): InterceptedPage {
  const { targetId } = window.page;
  return {
    windowId: (window.owner ?? window).id,
    frameId: targetId,
    // Frames show only custom addresses: a studio page in a frame could reach the bridge of the page around it.
    mayShow: (address, frameId) =>
      frameId === targetId
        ? window.mayGoTo(address)
        : loopback.isOurs(address) && !address.startsWith(`${PAGE_ORIGIN}/`),
  };
}

/** Refuses the windows that a plain page wants to open, and reports their addresses. */
async function refuseWindows(window: BrowserWindow): Promise<void> {
  const { session } = window.page;
  session.on('Runtime.bindingCalled', ({ payload }) => window.emit('open-refused', JSON.parse(payload)));
  const source = `{
    const { reportOpen } = window;
    window.open = (address = '', name = '') => {
      reportOpen(JSON.stringify({ address: String(address), name: String(name) }));
      return null;
    };
  }`;
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'reportOpen' }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }),
  ]);
}

async function relayConsole(window: BrowserWindow): Promise<void> {
  const { session } = window.page;
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    if (type !== 'warning' && type !== 'error') return;
    const text = args.map(({ value, description }) => String(value ?? description ?? '')).join(' ');
    const { url = '', lineNumber = 0 } = stackTrace?.callFrames[0] ?? {};
    window.emit('console', { level: type === 'error' ? 'error' : 'warn', text, source: url, line: lineNumber + 1 });
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url = '', lineNumber } }) => {
    window.emit('console', {
      level: 'error',
      text: exception?.description ?? text,
      source: url,
      line: lineNumber + 1,
    });
  });
  await session.send('Runtime.enable');
}

/**
 * Shows the document of a data address without navigating there. The browser prepares each address for its address bar,
 * even if that is hidden, which takes long for several thousand characters.
 */
export function writeIntoEmptyPage({ session }: Page, address: string): void {
  const html = decodeURIComponent(address.slice(HTML_ADDRESS.length));
  const expression = `if (location.href.startsWith(${JSON.stringify(EMPTY_PAGE)}) && !window.isWritten) {
    window.isWritten = true;
    document.open();
    document.write(${JSON.stringify(html)});
    document.close();
  }`;
  const write = () => session.tell('Runtime.evaluate', { expression });
  write();
  // The browser may load its own empty page only now, which would wipe out what was written.
  session.on('Page.frameNavigated', write);
}

/** Sets the title, icon and least size of a pop-out, whose page is blank and written by its opener. */
export async function dressPopOut(
  page: Page,
  { title, icon, minWidth = 0, minHeight = 0 }: BrowserWindow['options'],
): Promise<void> {
  const address = icon && `data:image/png;base64,${readFileSync(icon).toString('base64')}`;
  await page.session.run(`{
    document.title ||= ${JSON.stringify(title ?? '')};
    const icon = ${JSON.stringify(address ?? '')};
    if (icon) document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: icon }));
    const keepMinimum = () => {
      if (outerWidth < ${minWidth} || outerHeight < ${minHeight})
        resizeTo(Math.max(outerWidth, ${minWidth}), Math.max(outerHeight, ${minHeight}));
    };
    addEventListener('resize', keepMinimum);
    keepMinimum();
  }`);
}
