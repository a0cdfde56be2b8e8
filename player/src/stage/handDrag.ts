/** One drag of an entity by the viewer. Each movement is reported to the stage. */
import type { StageMotionPayload, StageMotionPhase } from '#core';
import type { StageDraggableConfig } from '#schema';
import { pointerWay, pointOn } from '../shell/orientation.ts';
import { beginDrag, type Drag, type DragField, type DragSample, reboundOf, restingHand } from './drag.ts';
import type { EntityDrag } from './gestures.ts';
import type { Mover } from './motion/mover.ts';

const SNAP_SEC = 0.12;

export interface HandDragOptions {
  field: DragField;
  draggable: StageDraggableConfig;
  mover: Mover;
  tell: (payload: StageMotionPayload) => void;
  /** Starts the animation in which the entity slides to its place. */
  letMove: () => void;
}

export class HandDrag implements EntityDrag {
  readonly #options: HandDragOptions;
  readonly #grip: PointerEvent;
  readonly #surface: Element;
  readonly #drag: Drag;
  #sample: DragSample;
  #phase: StageMotionPhase = 'start';

  constructor(options: HandDragOptions, grip: PointerEvent) {
    this.#options = options;
    this.#grip = grip;
    this.#surface = grip.currentTarget as Element;
    this.#drag = beginDrag(options.field, { ...options.mover.hand }, pointOn(this.#surface, grip));
    this.#sample = this.#drag({ x: 0, y: 0 });
  }

  move(event: PointerEvent): void {
    if (this.#phase === 'idle') return;
    const { draggable, mover } = this.#options;
    const before = this.#sample;
    this.#sample = this.#drag(pointerWay(this.#surface, this.#grip, event));
    const { hand, isTargetReached, snap } = this.#sample;
    mover.moveHand(hand);
    this.#tell(this.#phase, before);
    this.#phase = 'moving';
    if (!isTargetReached) mover.isAtGoal = false;
    // A slide to a snapping target, or a turn, ends once the target is reached. Else the viewer ends it by letting go.
    else if (!mover.isAtGoal && (snap || draggable.type === 'rotate')) this.end();
  }

  end(): void {
    if (this.#phase === 'idle') return;
    this.#phase = 'idle';
    const { field, draggable, mover, letMove } = this.#options;
    const { isTargetReached, snap } = this.#sample;
    const rebound = reboundOf(draggable, isTargetReached);
    if (rebound !== undefined) mover.slideHand(restingHand(field), rebound);
    else if (isTargetReached && snap) mover.slideHand(snap, SNAP_SEC);
    letMove();
    // An entity that is only touched at its target doesn't arrive again, unless it is a lever that can't be turned back:
    // what it does could never be tried again.
    const canLeave = draggable.type !== 'rotate' || draggable.radialPivot?.allowReverse !== false;
    if (isTargetReached) this.#tell(mover.isAtGoal && canLeave ? 'snapped' : 'reached_target');
    else this.#tell(rebound === undefined ? 'idle' : 'rebounding');
    mover.isAtGoal = isTargetReached && rebound === undefined;
  }

  #tell(phase: StageMotionPhase, before = this.#sample): void {
    const { hand, progress, angleDeg, isTargetReached } = this.#sample;
    const { entity, box } = this.#options.field;
    this.#options.tell({
      phase,
      entityId: entity.id,
      progress,
      angleDeg,
      currentPos: { x: entity.transform.x + hand.x / box.width, y: entity.transform.y + hand.y / box.height },
      deltaPos: { x: (hand.x - before.hand.x) / box.width, y: (hand.y - before.hand.y) / box.height },
      isTargetReached,
      isAgain: this.#options.mover.isAtGoal,
    });
  }
}
