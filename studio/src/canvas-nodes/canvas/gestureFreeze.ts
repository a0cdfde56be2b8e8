/*
 * Copies the live node list into the list that is drawn, except while the view is moving, when the
 * last copy stays on show. A move sets a flag, and changes made meanwhile wait until a timer,
 * started when the move ends, clears it and copies the latest list. Dragging a node lifts the hold
 * at once. The hook keeps one freeze per mounted canvas and follows the node store until it
 * unmounts.
 */
import { useLayoutEffect, useState } from 'react';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { refreshCulling } from '../culling/softCulling.tsx';
import { noteCanvasGestureEnd, noteCanvasGestureStart } from './gestureFlag.ts';
import type { LiveCanvas } from './liveCanvas.ts';

const SETTLE_DELAY_MS = 80;

/** Holds back changes to the cards while the view moves, so that it moves smoothly. They are drawn once it rests. */
export function useCanvasGestureFreeze({ nodes }: Pick<LiveCanvas, 'nodes'>) {
  const [freeze] = useState(() => createGestureFreeze(nodes));
  useLayoutEffect(() => freeze.follow(), [freeze]);
  return { ...freeze.handlers, renderableNodes: useSignalStore(freeze.shown) };
}

export function createGestureFreeze(nodes: LiveCanvas['nodes']) {
  const shown = createSignalStore(nodes.get());
  let isMoving = false;
  let isDragging = false;
  let settleTimer: ReturnType<typeof setTimeout> | undefined;

  const show = () => {
    if (!isMoving) shown.set(nodes.get());
  };
  const thaw = () => {
    isMoving = false;
    show();
  };

  const handlers = {
    handleMoveStart: () => {
      // A view move that starts during a node drag must not hold back changes, or the node would
      // stop following the pointer.
      if (isDragging) return;
      noteCanvasGestureStart();
      // A new move within 80 ms of the last one cancels the pending thaw, so the cards stay held
      // through both.
      clearTimeout(settleTimer);
      isMoving = true;
    },
    handleMoveEnd: () => {
      noteCanvasGestureEnd();
      if (!isMoving) return;
      clearTimeout(settleTimer);
      settleTimer = setTimeout(() => {
        thaw();
        refreshCulling();
      }, SETTLE_DELAY_MS);
    },
    /** Draws changes again, since dragged nodes have to follow the pointer. */
    handleNodeDragStart: () => {
      isDragging = true;
      noteCanvasGestureStart();
      clearTimeout(settleTimer);
      thaw();
    },
    handleNodeDragStop: () => {
      isDragging = false;
      noteCanvasGestureEnd();
    },
  };

  function follow(): () => void {
    // Catches up with changes made between the creation of the store and this subscription.
    show();
    const unsubscribe = nodes.subscribe(show);
    return () => {
      unsubscribe();
      clearTimeout(settleTimer);
    };
  }
  return { shown, handlers, follow };
}
