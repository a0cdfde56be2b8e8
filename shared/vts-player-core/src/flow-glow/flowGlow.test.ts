/*
 * Checks the glow model, its animation styles and the shared style sheet on a square stretched to
 * 100 by 50. The sizes are chosen so that expected phases and paths can be worked out by hand. One
 * test runs over the whole effect list, so it covers newly listed effects too.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { FLOW_GLOW_EFFECTS } from './effects.ts';
import { flowGlowGeometry } from './geometry.ts';
import { flowGlowAnimationStyle, resolveFlowGlow } from './model.ts';
import { ensureFlowGlowCss, FLOW_GLOW_CSS } from './styleSheet.ts';

const square = [
  { x: 0, y: 0 },
  { x: 1, y: 0 },
  { x: 1, y: 1 },
  { x: 0, y: 1 },
];
const geometry = flowGlowGeometry(square, 100, 50);
type Config = NonNullable<Parameters<typeof resolveFlowGlow>[0]>;
const shapesOf = (config: Config) => resolveFlowGlow(config, geometry, 'id')!.shapes;

test('a glow without settings is a white comet, and one that is off is nothing', () => {
  expect(resolveFlowGlow({ enabled: false }, geometry)).toBeUndefined();
  // Without geometry there is nothing to trace, so the shapes are empty while colours and duration
  // are still resolved.
  const model = resolveFlowGlow({})!;
  expect(model).toMatchObject({
    fill: '#ffffff',
    clipId: 'flow-clip',
    base: { color: '#e5e5ea', width: 2.5 },
    shapes: [],
  });
  expect(model.durationSec).toBeCloseTo(4 / 1.5);
});

test.each(FLOW_GLOW_EFFECTS.map(({ id }) => id))('%s draws finite shapes whose animations exist', (effectType) => {
  // A single point and an empty outline must not lead to a division by zero.
  for (const points of [square, square.slice(0, 1), []]) {
    const model = resolveFlowGlow({ effectType }, flowGlowGeometry(points, 100, 50), 'id')!;
    // JSON writes a NaN or infinite number as null, while one inside a path string keeps its name,
    // so the pattern looks for all three.
    expect(JSON.stringify(model)).not.toMatch(/NaN|Infinity|null/);
    const unknown = [...model.shapes, ...model.definitions.flatMap(({ children }) => children)]
      .map(({ animation }) => animation)
      .filter((name) => name && !FLOW_GLOW_CSS.includes(`@keyframes vts-flow-${name} {`));
    expect(unknown).toEqual([]);
  }
  expect(shapesOf({ effectType }).length).toBeGreaterThan(0);
});

test('every stroked shape lies over a halo, unless the glow has no radius', () => {
  const strokes = (glowRadius: number) =>
    shapesOf({ effectType: 'alternating_edges', glowRadius }).map(({ attrs, phase }) => [attrs['stroke-width'], phase]);
  expect(strokes(0)).toEqual([0, 0.5, 0, 0.5].map((phase) => [2.5, phase]));
  // The halo comes before its stroke with the same phase, and is wider by the radius on both
  // sides: 2.5 + 2 × 6 = 14.5.
  expect(strokes(6).slice(0, 3)).toEqual([
    [14.5, 0],
    [2.5, 0],
    [14.5, 0.5],
  ]);
  // The bar starts just outside the left edge and travels 100 + 22 = 122 px to leave on the right.
  expect(shapesOf({ effectType: 'shimmer_sweep' })).toMatchObject([
    { tag: 'rect', attrs: { x: -22, width: 22, height: 50 }, vars: { '--scan-travel': '122px' } },
  ]);
});

test('the comet passes each point of the outline once a cycle, in bands that meet at the corners', () => {
  const model = resolveFlowGlow({ glowRadius: 0, strokeWidth: 2 }, geometry, 'id', 'lite')!;
  const [, top, right] = model.definitions;
  // The top edge is 100 of the perimeter of 300, a third of the cycle. Its nine phases step by
  // 1/24 and end at 1 - 8/24 = 2/3, where the right edge begins.
  expect(top!.children.map(({ phase }) => phase)).toEqual(
    Array.from({ length: 9 }, (_, j) => expect.closeTo(j === 0 ? 0 : 1 - j / 24)),
  );
  expect(right!.children[0]!.phase).toBeCloseTo(2 / 3);
  // Half the stroke width of 2 lies on either side of the edge, and the slanted ends let
  // neighbouring bands meet.
  expect(model.shapes[0]!.attrs.d).toBe('M 1 1 L 99 1 L 101 -1 L -1 -1 Z');
});

test('a phase starts the animation part-way, and a shape may turn about its own point', () => {
  const shape = {
    tag: 'path' as const,
    attrs: {},
    animation: 'spark',
    phase: 0.25,
    vars: { transformOrigin: '1px 2px' },
  };
  // A quarter of a 2 s cycle gives a delay of -0.5 s.
  expect(flowGlowAnimationStyle(shape, 2, false)).toMatchObject({
    animationName: 'vts-flow-spark',
    animationDelay: '-0.5s',
    animationPlayState: 'paused',
    transformOrigin: '1px 2px',
  });
});

// Runs even after a failed test, so the fake document cannot leak into others.
afterEach(() => vi.unstubAllGlobals());

test('the keyframes enter a page once, and do without a page', () => {
  // No document has been stubbed yet, and the call must simply not throw.
  ensureFlowGlowCss();
  const styles: object[] = [];
  // The fake page finds the first style that was appended, so the second call below sees the
  // keyframes and adds nothing.
  vi.stubGlobal('document', {
    querySelector: () => styles[0] ?? null,
    createElement: () => ({ setAttribute() {} }),
    head: { appendChild: (style: object) => styles.push(style) },
  });
  ensureFlowGlowCss();
  ensureFlowGlowCss();
  expect(styles).toEqual([expect.objectContaining({ textContent: FLOW_GLOW_CSS })]);
});
