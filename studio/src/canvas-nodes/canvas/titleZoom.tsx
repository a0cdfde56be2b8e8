import { useReactFlowStoreApi, useViewportStore } from '@xyflow/react';
import { useLayoutEffect, useRef } from 'react';
import { clamp } from '#core';

const LAYOUT_VARS_SETTLE_MS = 120;

/** Below this zoom the cards have larger texts, and no badges or buttons beside their names. */
const FAR_ZOOM = 0.7;
/** Below this zoom the cards of a large chapter are drawn as plain tiles. */
const MAP_ZOOM = 0.3;

/** Rounds to twelfths, so that a smooth zoom doesn't restyle the titles on every frame. */
const quantizeZoom = (zoom: number): number => Math.round(12 * (zoom || 1)) / 12;

/** Titles shrink and grow less than their cards, so that they can be read from afar and don't get huge from near. */
export function computeTitleZoomVars(zoom: number): { scale: number; gapPx: number; widthPercent: number } {
  const z = zoom || 1;
  const scale = clamp(0.5 + 0.5 * z, 0.65, 1.25) / z;
  return { scale, gapPx: clamp(7 * z, 3, 10) / z, widthPercent: 100 / scale };
}

interface ZoomTitleVarsProps {
  isLargeChapter: boolean;
  onMapView: (isMapView: boolean) => void;
}

/** Sets the size of all titles by CSS variables on the canvas, so that no card is rendered again. */
export function ZoomTitleVars({ isLargeChapter, onMapView }: ZoomTitleVarsProps) {
  const zoom = useViewportStore(({ transform }) => quantizeZoom(transform[2]));
  const { optionsStore } = useReactFlowStoreApi();
  const marker = useRef<HTMLSpanElement>(null);
  const isLaidOut = useRef(false);

  useLayoutEffect(() => {
    const canvas = optionsStore.getState().domNode ?? marker.current?.closest<HTMLElement>('.react-flow');
    if (!canvas) return undefined;
    const { scale, gapPx, widthPercent } = computeTitleZoomVars(zoom);
    canvas.style.setProperty('--sn-title-scale', String(scale));
    // Changes the layout of every title, so it waits until the zoom has settled.
    const layOut = () => {
      isLaidOut.current = true;
      canvas.style.setProperty('--sn-title-gap', `${gapPx}px`);
      canvas.style.setProperty('--sn-title-width', `${widthPercent}%`);
      canvas.toggleAttribute('data-far', zoom < FAR_ZOOM);
      onMapView(isLargeChapter && zoom < MAP_ZOOM);
    };
    if (!isLaidOut.current) {
      layOut();
      return undefined;
    }
    const timer = setTimeout(layOut, LAYOUT_VARS_SETTLE_MS);
    return () => clearTimeout(timer);
  }, [zoom, isLargeChapter, onMapView, optionsStore]);

  return <span ref={marker} hidden />;
}
