/*
 * Renders a ruler as a canvas and repaints it whenever its range or orientation changes. The
 * component sets the size in the layout, while the drawing function sets the pixel buffer, takes
 * colours and font from the canvas's computed style, and paints the ticks it gets from the
 * geometry module.
 */
import { memo, useLayoutEffect, useRef } from 'react';
import { RULER_SIZE, type RulerRange, rulerTicks } from './geometry.ts';

export interface SimulatorRulerProps extends RulerRange {
  orientation: 'horizontal' | 'vertical';
}

/** Shows the device's pixels along one edge of the shell. */
export const SimulatorRuler = memo(function SimulatorRuler({ orientation, ...range }: SimulatorRulerProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const isHorizontal = orientation === 'horizontal';
  const { length, deviceSize, scale, offset } = range;

  // Runs before the browser paints, so the ruler moves together with the device. It depends on the
  // single numbers because the range object is a new one at each render.
  useLayoutEffect(() => {
    const context = canvas.current?.getContext('2d');
    if (context) drawRuler(context, isHorizontal, { length, deviceSize, scale, offset });
  }, [isHorizontal, length, deviceSize, scale, offset]);

  const [width, height] = isHorizontal ? [length, RULER_SIZE] : [RULER_SIZE, length];
  return <canvas ref={canvas} className={`sim-ruler is-${orientation}`} style={{ width, height }} />;
});

/** Draws the ruler as if it lay along the top; for a vertical one the axes are swapped. */
function drawRuler(context: CanvasRenderingContext2D, isHorizontal: boolean, range: RulerRange): void {
  const { canvas } = context;
  const density = window.devicePixelRatio || 1;
  const [width, height] = isHorizontal ? [range.length, RULER_SIZE] : [RULER_SIZE, range.length];
  // Setting the size also clears the canvas and resets its transform, so the density scale below
  // doesn't add up over repaints. A length of 800 at density 2 gives a buffer of 1600 by 48.
  canvas.width = Math.round(width * density);
  canvas.height = Math.round(height * density);
  const style = getComputedStyle(canvas);
  context.scale(density, density);
  context.fillStyle = style.backgroundColor;
  context.fillRect(0, 0, width, height);

  const fill = (along: number, across: number, extent: number, thickness: number) =>
    isHorizontal
      ? context.fillRect(along, across, extent, thickness)
      : context.fillRect(across, along, thickness, extent);
  context.fillStyle = style.borderColor;
  fill(0, RULER_SIZE - 1, range.length, 1);

  context.font = `8px ${style.fontFamily}`;
  for (const { at, size, label } of rulerTicks(range)) {
    context.fillStyle = style.borderColor;
    // Ticks end at the inner edge, next to the device: one of size 12 covers 12 to 24 across the
    // ruler.
    fill(Math.round(at), RULER_SIZE - size, 1, size);
    // The label of pixel zero is the string "0", which is truthy, so it is drawn.
    if (!label) continue;
    context.fillStyle = style.color;
    context.save();
    if (isHorizontal) context.translate(at + 2, 12);
    else {
      // Moves the origin first and then turns it a quarter anticlockwise, so the label reads
      // upwards from just above its tick. The restore below brings back the plain density scale
      // for the next tick.
      context.translate(10, at - 2);
      context.rotate(-Math.PI / 2);
    }
    context.fillText(label, 0, 0);
    context.restore();
  }
}
