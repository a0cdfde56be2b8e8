import {
  clampVariables,
  computeOptionEffects,
  createConnectivityEdgeId,
  createInitialVars,
  findConnectionExit,
  type Lock,
  type SceneExit,
  type StoryVariables,
  TIMEOUT_HANDLE_ID,
} from '#core';
import type { PloqConnection, PloqSnapshot, VariableValue } from '#schema';
import { chooseBackground, sceneBackground } from './background.ts';
import { firstChoice, listChoices, listOptions, type StageView } from './choices.ts';
import type { ExecutionIdentity, ExitAuthor, Outcome, PlaybackState, StoryEvent, StoryView } from './events.ts';
import { Gate } from './gate.ts';
import { type InteractionNode, type Origin, type SceneNode, StoryGraph, type StoryNode } from './graph.ts';
import { type Entry, Journey } from './journey.ts';
import { EMPTY_PROGRESS, type Progress } from './progress.ts';
import { SceneCourse } from './sceneCourse.ts';
import { type DeclaredVariables, listChanges, NONE_DECLARED, withDeclared } from './variables.ts';

export interface RunnerOptions {
  progress?: Progress;
  /**
   * Set while the studio plays the work by itself to test it: an open exit replaces a closed one, and the next chapter
   * begins at once.
   */
  autoTour?: boolean;
  onEvent: (event: StoryEvent) => void;
}

/** How many interactions without a choice may follow each other. More count as an endless loop. */
const MAX_SILENT_STEPS = 200;

/** Plays the story: which node is on, when it is left and to where. Pictures, sound and stages follow `view`. */
export class StoryRunner {
  snapshot: PloqSnapshot;
  graph: StoryGraph;
  readonly gate: Gate;
  readonly journey: Journey;
  readonly #onEvent: (event: StoryEvent) => void;

  view: StoryView | null = null;
  /** The work's variables, and those that extensions have registered. */
  declared: DeclaredVariables;
  variables: StoryVariables;
  autoTour: boolean;
  isPaused = false;
  /** Seconds into the scene or interaction. */
  time = 0;
  /** Seconds into the interaction's own film, if it has one. */
  filmTime: number | undefined;
  /** Seconds left to decide; undefined without a countdown. */
  countdown: number | undefined;
  /** The countdown stands still, since the viewer speaks or types an answer. */
  isCountdownHeld = false;

  #registered = NONE_DECLARED;
  #stage: StageView | null = null;
  #entry: Entry = {};
  #course: SceneCourse | undefined;
  /** An exit that was chosen, but is only taken when the interaction's video is over. */
  #pendingExit: string | undefined;
  #isInterrupted = false;
  #hasFailed = false;
  #isDisposed = false;
  #revision = 0;
  #silentSteps = 0;
  /** Made without `randomUUID`, which browsers offer only in secure contexts. */
  readonly sessionId = crypto.getRandomValues(new Uint32Array(2)).join('-');

  constructor(snapshot: PloqSnapshot, options: RunnerOptions) {
    this.snapshot = snapshot;
    this.graph = new StoryGraph(snapshot);
    this.declared = snapshot.variables;
    this.variables = createInitialVars(snapshot.variables);
    this.autoTour = options.autoTour ?? false;
    this.#onEvent = options.onEvent;
    this.gate = new Gate(this, options.onEvent);
    this.journey = new Journey(options.progress ?? EMPTY_PROGRESS, this, {
      enter: (node, entry) => this.#enter(node, entry),
      restoreVariables: (kept) => this.#restoreVariables(kept),
    });
  }

  // ---- Commands

  /** Enters the given node, or else the work's first scene, with the variables as they are. */
  start(nodeId?: string): boolean {
    const node = nodeId === undefined ? this.graph.start() : this.graph.find(nodeId);
    if (node && this.gate.holdsEntry(node, () => this.start(nodeId))) return true;
    if (node) this.#enter(node, { isBeginning: nodeId === undefined || !this.view });
    else if (nodeId === undefined) this.fail('作品里还没有场景');
    return node !== undefined;
  }

  /** Stops the story while a page lies over it. */
  interrupt(on: boolean): void {
    this.#isInterrupted = on;
  }

  /** Moves within the scene, but never past a choice. False: nothing was moved. */
  scrub(seconds: number): boolean {
    const { course } = this;
    if (!course || this.lock || this.#hasFailed || !Number.isFinite(seconds)) return false;
    const { from, to } = course.seekRange;
    this.seek(Math.min(to, Math.max(from, seconds)), course.behind);
    return true;
  }

  seek(seconds: number, behind?: string): void {
    this.time = Math.max(0, seconds);
    this.course?.moveTo({ startAt: this.time, behind });
    this.#onEvent({ type: 'seek', seconds: this.time });
  }

  /**
   * Takes an exit of the current interaction. False: it is closed, hidden, locked or unknown, or the moment has passed.
   */
  takeExit(exitId: string, by: ExitAuthor): boolean {
    const { view } = this;
    if (view?.kind !== 'interaction' || this.#pendingExit !== undefined || this.lock) return false;
    const exit = this.#allowedExit(view.node, exitId, by);
    if (exit === undefined) return false;
    const lock = this.gate.lockOnExit(view.node, exit);
    if (this.gate.holds(lock, () => this.takeExit(exit, by))) return false;
    // Only a rule that holds from the start chooses before any time has passed.
    if (this.#stage && this.time === 0) this.journey.passOver();
    const { transitionTiming } = view.node.interaction;
    if (transitionTiming === 'after_video_ends' && view.background.kind === 'video') this.#pendingExit = exit;
    else this.#leaveBy(view.node, exit);
    return true;
  }

  /** Takes the exit that a timeout would take, for an interaction that can't be shown. */
  skipChoice(): void {
    if (this.view?.kind === 'interaction' && this.#pendingExit === undefined) this.#settle(this.view.node, true);
  }

  /** Returns to the state before the start. What was explored stays. */
  stop(): void {
    this.#leaveInteraction();
    this.view = null;
    this.gate.release();
    this.journey.forgetWay();
    this.#hasFailed = false;
    this.#pendingExit = undefined;
    this.countdown = undefined;
    this.#restoreVariables();
  }

  /** Adds an extension's variables to the work's. Only new variables get their initial values. */
  declare(variables: DeclaredVariables): void {
    this.#registered = withDeclared(this.#registered, variables);
    this.declared = withDeclared(this.snapshot.variables, this.#registered);
    const known = [...createInitialVars(this.declared)];
    this.#changeVariables(new Map(known.map(([name, value]) => [name, this.variables.get(name) ?? value])));
  }

  setVariable(name: string, value: VariableValue): void {
    if (this.variables.get(name) !== value) this.#changeVariables(new Map(this.variables).set(name, value));
  }

  /**
   * Takes over the author's edit. The story goes on at the same place with its variables. False: that place is gone, or
   * there was none.
   */
  update(snapshot: PloqSnapshot): boolean {
    this.snapshot = snapshot;
    this.graph = new StoryGraph(snapshot);
    this.declare(NONE_DECLARED);
    const { view } = this;
    const node = view && this.graph.find(view.node.id);
    if (!node || node.kind !== (view.kind === 'interaction' ? 'interaction' : 'scene')) return false;
    if (node.kind === 'interaction') {
      const origin = this.graph.originNow(node.id, this.#entry.origin);
      this.#entry = { ...this.#entry, origin };
      this.view = { kind: 'interaction', node, background: chooseBackground(this.graph, node, origin) };
      return true;
    }
    this.view = view.kind === 'ending' ? { ...view, node } : { kind: 'scene', node, startAt: this.time };
    this.course?.edit(node, this.graph, this.time);
    return true;
  }

  attachStage(stage: StageView | null): void {
    this.#stage = stage;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.view = null;
  }

  // ---- What the host reports

  /** Follows the scene's time: takes the handles that it has reached, and finishes the scene at its end. */
  mediaTime(seconds: number): void {
    const { view, course } = this;
    if (view?.kind !== 'scene' || !course) return;
    this.time = seconds;
    if (!this.#passHandles(view.node, seconds) && seconds >= (course.length ?? Infinity)) this.#finishScene(view.node);
  }

  /**
   * Replaces an unplayable film behind an interaction. False: the viewer had chosen already, so the story has moved on.
   */
  loseBackground(): boolean {
    const { view } = this;
    if (view?.kind !== 'interaction') return false;
    if (this.#pendingExit !== undefined) {
      this.#leaveBy(view.node, this.#pendingExit);
      return false;
    }
    this.filmTime = undefined;
    const isFilmOfChoice = view.background.kind === 'video' || view.background.kind === 'held';
    const background = isFilmOfChoice ? sceneBackground(this.graph, this.#entry.origin) : ({ kind: 'none' } as const);
    this.view = { ...view, background };
    return true;
  }

  /** The video is over, or begins anew where it plays on repeat. */
  mediaEnded(): void {
    const { view } = this;
    if (!this.isRunning) return;
    if (view?.kind === 'scene') this.#finishScene(view.node);
    if (view?.kind === 'interaction' && this.#pendingExit !== undefined) this.#leaveBy(view.node, this.#pendingExit);
  }

  /** Leaves a scene whose film cannot be played, as if it had come to its end. */
  skipFilm(): void {
    if (!this.#hasFailed || this.view?.kind !== 'scene') return;
    this.#hasFailed = false;
    this.#finishScene(this.view.node);
  }

  /** Moves the clocks of scenes without a film and of interactions; only while the story runs. */
  tick(seconds: number): void {
    const { view } = this;
    if (!view || !this.isRunning) return;
    if (view.kind === 'scene' && !view.node.scene.videoAssetId) this.mediaTime(this.time + seconds);
    if (view.kind !== 'interaction') return;
    this.time += seconds;
    if (!this.countdown || this.isCountdownHeld || this.#pendingExit !== undefined) return;
    this.countdown = Math.max(0, this.countdown - seconds);
    // A stage with a receiver for the countdown's end decides by itself what follows.
    if (this.countdown === 0 && !this.#stage?.hasCountdownEndReceiver()) this.#settle(view.node);
  }

  // ---- What others may know

  get playbackState(): PlaybackState {
    const { view } = this;
    if (this.#isDisposed) return 'disposed';
    if (this.#hasFailed) return 'error';
    if (!view) return 'idle';
    if (this.#isInterrupted || this.lock) return 'interrupted';
    if (view.kind === 'ending') return view.outcome === 'completion' ? 'completed' : 'game_over';
    if (view.kind === 'scene') return 'playing';
    return this.#pendingExit === undefined ? 'waiting_interaction' : 'pending_transition';
  }

  get isRunning(): boolean {
    return !this.isPaused && ['playing', 'waiting_interaction', 'pending_transition'].includes(this.playbackState);
  }

  /** Identifies this entry into the node, so that commands meant for an earlier entry are refused. */
  get execution(): ExecutionIdentity | null {
    if (!this.view) return null;
    const { id: nodeId } = this.view.node;
    const executionRevision = this.#revision;
    return {
      sessionId: this.sessionId,
      executionRevision,
      nodeId,
      nodeExecutionId: `${nodeId}#${executionRevision}`,
    };
  }

  get pendingExit(): string | undefined {
    return this.#pendingExit;
  }

  get origin(): Origin | undefined {
    return this.#entry.origin;
  }

  /** The handles of the scene that is playing; an interaction and an ending have none. */
  get course(): SceneCourse | undefined {
    return this.view?.kind === 'scene' ? this.#course : undefined;
  }

  /** The choices that the stage offers. */
  get options(): { id: string; text: string; enabled: boolean }[] {
    const { view } = this;
    if (view?.kind !== 'interaction') return [];
    return listOptions(view.node, this.variables, this.#stage);
  }

  // ---- The gate

  get lock(): Lock | undefined {
    return this.gate.lock;
  }

  // ---- Moving on

  #enter(node: StoryNode, given: Entry): void {
    const isQuestion = node.kind === 'interaction';
    const entry = isQuestion ? { ...given, origin: this.graph.originNow(node.id, given.origin) } : given;
    this.#leaveInteraction();
    this.gate.enter(node);
    this.#revision++;
    this.#entry = entry;
    this.#pendingExit = undefined;
    this.#hasFailed = false;
    this.#stage = null;
    this.countdown = undefined;
    if (!entry.isRemembered) this.journey.remember(node, entry);
    if (node.kind === 'scene') this.#showScene(node, entry);
    else this.#showInteraction(node, entry);
  }

  /** Reports the end of an interaction that was shown, before the exit's effects and the next node. */
  #leaveInteraction(): void {
    if (this.view?.kind !== 'interaction') return;
    this.view = null;
    this.#onEvent({ type: 'interaction', interactionId: '' });
  }

  #showScene(node: SceneNode, { startAt = 0, behind, isReturn }: Entry): void {
    this.#silentSteps = 0;
    this.time = startAt;
    this.view = { kind: 'scene', node, startAt };
    this.#course = new SceneCourse(node, this.graph, { startAt, behind });
    if (!isReturn) this.#onEvent({ type: 'scene', sceneId: node.id });
    this.#onEvent({ type: 'checkpoint' });
  }

  #showInteraction(node: InteractionNode, { origin }: Entry): void {
    const { timeoutSeconds } = node.interaction;
    this.time = 0;
    this.filmTime = undefined;
    if (timeoutSeconds === 0) {
      if (++this.#silentSteps > MAX_SILENT_STEPS) this.fail('互动节点互相跳转，没有尽头');
      else this.#settle(node);
      return;
    }
    this.#silentSteps = 0;
    this.countdown = timeoutSeconds > 0 ? timeoutSeconds : undefined;
    const background = chooseBackground(this.graph, node, origin);
    if (background.kind === 'video') this.filmTime = 0;
    this.view = { kind: 'interaction', node, background };
    this.#onEvent({ type: 'interaction', interactionId: node.id });
    this.#onEvent({ type: 'checkpoint' });
  }

  /** Takes the handles that the scene has reached. True: one of them leads to another node. */
  #passHandles(node: SceneNode, time: number): boolean {
    for (const exit of this.#course!.pass(time)) {
      if (exit.connection && this.#follow(node, exit.connection, exit)) return true;
    }
    return false;
  }

  #finishScene(node: SceneNode): void {
    if (this.#passHandles(node, Infinity)) return;
    const { wayOn } = this.#course!;
    if (!wayOn || !this.#follow(node, wayOn)) this.#end(node);
  }

  #follow(from: StoryNode, connection: PloqConnection, exit?: SceneExit): boolean {
    const target = this.graph.find(connection.target);
    if (!target) return false;
    if (this.gate.holdsEntry(target, () => this.#follow(from, connection, exit), true)) return true;
    const edgeId = createConnectivityEdgeId(from.chapterIndex, from.id, target.id, connection.sourceHandle);
    let { origin } = this.#entry;
    if (from.kind === 'scene') {
      origin = { sceneId: from.id, handleId: exit?.handle.id ?? '', time: exit?.at ?? this.time };
    } else if (origin && this.filmTime !== undefined) {
      origin = { ...origin, film: { interactionId: from.id, time: this.filmTime } };
    }
    // A question over a scene doesn't complete it, since its answer may lead back.
    if (target.kind === 'scene' && origin && origin.sceneId !== target.id) this.journey.completeScene(origin.sceneId);
    this.#enter(target, { edgeId, origin: target.kind === 'interaction' ? origin : undefined });
    return true;
  }

  #end(node: SceneNode): void {
    // A good ending stays stored while another scene follows, since the author may delete that again.
    const isPassed = this.graph.nextNodes(node.id).some(({ kind }) => kind === 'scene');
    const outcome: Outcome = node.scene.endingType === 'victory' && !isPassed ? 'completion' : 'failure';
    const next = outcome === 'completion' ? this.graph.entryOf(node.chapterIndex + 1) : undefined;
    this.journey.completeScene(node.id);
    if (outcome === 'completion') this.journey.winChapter(node.chapterIndex);
    if (next) {
      this.journey.openChapter(next.chapterIndex);
      if (this.autoTour) return this.#enter(next, {});
    }
    this.view = { kind: 'ending', node, outcome, nextChapterIndex: next?.chapterIndex };
    this.#onEvent({ type: 'ended', outcome });
    this.#onEvent({ type: 'checkpoint' });
  }

  // ---- Choices

  #allowedExit(node: InteractionNode, exitId: string, by: ExitAuthor): string | undefined {
    const choices = listChoices(node, this.variables, this.#stage);
    const allowed = by === 'option' || by === 'voice' ? choices.offered : choices.open;
    if (allowed.includes(exitId)) return exitId;
    const exit = node.exits.find(({ id }) => id === exitId);
    // The studio chooses with the initial variables, so its choice may be closed by now.
    if (this.autoTour && exit) return firstChoice(choices);
    this.#onEvent({ type: 'warning', message: `出口「${exit?.name ?? exitId}」现在不可用` });
    return undefined;
  }

  /** Leaves an interaction in which the viewer has made no choice. `isLost`: it couldn't be shown. */
  #settle(node: InteractionNode, isLost = false): void {
    const connections = this.graph.connectionsFrom(node.id);
    const timeout = connections.find(({ sourceHandle }) => sourceHandle === TIMEOUT_HANDLE_ID);
    if (node.interaction.timeoutSeconds > 0 && timeout && this.#follow(node, timeout)) return;
    const { open, offered } = listChoices(node, this.variables, this.#stage);
    // An interaction that decides by itself shows no stickers, so its exits count in their order alone.
    const exits = node.interaction.timeoutSeconds === 0 ? open : [...offered, ...open];
    // An exit without a lock comes first, so that the story can go on when the time has run out.
    const exit = exits.find((id) => !this.gate.lockOnExit(node, id)) ?? exits[0];
    if (exit !== undefined) {
      if (!this.gate.holds(this.gate.lockOnExit(node, exit), () => this.#settle(node, isLost), true))
        this.#leaveBy(node, exit);
      return;
    }
    // A closed exit is no way out, or its condition would mean nothing. Only a lost game has no result to go by.
    const isWayOut = ({ sourceHandle }: PloqConnection) => isLost || !findConnectionExit(node.exits, sourceHandle);
    const rest = timeout ?? connections.find(isWayOut);
    if (rest && this.#follow(node, rest)) return;
    this.#onEvent({ type: 'warning', message: `互动「${node.interaction.label}」没有可走的出口，回到原场景` });
    this.#returnToOrigin();
  }

  #leaveBy(node: InteractionNode, exitId: string): void {
    const exit = node.exits.find(({ id }) => id === exitId);
    const connection = this.graph.exitConnection(node, exitId);
    this.#leaveInteraction();
    if (exit) this.#changeVariables(computeOptionEffects(this.variables, exit));
    if (!connection || !this.#follow(node, connection)) this.#returnToOrigin();
  }

  /** Returns into the scene, which plays on after the handle that led to the interaction. */
  #returnToOrigin(): void {
    const { origin } = this.#entry;
    const node = origin && this.graph.find(origin.sceneId);
    if (!origin || node?.kind !== 'scene') return this.fail('互动没有出口，也没有可以返回的场景');
    this.#enter(node, { startAt: origin.time, behind: origin.handleId, isRemembered: true, isReturn: true });
  }

  /** Restores saved variables. Variables that the author has added since get their initial values. */
  #restoreVariables(kept: Record<string, VariableValue> = {}): void {
    this.#changeVariables(new Map([...createInitialVars(this.declared), ...Object.entries(kept)]));
  }

  #changeVariables(next: StoryVariables): void {
    const before = this.variables;
    this.variables = clampVariables(this.declared, next);
    const changes = listChanges(before, this.variables);
    if (changes.length > 0) this.#onEvent({ type: 'variables', changes });
  }

  /** Stops the story until it enters a node again, or the film is skipped. */
  fail(message: string): void {
    this.#hasFailed = true;
    this.#onEvent({ type: 'error', message });
  }
}
