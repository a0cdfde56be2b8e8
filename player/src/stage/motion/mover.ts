/**
 * Combines everything that moves one entity, and writes the result straight to its element, so that no frame renders
 * the page anew.
 */
import type { StageAnimationParams } from '#core';
import type { StageEntityState, StageMotionChannel, StageVisualTransition } from '#schema';
import { ChannelPlayer, type Value } from './channels.ts';
import { presetMotion, transitionMotion } from './presets.ts';

/** Where the entity stands when nothing moves it. */
export interface Placement {
  x: number;
  y: number;
  rotation: number;
  /** The size of the box that the entity stands in. */
  room: { width: number; height: number };
  /** The factors from the author's pixels, in which motions are written, to pixels of the surface. */
  scale: { x: number; y: number };
  opacity: number;
  /** The colours and text size from which motions begin. */
  backgroundColor: string;
  fontColor: string;
  borderColor: string;
  fontSize: number;
}

/** The entity's offset from its place, which the viewer's drags change. */
export interface HandOffset {
  x: number;
  y: number;
  rotation: number;
}

const NOWHERE: Placement = {
  x: 0,
  y: 0,
  rotation: 0,
  room: { width: 1, height: 1 },
  scale: { x: 1, y: 1 },
  opacity: 1,
  backgroundColor: 'transparent',
  fontColor: '#ffffff',
  borderColor: 'transparent',
  fontSize: 14,
};

/** Properties whose motions multiply the entity's own value. */
const FACTORS: ReadonlySet<StageMotionChannel> = new Set(['scale', 'scaleX', 'scaleY', 'opacity']);

export class Mover {
  #element: HTMLElement | undefined;
  #placement = NOWHERE;
  #held: StageEntityState = {};
  readonly #restingValue = (channel: StageMotionChannel) => this.#valueAtRest(channel);
  /** The author's motions. A finished one may keep its last value. */
  readonly motions = new ChannelPlayer(this.#restingValue);
  /** Ready-made animations and transitions. They combine with the author's motions, and don't interrupt them. */
  readonly effects = new ChannelPlayer(this.#restingValue);
  readonly hand: HandOffset = { x: 0, y: 0, rotation: 0 };
  /** Whether the viewer has brought the entity to its target and left it there. */
  isAtGoal = false;
  #handWay: { from: HandOffset; to: HandOffset; elapsedSec: number; durationSec: number } | undefined;
  /** The last values that a stream of signals has set. */
  readonly stream: { opacity?: number; rotation?: number } = {};
  #isLeaving = false;
  #textScale = '';
  readonly #written = new Map<string, string>();

  attach(element: HTMLElement): void {
    this.#element = element;
    this.#written.clear();
    this.#textScale = '';
    this.#paint();
  }

  detach(): void {
    this.#element = undefined;
    this.endExit();
  }

  playPreset(name: string, ...settings: [intensity: string, durationSec: number, params?: StageAnimationParams]): void {
    this.endExit();
    this.#isLeaving = name.startsWith('exit_');
    this.effects.play(presetMotion(name, ...settings));
  }

  playTransition({ opacity, ...transition }: StageVisualTransition): void {
    // A transition names the final opacity, but motions multiply the entity's own.
    const part = opacity === undefined ? {} : { opacity: opacity / (this.#placement.opacity || 1) };
    this.effects.play(transitionMotion({ ...transition, ...part }));
  }

  /** Ends the exit animation of an entity that is shown again; without this it would stay hidden. */
  endExit(): void {
    if (this.#isLeaving) this.effects.clear();
    this.#isLeaving = false;
  }

  get isPlaced(): boolean {
    return this.#placement !== NOWHERE;
  }

  place(placement: Placement, held: StageEntityState = {}): void {
    if (this.isPlaced) this.#fitHand(this.#placement.room, placement.room);
    this.#placement = placement;
    this.#held = held;
    this.#paint();
  }

  /** Scales the drag offset when the surface is resized, so that the entity stays where the viewer left it. */
  #fitHand(before: Placement['room'], now: Placement['room']): void {
    if (before.width === now.width && before.height === now.height) return;
    this.hand.x *= now.width / before.width;
    this.hand.y *= now.height / before.height;
  }

  /** Slides the entity to the given offset when a drag ends. */
  slideHand(to: HandOffset, durationSec: number): void {
    if (durationSec > 0) this.#handWay = { from: { ...this.hand }, to, elapsedSec: 0, durationSec };
    else this.moveHand(to);
  }

  moveHand(to: HandOffset): void {
    this.#handWay = undefined;
    Object.assign(this.hand, to);
    this.#paint();
  }

  get #isAnimated(): boolean {
    return this.motions.isMoving || this.effects.isMoving;
  }

  /**
   * Moves the entity on. True: it needs another frame. While the stage stands still, only the slide after a drag goes
   * on.
   */
  advance(deltaSec: number, isStandingStill: boolean): boolean {
    if (!isStandingStill) {
      this.motions.advance(deltaSec);
      this.effects.advance(deltaSec);
    }
    this.#advanceHand(deltaSec);
    this.#paint();
    return this.#handWay !== undefined || (this.#isAnimated && !isStandingStill);
  }

  #advanceHand(deltaSec: number): void {
    const way = this.#handWay;
    if (!way) return;
    way.elapsedSec += deltaSec;
    const left = Math.max(0, 1 - way.elapsedSec / way.durationSec);
    const share = 1 - left ** 3;
    for (const key of ['x', 'y', 'rotation'] as const) {
      this.hand[key] = way.from[key] + (way.to[key] - way.from[key]) * share;
    }
    if (left === 0) this.#handWay = undefined;
  }

  #valueAtRest(channel: StageMotionChannel): number | string {
    const { backgroundColor, fontColor, borderColor, fontSize } = this.#placement;
    const looks: Partial<Record<StageMotionChannel, Value>> = { backgroundColor, fontColor, borderColor, fontSize };
    return looks[channel] ?? (FACTORS.has(channel) ? 1 : 0);
  }

  /** What motions and effects add to the entity together. */
  #sum(channel: StageMotionChannel): number {
    return numberOf(this.motions.valueOf(channel), 0) + numberOf(this.effects.valueOf(channel), 0);
  }

  #product(channel: StageMotionChannel): number {
    return numberOf(this.motions.valueOf(channel), 1) * numberOf(this.effects.valueOf(channel), 1);
  }

  #newest(channel: StageMotionChannel): Value | undefined {
    return this.effects.valueOf(channel) ?? this.motions.valueOf(channel);
  }

  #paint(): void {
    const element = this.#element;
    if (!element) return;
    const { hand, stream } = this;
    const [placement, held] = [this.#placement, this.#held];
    const x = placement.x + hand.x + this.#sum('x') * placement.scale.x;
    const y = placement.y + hand.y + this.#sum('y') * placement.scale.y;
    const turn = placement.rotation + hand.rotation + this.#sum('rotation') + (stream.rotation ?? 0);
    const scale = (held.scale ?? 1) * this.#product('scale');
    const [scaleX, scaleY] = [scale * this.#product('scaleX'), scale * this.#product('scaleY')];
    let transform = `translate(${x}px, ${y}px)`;
    if (turn !== 0) transform += ` rotate(${turn}deg)`;
    if (scaleX !== 1 || scaleY !== 1) transform += ` scale(${scaleX}, ${scaleY})`;
    this.#write('transform', transform);
    const opacity = (held.opacity ?? placement.opacity) * this.#product('opacity') * (stream.opacity ?? 1);
    this.#write('opacity', opacity < 1 ? String(Math.max(0, opacity)) : '');
    const blur = this.#sum('blur') * placement.scale.y;
    this.#write('filter', blur > 0 ? `blur(${blur}px)` : '');
    this.#write('--fill', String(this.#newest('backgroundColor') ?? ''));
    this.#write('--ink', String(this.#newest('fontColor') ?? ''));
    this.#write('--edge', String(this.#newest('borderColor') ?? ''));
    const fontSize = this.#newest('fontSize');
    this.#scaleText(fontSize === undefined ? '' : String(numberOf(fontSize, 1) / placement.fontSize));
    element.toggleAttribute('data-moving', this.#isAnimated || this.#handWay !== undefined);
  }

  #write(property: string, value: string): void {
    if ((this.#written.get(property) ?? '') === value) return;
    this.#written.set(property, value);
    this.#element?.style.setProperty(property, value);
  }

  /** Scales the text as a whole, since a new font size in each frame would change its line breaks. */
  #scaleText(scale: string): void {
    if (scale === this.#textScale) return;
    this.#textScale = scale;
    this.#element?.querySelector<HTMLElement>('.stage-entity-text')?.style.setProperty('scale', scale);
  }
}

function numberOf(value: Value | undefined, fallback: number): number {
  if (typeof value === 'number') return value;
  const number = Number(value ?? fallback);
  return Number.isFinite(number) ? number : fallback;
}
