/** Looks at the page for the hints: finds their anchors, and notices what the author has been shown. */
import { useEffect, useState } from 'react';

const LOOK_AFTER_MS = 150;
const WATCHED: MutationObserverInit = {
  subtree: true,
  childList: true,
  attributeFilter: ['class', 'style', 'hidden', 'aria-hidden', 'data-image-input', 'data-stage-label-selected'],
};

/** Calls back soon after the page has changed, scrolled or been resized. Returns a function that ends the watch. */
export function watchPage(look: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const lookSoon = () => {
    // The observer rests until the next look, so that a drag or a streaming answer isn't recorded change by change.
    observer.disconnect();
    timer ??= setTimeout(() => {
      timer = undefined;
      observer.observe(document.body, WATCHED);
      look();
    }, LOOK_AFTER_MS);
  };
  const observer = new MutationObserver(lookSoon);
  observer.observe(document.body, WATCHED);
  const watch = new AbortController();
  for (const type of ['resize', 'scroll', 'visibilitychange']) {
    addEventListener(type, lookSoon, { capture: true, passive: true, signal: watch.signal });
  }
  return () => {
    watch.abort();
    observer.disconnect();
    clearTimeout(timer);
  };
}

/** Matches everything on unselected cards. Cards may have the same anchor, but hints are for the selected one. */
const ON_OTHER_CARD = '.react-flow__node:not(.selected) *';

export const findAnchor = (name: string): Element | undefined =>
  [...document.querySelectorAll(`[data-hint-anchor="${CSS.escape(name)}"]:not(${ON_OTHER_CARD})`)].find(isOnScreen);

/** Whether an element can be seen: not hidden, scrolled away or under a dialog. The hint bubble is ignored. */
function isOnScreen(element: Element): boolean {
  if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
  const { left, top, width, height } = visibleBox(element);
  if (width <= 0 || height <= 0) return false;
  const stack = document.elementsFromPoint(left + width / 2, top + height / 2);
  return element.contains(stack.find((hit) => !hit.closest('.hint-bubble')) ?? null);
}

/** The part of an element that lies within the window. */
export function visibleBox(element: Element): DOMRect {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [x, y] = [Math.max(left, 0), Math.max(top, 0)];
  return new DOMRect(x, y, Math.min(right, innerWidth) - x, Math.min(bottom, innerHeight) - y);
}

/** Whether the agent's model menu shows which models can see images. */
function isAgentImageCapabilityNoticeVisible(): boolean {
  const badges = document.querySelector('.agent-popup')?.querySelectorAll('[data-image-input]') ?? [];
  return !document.hidden && [...badges].some(isOnScreen);
}

export function useAgentImageHintContext(): boolean {
  const [isVisible, setVisible] = useState(isAgentImageCapabilityNoticeVisible);
  useEffect(() => watchPage(() => setVisible(isAgentImageCapabilityNoticeVisible())), []);
  return isVisible;
}

const showsStageLabel = () => document.querySelector('[data-stage-label-selected="true"]') !== null;

/** Whether the stage monitor has shown the label of a selected sticker. */
export function useStageLabelHintContext(): boolean {
  const [hasSeen, setSeen] = useState(showsStageLabel);
  useEffect(() => (hasSeen ? undefined : watchPage(() => setSeen(showsStageLabel()))), [hasSeen]);
  return hasSeen;
}
