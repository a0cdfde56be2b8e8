/** Elements lose their scroll positions when they move between documents; these functions carry them along. */
const BOTTOM_TOLERANCE_PX = 60;
const MEDIA_SETTLE_MS = 1200;

export interface ScrollMark {
  el: Element;
  top: number;
  left: number;
  atBottom: boolean;
}

export type ScrollMemory = Map<Element, ScrollMark>;

export const markScroll = (el: Element): ScrollMark => ({
  el,
  top: el.scrollTop,
  left: el.scrollLeft,
  atBottom: el.scrollHeight - el.scrollTop - el.clientHeight <= BOTTOM_TOLERANCE_PX,
});

const snapshotScroll = (container: Element): ScrollMark[] =>
  [container, ...container.querySelectorAll('*')]
    .filter((el) => el.scrollTop !== 0 || el.scrollLeft !== 0)
    .map(markScroll);

/** Moves the live elements; nothing is built anew. */
export function moveContainerPreservingScroll(container: Element, host: Element, memory: ScrollMemory): void {
  if (container.parentNode === host) return;
  const current = snapshotScroll(container);
  const marks = current.length > 0 ? current : [...memory.values()];
  host.append(container);
  for (const { el, top, left, atBottom } of marks) {
    el.scrollTop = atBottom ? el.scrollHeight : top;
    el.scrollLeft = left;
    memory.set(el, markScroll(el));
  }
  const atBottom = marks.filter((mark) => mark.atBottom);
  if (atBottom.length === 0) return;
  // Images and fonts that arrive late make the content longer.
  void settleMedia(host.ownerDocument.documentElement, host.ownerDocument).then(() => {
    for (const { el } of atBottom) if (el.isConnected) el.scrollTop = el.scrollHeight;
  });
}

/** Ends once the images and fonts are there, or have failed, or when the time is up. */
export async function settleMedia(scope: Element, document: Document, timeoutMs = MEDIA_SETTLE_MS): Promise<void> {
  const images = [...scope.querySelectorAll('img')].filter(({ complete }) => !complete);
  const timeUp = new Promise((resolve) => void setTimeout(resolve, timeoutMs));
  await Promise.race([Promise.all([...images.map(settled), document.fonts.ready]), timeUp]);
}

/** Null when the document has its styles: before, a panel would flash and could not scroll. */
export function settleStyles(document: Document): Promise<unknown> | null {
  const links = [...document.head.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')];
  const pending = links.filter(({ sheet }) => !sheet);
  return pending.length > 0 ? Promise.all(pending.map(settled)) : null;
}

const settled = (resource: Element): Promise<unknown> =>
  new Promise((resolve) => {
    resource.addEventListener('load', resolve, { once: true });
    resource.addEventListener('error', resolve, { once: true });
  });
