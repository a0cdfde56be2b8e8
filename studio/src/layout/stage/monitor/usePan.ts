/*
 * Turns presses on the stage area into scrolling, and tells a click or a tap of Space apart from a
 * pan. The key handler and the window listeners track Space, the capture handler starts a pan, and
 * refs carry what happened between them. The caller has to put `panHandlers` on the scrolling
 * element itself, since a pan scrolls the element that holds the handler.
 */
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useStageKeys } from '../keys.ts';
import { followPointer } from '../followPointer.ts';

/** Screen pixels that the pointer may move during a click. */
const SLIP = 3;

/** Pans by dragging the background, with the middle button, or with Space held. Space alone plays or pauses. */
export function usePan({ onGroundClick, onSpace }: { onGroundClick: () => void; onSpace: () => void }) {
  const [isPanning, setIsPanning] = useState(false);
  const [isSpaceHeld, setIsSpaceHeld] = useState(false);
  const isInside = useRef(false);
  // Set by each press that pans, so releasing Space afterwards does not call `onSpace`, even if
  // the pointer stayed still.
  const hasPanned = useRef(false);

  useStageKeys(
    ({ code, repeat }) =>
      code === 'Space' &&
      (isSpaceHeld || (isInside.current && !repeat)) &&
      (() => {
        if (!repeat) hasPanned.current = false;
        setIsSpaceHeld(true);
      }),
    true,
  );
  // An effect event sees the current `isSpaceHeld`, though the listeners are added only once.
  // Losing the window's focus ends the hold without calling `onSpace`.
  const letGo = useEffectEvent((event: Event) => {
    const isKey = event instanceof KeyboardEvent;
    if (!isSpaceHeld || (isKey && event.code !== 'Space')) return;
    setIsSpaceHeld(false);
    if (isKey && !hasPanned.current) onSpace();
  });
  useEffect(() => {
    const listening = new AbortController();
    for (const type of ['keyup', 'blur']) window.addEventListener(type, (event) => letGo(event), listening);
    return () => listening.abort();
  }, []);

  function onPointerDownCapture(press: PointerEvent<HTMLElement>): void {
    const isOnGround = press.button === 0 && (press.target as Element).matches('[data-stage-ground]');
    if (!isOnGround && press.button !== 1 && !(press.button === 0 && isSpaceHeld)) return;
    press.preventDefault();
    press.stopPropagation();
    const area = press.currentTarget;
    const { scrollLeft, scrollTop } = area;
    let hasMoved = false;
    hasPanned.current = true;
    setIsPanning(true);
    followPointer(press, {
      move(dx, dy) {
        // Stays true once set, so dragging 4 pixels out and back again is still no click.
        hasMoved ||= Math.max(Math.abs(dx), Math.abs(dy)) > SLIP;
        area.scrollTo(scrollLeft - dx, scrollTop - dy);
      },
      end(isReleased) {
        setIsPanning(false);
        if (isReleased && isOnGround && !hasMoved && !isSpaceHeld) onGroundClick();
      },
    });
  }

  return {
    isPanning,
    isSpaceHeld,
    panHandlers: {
      onPointerDownCapture,
      onPointerMove: () => void (isInside.current = true),
      onPointerLeave: () => void (isInside.current = false),
    },
  };
}
