/**
 * Tells the cards whether they are near the visible part of the canvas. There are two margins: a card inside the first
 * is near, one outside the second is far, and one between them stays as it was, so that it doesn't flicker at an edge.
 */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';

/** The margins around the visible part, as shares of the canvas's size. */
const ENTER_MARGIN = '40%';
const EXIT_MARGIN = '60%';

/** For how many animation frames a card looks for its element. */
const MAX_ATTACH_RETRIES = 10;

type OnVisibility = (isVisible: boolean) => void;

interface Observers {
  enter: IntersectionObserver;
  exit: IntersectionObserver;
  /** How many cards are observed. At 0 the observers are disconnected, since they would keep the canvas in memory. */
  cards: number;
}

const registrations = new Map<Element, Set<OnVisibility>>();
const lastVisibility = new Map<Element, boolean>();
const pendingReports = new Map<Element, boolean>();
const observersOf = new WeakMap<Element, Observers>();
let isDeliveryDue = false;
let isMountingAhead = false;

/** The two observers that all cards of a canvas share. */
function getSharedObservers(root: Element | null): Observers | null {
  if (typeof IntersectionObserver === 'undefined') return null;
  const known = root && observersOf.get(root);
  if (known) return known;
  const watch = (rootMargin: string, isVisible: boolean) =>
    new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting, rootBounds } of entries) {
          // A canvas hidden by another tab has no size. Its reports are ignored, so that the cards keep their pictures.
          if (isIntersecting === isVisible && rootBounds?.width !== 0) report(target, isVisible);
        }
      },
      { root, rootMargin, threshold: 0 },
    );
  const observers = { enter: watch(ENTER_MARGIN, true), exit: watch(EXIT_MARGIN, false), cards: 0 };
  if (root) observersOf.set(root, observers);
  return observers;
}

function report(element: Element, isVisible: boolean): void {
  pendingReports.set(element, isVisible);
  lastVisibility.set(element, isVisible);
  if (isDeliveryDue) return;
  isDeliveryDue = true;
  requestAnimationFrame(deliver);
}

function deliver(): void {
  isDeliveryDue = false;
  const reports = [...pendingReports];
  pendingReports.clear();
  for (const [element, isVisible] of reports) {
    for (const onVisibility of registrations.get(element) ?? []) onVisibility(isVisible);
  }
}

/** Finds the observers' root: the pane, which scrolls (slidingPan.ts) and would clip the margins of any outer root. */
const rootOf = (element: Element) => element.closest('.react-flow__pane');

function registerCullingTarget(element: Element, onVisibility: OnVisibility): () => void {
  const root = rootOf(element);
  const observers = getSharedObservers(root);
  if (!observers) return () => undefined;
  let callbacks = registrations.get(element);
  if (!callbacks) {
    callbacks = new Set();
    registrations.set(element, callbacks);
    observers.cards++;
    if (!isMountingAhead) for (const observer of [observers.enter, observers.exit]) observer.observe(element);
  }
  callbacks.add(onVisibility);
  const known = lastVisibility.get(element);
  if (known !== undefined) onVisibility(known);

  return () => {
    if (!callbacks.delete(onVisibility) || callbacks.size > 0) return;
    for (const table of [registrations, pendingReports, lastVisibility]) table.delete(element);
    observers.enter.unobserve(element);
    observers.exit.unobserve(element);
    if (--observers.cards > 0) return;
    observers.enter.disconnect();
    observers.exit.disconnect();
    if (root) observersOf.delete(root);
  };
}

/** Reports whether a node is near the view, as soon as its element is found. Without an element it counts as near. */
function attachSoftCulling(nodeId: string, onVisibility: OnVisibility): () => void {
  let detach: (() => void) | undefined;
  let retry = 0;
  const attach = (triesLeft: number) => {
    const element = document.querySelector(`.react-flow__node[data-id="${CSS.escape(nodeId)}"]`);
    if (element) detach = registerCullingTarget(element, onVisibility);
    else if (triesLeft > 0) retry = requestAnimationFrame(() => attach(triesLeft - 1));
    else onVisibility(true);
  };
  attach(MAX_ATTACH_RETRIES);
  return () => {
    cancelAnimationFrame(retry);
    detach?.();
  };
}

/** Makes the observers report every card again, or stops them while culling is off. */
export function refreshCulling(): void {
  for (const element of registrations.keys()) {
    const observers = getSharedObservers(rootOf(element));
    for (const observer of observers ? [observers.enter, observers.exit] : []) {
      observer.unobserve(element);
      if (!isMountingAhead) observer.observe(element);
    }
  }
}

const CanvasScope = createContext(false);

/** Marks its children as cards of the canvas. Cards outside of it are never culled. */
export function CanvasCullingScope({ children }: { children: ReactNode }) {
  return <CanvasScope value>{children}</CanvasScope>;
}

const useInCanvasScope = (): boolean => useContext(CanvasScope);

/**
 * Turns culling off while the view of a large chapter is dragged, so that new cards are drawn in full at once.
 * Each later change would repaint the view.
 */
export function setMountingAhead(isOn: boolean): void {
  if (isOn === isMountingAhead) return;
  isMountingAhead = isOn;
  refreshCulling();
}

export const useStartsCulled = (): boolean => useInCanvasScope() && !isMountingAhead;

/** Whether the node is too far from the view to be drawn in full. */
export function useSoftCulling(nodeId: string): boolean {
  const isCullable = useInCanvasScope() && typeof IntersectionObserver !== 'undefined';
  const [isCulled, setIsCulled] = useState(useStartsCulled());
  useEffect(
    () => (isCullable ? attachSoftCulling(nodeId, (isVisible) => setIsCulled(!isVisible)) : undefined),
    [nodeId, isCullable],
  );
  return isCullable && isCulled;
}
