import type { FlowGlowConfig } from '#schema';
import { flowGlowGeometry, type FlowGlowGeometry } from './geometry.ts';
import {
  flowGlowShapes,
  type FlowGlowDefinition,
  type FlowGlowQuality,
  type FlowGlowSettings,
  type FlowGlowShape,
} from './shapes.ts';

/** What a renderer draws: the polygon's interior, a faint outline and the animated shapes over it. */
export interface FlowGlowModel {
  /** One animation cycle. */
  durationSec: number;
  fill: string;
  fillOpacity: number;
  clipId: string;
  definitions: FlowGlowDefinition[];
  base: { color: string; width: number; opacity: number };
  shapes: FlowGlowShape[];
}

const UNMEASURED = flowGlowGeometry([], 100, 100);

/** The glow of a polygon, or nothing when it is off. The id must be unique in the page. */
export function resolveFlowGlow(
  config: Partial<FlowGlowConfig> | null | undefined,
  geometry: FlowGlowGeometry = UNMEASURED,
  id = 'flow',
  quality: FlowGlowQuality = 'full',
): FlowGlowModel | undefined {
  if (!config || config.enabled === false) return undefined;
  const settings: FlowGlowSettings = {
    type: config.effectType ?? 'laser_circuit',
    primary: config.primaryColor ?? '#ffffff',
    secondary: config.secondaryColor ?? '#e5e5ea',
    width: config.strokeWidth ?? 2.5,
    radius: config.glowRadius ?? 6,
    fillOpacity: config.fillOpacity ?? 0.12,
    speed: config.speed ?? 1.5,
  };
  const clipId = `${id}-clip`;
  const definitions: FlowGlowDefinition[] = [
    {
      tag: 'clipPath',
      attrs: { id: clipId, clipPathUnits: 'userSpaceOnUse' },
      children: [{ tag: 'polygon', attrs: { points: geometry.points }, animation: '' }],
    },
  ];
  const shapes = flowGlowShapes(settings, geometry, id, definitions, quality);
  return {
    durationSec: 4 / settings.speed,
    fill: settings.primary,
    fillOpacity: settings.fillOpacity,
    clipId,
    definitions,
    base: { color: settings.secondary, width: settings.width, opacity: 0.18 },
    shapes,
  };
}

/** The style that runs a shape's animation; a phase starts it part-way into its cycle. */
export function flowGlowAnimationStyle(
  shape: FlowGlowShape,
  durationSec: number,
  playing: boolean,
): Record<string, string | number> {
  return {
    animationName: `vts-flow-${shape.animation}`,
    animationDuration: `${durationSec}s`,
    animationDelay: `${-(shape.phase ?? 0) * durationSec}s`,
    animationTimingFunction: 'linear',
    animationIterationCount: 'infinite',
    animationPlayState: playing ? 'running' : 'paused',
    transformBox: 'view-box',
    transformOrigin: 'center',
    ...shape.vars,
  };
}
