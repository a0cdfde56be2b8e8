import {
  BOOT_ACTIONS,
  type BootState,
  DEFAULT_INTERACTION_LAYOUT,
  EMPTY_CINEMATIC_FX,
  type InteractionLayout,
  type PloqTheme,
  resolveActiveTheme,
  type StageSystemActionType,
  type VariableValue,
} from '#schema';
import { Saves } from '../host/saves.ts';
import type { Work } from '../host/work.ts';
import { nextPictures, pictureOf, pictureOfNode } from '../media/picture.ts';
import type { Screen, ScreenEvents } from '../media/screen.ts';
import type { SoundDesk } from '../media/soundDesk.ts';
import type { MountedStage, StageHostOptions } from '../stage/stageHost.ts';
import type { ExitAuthor, StoryEvent, StoryView } from '../story/events.ts';
import type { InteractionNode } from '../story/graph.ts';
import { toRecord } from '../story/progress.ts';
import { StoryRunner } from '../story/runner.ts';
import { describeChange, type VariableChange } from '../story/variables.ts';
import { effectsOf, isSameZone, musicOf, zoneOf } from './atmosphere.ts';
import { createScenery, type Scenery } from './scenery.ts';
import { InteractionRun } from './interactionRun.ts';
import { Toasts } from './toasts.ts';

/** The left stage stays on the screen no longer than this. */
const FAREWELL_MS = 800;
/** The last part of a countdown is urgent. */
const URGENT_PART = 1 / 3;
/** The loading screen makes way for the story's first picture. */
const BOOTED: BootState = { progress: 100, completed: true };

export type SessionEvent =
  | StoryEvent
  /** The first picture can be shown, or will never be. */
  | { type: 'ready' }
  | { type: 'saved'; text: string }
  /** Something about the running stage has changed, perhaps its own variables. */
  | { type: 'stage' };

export interface SessionHost {
  screen(events: ScreenEvents): Screen;
  sounds(onWarning: (message: string) => void): SoundDesk;
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  onEvent(event: SessionEvent): void;
}

export interface SessionOptions {
  autoTour?: boolean;
  /** Begins there at once, instead of where the player was last. */
  startNodeId?: string | undefined;
}

let sessions = 0;

/** One playing of a work: lets picture, sound and stage follow the story, and the story follow the film. */
export class PlaySession {
  readonly id = ++sessions;
  work: Work;
  readonly runner: StoryRunner;
  readonly scenery: Scenery = createScenery();
  readonly screen: Screen;
  readonly sounds: SoundDesk;
  /** Takes the clicks that the studio makes: the stage of the interaction, the loading screen or the ending. */
  stageOnScreen: MountedStage | undefined;
  readonly #host: SessionHost;
  readonly #saves: Saves;
  readonly #toasts = new Toasts(this.scenery);
  readonly #startNodeId: string | undefined;
  readonly #clockListeners = new Set<(reading: { active: boolean }) => void>();
  /** The view whose picture is on the screen. Until then its time does not run. */
  #shown: StoryView | null = null;
  /** Going back is no news to the player. */
  #isRestoring = false;
  #isVisible = true;
  #isDragging = false;
  /** Where to begin a scene whose picture is still to come. */
  #seekTo: number | undefined;
  #loads = 0;
  #isDisposed = false;

  constructor(work: Work, host: SessionHost, options: SessionOptions = {}) {
    this.work = work;
    this.#host = host;
    this.#startNodeId = options.startNodeId;
    const warn = (message: string) => this.#warn(message);
    this.#saves = new Saves(work.scope, host.storage, (text) => host.onEvent({ type: 'saved', text }), warn);
    this.runner = new StoryRunner(work.snapshot, {
      progress: this.#saves.game.progress,
      autoTour: options.autoTour ?? false,
      onEvent: (event) => this.#follow(event),
    });
    this.sounds = host.sounds(warn);
    this.screen = host.screen({
      onFilmEnd: () => this.#endFilm(),
      onFailure: (message) => this.#loseFilm(message),
      onWaiting: (isWaiting) => (this.scenery.isWaiting = isWaiting),
      onBlocked: () => (this.scenery.needsTap = true),
      onWarning: warn,
    });
  }

  /** Its author plays from a node, not from the front door. */
  get startsAtOnce(): boolean {
    return this.#startNodeId !== undefined;
  }

  get #themes(): readonly PloqTheme[] {
    return this.work.snapshot.main.themes;
  }

  get themeLayout(): InteractionLayout {
    return resolveActiveTheme(this.#themes)?.layout ?? DEFAULT_INTERACTION_LAYOUT;
  }

  /** The story's variables by name, those of the running stage behind "local:". */
  get variables(): Record<string, VariableValue> {
    return { ...toRecord(this.runner.variables), ...Object.fromEntries(this.scenery.stage?.mounted?.locals() ?? []) };
  }

  // ---- Start

  async load(): Promise<void> {
    const turn = ++this.#loads;
    const { graph } = this.runner;
    const { auto } = this.#saves.game;
    const place = this.#startNodeId === undefined ? auto : null;
    const node = this.#startNodeId ?? (place?.interactionId || place?.sceneId);
    const first = (node !== undefined && graph.find(node)) || graph.start();
    const { resources } = this.work.snapshot;
    const startAt = place && first?.kind === 'scene' ? place.time : 0;
    const picture = first && pictureOfNode(graph, first, resources, { origin: place?.origin, startAt });
    this.#tellBoot({ progress: 40, label: '正在加载画面…' });
    // A film that cannot be played is told when it is to be shown.
    if (picture) await this.screen.prepare([picture]).catch(() => undefined);
    if (this.#isDisposed || turn !== this.#loads || this.scenery.phase === 'playing') return;
    this.#tellBoot({ progress: 100, needsUserGesture: true, gestureType: 'start' });
    this.#host.onEvent({ type: 'ready' });
  }

  #tellBoot(boot: BootState): void {
    this.scenery.boot = boot;
  }

  /** The answer of the loading screen's buttons. */
  answerBoot(actionId: string): void {
    if (actionId === BOOT_ACTIONS.advance && this.scenery.boot.needsUserGesture) this.begin();
    else if (actionId !== BOOT_ACTIONS.advance) void this.load();
  }

  begin(): void {
    if (this.scenery.phase === 'playing') return;
    this.scenery.phase = 'playing';
    this.#tellBoot({ progress: 100, isStartRequesting: true });
    const { auto } = this.#saves.game;
    this.#restore(() => {
      if (this.#startNodeId !== undefined && this.runner.start(this.#startNodeId)) return;
      if (this.#startNodeId === undefined && auto && this.runner.resume(auto)) return;
      this.runner.start();
    });
  }

  // ---- Commands

  play(): void {
    this.begin();
    this.#setPaused(false);
  }

  pause(): void {
    this.#setPaused(true);
  }

  #setPaused(isPaused: boolean): void {
    this.runner.isPaused = isPaused;
    this.scenery.isPaused = isPaused;
    this.#applyRunning();
  }

  restart(): void {
    this.#goBack(() => this.runner.restart());
  }

  restartChapter(chapterIndex: number): void {
    this.#goBack(() => this.runner.restartChapter(chapterIndex));
  }

  rewind(nodeId: string): void {
    this.#goBack(() => this.runner.rewind(nodeId));
  }

  retry(): void {
    this.#goBack(() => this.runner.retry());
  }

  jump(nodeId: string): boolean {
    this.scenery.phase = 'playing';
    this.#setPaused(false);
    return this.runner.start(nodeId);
  }

  #goBack(move: () => void): void {
    this.scenery.phase = 'playing';
    this.closeSurface();
    this.sounds.leaveZone();
    this.#restore(move);
    this.#setPaused(false);
  }

  #restore(move: () => void): void {
    this.#isRestoring = true;
    move();
    this.#isRestoring = false;
  }

  /** Another attempt at the place where the film failed. */
  recover(): void {
    const place = this.runner.capture();
    this.scenery.failure = '';
    this.#restore(() => {
      if (!place || !this.runner.resume(place)) this.runner.start();
    });
  }

  seek(seconds: number): void {
    this.runner.seek(seconds);
  }

  /** The picture follows the hand on the progress bar; the story goes on from where it lets go. */
  drag(seconds: number): void {
    this.#isDragging = true;
    this.scenery.time = seconds;
    this.screen.seek(seconds);
  }

  drop(seconds: number): void {
    this.#isDragging = false;
    this.seek(seconds);
  }

  takeExit(exitId: string, by: ExitAuthor): boolean {
    const { view } = this.runner;
    const effects = view?.kind === 'interaction' ? effectsOf(view.node, this.#themes) : EMPTY_CINEMATIC_FX;
    const isTaken = this.runner.takeExit(exitId, by);
    if (isTaken && effects.hit) this.screen.playEffect(effects.hit);
    return isTaken;
  }

  /** Another page over the story, which waits behind it. */
  openSurface(surface: string): void {
    this.scenery.surface = surface;
    this.runner.interrupt(true);
    this.#applyRunning();
  }

  closeSurface(): void {
    this.scenery.surface = null;
    this.runner.interrupt(false);
    this.#applyRunning();
  }

  /** After the tap that the browser wanted. */
  unblock(): void {
    this.scenery.needsTap = false;
    this.screen.setRunning(false);
    this.sounds.setRunning(false);
    this.#applyRunning();
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    this.#applyRunning();
    if (!isVisible) this.#save();
  }

  /** Goes on in an edited work; anew when the place is gone. */
  edit(work: Work): void {
    this.work = work;
    if (this.scenery.phase === 'loading') {
      this.runner.update(work.snapshot);
      return void this.load();
    }
    const before = this.#shown;
    this.#restore(() => {
      if (!this.runner.update(work.snapshot)) this.runner.start();
      else if (this.scenery.failure) this.recover();
      else this.#refresh(before);
    });
  }

  /** The same moment of the story with what has changed about it. */
  #refresh(before: StoryView | null): void {
    const view = this.runner.view!;
    const { resources } = this.work.snapshot;
    this.scenery.view = view;
    if (view.kind === 'interaction') this.scenery.stage?.edit(view.node);
    const [old, now] = [before && pictureOf(before, resources), pictureOf(view, resources)];
    const isSamePicture = old?.kind === 'film' && now?.kind === 'film' && old.address === now.address;
    if (view.kind === 'ending' || (isSamePicture && !now.isLoop && !now.isStill)) {
      if (now?.kind === 'film') this.screen.setVolume(now.volume);
      this.#shown = view;
    } else if (JSON.stringify(old) === JSON.stringify(now)) this.#shown = view;
    else void this.#show(view);
    this.#prepareNext(view);
  }

  dispose(): void {
    this.#save();
    this.#isDisposed = true;
    this.runner.dispose();
    this.screen.clear();
    this.sounds.clear();
    this.scenery.view = null;
    this.scenery.stage = null;
  }

  // ---- What the story does

  #follow(event: StoryEvent): void {
    if (event.type === 'variables') this.#tellVariables(event.changes);
    if (event.type === 'interaction' && !event.interactionId) this.#leaveStage();
    if (event.type === 'seek') this.#moveTo(event.seconds);
    if (event.type === 'error') this.scenery.failure = event.message;
    this.#host.onEvent(event);
    if (event.type === 'checkpoint' && this.runner.view) {
      this.#save();
      void this.#show(this.runner.view);
    }
  }

  #tellVariables(changes: VariableChange[]): void {
    this.scenery.stage?.tellVariables(this.runner.variables);
    if (this.#isRestoring) return;
    for (const change of changes) {
      const toast = describeChange(this.work.snapshot.variables, change);
      if (toast) this.#toasts.show(toast);
    }
  }

  #leaveStage(): void {
    const { stage } = this.scenery;
    if (!stage) return;
    stage.freeze();
    setTimeout(() => {
      if (this.scenery.stage === stage) this.scenery.stage = null;
    }, FAREWELL_MS);
  }

  #moveTo(seconds: number): void {
    if (this.runner.view !== this.#shown) this.#seekTo = seconds;
    else if (this.runner.view?.kind === 'scene') this.screen.seek(seconds);
    else this.scenery.stage?.seek(seconds);
  }

  #save(): void {
    if (this.runner.view) this.#saves.keepPlace(this.runner.progress, this.runner.capture());
  }

  async #show(view: StoryView): Promise<void> {
    const leaving = this.#shown;
    this.#shown = null;
    this.#seekTo = undefined;
    this.stageOnScreen = undefined;
    this.scenery.view = view;
    this.scenery.failure = '';
    this.#applyRunning();
    if (view.kind === 'ending') {
      this.#shown = view;
      this.#tellBoot(BOOTED);
      return;
    }
    const exit = leaving && leaving.kind !== 'ending' ? effectsOf(leaving.node, this.#themes).exit : undefined;
    if (exit) this.screen.playEffect(exit);
    const picture = pictureOf(view, this.work.snapshot.resources);
    if (picture && !(await this.screen.show(picture))) return;
    if (this.runner.view === view) this.#enter(view);
  }

  /** The picture is there: from now on the node's time runs. */
  #enter(view: Exclude<StoryView, { kind: 'ending' }>): void {
    this.#shown = view;
    this.#tellBoot(BOOTED);
    this.scenery.ratio = this.screen.ratio;
    this.scenery.stage = view.kind === 'interaction' ? this.#stageFor(view.node) : null;
    if (this.#seekTo !== undefined) this.screen.seek(this.#seekTo);
    this.#seekTo = undefined;
    const { enter, idle } = effectsOf(view.node, this.#themes);
    if (enter) this.screen.playEffect(enter);
    this.screen.holdEffect(idle);
    this.sounds.enterZone(zoneOf(view.node));
    this.sounds.setNodeMusic(musicOf(view.node, this.#themes));
    this.#applyRunning();
    this.#prepareNext(view);
  }

  #prepareNext(view: StoryView): void {
    const { graph, origin } = this.runner;
    // What cannot be loaded ahead is told when the story gets there.
    this.screen.prepare(nextPictures(view, graph, this.work.snapshot.resources, origin)).catch(() => undefined);
  }

  #endFilm(): void {
    const view = this.runner.view;
    if (!view || view !== this.#shown) return;
    if (view.kind === 'interaction') this.scenery.stage?.filmStartsOver();
    this.runner.mediaEnded();
  }

  /** Without its film a choice can still be made; a scene cannot go on. */
  #loseFilm(message: string): void {
    const { view } = this.runner;
    if (view?.kind === 'interaction') {
      this.#warn(`互动「${view.node.interaction.label}」的背景视频无法播放：${message}`);
      this.#enter(view);
    } else if (view?.kind === 'scene') this.runner.fail(`场景「${view.node.scene.label}」的视频无法播放：${message}`);
    this.#applyRunning();
  }

  #warn(message: string): void {
    this.#host.onEvent({ type: 'warning', message });
  }

  // ---- The stage of an interaction

  #stageFor(node: InteractionNode): InteractionRun {
    const { runner } = this;
    const { stage } = this.scenery;
    const key = runner.execution!.nodeExecutionId;
    // Only the picture behind it has changed.
    if (stage?.key === key) return stage;
    const isStill = runner.view?.kind === 'interaction' && ['still', 'none'].includes(runner.view.background.kind);
    const host: StageHostOptions = {
      gameClock: { onTick: (listener) => this.#listenToClock(listener) },
      ...(isStill && { timeWindowClock: 'elapsed' }),
      onOutputTriggered: (outputId) => void this.takeExit(outputId, 'stage'),
      onVariableMutation: (name, value) => {
        runner.setVariable(name, value);
        // The story may have kept the value within its bounds.
        this.scenery.stage?.tellVariables(runner.variables);
      },
      onSystemAction: (action, target) => this.answerSystemAction(action, target?.targetChapterIndex),
      onPluginAction: (pluginId, actionId) => this.#warn(`没有扩展处理「${pluginId}」的动作「${actionId}」`),
      onPlayAudio: (assetId) => this.sounds.playOnce(assetId),
      onToast: (message, kind) => kind === 'info' && this.#toasts.say(message),
      onStateChange: () => this.#host.onEvent({ type: 'stage' }),
      onLog: (level, message) => {
        if (level === 'warn') this.#warn(message);
      },
    };
    return new InteractionRun(key, node, runner.variables, host, (stage) => {
      runner.attachStage(stage);
      this.stageOnScreen = stage;
    });
  }

  /** Buttons of endings and stages. */
  answerSystemAction(action: StageSystemActionType, targetChapterIndex = 0): void {
    if (action === 'retry') this.retry();
    else if (action === 'restart') this.restartChapter(targetChapterIndex);
    else if (action === 'starmap') this.openSurface('starmap');
  }

  // ---- Time

  #listenToClock(listener: (reading: { active: boolean }) => void): () => void {
    this.#clockListeners.add(listener);
    return () => this.#clockListeners.delete(listener);
  }

  #applyRunning(): void {
    const isRunning = this.runner.isRunning && this.#isVisible && !this.#isDisposed;
    this.screen.setRunning(isRunning);
    this.sounds.setRunning(isRunning);
    this.scenery.stage?.setRunning(isRunning && !this.scenery.stage.state.isFrozen);
    for (const tell of this.#clockListeners) tell({ active: isRunning });
  }

  /** With each frame of the page, and the seconds since the last one. */
  frame(passed: number): void {
    const { runner, screen, scenery } = this;
    const view = this.#shown;
    if (!view || view !== runner.view || !runner.isRunning || !this.#isVisible || this.#isDragging) return;
    screen.frame();
    if (view.kind === 'scene' && view.node.scene.videoAssetId) {
      if (screen.length !== undefined) runner.mediaLength(screen.length);
      runner.mediaTime(screen.time);
    } else runner.tick(passed);
    if (runner.view !== view) return;
    if (view.kind === 'interaction') this.#tellStage(view);
    this.sounds.frame(passed, this.#untilZoneEnds());
    scenery.countdown = runner.countdown;
    scenery.time = runner.time;
  }

  #tellStage({ node, background }: Extract<StoryView, { kind: 'interaction' }>): void {
    const { countdown, time } = this.runner;
    const filmStart = background.kind === 'slice' ? background.start : 0;
    const hasFilm = background.kind === 'slice' || background.kind === 'video';
    const filmTime = hasFilm ? Math.max(0, this.screen.time - filmStart) : undefined;
    this.scenery.stage?.frame({ elapsed: time, filmTime, countdown });
    const { urgency } = effectsOf(node, this.#themes);
    if (urgency && countdown !== undefined && countdown <= node.interaction.timeoutSeconds * URGENT_PART) {
      this.screen.holdEffect(urgency);
    }
  }

  #untilZoneEnds(): number | undefined {
    const turn = this.runner.nextTurn;
    const view = this.runner.view;
    if (!turn?.target || !view) return undefined;
    return isSameZone(turn.target, view.node) ? undefined : Math.max(0, turn.at - this.runner.time);
  }
}
