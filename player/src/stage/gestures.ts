/** Turns pointer events on the stage into the gestures that its entities react to. */
import { rectContains } from '#core';
import type { StageEmitterEvent, StageEntity } from '#schema';

const HOLD_MS = 500;
const DOUBLE_CLICK_MS = 280;
/** How many pixels a press has to move before it counts as a drag. */
const TAP_SLOP = 10;

export interface EntityDrag {
  move(event: PointerEvent): void;
  end(): void;
}

export interface GestureHost {
  entityOf(id: string): StageEntity | undefined;
  gesture(entity: StageEntity, gesture: StageEmitterEvent): void;
  /** Undefined for an entity that can't be dragged. */
  beginDrag(entity: StageEntity, event: PointerEvent): EntityDrag | undefined;
}

interface Press {
  entity: StageEntity;
  box: Element;
  startX: number;
  startY: number;
  drag: EntityDrag | undefined;
  hasMoved: boolean;
  isHeld: boolean;
  holdTimer: ReturnType<typeof setTimeout>;
  streams: ReturnType<typeof setInterval>[];
}

export class Gestures {
  readonly #presses = new Map<number, Press>();
  #lastClick = { entityId: '', time: -Infinity };

  readonly #host: GestureHost;

  constructor(host: GestureHost) {
    this.#host = host;
  }

  /** Starts to listen. The returned function stops it. */
  listen(root: HTMLElement): () => void {
    const stop = new AbortController();
    const { signal } = stop;
    root.addEventListener('pointerdown', this.#press, { signal });
    // A sticker that is hidden while it is held no longer hears the finger.
    addEventListener('pointermove', this.#move, { signal });
    addEventListener('pointerup', this.#release, { signal });
    addEventListener('pointercancel', this.#cancel, { signal });
    return () => {
      stop.abort();
      this.letGo();
    };
  }

  /** Ends every press without a click, as when the stage is over. */
  letGo(): void {
    for (const [pointerId, press] of this.#presses) this.#end(pointerId, press);
  }

  click(entity: StageEntity): void {
    const now = performance.now();
    this.#host.gesture(entity, 'click');
    const isSecond = this.#lastClick.entityId === entity.id && now - this.#lastClick.time < DOUBLE_CLICK_MS;
    if (isSecond) this.#host.gesture(entity, 'double_click');
    this.#lastClick = isSecond ? { entityId: '', time: -Infinity } : { entityId: entity.id, time: now };
  }

  readonly #press = (event: PointerEvent): void => {
    const box = (event.target as Element).closest('[data-stage-entity]');
    const entity = this.#host.entityOf(box?.getAttribute('data-stage-entity') ?? '');
    if (!box || !entity || event.button !== 0) return;
    // Keeps the press from bubbling to the elements around the stage.
    event.stopPropagation();
    box.setPointerCapture(event.pointerId);
    const press: Press = {
      entity,
      box,
      startX: event.clientX,
      startY: event.clientY,
      drag: this.#host.beginDrag(entity, event),
      hasMoved: false,
      isHeld: false,
      holdTimer: setTimeout(() => this.#hold(press), HOLD_MS),
      streams: [],
    };
    this.#presses.set(event.pointerId, press);
    this.#host.gesture(entity, 'press');
  };

  #hold(press: Press): void {
    const { entity } = press;
    press.isHeld = entity.emitters.some(({ event }) => event === 'hold' || event === 'hold_stream');
    this.#host.gesture(entity, 'hold');
    for (const emitter of entity.emitters) {
      if (emitter.event !== 'hold_stream') continue;
      // The host gets one emitter at a time, since each repeats at its own pace.
      const alone = { ...entity, emitters: [emitter] };
      press.streams.push(setInterval(() => this.#host.gesture(alone, 'hold_stream'), emitter.intervalMs));
    }
  }

  readonly #move = (event: PointerEvent): void => {
    const press = this.#presses.get(event.pointerId);
    if (!press) return;
    const distance = Math.hypot(event.clientX - press.startX, event.clientY - press.startY);
    if (!press.hasMoved && distance < TAP_SLOP) return;
    press.hasMoved = true;
    if (!press.drag) return;
    clearTimeout(press.holdTimer);
    press.drag.move(event);
  };

  readonly #release = (event: PointerEvent): void => {
    const press = this.#presses.get(event.pointerId);
    if (!press) return;
    const isInside = rectContains(press.box.getBoundingClientRect(), event.clientX, event.clientY);
    const isTap = isInside !== false && !press.isHeld && !(press.drag && press.hasMoved);
    this.#end(event.pointerId, press);
    if (isTap) this.click(press.entity);
  };

  readonly #cancel = (event: PointerEvent): void => {
    const press = this.#presses.get(event.pointerId);
    if (press) this.#end(event.pointerId, press);
  };

  #end(pointerId: number, press: Press): void {
    this.#presses.delete(pointerId);
    clearTimeout(press.holdTimer);
    press.streams.forEach(clearInterval);
    if (press.hasMoved) press.drag?.end();
    this.#host.gesture(press.entity, 'release');
  }
}
