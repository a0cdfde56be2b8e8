import type { BrowserWindow } from './browserWindow.ts';
import type { Rectangle } from './index.ts';
import type { Loopback } from './loopback.ts';
import type { PipeClient, Session } from './pipeClient.ts';

export interface Attached {
  session: Session;
  targetId: string;
}

/** Creates a store for cookies and page data, which is deleted with its window. */
export async function openOutsideStore(browser: Session): Promise<string> {
  const { browserContextId } = await browser.send('Target.createBrowserContext', { disposeOnDetach: true });
  return browserContextId;
}

/**
 * Opens an outside page, such as a sign-in, in a store of its own. The protocol opens only windows with tabs, so such a
 * window opens the real one, which has just an address bar, and is then closed.
 */
export async function openOutsidePage(
  browser: Session,
  browserContextId: string,
  nextPage: () => Promise<Attached>,
  { x, y, width, height }: Rectangle,
): Promise<Attached> {
  const first = nextPage();
  const url = 'about:blank';
  browser.tell('Target.createTarget', { url, browserContextId, newWindow: true, windowState: 'minimized' });
  const seed = await first;
  const second = nextPage();
  await seed.session.send('Runtime.runIfWaitingForDebugger');
  const features = `noopener,popup,width=${width},height=${height},left=${x},top=${y}`;
  await seed.session.run(`void window.open('about:blank', '_blank', '${features}')`);
  const page = await second;
  browser.tell('Target.closeTarget', { targetId: seed.targetId });
  return page;
}

/** Holds each navigation until it is allowed, so that a refused address is never requested. Other requests pass. */
export async function guardOutsidePage(window: BrowserWindow, client: PipeClient, loopback: Loopback): Promise<void> {
  const { session: page, targetId } = window.page;
  const guard = async (session: Session): Promise<void> => {
    session.on('Fetch.requestPaused', ({ requestId, request, frameId, resourceType }) => {
      loopback.askers.set(frameId, 'outside');
      const isNavigation = resourceType === 'Document' && frameId === targetId;
      const isAllowed = !isNavigation || (window.options.mayNavigate?.(request.url) ?? true);
      if (isAllowed) session.tell('Fetch.continueRequest', { requestId });
      else session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    });
    await Promise.all([session.send('Fetch.enable', {}), client.prepareChildren(session, guard)]);
  };
  await guard(page);
}
