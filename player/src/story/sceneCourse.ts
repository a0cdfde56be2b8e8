import type { PloqConnection } from '#schema';
import { defaultConnection, hasReached, listSceneExits, type SceneExit, sceneLength } from '#core';
import type { SceneNode, StoryGraph } from './graph.ts';

/** Where a scene begins or goes on. */
export interface Cue {
  /** Seconds into the scene. */
  startAt?: number;
  /**
   * The scene's handles up to this one count as passed; none if empty. Without it, those before `startAt` do.
   */
  behind?: string;
}

/** Keeps track of a playing scene's handles: which ones were passed, and which is next. */
export class SceneCourse {
  #node: SceneNode;
  #connections: readonly PloqConnection[];
  #cue: Cue = {};
  #exits: SceneExit[] = [];
  #next = 0;
  #mediaLength: number | undefined;

  constructor(node: SceneNode, graph: StoryGraph, cue: Cue) {
    this.#node = node;
    this.#connections = graph.connectionsFrom(node.id);
    this.moveTo(cue);
  }

  moveTo(cue: Cue): void {
    const { startAt = 0, behind } = cue;
    this.#cue = cue;
    this.#exits = listSceneExits(this.#node.scene, this.#connections, this.length);
    const passed = this.#exits.findIndex(({ handle }) => handle.id === behind) + 1;
    this.#next = passed || behind === '' ? passed : this.#exits.filter(({ at }) => at < startAt).length;
  }

  setMediaLength(seconds: number): void {
    if (seconds === this.#mediaLength) return;
    this.#mediaLength = seconds;
    this.moveTo(this.#cue);
  }

  /** Takes over the author's edit. The next handle is the first one ahead that wasn't passed. */
  edit(node: SceneNode, graph: StoryGraph, time: number): void {
    const passed = new Set(this.#exits.slice(0, this.#next).map(({ handle }) => handle.id));
    this.#node = node;
    this.#connections = graph.connectionsFrom(node.id);
    this.moveTo(this.#cue);
    const next = this.#exits.findIndex(({ handle, at }) => !passed.has(handle.id) && at >= time);
    this.#next = next < 0 ? this.#exits.length : next;
  }

  /** Yields the handles up to the given time, and counts each as passed. */
  *pass(time: number): Generator<SceneExit> {
    for (let exit = this.#exits[this.#next]; exit && hasReached(time, exit.at); exit = this.#exits[this.#next]) {
      this.#next++;
      yield exit;
    }
  }

  get length(): number | undefined {
    return sceneLength(this.#node.scene, this.#mediaLength);
  }

  /** The connection that the scene follows at its end when none of its handles leads anywhere. */
  get wayOn(): PloqConnection | undefined {
    return defaultConnection(this.#node.scene, this.#connections, this.#exits);
  }

  /** When the scene will be left, and by which connection; an ending has none. */
  get nextTurn(): { at: number; connection: PloqConnection | undefined } | undefined {
    const exit = this.#exits.slice(this.#next).find(({ connection }) => connection);
    const at = this.length;
    return exit ?? (at === undefined ? undefined : { at, connection: this.wayOn });
  }

  /** The range in which the viewer may seek: after the last choice and before the next. */
  get seekRange(): { from: number; to: number } {
    const from = this.#lastDecision?.at ?? 0;
    return { from, to: this.nextTurn?.at ?? from };
  }

  /** The handle of the last choice that was made. */
  get behind(): string | undefined {
    return this.#lastDecision?.handle.id ?? this.#cue.behind;
  }

  get #lastDecision(): SceneExit | undefined {
    return this.#exits.slice(0, this.#next).findLast(({ connection }) => connection);
  }

  /** What the progress bar shows: a length, 0 while unknown, and a mark for each connected exit before the scene's end. */
  get timeline() {
    const { length = 0 } = this;
    const next = this.#exits.findIndex(({ connection }, index) => connection && index >= this.#next);
    const decisions = this.#exits.flatMap(({ at, connection }, index) => {
      if (!connection || hasReached(at, length)) return [];
      return { at, state: index < this.#next ? 'past' : index === next ? 'next' : 'future' } as const;
    });
    return { length, decisions };
  }
}
