import { chapterLock, exitLock, type Lock } from '#core';
import type { PloqSnapshot } from '#schema';
import type { StoryEvent } from './events.ts';
import type { InteractionNode, StoryGraph, StoryNode } from './graph.ts';

/** A move of the story that waits until its lock is opened. */
interface HeldMove {
  lock: Lock;
  goOn(): void;
  /** The story came to a lock by itself, so turning back leads to the last choice, or else the last scene. */
  isDeadEnd: boolean;
}

interface Story {
  readonly snapshot: PloqSnapshot;
  readonly graph: StoryGraph;
  readonly autoTour: boolean;
}

/** Stops the story at locks. No purchase service exists, so only an author who tries out the work gets past them. */
export class Gate {
  readonly #story: Story;
  readonly #onEvent: (event: StoryEvent) => void;
  readonly #opened = new Set<string>();
  #held: HeldMove | undefined;
  /** The current chapter, whose lock isn't checked again. */
  #unitId: string | undefined;

  constructor(story: Story, onEvent: (event: StoryEvent) => void) {
    this.#story = story;
    this.#onEvent = onEvent;
  }

  get lock(): Lock | undefined {
    return this.#held?.lock;
  }

  lockOnEntry(node: StoryNode | undefined): Lock | undefined {
    if (!node || this.#story.graph.unitIdOf(node.chapterIndex) === this.#unitId) return undefined;
    return this.#unlessOpened(chapterLock(this.#story.snapshot, node.chapterIndex));
  }

  /**
   * The lock of an exit, or else of the chapter that it leads into. The caller asks before it applies the exit's
   * effects, so a locked choice changes no variables.
   */
  lockOnExit(node: InteractionNode, exitId: string): Lock | undefined {
    const { snapshot, graph } = this.#story;
    const exit = node.exits.find(({ id }) => id === exitId);
    const target = graph.find(graph.exitConnection(node, exitId)?.target ?? '');
    return this.#unlessOpened(exit && exitLock(snapshot, node, exit)) ?? this.lockOnEntry(target);
  }

  #unlessOpened(lock: Lock | undefined): Lock | undefined {
    return lock && !this.#opened.has(lock.entitlementKey) ? lock : undefined;
  }

  holdsEntry(node: StoryNode, goOn: () => void, isDeadEnd = false): boolean {
    return this.holds(this.lockOnEntry(node), goOn, isDeadEnd);
  }

  /** Keeps a move until its lock is opened. False: no lock is in the way, and the caller makes the move. */
  holds(lock: Lock | undefined, goOn: () => void, isDeadEnd = false): boolean {
    if (!lock) return false;
    if (this.#story.autoTour) {
      this.#open(lock);
      return false;
    }
    this.#held = { lock, goOn, isDeadEnd: isDeadEnd || Boolean(this.#held?.isDeadEnd) };
    this.#onEvent({ type: 'locked' });
    return true;
  }

  /** Opens the lock for an author who tries out the work, and makes the move that waits. */
  pass(): void {
    if (this.lock) this.#open(this.lock);
    this.askAgain();
  }

  #open({ entitlementKey, label }: Lock): void {
    this.#opened.add(entitlementKey);
    this.#onEvent({ type: 'warning', message: `「${label}」需要解锁，试玩中已直接放行` });
  }

  askAgain(): void {
    this.release()?.goOn();
  }

  release(): HeldMove | undefined {
    const held = this.#held;
    this.#held = undefined;
    return held;
  }

  enter({ chapterIndex }: StoryNode): void {
    this.#held = undefined;
    this.#unitId = this.#story.graph.unitIdOf(chapterIndex);
  }

  /** Locks everything again, except the chapter that is being entered. */
  closeAll(first: StoryNode): void {
    this.#opened.clear();
    this.enter(first);
  }
}
