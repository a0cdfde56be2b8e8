/**
 * Tells the cards whether they lie near the visible part of the canvas. Between the two bounds a card stays as it is, so that
 * one at the edge doesn't come and go.
 */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';

/** Shares of the canvas's own size. */
const ENTER_MARGIN = '40%';
const EXIT_MARGIN = '60%';

/** In animation frames. */
const MAX_ATTACH_RETRIES = 10;

type OnVisibility = (isVisible: boolean) => void;

interface Observers {
  enter: IntersectionObserver;
  exit: IntersectionObserver;
  /** They keep the canvas in memory until they are disconnected, with the last of its cards. */
  cards: number;
}

const registrations = new Map<Element, Set<OnVisibility>>();
const lastVisibility = new Map<Element, boolean>();
const pendingReports = new Map<Element, boolean>();
const observersOf = new WeakMap<Element, Observers>();
let isDeliveryDue = false;
let isMountingAhead = false;

/** Two for all cards of a canvas. */
function getSharedObservers(root: Element | null): Observers | null {
  if (typeof IntersectionObserver === 'undefined') return null;
  const known = root && observersOf.get(root);
  if (known) return known;
  // The canvas must be the observer's root, or the margins would end at the edge of the canvas.
  const watch = (rootMargin: string, isVisible: boolean) =>
    new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting, rootBounds } of entries) {
          // A canvas behind another tab has no size. Its cards keep their pictures, so that it comes back without a blink.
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

/**
 * The pane itself is the root, not the canvas around it: a sliding pane cuts off what lies outside it, whatever the
 * margins.
 */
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

/** A node whose element can't be found counts as visible. */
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

/** Has every card told afresh, after the view has moved as a whole. */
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

/** Cards drawn elsewhere are never culled. */
export function CanvasCullingScope({ children }: { children: ReactNode }) {
  return <CanvasScope value>{children}</CanvasScope>;
}

const useInCanvasScope = (): boolean => useContext(CanvasScope);

/**
 * While only the cards in and just ahead of a moving view are mounted, all are near and none is watched. They come whole: step
 * by step they would have the view painted again and again.
 */
export function setMountingAhead(isOn: boolean): void {
  if (isOn === isMountingAhead) return;
  isMountingAhead = isOn;
  refreshCulling();
}

export const useStartsCulled = (): boolean => useInCanvasScope() && !isMountingAhead;

/** Whether the node is too far off to be drawn in full. Within the canvas it first has to be seen. */
export function useSoftCulling(nodeId: string): boolean {
  const isCullable = useInCanvasScope() && typeof IntersectionObserver !== 'undefined';
  const [isCulled, setIsCulled] = useState(useStartsCulled());
  useEffect(
    () => (isCullable ? attachSoftCulling(nodeId, (isVisible) => setIsCulled(!isVisible)) : undefined),
    [nodeId, isCullable],
  );
  return isCullable && isCulled;
}
