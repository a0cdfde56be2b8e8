export interface Point {
  x: number;
  y: number;
}

/** A polygon and its measures, in pixels of the drawing. */
export interface FlowGlowGeometry {
  points: string;
  vertices: Point[];
  width: number;
  height: number;
  /** Length of the closed outline. */
  perimeter: number;
  bounds: { minX: number; minY: number; width: number; height: number };
  viewBox: string;
}

/** The geometry of a polygon whose points are fractions of a box of the given size. */
export function flowGlowGeometry(points: readonly Point[], width: number, height: number): FlowGlowGeometry {
  const vertices = points.map(({ x, y }) => ({ x: x * width, y: y * height }));
  const xs = vertices.map(({ x }) => x);
  const ys = vertices.map(({ y }) => y);
  const minX = vertices.length > 0 ? Math.min(...xs) : 0;
  const minY = vertices.length > 0 ? Math.min(...ys) : 0;
  return {
    points: vertices.map(({ x, y }) => `${x},${y}`).join(' '),
    vertices,
    width,
    height,
    perimeter: edgesOf(vertices).reduce((sum, edge) => sum + edge.length, 0),
    bounds: {
      minX,
      minY,
      width: vertices.length > 0 ? Math.max(...xs) - minX : 0,
      height: vertices.length > 0 ? Math.max(...ys) - minY : 0,
    },
    viewBox: `0 0 ${width} ${height}`,
  };
}

export interface Edge {
  from: Point;
  to: Point;
  length: number;
}

/** The edges of the closed outline; the last one leads back to the first vertex. */
export function edgesOf(vertices: readonly Point[]): Edge[] {
  return vertices.map((from, i) => {
    const to = vertices[(i + 1) % vertices.length] ?? from;
    return { from, to, length: Math.hypot(to.x - from.x, to.y - from.y) };
  });
}
