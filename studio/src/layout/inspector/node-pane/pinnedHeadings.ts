/** Decides which headings of an inspector stay in view while it scrolls. The stylesheet pins them. */
import { type RefObject, useLayoutEffect } from 'react';

/** The height of pinned headings in pixels: a group's alone, and with a section's below it. */
const GROUP_ROOM = 24;
const SECTION_ROOM = 48;

/** Tells which headings are pinned: together they may take a third of the height. */
function pinnedTiers(scrollerHeight: number, headHeight: number): { groups: boolean; sections: boolean } {
  const budget = scrollerHeight / 3;
  return { groups: budget >= headHeight + GROUP_ROOM, sections: budget >= headHeight + SECTION_ROOM };
}

function pinHeadings(scroller: HTMLElement, head: HTMLElement): () => void {
  let frame = 0;
  let headHeight = 0;

  const stuckGroupHeight = () => {
    const top = scroller.getBoundingClientRect().top;
    const stuck = [...scroller.querySelectorAll<HTMLElement>(':scope > .is-sticky-group-head')]
      .filter((group) => group.getBoundingClientRect().top - top <= headHeight + 0.5)
      .map((group) => group.offsetHeight);
    return Math.max(0, ...stuck);
  };
  const placeSections = (groupHeight: number) => scroller.style.setProperty('--group-head-height', `${groupHeight}px`);
  const measure = () => {
    // Reads all heights before changing a style, which spares a second layout.
    headHeight = head.offsetHeight;
    const tiers = pinnedTiers(scroller.clientHeight, headHeight);
    const groupHeight = stuckGroupHeight();
    scroller.style.setProperty('--node-head-height', `${headHeight}px`);
    scroller.toggleAttribute('data-pins-groups', tiers.groups);
    scroller.toggleAttribute('data-pins-sections', tiers.sections);
    placeSections(groupHeight);
  };
  const followScroll = () => {
    frame = 0;
    placeSections(stuckGroupHeight());
  };
  const follow = () => {
    frame ||= requestAnimationFrame(followScroll);
  };

  // A new observer reports at once, which makes the first measurement.
  const sizes = new ResizeObserver(measure);
  sizes.observe(scroller);
  sizes.observe(head);
  scroller.addEventListener('scroll', follow, { passive: true });
  return () => {
    sizes.disconnect();
    scroller.removeEventListener('scroll', follow);
    cancelAnimationFrame(frame);
  };
}

export function usePinnedHeadings(
  scroller: RefObject<HTMLElement | null>,
  head: RefObject<HTMLElement | null>,
  isOn: boolean,
): void {
  useLayoutEffect(
    () => (isOn && scroller.current && head.current ? pinHeadings(scroller.current, head.current) : undefined),
    [scroller, head, isOn],
  );
}
