/** One run of a stage: its engine, what moves its entities, and what it shows. */
import type { InjectionKey, Ref } from 'vue';
import {
  type ClickRefusal,
  isStageButton,
  StageRuntimeEngine,
  type StagePlayModeChange,
  type StageTakeoverEvent,
} from '#core';
import {
  givenStickerName,
  type StageEmitterEvent,
  type StageEntity,
  type StageMotionSpec,
  type UniversalStageData,
  type VariableValue,
} from '#schema';
import { type DragField, restingHand } from './drag.ts';
import { FrameLoop } from '#core/drawing/index.ts';
import { type EntityDrag, Gestures } from './gestures.ts';
import { HandDrag, type HandDragOptions } from './handDrag.ts';
import { Mover } from './motion/mover.ts';
import { type EntityView, type PictureInput, StagePicture } from './picture.ts';
import type { MountedStage, StageHostOptions } from './stageHost.ts';
import { StreamSounds } from './streamSounds.ts';

/** An animated entity, which plays by itself and follows streams. */
export interface AnimatedPart {
  /**
   * Takes no argument, because StageRun.playModes already holds the new mode when this is called.
   */
  changePlayMode(): void;
  followStream(event: StageTakeoverEvent): void;
}

export const stageRunKey: InjectionKey<StageRun> = Symbol('stage run');
/** Whether the stage stands still, together with its media and lasting animations. */
export const isStandingStillKey: InjectionKey<Readonly<Ref<boolean>>> = Symbol('stage stands still');

export interface StageRunOptions {
  host: StageHostOptions;
  /** Gives the stage's present data and size, which may change while it runs. */
  input: () => PictureInput;
  /**
   * Called at each draw, after the movers have received their places.
   */
  show: (views: EntityView[], isStandingStill: boolean) => void;
}

/**
 * The engine decides what happens and reports through callbacks. A state change requests a draw,
 * which computes the views, places one Mover for each and passes the views on; #move then advances
 * the movers frame by frame until none needs another. Clicks, gestures and drags go the other way,
 * into the engine. Movers are kept by entity id between draws, so motions and drag offsets outlast
 * a redraw.
 */
export class StageRun implements MountedStage {
  readonly engine: StageRuntimeEngine;
  readonly loop = new FrameLoop();
  readonly gestures: Gestures;
  readonly #picture = new StagePicture();
  readonly #movers = new Map<string, Mover>();
  readonly #animated = new Map<string, AnimatedPart>();
  /** Play modes that actions have chosen for animated entities, perhaps before the entities were shown. */
  readonly playModes = new Map<string, StagePlayModeChange>();
  readonly #sounds: StreamSounds;
  /**
   * Blocks gestures, clicks and the list of buttons, while drawing and motion go on.
   */
  #isFrozen = false;
  readonly #options: StageRunOptions;

  constructor(options: StageRunOptions) {
    this.#options = options;
    const { host, input } = options;
    this.#sounds = new StreamSounds(
      () => input().resources,
      (assetId) => host.onPlayAudio?.(assetId),
    );
    // The host's options are spread first, so that the callbacks below take precedence;
    // onStateChange therefore has to call the host's own.
    this.engine = new StageRuntimeEngine({
      ...host,
      stage: input().stage,
      // A theme that says nothing counts as hiding; an explicit false is needed to show disabled
      // options.
      hidesDisabledOutputs: () => input().themeLayout?.hideDisabledOptions !== false,
      onStateChange: () => {
        host.onStateChange?.();
        this.redraw();
      },
      // moverOf creates a missing mover, so an animation can begin before its entity is first
      // drawn.
      onAnimation: (id, ...preset) => {
        this.moverOf(id).playPreset(...preset);
        this.loop.run(this.#move);
      },
      onVisualTransition: (id, transition) => {
        this.moverOf(id).playTransition(transition);
        this.loop.run(this.#move);
      },
      onMotion: (id, spec) => this.#playMotion(id, spec),
      onPlayModeChange: (change) => {
        // Stored before the part is told, and stored even without a part, so that one registered
        // later can still find it.
        this.playModes.set(change.entityId, change);
        this.#animated.get(change.entityId)?.changePlayMode();
      },
      onTakeoverAnimation: (event) => this.#followStream(event),
    });
    this.gestures = new Gestures({
      // A second tap on what is already leaving would count again.
      entityOf: (id) => (this.#isFrozen || this.engine.isEntityExiting(id) ? undefined : this.#entityOf(id)),
      gesture: (entity, gesture) => this.#gesture(entity, gesture),
      beginDrag: (entity, event) => this.#beginDrag(entity, event),
    });
  }

  // For the host

  locals(): Iterable<[string, VariableValue]> {
    return Object.entries(this.engine.getAllVariables()).filter(([name]) => name.startsWith('local:'));
  }

  /**
   * Undefined means that the engine isn't running, which differs from a refusal. Otherwise the
   * output must be enabled and at least one of the entities visible, so an empty list gives false.
   */
  isExitOffered(exitId: string, entityIds: string[]): boolean | undefined {
    if (!this.engine.isRunning) return undefined;
    const isSeen = (id: string) => {
      const entity = this.#entityOf(id);
      return entity !== undefined && this.engine.isEntityVisible(entity);
    };
    return this.engine.isOutputEnabled(exitId) && entityIds.some(isSeen);
  }

  hasCountdownEndReceiver(): boolean {
    return this.engine.hasCountdownEndReceiver();
  }

  get buttons(): MountedStage['buttons'] {
    if (!this.engine.isRunning || this.#isFrozen) return [];
    const { entities } = this.#options.input().stage;
    return entities
      .filter((entity) => isStageButton(entity) && this.engine.isEntityVisible(entity))
      .map((entity) => {
        // The text is that of the last draw. Before a first draw, or when that text is empty, the
        // sticker's name stands in.
        const text = this.#picture.viewOf(entity.id)?.text || givenStickerName(entity);
        return { id: entity.id, text, enabled: !this.engine.isEntityDisabled(entity) };
      });
  }

  /**
   * Returns an empty string when the click is accepted, otherwise the first reason against it. An
   * entity on its way out counts as hidden, so a repeated click cannot set off its signals twice.
   */
  click(entityId: string): ClickRefusal {
    if (!this.engine.isRunning || this.#isFrozen) return 'NOT_READY';
    const entity = this.#entityOf(entityId);
    if (!entity) return 'NOT_FOUND';
    if (!this.engine.isEntityVisible(entity) || this.engine.isEntityExiting(entityId)) return 'HIDDEN';
    if (entity.ignoreEvents) return 'IGNORES_EVENTS';
    this.#gesture(entity, 'press');
    this.#gesture(entity, 'release');
    this.gestures.click(entity);
    return '';
  }

  // For the components

  get resources(): PictureInput['resources'] {
    return this.#options.input().resources;
  }

  /** Draws once in the next frame, however often this is called. */
  redraw(): void {
    this.loop.run(this.draw);
  }

  /**
   * An arrow field keeps `this` when the loop calls it, and gives redraw the same function to pass
   * each time.
   */
  readonly draw = (): boolean => {
    if (this.engine.isDisposed) return false;
    const views = this.#picture.draw(this.engine, this.#options.input());
    // Must come before show: Mover.attach paints at once, so an element attached afterwards starts
    // at its place and not at the origin.
    for (const view of views) this.#placeEntity(view);
    this.#options.show(views, this.engine.isStandingStill);
    this.loop.run(this.#move);
    return false;
  };

  /**
   * The engine received its stage at construction and must be told of a new one; the rest of the
   * class reads input() afresh.
   */
  updateStage(stage: UniversalStageData): void {
    this.engine.updateStage(stage);
    this.redraw();
  }

  freeze(isFrozen: boolean): void {
    this.#isFrozen = isFrozen;
    if (isFrozen) this.gestures.letGo();
  }

  /**
   * The engine goes last, since the callbacks of gestures, drags and frames call into it.
   */
  dispose(): void {
    this.gestures.letGo();
    this.loop.dispose();
    this.#sounds.dispose();
    this.engine.dispose();
  }

  // Entities

  moverOf(entityId: string): Mover {
    // Movers are not removed while the run lasts, so a hidden entity finds its drag offset again
    // when it returns.
    let mover = this.#movers.get(entityId);
    if (!mover) this.#movers.set(entityId, (mover = new Mover()));
    return mover;
  }

  /** Registers an animated entity. The returned function removes it. */
  addAnimated(entityId: string, part: AnimatedPart): () => void {
    // One part per entity: a later one replaces the earlier. Removal goes by id, so remove the old
    // part before adding a new one.
    this.#animated.set(entityId, part);
    return () => this.#animated.delete(entityId);
  }

  animationEvent(entityId: string, event: 'anim_start' | 'anim_complete'): void {
    const entity = this.#entityOf(entityId);
    if (entity) this.engine.handleEntityGesture(entity, event);
  }

  /**
   * Gives the stored entity of the present stage, without the theme and held looks that an
   * EntityView carries.
   */
  #entityOf(id: string): StageEntity | undefined {
    return this.#options.input().stage.entities.find((entity) => entity.id === id);
  }

  #placeEntity(view: EntityView): void {
    const { entity, geometry, target, designed, held } = view;
    const mover = this.moverOf(view.id);
    if (!view.isExiting) mover.endExit();
    // Must run before place, after which isPlaced is true. Later draws thus keep the offset that
    // the viewer's drag has left.
    if (entity.draggable?.enabled && !mover.isPlaced) mover.moveHand(restingHand(fieldOf(view)));
    const { backgroundColor, fontColor, borderColor, opacity, fontSize } = entity.visual;
    // Held offsets are shares of the target: dx 0.1 on a width of 300 adds 30 px. A target 200
    // wide, designed at 400, gives scale 0.5.
    mover.place(
      {
        x: geometry.pixelX + (held?.dx ?? 0) * target.width,
        y: geometry.pixelY + (held?.dy ?? 0) * target.height,
        rotation: entity.transform.rotation,
        room: target,
        scale: { x: target.width / designed.width, y: target.height / designed.height },
        opacity,
        backgroundColor,
        fontColor,
        borderColor,
        fontSize,
      },
      held,
    );
  }

  readonly #move = (deltaSec: number): boolean => {
    const isStandingStill = this.engine.isStandingStill;
    let isMoving = false;
    // advance stands before the ||, or the first moving entity would keep the later ones from
    // advancing.
    for (const mover of this.#movers.values()) isMoving = mover.advance(deltaSec, isStandingStill) || isMoving;
    return isMoving;
  };

  /**
   * Plays a timeline step by step; a motion of another kind becomes a single step at 0. With steps
   * at 0 and 0.5, the first plays at once, and the second in the first frame where the elapsed
   * time reaches 0.5. toSorted leaves the spec's own list as it was.
   */
  #playMotion(ownerId: string, spec: StageMotionSpec): void {
    const { kind, steps = [], ...leaf } = spec;
    const waiting = (kind === 'timeline' ? steps : [{ atSec: 0, spec: { ...leaf, kind } }]).toSorted(
      (a, b) => a.atSec - b.atSec,
    );
    let elapsedSec = 0;
    const begin = (deltaSec: number): boolean => {
      // The timeline's clock stops with the stage, so pending steps wait out a pause.
      if (!this.engine.isStandingStill) elapsedSec += deltaSec;
      // A loop, because one long frame may pass several steps.
      while (waiting[0] && waiting[0].atSec <= elapsedSec) {
        const { target } = waiting[0].spec;
        this.moverOf(target === 'self' ? ownerId : target).motions.play(waiting.shift()!.spec);
        this.loop.run(this.#move);
      }
      return waiting.length > 0;
    };
    if (begin(0)) this.loop.run(begin);
  }

  // Input

  #gesture(entity: StageEntity, gesture: StageEmitterEvent): void {
    // Read from the drawn view, whose entity has the theme's looks, so an entity without a view
    // clicks silently.
    const sound = gesture === 'click' && this.#picture.viewOf(entity.id)?.entity.visual.clickSoundAssetId;
    if (sound) this.#options.host.onPlayAudio?.(sound);
    this.engine.handleEntityGesture(entity, gesture);
  }

  /**
   * Refuses the drag when the entity isn't draggable, ignores events or has no view yet. The drag
   * shares the entity's mover, so its offset adds to any running motion.
   */
  #beginDrag(entity: StageEntity, grip: PointerEvent): EntityDrag | undefined {
    const { draggable } = entity;
    const view = this.#picture.viewOf(entity.id);
    if (!draggable?.enabled || entity.ignoreEvents || !view) return undefined;
    const options: HandDragOptions = {
      field: fieldOf(view),
      draggable,
      mover: this.moverOf(entity.id),
      tell: (payload) => this.engine.handleEntityMotionStream(entity, payload),
      letMove: () => this.loop.run(this.#move),
    };
    return new HandDrag(options, grip);
  }

  // Streams

  #followStream(event: StageTakeoverEvent): void {
    const { receiver, payload, targetEntityId } = event;
    // A filled list of actions takes the place of the receiver's single type. Without a receiver
    // the list is [undefined], so the loop still runs once and passes the event to the animated
    // part.
    const types = receiver?.actions?.length
      ? receiver.actions.map(({ actionType }) => actionType)
      : [receiver?.actionType];
    const progress = Math.min(1, Math.max(0, payload.progress ?? 0));
    for (const type of types) {
      if (!receiver || type === 'takeover_animation') this.#animated.get(targetEntityId)?.followStream(event);
      else if (type === 'stream_opacity') {
        const { min, max } = receiver.streamOpacityRange;
        // With a range of 0.2 to 1, progress 0.25 gives 0.4. Mover multiplies this into the
        // opacity and keeps it until the next event.
        this.moverOf(targetEntityId).stream.opacity = min + (max - min) * progress;
      } else if (type === 'stream_rotation') {
        const { startDeg, targetDeg } = receiver.streamRotationRange;
        // From 30 to 90 degrees, progress 0.5 gives 60, which Mover adds to the entity's own
        // rotation.
        this.moverOf(targetEntityId).stream.rotation = startDeg + (targetDeg - startDeg) * progress;
      } else if (type === 'stream_audio_pulse') this.#sounds.pulse(receiver, progress);
      else if (type === 'stream_audio_varispeed') this.#sounds.varispeed(receiver, payload);
    }
    // Setting stream values paints nothing by itself; the next #move does.
    this.loop.run(this.#move);
  }
}

/**
 * Shared by #placeEntity and #beginDrag, so that the resting offset and the drag are reckoned in
 * the same field.
 */
const fieldOf = ({ entity, target, geometry }: EntityView): DragField => ({
  entity,
  box: target,
  width: geometry.pixelW,
  height: geometry.pixelH,
});
