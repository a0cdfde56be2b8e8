/** A number of a keyframe: a plain "value", a percentage as a "fraction", or a "factor" of a CSS variable. */
export interface KeyframeArgument {
  /**
   * A percentage is stored divided by 100, so `-8%` is -0.08. A factor is 1 or -1, to be
   * multiplied by the variable's value.
   */
  value: number;
  unit: 'value' | 'fraction' | 'factor';
}

export type KeyframeValueKey =
  | 'opacity'
  | 'dashOffset'
  | 'translateX'
  | 'translateY'
  | 'scale'
  | 'rotateDeg'
  | 'skewXDeg';

export interface KeyframeStop {
  /** Fraction of the animation's duration. */
  time: number;
  /**
   * A key is absent when the stop does not declare it or its token is unreadable. Nothing is
   * filled in from neighbouring stops.
   */
  values: Partial<Record<KeyframeValueKey, KeyframeArgument>>;
}

/**
 * The keys are lower case because function names are lowered before the lookup. `translate` is
 * missing here since it sets two values and is handled apart.
 */
const TRANSFORM_KEYS: ReadonlyMap<string, KeyframeValueKey> = new Map([
  ['scale', 'scale'],
  ['rotate', 'rotateDeg'],
  ['skewx', 'skewXDeg'],
  ['translatex', 'translateX'],
  ['translatey', 'translateY'],
]);

/**
 * Both opacities share one key, so if a stop declares both, the later one wins.
 */
const PROPERTY_KEYS: ReadonlyMap<string, KeyframeValueKey> = new Map([
  ['opacity', 'opacity'],
  ['stop-opacity', 'opacity'],
  ['stroke-dashoffset', 'dashOffset'],
]);

/** Turns the flow-glow keyframes of a style text into tracks of numbers, for renderers that cannot run style sheets. */
export function parseKeyframes(css: string): Map<string, KeyframeStop[]> {
  const tracks = new Map<string, KeyframeStop[]>();
  // The body pattern allows one level of inner braces, which lets it run over the stops to the
  // rule's own closing brace. The track's name drops the prefix, and a repeated name replaces the
  // earlier track.
  for (const [, name = '', body = ''] of css.matchAll(
    /@keyframes\s+vts-flow-([\w-]+)\s*\{((?:[^{}]|\{[^{}]*\})*)\}/g,
  )) {
    // A selector list such as `0%, 100%` yields one stop per time, each with its own values
    // object. Selectors without a readable time give NaN and are filtered out.
    const stops = [...body.matchAll(/([\w.,%\s-]+)\{([^{}]*)\}/g)].flatMap(([, selectors = '', declarations = '']) =>
      selectors
        .split(',')
        .map(parseTime)
        .filter(Number.isFinite)
        .map((time): KeyframeStop => ({ time, values: parseDeclarations(declarations) })),
    );
    // Style sheets may list stops in any order. Stops with equal times are not merged and keep
    // their source order.
    tracks.set(
      name,
      stops.sort((a, b) => a.time - b.time),
    );
  }
  return tracks;
}

/**
 * `95%` becomes 0.95. Unreadable text becomes NaN, which the caller must drop.
 */
function parseTime(selector: string): number {
  const step = selector.trim();
  if (step === 'from') return 0;
  return step === 'to' ? 1 : Number.parseFloat(step) / 100;
}

function parseDeclarations(declarations: string): KeyframeStop['values'] {
  const values: KeyframeStop['values'] = {};
  // Unknown keys and unreadable tokens are skipped, so an earlier value of the same key survives.
  const set = (key: KeyframeValueKey | undefined, token: string | undefined) => {
    const argument = key && token !== undefined ? parseArg(token) : undefined;
    if (key && argument) values[key] = argument;
  };
  for (const declaration of declarations.split(';')) {
    // The `s` flag lets a value span several lines. The blank piece after the last semicolon does
    // not match, leaves the property empty and so sets nothing.
    const [, property = '', value = ''] = /^([^:]*):(.*)$/s.exec(declaration) ?? [];
    if (property.trim() !== 'transform') {
      set(PROPERTY_KEYS.get(property.trim()), value);
      continue;
    }
    // The argument text ends at the first closing bracket: `translateX(var(--x))` hands over
    // `var(--x`, which still reads as factor 1.
    for (const [, name = '', args = ''] of value.matchAll(/([a-z]+)\(([^)]*)\)/gi)) {
      const [first, second = '0'] = args.split(',');
      if (name === 'translate') {
        set('translateX', first);
        set('translateY', second);
      } else set(TRANSFORM_KEYS.get(name.toLowerCase()), first);
    }
  }
  return values;
}

/**
 * The prefixes are tested before the number. `parseFloat` drops the unit, so `12px` and `12deg`
 * both give a plain 12.
 */
export function parseArg(token: string): KeyframeArgument | undefined {
  const text = token.trim();
  if (text.startsWith('calc(')) {
    return /^calc\(\s*0px\s*-\s*var\([^)]*\)\s*\)$/.test(text) ? { value: -1, unit: 'factor' } : undefined;
  }
  if (text.startsWith('var(')) return { value: 1, unit: 'factor' };
  const value = Number.parseFloat(text);
  if (!Number.isFinite(value)) return undefined;
  return text.endsWith('%') ? { value: value / 100, unit: 'fraction' } : { value, unit: 'value' };
}
