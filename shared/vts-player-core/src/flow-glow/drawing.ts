/*
 * Turns a polygon and its glow settings into a tree of SVG elements. The points become geometry,
 * resolveFlowGlow makes a model of colours, definitions and shapes from it, and drawFlowGlow maps
 * that model to drawings. Animated shapes get their style here, so phase shift and play state take
 * effect at this last step.
 */
import type { FlowGlowConfig, StagePolygonPoint } from '#schema';
import type { Drawing } from '../stage/drawing.ts';
import { flowGlowGeometry } from './geometry.ts';
import { flowGlowAnimationStyle, resolveFlowGlow } from './model.ts';
import type { FlowGlowQuality, FlowGlowShape } from './shapes.ts';

export interface FlowGlowPicture {
  entityId: string | undefined;
  /** Unique in the page. */
  instanceId: string;
  /**
   * Corners as fractions of the width and height.
   */
  points: readonly StagePolygonPoint[];
  config: Partial<FlowGlowConfig> | null | undefined;
  width: number;
  height: number;
  isPlaying: boolean;
  /** Starts every animation further into its cycle, by this fraction of the cycle. */
  phaseShift?: number;
  quality?: FlowGlowQuality;
}

/** Draws a polygon's glow. Undefined if the glow is off. */
export function drawFlowGlow(picture: FlowGlowPicture): Drawing | undefined {
  const { isPlaying, phaseShift = 0 } = picture;
  const geometry = flowGlowGeometry(picture.points, picture.width, picture.height);
  // The id ends up in a url(#…) reference, so other characters than word characters and hyphens
  // are removed: ":r1:" gives "flow-r1". Instance ids must differ in what remains.
  const glow = resolveFlowGlow(
    picture.config,
    geometry,
    `flow-${picture.instanceId.replace(/[^\w-]/g, '')}`,
    picture.quality,
  );
  if (!glow) return undefined;

  const draw = (shape: FlowGlowShape): Drawing => {
    const { tag, attrs, animation, phase = 0 } = shape;
    if (!animation) return { tag, attrs };
    // Both phases add up: 0.25 of the shape and a shift of 0.5 start a cycle of 2 s at 1.5 s.
    const style = flowGlowAnimationStyle({ ...shape, phase: phase + phaseShift }, glow.durationSec, isPlaying);
    return { tag, attrs: { ...attrs, 'data-flow-motion': animation }, style };
  };
  const { points, viewBox } = geometry;
  const { color, width, opacity } = glow.base;
  const outline = {
    points,
    fill: 'none',
    'stroke-linejoin': 'round',
    stroke: color,
    'stroke-width': width,
    'stroke-opacity': opacity,
  };
  // Later children paint over earlier ones: fill, outline, then shapes. Definitions may hold
  // animated shapes too, so their children go through draw as well.
  return {
    tag: 'svg',
    className: 'stage-flow-glow',
    attrs: { viewBox, preserveAspectRatio: 'none', 'aria-hidden': 'true', 'data-flow-glow': picture.entityId },
    children: [
      {
        tag: 'defs',
        children: glow.definitions.map(({ tag, attrs, children }) => ({ tag, attrs, children: children.map(draw) })),
      },
      {
        tag: 'g',
        attrs: { 'clip-path': `url(#${glow.clipId})`, 'data-flow-clip': '' },
        children: [
          { tag: 'polygon', attrs: { points, fill: glow.fill, 'fill-opacity': glow.fillOpacity } },
          { tag: 'polygon', attrs: outline },
          ...glow.shapes.map(draw),
        ],
      },
    ],
  };
}
