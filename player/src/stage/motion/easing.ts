/**
 * Turns CSS easing text into functions that map a motion's progress to its eased progress. The
 * text is tried as steps first, then as a named or written curve, and falls back to `ease`.
 * Results are kept by their trimmed, lower-case text, so motions with the same easing share one
 * function, which must therefore hold no state.
 */
export type Easing = (progress: number) => number;

const CURVES: Record<string, [x1: number, y1: number, x2: number, y2: number]> = {
  ease: [0.25, 0.1, 0.25, 1],
  'ease-in': [0.42, 0, 1, 1],
  'ease-out': [0, 0, 0.58, 1],
  'ease-in-out': [0.42, 0, 0.58, 1],
};

const linear: Easing = (progress) => progress;

const known = new Map<string, Easing>([['linear', linear]]);

/** Parses an easing in CSS notation. Unknown text counts as `ease`, the default in CSS. */
export function parseEasing(text = 'ease'): Easing {
  const written = text.trim().toLowerCase();
  let easing = known.get(written);
  if (!easing) {
    easing = readSteps(written) ?? cubicBezier(readCurve(written) ?? CURVES.ease!);
    known.set(written, easing);
  }
  return easing;
}

function readCurve(text: string): [number, number, number, number] | undefined {
  if (Object.hasOwn(CURVES, text)) return CURVES[text];
  const numbers = /^cubic-bezier\(([^)]*)\)$/.exec(text)?.[1]?.split(',').map(Number);
  if (numbers?.length !== 4 || !numbers.every(Number.isFinite)) return undefined;
  const [x1, y1, x2, y2] = numbers as [number, number, number, number];
  // Keeps x within 0 to 1, so that it never falls as t grows, which the bisection relies on. Since
  // y is free, a curve can overshoot.
  return [Math.min(1, Math.max(0, x1)), y1, Math.min(1, Math.max(0, x2)), y2];
}

function readSteps(text: string): Easing | undefined {
  const [, count = '', position = 'end'] = /^steps\(\s*(\d+)\s*(?:,\s*(?:jump-)?(start|end)\s*)?\)$/.exec(text) ?? [];
  const steps = Number(count);
  // Covers both text that doesn't match and `steps(0)`, which would divide by zero.
  if (!steps) return undefined;
  const offset = position === 'start' ? 1 : 0;
  // With four steps, progress 0.3 gives 0.25, or 0.5 when the jump comes at the start.
  return (progress) => (progress >= 1 ? 1 : Math.min(1, (Math.floor(progress * steps) + offset) / steps));
}

function cubicBezier([x1, y1, x2, y2]: [number, number, number, number]): Easing {
  const at = (t: number, a: number, b: number) => 3 * a * t * (1 - t) ** 2 + 3 * b * t ** 2 * (1 - t) + t ** 3;
  return (progress) => {
    if (progress <= 0 || progress >= 1) return progress;
    let [low, high] = [0, 1];
    // Searches for the t whose x equals the progress; 20 halvings narrow it to about a millionth.
    for (let i = 0; i < 20; i++) {
      const middle = (low + high) / 2;
      if (at(middle, x1, x2) < progress) low = middle;
      else high = middle;
    }
    return at(low, y1, y2);
  };
}
