import type { StoryVariables } from '#core';
import type { PloqScene, PloqSnapshot, VariableValue } from '#schema';
import type { StoryView } from './events.ts';
import type { Gate } from './gate.ts';
import type { Origin, StoryGraph, StoryNode } from './graph.ts';
import {
  type Checkpoint,
  lastWayTo,
  type Progress,
  type SavedPlace,
  toRecord,
  withChapterWon,
  withCompleted,
  withEntered,
} from './progress.ts';
import type { Cue, SceneCourse } from './sceneCourse.ts';
import { type DeclaredVariables, withPersistentProps } from './variables.ts';

/** How a node is entered. */
export interface Entry extends Cue {
  origin?: Origin;
  edgeId?: string;
  /** Whether the entry isn't added to the viewer's path. */
  isRemembered?: boolean;
  /** An interaction leads back into the scene that it interrupted, so no new scene is reported. */
  isReturn?: boolean;
  /** The story begins here, with variables that the author may have changed since an earlier play. */
  isBeginning?: boolean;
}

interface Story {
  readonly snapshot: PloqSnapshot;
  readonly graph: StoryGraph;
  readonly gate: Gate;
  readonly view: StoryView | null;
  readonly variables: StoryVariables;
  readonly declared: DeclaredVariables;
  readonly time: number;
  readonly origin: Origin | undefined;
  readonly course: SceneCourse | undefined;
  start(): boolean;
}

interface Moves {
  enter(node: StoryNode, entry: Entry): void;
  /** Sets the story's variables to saved values, or to their initial ones. */
  restoreVariables(kept?: Record<string, VariableValue>): void;
}

/** Keeps what the viewer has seen and the path that led here, and makes the moves back along that path. */
export class Journey {
  progress: Progress;
  readonly #story: Story;
  readonly #moves: Moves;
  #way: Checkpoint[] = [];

  constructor(progress: Progress, story: Story, moves: Moves) {
    this.progress = progress;
    this.#story = story;
    this.#moves = moves;
  }

  // ---- What the story reports

  remember({ chapterIndex, id: nodeId }: StoryNode, { origin, edgeId, startAt: time = 0, isBeginning }: Entry): void {
    const { variables, graph } = this.#story;
    const checkpoint = { nodeId, time, origin, variables: toRecord(variables), edgeId };
    this.#way = [...this.#way, checkpoint];
    this.progress = withEntered(this.progress, checkpoint, graph.unitIdOf(chapterIndex), isBeginning);
  }

  /** The stage has left the interaction by itself, before the viewer could answer. */
  passOver(): void {
    const last = this.#way.at(-1);
    if (!last) return;
    this.#way = this.#way.with(-1, { ...last, isPassedOver: true });
    // Also who comes to the question later, from another path, comes to the entry that could be answered.
    const entry = this.#stepsBack.findLast(({ nodeId }) => nodeId === last.nodeId)!;
    this.progress = { ...this.progress, lastEntries: { ...this.progress.lastEntries, [last.nodeId]: entry } };
  }

  completeScene(sceneId: string): void {
    this.progress = { ...withCompleted(this.progress, sceneId), lastVariables: toRecord(this.#story.variables) };
  }

  winChapter(chapterIndex: number): void {
    const { variables, graph } = this.#story;
    const victories = { ...this.progress.victories, [graph.unitIdOf(chapterIndex)]: toRecord(variables) };
    this.progress = { ...this.progress, victories };
  }

  openChapter(chapterIndex: number): void {
    const { variables, graph } = this.#story;
    this.progress = withChapterWon(this.progress, graph.unitIdOf(chapterIndex), toRecord(variables));
  }

  /** Forgets the way so far, but not what was explored. */
  forgetWay(): void {
    this.#way = [];
  }

  // ---- Moves

  restart(): void {
    const { graph, gate } = this.#story;
    const first = graph.start();
    if (first && gate.holdsEntry(first, () => this.restart())) return;
    if (first) gate.closeAll(first);
    this.#way = [];
    this.#moves.restoreVariables();
    this.#story.start();
  }

  /** Goes back to a visited node: to its last entry on the present path, or else to its last entry ever. */
  rewind(nodeId: string, now = this.#story.variables): boolean {
    const last = this.#stepsBack.findLast((step) => step.nodeId === nodeId);
    const way = last ? this.#way.slice(0, this.#way.indexOf(last) + 1) : lastWayTo(nodeId, this.progress.lastEntries);
    return this.#goBackAlong(way, now);
  }

  /** Enters the last step of the way again. False: there is none, or its node no longer exists. */
  #goBackAlong(way: Checkpoint[], now: StoryVariables): boolean {
    const checkpoint = way.at(-1);
    const node = checkpoint && this.#story.graph.find(checkpoint.nodeId);
    if (!node) return false;
    if (this.#story.gate.holdsEntry(node, () => this.#goBackAlong(way, now))) return true;
    this.#way = way.slice(0, -1);
    this.#goBackTo(checkpoint.variables, now);
    const { origin, edgeId, time: startAt } = checkpoint;
    this.#moves.enter(node, { origin, edgeId, startAt });
    return true;
  }

  #goBackTo(variables: Record<string, VariableValue> | undefined, now: StoryVariables): void {
    this.#moves.restoreVariables(withPersistentProps(this.#story.declared, variables, now));
  }

  canRewindTo(nodeId: string): boolean {
    return Object.hasOwn(this.progress.lastEntries, nodeId) || this.#way.some((step) => step.nodeId === nodeId);
  }

  /** Goes back to the last choice, or else to the beginning of the present scene. */
  retry(): void {
    const last = this.#lastChoice ?? this.#story.view?.node;
    if (last) this.rewind(last.id);
  }

  /** Goes back from a node that can't be shown to the last choice before it, else to the last scene before it. */
  stepBack(): void {
    const { view } = this.#story;
    const before = this.#wayNodes.filter(({ id }) => id !== view?.node.id);
    const last = before.findLast(asksViewers) ?? before.findLast(({ kind }) => kind === 'scene') ?? view?.node;
    if (last) this.rewind(last.id);
  }

  /** The path's steps, the best to go back to last. Where a rule has left a question at once, it would do so again. */
  get #stepsBack(): Checkpoint[] {
    const use = ({ isPassedOver = false }: Checkpoint) => Number(!isPassedOver);
    return this.#way.toSorted((a, b) => use(a) - use(b));
  }

  get #wayNodes(): StoryNode[] {
    return this.#stepsBack.flatMap(({ nodeId }) => this.#story.graph.find(nodeId) ?? []);
  }

  get #lastChoice(): StoryNode | undefined {
    return this.#wayNodes.findLast(asksViewers);
  }

  restartChapter(chapterIndex: number, now = this.#story.variables): boolean {
    const entry = this.#story.graph.entryOf(chapterIndex);
    if (!entry) return false;
    if (this.#story.gate.holdsEntry(entry, () => this.restartChapter(chapterIndex, now))) return true;
    this.#way = [];
    this.#goBackTo(this.progress.chapterStarts[this.#story.graph.unitIdOf(chapterIndex)], now);
    this.#moves.enter(entry, {});
    return true;
  }

  /**
   * Cancels the move that waits for a lock. False: there is no place to go back to, since the very beginning is locked.
   */
  turnBack(): boolean {
    const { graph, gate, view } = this.#story;
    const held = gate.release();
    if (view && !held?.isDeadEnd) return true;
    const last = this.#lastChoice ?? this.#wayNodes.findLast(({ kind }) => kind === 'scene');
    if (last) return this.rewind(last.id);
    const first = graph.start();
    return first !== undefined && !gate.lockOnEntry(first) && this.#story.start();
  }

  // ---- The place where the viewer is

  get liveEdgeIds(): string[] {
    return this.#way.flatMap(({ edgeId }) => (edgeId === undefined ? [] : this.#story.graph.edgeIdNow(edgeId)));
  }

  /** Null before the start and at an ending. */
  capture(): SavedPlace | null {
    return this.#story.view?.kind === 'ending' ? null : this.place;
  }

  /** The viewer's place, also at an ending: resuming there ends the scene again. */
  get place(): SavedPlace | null {
    const { view, graph, origin, time, course, variables } = this.#story;
    if (!view) return null;
    return {
      unitId: graph.unitIdOf(view.node.chapterIndex),
      sceneId: view.kind === 'interaction' ? (origin?.sceneId ?? '') : view.node.id,
      interactionId: view.kind === 'interaction' ? view.node.id : '',
      origin,
      time,
      behind: view.kind === 'ending' ? view.node.scene.handles.at(-1)?.id : course?.behind,
      variables: toRecord(variables),
      liveEdgeIds: this.liveEdgeIds,
      history: this.#way,
    };
  }

  /**
   * Where the next visit begins. After a won ending that is the next chapter, if any; after a lost one the same chapter
   * again.
   */
  continuation(): SavedPlace | null {
    const { view } = this.#story;
    if (view?.kind !== 'ending') return this.capture();
    const chapterIndex = view.outcome === 'failure' ? view.node.chapterIndex : view.nextChapterIndex;
    const place = chapterIndex === undefined ? null : this.#startOf(chapterIndex);
    // The first chapter begins as the work does, so its start is only saved for the props that the viewer keeps.
    return chapterIndex === 0 && Object.keys(place!.variables).length === 0 ? null : place;
  }

  #startOf(chapterIndex: number, now = this.#story.variables): SavedPlace {
    const { graph, declared } = this.#story;
    const sceneId = graph.entryOf(chapterIndex)!.id;
    const place = { unitId: graph.unitIdOf(chapterIndex), sceneId, interactionId: '', time: 0 };
    const first = chapterIndex === 0 ? undefined : this.progress.chapterStarts[place.unitId];
    return { ...place, variables: withPersistentProps(declared, first, now), liveEdgeIds: [], history: [] };
  }

  /**
   * Opens chapters that the author has added after chapters already won. Returns the start of the first one if the viewer
   * waits for it: they had won the whole work, or were about to begin the chapter that it now precedes.
   */
  openNewChapters(auto: SavedPlace | null = null): SavedPlace | undefined {
    const { graph, snapshot } = this.#story;
    const { completedSceneIds, openUnitIds, lastEntries, victories } = this.progress;
    const [first] = snapshot.chapters.flatMap(({ unitId: before, scenes }, index) => {
      // Saves of earlier exports lack victories, and a scene is completed there as soon as it is left for a question.
      const isWon = ({ id, endingType }: PloqScene) =>
        endingType === 'victory' && completedSceneIds.includes(id) && graph.nextNodes(id).length === 0;
      const last = scenes.find(isWon);
      const variables = victories[before] ?? (last && (lastEntries[last.id]?.variables ?? {}));
      const unitId = graph.unitIdOf(index + 1);
      if (!variables || !graph.entryOf(index + 1) || openUnitIds.includes(unitId)) return [];
      this.progress = withChapterWon(this.progress, unitId, variables);
      return index + 1;
    });
    const next = snapshot.chapters.slice(first).find(({ unitId }) => openUnitIds.includes(unitId));
    const isAwaited = !auto || (auto.history.length === 0 && auto.unitId === next?.unitId);
    // The story hasn't begun, so it still has the props of a new game, not the viewer's.
    return first !== undefined && isAwaited ? this.#startOf(first, new Map()) : undefined;
  }

  /** Resumes at a saved place. False: its node no longer exists. */
  resume(place: SavedPlace): boolean {
    // A newer export may have exits before the saved moment that the viewer hasn't taken.
    const { unitId, interactionId, sceneId, origin, time, behind = '', variables, history } = place;
    const { graph, snapshot } = this.#story;
    // Only the start of a chapter is saved without a path. The author may have given the chapter another entry since.
    const isBeginning = history.length === 0;
    const entry = isBeginning && graph.entryOf(snapshot.chapters.findIndex((chapter) => chapter.unitId === unitId));
    const node = entry || graph.find(interactionId || sceneId);
    if (!node) return false;
    if (this.#story.gate.holdsEntry(node, () => this.resume(place))) return true;
    this.#way = history;
    // A question begins anew as a whole, so with all the variables with which it was entered. A lasting prop that was found
    // there lies there again: if it were still held, its sticker could be hidden, and what else the find gave be lost.
    const last = history.at(-1);
    this.#moves.restoreVariables(last?.nodeId === interactionId ? last.variables : variables);
    const startAt = node.kind === 'scene' ? time : 0;
    this.#moves.enter(node, { origin, behind, startAt, isBeginning, isRemembered: !isBeginning });
    return true;
  }

  /** Resumes at the last step of the saved path whose node still exists, or else at the start of a chapter. */
  resumeBefore({ unitId, history, variables }: SavedPlace): boolean {
    const { graph, snapshot } = this.#story;
    const saved = new Map(Object.entries(variables));
    const last = history.findLastIndex(({ nodeId }) => graph.find(nodeId));
    if (last < 0) {
      // A chapter without scenes can't begin.
      const unitIds = snapshot.chapters.map((chapter, index) => graph.entryOf(index) && chapter.unitId);
      // If the saved chapter is gone, the last one that the viewer has reached takes its place.
      const reached = unitIds.findLastIndex((id) => id !== undefined && this.progress.openUnitIds.includes(id));
      return this.restartChapter(unitIds.includes(unitId) ? unitIds.indexOf(unitId) : reached, saved);
    }
    this.#way = history.slice(0, last + 1);
    return this.#goBackAlong(this.#way, saved);
  }
}

/**
 * Whether the viewer decides something here. An interaction with time limit 0 is left at once, so going back to it
 * would lead to the same ending again.
 */
const asksViewers = (node: StoryNode): boolean => node.kind === 'interaction' && node.interaction.timeoutSeconds !== 0;
