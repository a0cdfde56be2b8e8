import { Check, Sparkles, X } from 'lucide-react';
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { topDialogZIndex } from '#studio/components/dialog/layers.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { HintDefinition } from './hints/definition.ts';
import { findAnchor, visibleBox, watchPage } from './page.ts';
import { placeBubble } from './placement.ts';

/** The bubble's z-index: above the workbench, below its menus. */
const BUBBLE_LEVEL = 900;

interface HintBubbleProps {
  hint: HintDefinition;
  /** True turns the hint off for good; false counts as one of its `maxShows`. */
  onDismiss: (forever: boolean) => void;
  onComplete?: () => void;
}

export function HintBubble({ hint, onDismiss, onComplete = () => onDismiss(true) }: HintBubbleProps) {
  const { t } = useLanguage();
  const bubble = useRef<HTMLDivElement>(null);
  usePlaceBesideAnchor(bubble, hint);
  const title = t(hint.titleKey, '新功能提示');
  return (
    <div
      ref={bubble}
      role="tooltip"
      aria-label={title}
      className="hint-bubble"
      data-capture-helper="true"
      hidden={useIsDraggingElsewhere(bubble)}
      // Keeps the focus where the author works.
      onMouseDown={(event) => event.preventDefault()}
    >
      <header className="flex items-center gap-1.5">
        <Sparkles size={13} className="flex-none text-accent" />
        <strong className="flex-1 text-base font-semibold">{title}</strong>
        <IconButton label={t('onboarding.dismiss', '不再提示')} className="-mr-1" onClick={() => onDismiss(false)}>
          <X />
        </IconButton>
      </header>
      <p className="whitespace-pre-line text-muted">{t(hint.bodyKey)}</p>
      <footer className="mt-1 flex justify-end gap-2">
        <StudioButton variant="ghost" size="compact" onClick={() => onDismiss(true)}>
          {t('onboarding.never_show_again', '不再提示')}
        </StudioButton>
        <StudioButton variant="primary" size="compact" onClick={onComplete}>
          <Check />
          {t('onboarding.got_it', '知道了')}
        </StudioButton>
      </footer>
    </div>
  );
}

/** Keeps the bubble beside its anchor when the page scrolls or the canvas moves. */
function usePlaceBesideAnchor(bubble: RefObject<HTMLElement | null>, { anchor, placement }: HintDefinition): void {
  useLayoutEffect(() => {
    const element = bubble.current!;
    let target: Element | undefined;
    const pointAt = (next?: Element) => {
      if (next === target) return;
      target?.removeAttribute('data-hint-target');
      next?.setAttribute('data-hint-target', '');
      target = next;
    };
    const place = () => {
      if (anchor) pointAt(findAnchor(anchor));
      if (element.hidden || (anchor && !target)) return;
      const view = { width: innerWidth, height: innerHeight };
      // For an anchor on a card, the bubble is placed beside the whole card, so that it doesn't cover the card.
      const whole = target?.closest('.react-flow__node') ?? target;
      const { left, top } = whole
        ? placeBubble(visibleBox(whole), element.getBoundingClientRect(), view, placement)
        : { left: innerWidth / 2 - 140, top: 80 };
      const zIndex = target?.closest('[role="dialog"]') ? topDialogZIndex() + 1 : BUBBLE_LEVEL;
      Object.assign(element.style, { left: `${Math.round(left)}px`, top: `${Math.round(top)}px`, zIndex });
    };
    place();
    const stopWatching = watchPage(place);
    addEventListener('scroll', place, true);
    return () => {
      pointAt();
      stopWatching();
      removeEventListener('scroll', place, true);
    };
  }, [bubble, anchor, placement]);
}

/** Whether something is dragged over the page. The bubble hides then, since it may cover the drop target. */
function useIsDraggingElsewhere(bubble: RefObject<HTMLElement | null>): boolean {
  const [isDragging, setDragging] = useState(false);
  useEffect(() => {
    const watch = new AbortController();
    const options = { capture: true, passive: true, signal: watch.signal };
    const follow = ({ buttons, target }: PointerEvent) =>
      setDragging(buttons !== 0 && !bubble.current?.contains(target as Node));
    addEventListener('pointermove', follow, options);
    addEventListener('dragenter', () => setDragging(true), options);
    for (const type of ['pointerup', 'drop', 'dragend']) addEventListener(type, () => setDragging(false), options);
    return () => watch.abort();
  }, [bubble]);
  return isDragging;
}
