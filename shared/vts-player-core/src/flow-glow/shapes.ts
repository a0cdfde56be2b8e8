/*
 * Turns a glow's settings and geometry into a flat list of SVG shapes in painting order, each with
 * the name of its keyframes and its phase. flowGlowShapes picks a drawer from EFFECTS by type and
 * hands it a Drawing, the state that the helpers share. Apart from drawComet, which pushes its
 * bands itself, the drawers pass their shapes through addStroked for default attributes and a
 * halo. drawScan and drawComet also append gradients to the caller's definitions and refer to them
 * by ids built from the drawing's id.
 */
import type { FlowGlowEffectType } from './effects.ts';
import { edgesOf, type Edge, type FlowGlowGeometry, type Point } from './geometry.ts';

type Attributes = Record<string, string | number>;

export interface FlowGlowShape {
  tag: 'polygon' | 'path' | 'rect' | 'circle' | 'stop';
  /** SVG attributes, such as "stroke-width". */
  attrs: Attributes;
  /** Name of the shape's keyframes; empty if it has none. */
  animation: string;
  /** Where in its cycle the shape starts, as a fraction. */
  phase?: number;
  /** Whether the shape belongs inside the polygon, not on its outline. */
  clipped?: boolean;
  /** Further style properties, such as the custom properties that the keyframes read. */
  vars?: Attributes;
}

export interface FlowGlowDefinition {
  tag: 'clipPath' | 'linearGradient';
  attrs: Attributes;
  children: FlowGlowShape[];
}

export interface FlowGlowSettings {
  type: FlowGlowEffectType;
  primary: string;
  secondary: string;
  width: number;
  radius: number;
  fillOpacity: number;
  speed: number;
}

/**
 * 'lite' lowers the number of gradient stops in drawComet and of zigzag points in electric_arc;
 * the other effects draw the same for both.
 */
export type FlowGlowQuality = 'full' | 'lite';

interface Drawing {
  settings: FlowGlowSettings;
  geometry: FlowGlowGeometry;
  id: string;
  definitions: FlowGlowDefinition[];
  quality: FlowGlowQuality;
  shapes: FlowGlowShape[];
}

/** The animated shapes of an effect; gradients that they need are added to the definitions. */
export function flowGlowShapes(
  settings: FlowGlowSettings,
  geometry: FlowGlowGeometry,
  id: string,
  definitions: FlowGlowDefinition[],
  quality: FlowGlowQuality = 'full',
): FlowGlowShape[] {
  const drawing: Drawing = { settings, geometry, id, definitions, quality, shapes: [] };
  // An unknown type gives an empty list. Asking for an own key also keeps a name such as
  // "toString" from finding an inherited function.
  if (Object.hasOwn(EFFECTS, settings.type)) EFFECTS[settings.type](drawing);
  return drawing.shapes;
}

const EFFECTS: Record<FlowGlowEffectType, (drawing: Drawing) => void> = {
  laser_circuit: drawComet,

  neon_pulse(drawing) {
    const { geometry, settings } = drawing;
    const attrs = { points: geometry.points, stroke: settings.secondary };
    addStroked(drawing, { tag: 'polygon', attrs, animation: 'breathe', phase: 0 });
  },

  energy_shield: (drawing) => drawContours(drawing, 'expand'),
  inward_rings: (drawing) => drawContours(drawing, 'implode'),

  shimmer_sweep: (drawing) => drawScan(drawing, 'x'),
  vertical_scan: (drawing) => drawScan(drawing, 'y'),

  radar_fan(drawing) {
    const { width: w, height: h } = drawing.geometry;
    const { primary, secondary, fillOpacity } = drawing.settings;
    // A triangle from the centre. Its far corners are at 1.5 w, 0.15 h and 1.5 w, 0.85 h, so the
    // fan is symmetrical about the horizontal through the centre.
    const d = `M ${w / 2} ${h / 2} l ${w} ${-0.35 * h} L ${1.5 * w} ${0.85 * h} Z`;
    const attrs = { d, fill: primary, 'fill-opacity': fillOpacity, stroke: secondary };
    addStroked(drawing, { tag: 'path', attrs, animation: 'radar', phase: 0, clipped: true });
  },

  orbit_particles(drawing) {
    const { vertices, width, height } = drawing.geometry;
    const arm = 0.08 * Math.min(width, height);
    vertices.forEach(({ x, y }, i) => {
      const d = `M ${x - arm} ${y} h ${2 * arm} M ${x} ${y - arm} v ${2 * arm}`;
      // The transformOrigin in vars replaces the 'center' of flowGlowAnimationStyle, which spreads
      // vars last. Without it the crosses would scale about the middle of the drawing and leave
      // their vertices.
      addStroked(drawing, {
        tag: 'path',
        attrs: { d, stroke: alternate(drawing, i) },
        animation: 'spark',
        phase: i / vertices.length,
        vars: { transformOrigin: `${x}px ${y}px` },
      });
    });
  },

  outline_draw(drawing) {
    const { points, perimeter } = drawing.geometry;
    // One dash as long as the outline, then an equal gap: an offset of one perimeter hides the
    // line, and an offset of 0 shows all of it. The keyframes move between the two.
    addStroked(drawing, {
      tag: 'polygon',
      attrs: { points, stroke: drawing.settings.secondary, 'stroke-dasharray': `${perimeter} ${perimeter}` },
      animation: 'draw',
      phase: 0,
      vars: { '--perimeter': perimeter },
    });
  },

  alternating_edges(drawing) {
    edgesOf(drawing.geometry.vertices).forEach(({ from, to }, i) => {
      const attrs = { d: `M ${from.x} ${from.y} L ${to.x} ${to.y}`, stroke: alternate(drawing, i) };
      addStroked(drawing, { tag: 'path', attrs, animation: 'edge', phase: i % 2 === 0 ? 0 : 0.5 });
    });
  },

  wave_curtain(drawing) {
    const { width: w, height: h } = drawing.geometry;
    for (let i = 0; i < 7; i++) {
      const x = (w * i) / 6;
      // T mirrors the control point to x - 0.2 w, 0.75 h, which makes an S. The ends lie 0.2 h
      // outside the box, more than the 8% by which the keyframes shift the curve, so they stay
      // outside.
      const d = `M ${x} ${-0.2 * h} Q ${x + 0.2 * w} ${0.25 * h} ${x} ${0.5 * h} T ${x} ${1.2 * h}`;
      const attrs = { d, stroke: alternate(drawing, i) };
      addStroked(drawing, { tag: 'path', attrs, animation: 'curtain', phase: i / 7, clipped: true });
    }
  },

  ripple_fill(drawing) {
    const { width: w, height: h } = drawing.geometry;
    for (let i = 0; i < 4; i++) {
      const attrs = {
        cx: w / 2,
        cy: h / 2,
        r: Math.hypot(w, h) / 2,
        fill: alternate(drawing, i),
        'fill-opacity': drawing.settings.fillOpacity,
        stroke: alternate(drawing, i + 1),
      };
      addStroked(drawing, { tag: 'circle', attrs, animation: 'ripple', phase: i / 4, clipped: true });
    }
  },

  electric_arc(drawing) {
    const segments = drawing.quality === 'lite' ? 4 : 8;
    for (const k of [0, 1]) {
      const jitter = drawing.settings.width * (k === 0 ? 2 : -2);
      const points = edgesOf(drawing.geometry.vertices).flatMap(({ from, to, length }) => {
        const dx = to.x - from.x;
        const dy = to.y - from.y;
        // Step 0 is the vertex itself, and the end of the edge is left to the next edge, so that
        // no corner is doubled.
        return Array.from({ length: segments }, (_, j) => {
          const along = j / segments;
          // Divided by the length because dx and dy bring it in again below. With a width of 2.5
          // and 8 segments, an edge from 0,0 to 80,0 gets 10,5 as its second point in the first
          // arc and 10,-5 in the second. The minimum of 1 avoids a division by zero.
          const aside = (j % 2 === 0 ? 0 : jitter) / Math.max(1, length);
          return `${from.x + dx * along - dy * aside},${from.y + dy * along + dx * aside}`;
        });
      });
      const attrs = { points: points.join(' '), stroke: alternate(drawing, k) };
      addStroked(drawing, { tag: 'polygon', attrs, animation: 'electric', phase: 0.13 * k });
    }
  },

  vertex_rays(drawing) {
    const { vertices, width, height } = drawing.geometry;
    const centre = { x: width / 2, y: height / 2 };
    vertices.forEach(({ x, y }, i) => {
      const length = Math.hypot(x - centre.x, y - centre.y);
      // Dash and gap are as long as the ray, so the offset can let it grow from the centre and
      // then vanish from there. --ray needs its unit, since the keyframes subtract it from 0px.
      addStroked(drawing, {
        tag: 'path',
        attrs: {
          d: `M ${centre.x} ${centre.y} L ${x} ${y}`,
          stroke: alternate(drawing, i),
          'stroke-dasharray': `${length} ${length}`,
        },
        animation: 'ray',
        phase: i / vertices.length,
        clipped: true,
        vars: { '--ray': `${length}px` },
      });
    });
  },

  tile_wave(drawing) {
    const { width: w, height: h } = drawing.geometry;
    for (let y = 0; y < 5; y++) {
      for (let x = 0; x < 5; x++) {
        const attrs = {
          x: (x * w) / 5 + 0.02 * w,
          y: (y * h) / 5 + 0.02 * h,
          width: 0.16 * w,
          height: 0.16 * h,
          fill: alternate(drawing, x + y),
          'fill-opacity': drawing.settings.fillOpacity,
          stroke: alternate(drawing, x + y + 1),
        };
        // Tiles on the same diagonal share x + y and so move together; the phases run from 0 to
        // 0.8.
        addStroked(drawing, { tag: 'rect', attrs, animation: 'tile', phase: (x + y) / 10, clipped: true });
      }
    }
  },
};

function alternate({ settings }: Drawing, index: number): string {
  return index % 2 === 0 ? settings.primary : settings.secondary;
}

/** Adds a stroked shape, over a wide faint copy of itself when the glow has a radius. */
function addStroked({ settings, shapes }: Drawing, shape: FlowGlowShape): void {
  const attrs: Attributes = {
    fill: 'none',
    stroke: settings.primary,
    'stroke-width': settings.width,
    'stroke-linejoin': 'round',
    'stroke-linecap': 'round',
    ...shape.attrs,
  };
  if (settings.radius > 0 && attrs.stroke !== 'none') {
    const halo = { 'stroke-width': settings.width + 2 * settings.radius, 'stroke-opacity': 0.12 };
    // The halo goes in first to lie beneath, and keeps animation, phase and vars so that both move
    // as one. A width of 2.5 and a radius of 6 make it 14.5 wide.
    shapes.push({ ...shape, attrs: { ...attrs, ...halo } });
  }
  shapes.push({ ...shape, attrs });
}

/** Adds three copies of the outline, which grow or shrink one after the other. */
function drawContours(drawing: Drawing, animation: 'expand' | 'implode'): void {
  for (let i = 0; i < 3; i++) {
    const attrs = { points: drawing.geometry.points, stroke: alternate(drawing, i) };
    addStroked(drawing, { tag: 'polygon', attrs, animation, phase: i / 3, clipped: true });
  }
}

/** Adds a soft band that starts just outside the polygon and travels across it. */
function drawScan(drawing: Drawing, axis: 'x' | 'y'): void {
  const { settings, geometry, id, definitions } = drawing;
  const { minX, minY, width, height } = geometry.bounds;
  const span = axis === 'x' ? width : height;
  // The minimum keeps the rectangle from being empty when the geometry has no extent.
  const band = Math.max(0.01, 0.22 * span);
  const stops = [0, 0.2, 0.9, 0.2, 0].map((opacity, i): FlowGlowShape => {
    const color = i === 2 ? settings.secondary : settings.primary;
    return { tag: 'stop', attrs: { offset: i / 4, 'stop-color': color, 'stop-opacity': opacity }, animation: '' };
  });
  const gradient = `${id}-scan`;
  const direction = axis === 'x' ? { x2: 1, y2: 0 } : { x2: 0, y2: 1 };
  definitions.push({ tag: 'linearGradient', attrs: { id: gradient, x1: 0, y1: 0, ...direction }, children: stops });
  // With minX 10 and a width of 100, the band is 22 wide and starts at -12; travelling 122 takes
  // it to 110, just past the far side.
  const box =
    axis === 'x' ? { x: minX - band, y: minY, width: band, height } : { x: minX, y: minY - band, width, height: band };
  addStroked(drawing, {
    tag: 'rect',
    attrs: { ...box, fill: `url(#${gradient})`, stroke: 'none' },
    animation: `scan-${axis}`,
    phase: 0,
    clipped: true,
    vars: { '--scan-travel': `${span + band}px` },
  });
}

/**
 * Adds a light that runs once around the outline per cycle. Each edge is a band filled with a gradient along it. The
 * gradient's stops light up one after the other, and the bands meet in mitred corners.
 */
function drawComet({ settings, geometry, id, definitions, quality, shapes }: Drawing): void {
  const { perimeter } = geometry;
  const samples = quality === 'lite' ? 24 : 128;
  const edges = edgesOf(geometry.vertices);
  const band = ({ from, to }: Edge, i: number, halfWidth: number): string => {
    const u = mitreOffset(edges, i, halfWidth);
    const z = mitreOffset(edges, i + 1, halfWidth);
    return (
      `M ${from.x + u.x} ${from.y + u.y} L ${to.x + z.x} ${to.y + z.y} ` +
      `L ${to.x - z.x} ${to.y - z.y} L ${from.x - u.x} ${from.y - u.y} Z`
    );
  };

  let distance = 0;
  edges.forEach((edge, i) => {
    const { from, to, length } = edge;
    // A doubled vertex gives no band. This also keeps a perimeter of 0 out of the divisions below,
    // as every edge is then skipped.
    if (length === 0) return;
    const gradient = `${id}-comet-${i}`;
    // Stops are shared out by length: at full quality, a side of 100 in an outline of 400 gets 32
    // intervals and thus 33 stops.
    const count = Math.max(1, Math.ceil((length / perimeter) * samples));
    const stops = Array.from({ length: count + 1 }, (_, j): FlowGlowShape => {
      // A stop at a quarter of the outline gets phase 0.75 and so reaches the bright end of its
      // keyframes a quarter of a cycle later. The floor below wraps the first stop's 1 to 0, and a
      // rounding error under 0 to just under 1.
      const moment = 1 - (distance + (length * j) / count) / perimeter;
      return {
        tag: 'stop',
        attrs: { offset: j / count, 'stop-color': settings.primary },
        animation: 'comet-light',
        phase: moment - Math.floor(moment),
      };
    });
    definitions.push({
      tag: 'linearGradient',
      attrs: { id: gradient, gradientUnits: 'userSpaceOnUse', x1: from.x, y1: from.y, x2: to.x, y2: to.y },
      children: stops,
    });
    for (const glow of settings.radius > 0 ? [settings.radius, 0] : [0]) {
      shapes.push({
        tag: 'path',
        attrs: {
          d: band(edge, i, settings.width / 2 + glow),
          fill: `url(#${gradient})`,
          'fill-opacity': glow > 0 ? 0.12 : 1,
          stroke: 'none',
          'stroke-width': settings.width + 2 * glow,
        },
        animation: 'steady',
      });
    }
    distance += length;
  });
}

/** How far the corner of a band lies from its vertex, so that both edges there keep their width. */
function mitreOffset(edges: readonly Edge[], vertex: number, halfWidth: number): Point {
  // Adding the length before the remainder lets vertex 0 find the last edge. The vertex may also
  // equal the number of edges, which means 0 again.
  const a = normalOf(edges[(vertex - 1 + edges.length) % edges.length]);
  const b = normalOf(edges[vertex % edges.length]);
  // On a straight line both normals are equal and the offset is halfWidth long; at a right angle
  // it is 1.41 times that. The minimum limits the spikes where the outline nearly folds back, to
  // about 14 times halfWidth.
  const scale = halfWidth / Math.max(0.01, 1 + a.x * b.x + a.y * b.y);
  return { x: (a.x + b.x) * scale, y: (a.y + b.y) * scale };
}

/**
 * The edge's direction turned by 90 degrees, with length 1: from 0,0 to 10,0 it is 0,1. An edge of
 * zero length gives 0,0, which makes the neighbouring band end square.
 */
function normalOf(edge: Edge | undefined): Point {
  if (!edge) return { x: 0, y: 0 };
  const length = Math.max(0.0001, edge.length);
  return { x: (edge.from.y - edge.to.y) / length, y: (edge.to.x - edge.from.x) / length };
}
