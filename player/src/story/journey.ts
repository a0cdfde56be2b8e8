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

/** How a node comes to be on. */
export interface Entry extends Cue {
  origin?: Origin;
  edgeId?: string;
  /** The way so far holds this entry already. */
  isRemembered?: boolean;
  /** The scene was on just before the interaction that returns into it. */
  isReturn?: boolean;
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
  /** Gives the story the variables that were kept, or else those of its beginning. */
  restoreVariables(kept?: Record<string, VariableValue>): void;
}

/** What the viewer has seen, the way that led here, and every move back along it. */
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

  remember({ chapterIndex, id: nodeId }: StoryNode, { origin, edgeId, startAt: time = 0 }: Entry): void {
    const { variables, graph } = this.#story;
    const checkpoint = { nodeId, time, origin, variables: toRecord(variables), edgeId };
    this.#way = [...this.#way, checkpoint];
    this.progress = withEntered(this.progress, checkpoint, graph.unitIdOf(chapterIndex));
  }

  completeScene(sceneId: string): void {
    this.progress = withCompleted(this.progress, sceneId);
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

  /** Goes back to a node that was visited, as it was entered then: on the way so far, or else when it was last on another. */
  rewind(nodeId: string): boolean {
    const index = this.#way.findLastIndex((checkpoint) => checkpoint.nodeId === nodeId);
    const way = index < 0 ? lastWayTo(nodeId, this.progress.lastEntries) : this.#way.slice(0, index + 1);
    const checkpoint = way.at(-1);
    const node = this.#story.graph.find(nodeId);
    if (!checkpoint || !node) return false;
    if (this.#story.gate.holdsEntry(node, () => this.rewind(nodeId))) return true;
    this.#way = way.slice(0, -1);
    this.#goBackTo(checkpoint.variables);
    const { origin, edgeId, time: startAt } = checkpoint;
    this.#moves.enter(node, { origin, edgeId, startAt });
    return true;
  }

  #goBackTo(variables: Record<string, VariableValue> | undefined): void {
    const { declared, variables: now } = this.#story;
    this.#moves.restoreVariables(withPersistentProps(declared, variables, now));
  }

  canRewindTo(nodeId: string): boolean {
    return Object.hasOwn(this.progress.lastEntries, nodeId) || this.#way.some((step) => step.nodeId === nodeId);
  }

  /** From an ending back to the last choice, or to the beginning of the scene that ended. */
  retry(): void {
    const last = this.#lastChoice ?? this.#story.view?.node;
    if (last) this.rewind(last.id);
  }

  /** From a place that can't be shown back to the choice before it, else to the scene before it, if there is one. */
  stepBack(): void {
    const { view } = this.#story;
    const before = this.#wayNodes.filter(({ id }) => id !== view?.node.id);
    const last = before.findLast(asksViewers) ?? before.findLast(({ kind }) => kind === 'scene') ?? view?.node;
    if (last) this.rewind(last.id);
  }

  get #wayNodes(): StoryNode[] {
    return this.#way.flatMap(({ nodeId }) => this.#story.graph.find(nodeId) ?? []);
  }

  get #lastChoice(): StoryNode | undefined {
    return this.#wayNodes.findLast(asksViewers);
  }

  restartChapter(chapterIndex: number): boolean {
    const entry = this.#story.graph.entryOf(chapterIndex);
    if (!entry) return false;
    if (this.#story.gate.holdsEntry(entry, () => this.restartChapter(chapterIndex))) return true;
    const first = this.#variablesAtStartOf(chapterIndex);
    this.#way = [];
    this.#goBackTo(first);
    this.#moves.enter(entry, {});
    return true;
  }

  #variablesAtStartOf(chapterIndex: number): Record<string, VariableValue> | undefined {
    return this.progress.chapterStarts[this.#story.graph.unitIdOf(chapterIndex)];
  }

  /** Gives up the move that waits before a lock. False: there is no place to go back to, since the very beginning is locked. */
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

  /** Also that of an ending, which comes again as its scene ends. */
  get place(): SavedPlace | null {
    const { view, graph, origin, time, course, variables } = this.#story;
    if (!view) return null;
    return {
      unitId: graph.unitIdOf(view.node.chapterIndex),
      sceneId: view.kind === 'interaction' ? (origin?.sceneId ?? '') : view.node.id,
      interactionId: view.kind === 'interaction' ? view.node.id : '',
      origin,
      time,
      behind: course?.behind,
      variables: toRecord(variables),
      liveEdgeIds: this.liveEdgeIds,
      history: this.#way,
    };
  }

  /** Where the story goes on another day: from an ending, with the chapter behind a won one, or with the lost one again. */
  continuation(): SavedPlace | null {
    const { view } = this.#story;
    if (view?.kind !== 'ending') return this.capture();
    const chapterIndex = view.outcome === 'failure' ? view.node.chapterIndex : view.nextChapterIndex;
    // The first chapter begins as the work does, without a saved place.
    return chapterIndex ? this.#startOf(chapterIndex) : null;
  }

  #startOf(chapterIndex: number): SavedPlace {
    const { graph, declared, variables } = this.#story;
    const sceneId = graph.entryOf(chapterIndex)!.id;
    const place = { unitId: graph.unitIdOf(chapterIndex), sceneId, interactionId: '', time: 0 };
    const first = this.#variablesAtStartOf(chapterIndex);
    return { ...place, variables: withPersistentProps(declared, first, variables), liveEdgeIds: [], history: [] };
  }

  /** Opens what the work has gained behind chapters that were won before. Answers where the first of it begins. */
  openNewChapters(): SavedPlace | undefined {
    const { graph, snapshot } = this.#story;
    const { completedSceneIds, openUnitIds, lastEntries } = this.progress;
    const [first] = snapshot.chapters.flatMap(({ scenes }, index) => {
      // Older works have such an ending on scenes that lead on, too.
      const isWon = ({ id, endingType }: PloqScene) =>
        endingType === 'victory' && completedSceneIds.includes(id) && graph.nextNodes(id).length === 0;
      const won = scenes.find(isWon);
      const unitId = graph.unitIdOf(index + 1);
      if (!won || !graph.entryOf(index + 1) || openUnitIds.includes(unitId)) return [];
      this.progress = withChapterWon(this.progress, unitId, lastEntries[won.id]?.variables ?? {});
      return index + 1;
    });
    return first === undefined ? undefined : this.#startOf(first);
  }

  /** Goes on from a saved place; false when its node has gone since. */
  resume(place: SavedPlace): boolean {
    const { interactionId, sceneId, origin, time, behind, variables, history } = place;
    const node = this.#story.graph.find(interactionId || sceneId);
    if (!node) return false;
    if (this.#story.gate.holdsEntry(node, () => this.resume(place))) return true;
    this.#way = history;
    this.#moves.restoreVariables(variables);
    const startAt = node.kind === 'scene' ? time : 0;
    this.#moves.enter(node, { origin, behind, startAt, isRemembered: history.length > 0 });
    return true;
  }

  /** Goes on from the last step before a saved place that the work still has, or else from the start of a chapter. */
  resumeBefore({ unitId, history }: SavedPlace): boolean {
    const { graph, snapshot } = this.#story;
    const last = history.findLastIndex(({ nodeId }) => graph.find(nodeId));
    if (last < 0) {
      const unitIds = snapshot.chapters.map((chapter) => chapter.unitId);
      // In place of a chapter that is gone, the last one that the viewer has reached.
      const isReached = (id: string) => this.progress.openUnitIds.includes(id);
      return this.restartChapter(unitIds.includes(unitId) ? unitIds.indexOf(unitId) : unitIds.findLastIndex(isReached));
    }
    this.#way = history.slice(0, last + 1);
    return this.rewind(history[last]!.nodeId);
  }
}

/** An interaction that settles at once asks nobody, and would only lead to the same end again. */
const asksViewers = (node: StoryNode): boolean => node.kind === 'interaction' && node.interaction.timeoutSeconds !== 0;
