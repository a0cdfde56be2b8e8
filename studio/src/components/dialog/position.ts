/*
 * Keeps a dialog's top left corner inside its window while the author drags it, and remembers it
 * if a storage key is given. The hook starts from the stored position or from undefined. A press
 * on the title bar hands over to listeners on the window, and their moves set the state. Loading,
 * dragging and resizing share one clamp, while storage is written only on drop.
 */
import { type PointerEvent as ReactPointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { parseJson } from '#studio/platform/parseJson.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { useWindowDocument } from '../windowDocument.ts';

export interface Position {
  x: number;
  y: number;
}

/** How much of a dialog stays in view wherever it is dragged: its title bar. */
const KEPT_IN_VIEW = 48;

const storedPosKey = (storageKey: string) => `hv-pos:${storageKey}`;

function readStoredPos(storageKey: string): Position | undefined {
  // The stored text may be absent or hold another shape, so both coordinates must prove to be
  // numbers. Otherwise the dialog starts centred.
  const stored = parseJson(readStoredText(storedPosKey(storageKey))) as Partial<Position> | null | undefined;
  if (typeof stored?.x !== 'number' || typeof stored.y !== 'number') return undefined;
  return { x: stored.x, y: stored.y };
}

const storePos = (storageKey: string, position: Position) =>
  storeText(storedPosKey(storageKey), JSON.stringify(position));

/**
 * With a width of 400 in a window of 1000 by 700, x stays within 0 to 600 and y within 0 to 652,
 * so (-20, 690) becomes (0, 652). For a dialog wider than the window the upper bound would be
 * negative. The inner `Math.max` raises it to 0, which keeps the left edge in view.
 */
export function clampPos(x: number, y: number, width: number, view: Window): Position {
  return {
    x: Math.min(Math.max(0, x), Math.max(0, view.innerWidth - width)),
    y: Math.min(Math.max(0, y), Math.max(0, view.innerHeight - KEPT_IN_VIEW)),
  };
}

/** Follows the pointer over the whole window until its button is released. Returns a function that ends this early. */
function followPointer(view: Window, onMove: (event: PointerEvent) => void, onDrop: () => void): () => void {
  // One signal removes the three listeners and gives text selection back, however the drag ends.
  const listening = new AbortController();
  const { signal } = listening;
  const { body } = view.document;
  // Only a release or a cancelled pointer reaches `onDrop`. The returned function just aborts, so
  // a drag that is ended early stores nothing.
  const drop = () => {
    listening.abort();
    onDrop();
  };
  body.style.userSelect = 'none';
  signal.addEventListener('abort', () => body.style.removeProperty('user-select'));
  view.addEventListener('pointermove', onMove, { signal });
  view.addEventListener('pointerup', drop, { signal });
  view.addEventListener('pointercancel', drop, { signal });
  return () => listening.abort();
}

/** Holds the position of a dialog, undefined while it is centred, and lets the author drag it by its title bar. */
export function useDialogPosition(dialogRef: RefObject<HTMLElement | null>, width: number, storageKey?: string) {
  const { window: view } = useWindowDocument();
  const [position, setPosition] = useState(() => {
    const stored = storageKey === undefined ? undefined : readStoredPos(storageKey);
    return stored && clampPos(stored.x, stored.y, width, view);
  });
  const endDrag = useRef<() => void>(undefined);

  useEffect(() => {
    // An undefined position stays undefined, so a centred dialog isn't pinned by a resize.
    const keepInView = () => setPosition((at) => at && clampPos(at.x, at.y, width, view));
    view.addEventListener('resize', keepInView);
    return () => view.removeEventListener('resize', keepInView);
  }, [view, width]);
  // If the dialog unmounts in mid-drag, this frees the window of the listeners and the body of
  // `user-select: none`.
  useEffect(() => () => endDrag.current?.(), []);

  const startDrag = (press: ReactPointerEvent) => {
    const control = (press.target as Element).closest('button, a, input, select, textarea');
    const box = dialogRef.current?.getBoundingClientRect();
    if (press.button !== 0 || control || !box) return;
    // The pointer keeps its distance from the corner. A press at (330, 120) on a box at (300, 100)
    // gives a grip of (30, 20), so moving to (350, 150) puts the corner at (320, 130).
    const grip = { x: press.clientX - box.left, y: press.clientY - box.top };
    // Stays undefined until the first move, so a mere click on the title bar stores nothing.
    let at: Position | undefined;

    endDrag.current?.();
    endDrag.current = followPointer(
      view,
      (event) => {
        event.preventDefault();
        at = clampPos(event.clientX - grip.x, event.clientY - grip.y, box.width, view);
        setPosition(at);
      },
      () => {
        if (storageKey !== undefined && at) storePos(storageKey, at);
      },
    );
  };

  return { position, startDrag };
}
