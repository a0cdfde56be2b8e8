/** Elements lose their scroll positions when they move between documents; these functions carry them along. */
const BOTTOM_TOLERANCE_PX = 60;
const MEDIA_SETTLE_MS = 1200;
/** How far below the upper edge a passage may begin: more than the gap between two paragraphs. */
const NEXT_PASSAGE_PX = 32;

export interface ScrollMark {
  el: Element;
  top: number;
  left: number;
  atBottom: boolean;
  passage: Passage | null;
}

/** The text at the upper edge of the view. In a wider or narrower window, the same scroll offset shows another text. */
interface Passage {
  element: Element;
  /** How far the element begins below the upper edge of the view, in pixels. */
  below: number;
  /** How much of the element has been scrolled past, from 0 to 1. */
  read: number;
}

export type ScrollMemory = Map<Element, ScrollMark>;

export const markScroll = (el: Element): ScrollMark => ({
  el,
  top: el.scrollTop,
  left: el.scrollLeft,
  atBottom: el.scrollHeight - el.scrollTop - el.clientHeight <= BOTTOM_TOLERANCE_PX,
  passage: findPassage(el, el.getBoundingClientRect().top),
});

/** Finds the element at the upper edge of the view. */
function findPassage(parent: Element, edge: number): Passage | null {
  const element = [...parent.children].find((child) => child.getBoundingClientRect().bottom > edge);
  if (!element) return null;
  const { top, height } = element.getBoundingClientRect();
  if (top > edge + NEXT_PASSAGE_PX) return null;
  if (top >= edge) return { element, below: top - edge, read: 0 };
  return findPassage(element, edge) ?? { element, below: 0, read: (edge - top) / height };
}

function scrollToPassage(el: Element, { element, below, read }: Passage): void {
  if (!el.contains(element)) return;
  const { top, height } = element.getBoundingClientRect();
  el.scrollTop += top + read * height - below - el.getBoundingClientRect().top;
}

const snapshotScroll = (container: Element): ScrollMark[] =>
  [container, ...container.querySelectorAll('*')]
    .filter((el) => el.scrollTop !== 0 || el.scrollLeft !== 0)
    .map(markScroll);

/** Moves a panel's elements into another window without rebuilding them, and restores their scroll positions. */
export function moveContainerPreservingScroll(container: Element, host: Element, memory: ScrollMemory): void {
  if (container.parentNode === host) return;
  const current = snapshotScroll(container);
  const marks = current.length > 0 ? current : [...memory.values()];
  host.append(container);
  for (const { el, top, left, atBottom, passage } of marks) {
    el.scrollTop = atBottom ? el.scrollHeight : top;
    if (passage && !atBottom) scrollToPassage(el, passage);
    el.scrollLeft = left;
    memory.set(el, markScroll(el));
  }
  const atBottom = marks.filter((mark) => mark.atBottom);
  if (atBottom.length === 0) return;
  // Images and fonts that load late may make the content longer, so the views at the bottom are scrolled down again.
  void settleMedia(host.ownerDocument.documentElement, host.ownerDocument).then(() => {
    for (const { el } of atBottom) if (el.isConnected) el.scrollTop = el.scrollHeight;
  });
}

/** Waits until the images and fonts have loaded or failed, but not longer than `timeoutMs`. */
export async function settleMedia(scope: Element, document: Document, timeoutMs = MEDIA_SETTLE_MS): Promise<void> {
  const images = [...scope.querySelectorAll('img')].filter(({ complete }) => !complete);
  const timeUp = new Promise((resolve) => void setTimeout(resolve, timeoutMs));
  await Promise.race([Promise.all([...images.map(settled), document.fonts.ready]), timeUp]);
}

/** Waits for a document's style sheets: without them a panel would flash and couldn't scroll. Null if all are there. */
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
