/*
 * Draws an animated glow along a polygon by handing the core's drawing to `Drawn`. The size comes
 * from the props or, without a width, from an observer on the drawn element; a measured change
 * leads to a new drawing.
 */
import { memo, useCallback, useId, useState } from 'react';
import { drawFlowGlow, ensureFlowGlowCss, type FlowGlowQuality } from '#core';
import '#core/drawing/stage.css';
import type { FlowGlowConfig, StagePolygonPoint } from '#schema';
import { Drawn } from './Drawn.tsx';

ensureFlowGlowCss();

interface StageFlowGlowOverlayProps {
  entityId?: string;
  points: readonly StagePolygonPoint[];
  glowConfig: FlowGlowConfig | undefined;
  /** Without width and height, the size of the parent is used. */
  width?: number;
  height?: number;
  opacity?: number;
  playing?: boolean;
  /** A new value starts all animations again. */
  resetKey?: number;
  phaseShift?: number;
  quality?: FlowGlowQuality;
}

/** The glow along a polygon's outline, over the whole of its parent. */
export const StageFlowGlowOverlay = memo(function StageFlowGlowOverlay(props: StageFlowGlowOverlayProps) {
  const { entityId, points, glowConfig: config, opacity = 1, playing = true, phaseShift, quality } = props;
  const [measured, setMeasured] = useState({ width: 100, height: 100 });
  // Used as a ref that returns its own cleanup. It must keep its identity, or React would
  // disconnect and rebuild the observer on each render.
  const measure = useCallback((element: HTMLElement) => {
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      // Returning the old object for an unchanged size lets React skip the render.
      setMeasured((size) => (size.width === width && size.height === height ? size : { width, height }));
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const { width = measured.width, height = measured.height } = props;
  // A fully transparent glow counts as paused, even if `playing` is set.
  const isPlaying = playing && opacity > 0;
  const drawing = drawFlowGlow({
    entityId,
    instanceId: useId(),
    points,
    config,
    width,
    height,
    isPlaying,
    phaseShift,
    quality,
  });
  if (!drawing) return null;
  return (
    <Drawn key={props.resetKey} drawing={{ ...drawing, style: { opacity } }} ref={props.width ? undefined : measure} />
  );
});
