/** Plays programmed motions on the properties of one entity. */
import { parseCssColor } from '#core';
import type { StageMotionChannel, StageMotionChannelTarget, StageMotionLeafSpec, StageMotionSpring } from '#schema';
import { type Easing, parseEasing } from './easing.ts';

export type Value = number | string;

/** The value of a property while no motion changes it. */
export type RestingValue = (channel: StageMotionChannel) => Value;

type Stop = readonly [progress: number, value: Value];

interface Run {
  spec: StageMotionLeafSpec;
  ease: Easing;
  stops: Stop[];
  elapsedSec: number;
  value: Value;
  /** For a spring: the fraction of its way that it has covered, and by how much that grows per second. */
  position: number;
  speed: number;
  isOver: boolean;
}

const DEFAULT_SPRING: StageMotionSpring = { stiffness: 320, damping: 22, mass: 1 };
/** The longest step of a spring's simulation, in seconds. With longer ones, stiff springs would become unstable. */
const SPRING_STEP = 1 / 240;
const AT_REST = 0.001;

export class ChannelPlayer {
  readonly #runs = new Map<StageMotionChannel, Run>();

  readonly #restingValue: RestingValue;

  constructor(restingValue: RestingValue) {
    this.#restingValue = restingValue;
  }

  play(spec: StageMotionLeafSpec): void {
    if (spec.interrupt === 'ignore' && this.isMoving) return;
    for (const [name, target] of Object.entries(spec.channels)) {
      const channel = name as StageMotionChannel;
      const running = spec.interrupt === 'blend' ? this.#runs.get(channel) : undefined;
      this.#runs.set(channel, beginRun(spec, target, this.#restingValue(channel), running));
    }
  }

  /** Drops all motions, and the values that finished ones still hold. */
  clear(): void {
    this.#runs.clear();
  }

  get isMoving(): boolean {
    for (const run of this.#runs.values()) if (!run.isOver) return true;
    return false;
  }

  advance(deltaSec: number): void {
    for (const [channel, run] of this.#runs) {
      if (run.isOver) continue;
      run.elapsedSec += deltaSec;
      if (run.spec.kind === 'spring') advanceSpring(run, deltaSec);
      else advanceTween(run);
      if (run.isOver && run.spec.fill !== 'hold') this.#runs.delete(channel);
    }
  }

  /** The present value; undefined for a property that no motion controls. */
  valueOf(channel: StageMotionChannel): Value | undefined {
    return this.#runs.get(channel)?.value;
  }
}

function beginRun(spec: StageMotionLeafSpec, target: StageMotionChannelTarget, rest: Value, running?: Run): Run {
  const from = running?.value ?? target.from ?? rest;
  const stops = target.keyframes?.length
    ? keyframeStops(target.keyframes)
    : [[0, from] as const, [1, target.to ?? rest] as const];
  const run = {
    spec,
    ease: parseEasing(spec.easing),
    stops,
    elapsedSec: 0,
    value: valueAt(stops, 0),
    position: 0,
    speed: 0,
    isOver: false,
  };
  if (running && spec.kind === 'spring') run.speed = carrySpeed(running, run);
  return run;
}

function keyframeStops(keyframes: NonNullable<StageMotionChannelTarget['keyframes']>): Stop[] {
  return keyframes.map(([progress, value]) => [Number(progress), value] as const).sort(([a], [b]) => a - b);
}

/** Converts a spring's speed to its new distance, so that it moves on as fast as before. */
function carrySpeed(previous: Run, next: Run): number {
  const [before, after] = [wayOf(previous), wayOf(next)];
  return after ? (previous.speed * before) / after : 0;
}

function wayOf({ stops }: Run): number {
  const [from, to] = [stops[0]?.[1], stops.at(-1)?.[1]];
  return typeof from === 'number' && typeof to === 'number' ? to - from : 1;
}

function advanceTween(run: Run): void {
  const { ease, spec } = run;
  const { durationSec, loop, fill } = spec;
  const rounds = run.elapsedSec / durationSec;
  const count = loop?.count ?? 1;
  const isBackward = (round: number) => Boolean(loop?.yoyo) && round % 2 === 1;
  if (rounds < count) {
    const round = Math.floor(rounds);
    const progress = rounds - round;
    run.value = valueAt(run.stops, ease(isBackward(round) ? 1 - progress : progress));
    return;
  }
  const last = isBackward(count - 1) ? 0 : 1;
  const back = fill === 'reverse' ? Math.min(1, rounds - count) : 0;
  run.value = valueAt(run.stops, ease(last * (1 - back)));
  run.isOver = fill !== 'reverse' || back === 1 || last === 0;
}

function advanceSpring(run: Run, deltaSec: number): void {
  const { stiffness, damping, mass } = run.spec.spring ?? DEFAULT_SPRING;
  const goal = run.spec.fill === 'reverse' && run.elapsedSec > run.spec.durationSec ? 0 : 1;
  for (let left = deltaSec; left > 0; left -= SPRING_STEP) {
    const step = Math.min(left, SPRING_STEP);
    run.speed += ((stiffness * (goal - run.position) - damping * run.speed) / mass) * step;
    run.position += run.speed * step;
  }
  const isCalm = Math.abs(goal - run.position) < AT_REST && Math.abs(run.speed) < AT_REST * 10;
  if (isCalm) run.position = goal;
  run.isOver = isCalm && (goal === 0 || run.spec.fill !== 'reverse');
  run.value = valueAt(run.stops, run.position);
}

/** Springs and some easings overshoot: numbers go beyond the last stop, colours stay on it. */
function valueAt(stops: readonly Stop[], progress: number): Value {
  const next = stops.findIndex(([at]) => at >= progress);
  const end = next === -1 ? stops.length - 1 : Math.max(1, next);
  const [fromAt, from] = stops[end - 1] ?? stops[0]!;
  const [toAt, to] = stops[end] ?? stops[0]!;
  const share = toAt > fromAt ? (progress - fromAt) / (toAt - fromAt) : 1;
  return blend(from, to, share);
}

function blend(from: Value, to: Value, share: number): Value {
  if (typeof from === 'number' && typeof to === 'number') return from + (to - from) * share;
  const [start, end] = [Number(from), Number(to)];
  if (Number.isFinite(start) && Number.isFinite(end)) return start + (end - start) * share;
  const [a, b] = [parseCssColor(String(from)), parseCssColor(String(to))];
  if (!a || !b) return share < 0.5 ? from : to;
  const part = Math.min(1, Math.max(0, share));
  const mix = (x: number, y: number) => x + (y - x) * part;
  // A transparent colour takes the other one's tone, so that only the opacity changes.
  const [c, d] = [a.a === 0 ? { ...b, a: 0 } : a, b.a === 0 ? { ...a, a: 0 } : b];
  return `rgba(${Math.round(mix(c.r, d.r))}, ${Math.round(mix(c.g, d.g))}, ${Math.round(mix(c.b, d.b))}, ${mix(c.a, d.a)})`;
}
