import {
  BOOT_ACTIONS,
  type BootState,
  DEFAULT_INTERACTION_LAYOUT,
  type InteractionLayout,
  resolveActiveTheme,
  type StageSystemActionType,
  type VariableValue,
} from '#schema';
import { Extensions } from '../extensions/extensions.ts';
import type { PlaybackRequest } from '../extensions/sdk/player.ts';
import type { Surface } from '../extensions/surfaces.ts';
import { insist, reloadPage } from '../host/insist.ts';
import type { IntentRequest, IntentResult, IntentService } from '../host/intentService.ts';
import { Saves } from '../host/saves.ts';
import type { Work } from '../host/work.ts';
import { Recorder } from '../media/recorder.ts';
import type { Screen, ScreenEvents } from '../media/screen.ts';
import type { SoundDesk } from '../media/soundDesk.ts';
import type { MountedStage } from '../stage/stageHost.ts';
import type { ExitAuthor, StoryEvent } from '../story/events.ts';
import { toRecord } from '../story/progress.ts';
import { StoryRunner } from '../story/runner.ts';
import { describeChange, type VariableChange } from '../story/variables.ts';
import { say } from '../shell/texts.ts';
import { effectsOf } from './atmosphere.ts';
import { Entrance } from './entrance.ts';
import type { ListeningMode, StudioVoice } from './listening.ts';
import { MediaControls } from './mediaControls.ts';
import { Moves } from './moves.ts';
import { Pages } from './pages.ts';
import { Presentation } from './presentation.ts';
import { createScenery, type Scenery } from './scenery.ts';
import { Toasts } from './toasts.ts';

/** The state in which the loading screen is gone, from the story's first picture on. */
const BOOTED: BootState = { progress: 100, completed: true };

/** How long a notice stays that the viewer must not miss. */
const LONG_NOTICE_MS = 10_000;

export type SessionEvent =
  | StoryEvent
  /** The loading is over, and the story can begin or has begun. */
  | { type: 'ready' }
  | { type: 'saved'; text: string }
  /** The viewer leaves the work. */
  | { type: 'left' }
  /** Something about the running stage has changed, perhaps its own variables. */
  | { type: 'stage' }
  /** An extension has failed; the story goes on. */
  | { type: 'extension-failure'; message: string };

export interface SessionHost {
  screen(events: ScreenEvents): Screen;
  sounds(onWarning: (message: string) => void): SoundDesk;
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  intentService?: IntentService | undefined;
  studioVoice?: StudioVoice;
  /** Whether the server has a newer export than this one. */
  isOutdated?(): Promise<boolean>;
  onEvent(event: SessionEvent): void;
}

export interface SessionOptions {
  autoTour?: boolean;
  /** The node at which to begin at once, instead of where the viewer left off. */
  startNodeId?: string | undefined;
}

let sessions = 0;

/**
 * One session with a work, from its loading screen to its endings. Commands of viewer, studio and stages come here.
 */
export class PlaySession {
  readonly id = ++sessions;
  readonly runner: StoryRunner;
  readonly scenery: Scenery;
  readonly saves: Saves;
  readonly media: MediaControls;
  readonly pages: Pages;
  readonly recorder: Recorder;
  readonly extensions: Extensions;
  readonly moves: Moves;
  /** Passes the story's events on to the extensions; undefined until an extension is needed. */
  follower: ((event: SessionEvent) => void) | undefined;
  /** The stage that receives the studio's clicks: that of the interaction, the loading screen or the ending. */
  stageOnScreen: MountedStage | undefined;
  readonly #host: SessionHost;
  readonly #presentation: Presentation;
  readonly #toasts: Toasts;
  readonly #pluginActions = new Map<string, Record<string, () => unknown>>();
  readonly #entrance: Entrance;
  #isReloading = false;
  /** When this page has last written the automatic save. */
  #savedAt: string | undefined;

  constructor(work: Work, host: SessionHost, options: SessionOptions = {}) {
    this.scenery = createScenery(work);
    this.#toasts = new Toasts(this.scenery);
    this.#host = host;
    const onWarning = (message: string) => host.onEvent({ type: 'warning', message });
    this.saves = new Saves(work.scope, () => this.work.snapshot.chapters, host.storage, {
      onWrite: (text) => host.onEvent({ type: 'saved', text }),
      onWarning,
      onLoss: () => this.#toasts.say(say('play.unsaved'), LONG_NOTICE_MS),
    });
    this.runner = new StoryRunner(work.snapshot, {
      progress: this.saves.game.progress,
      autoTour: options.autoTour ?? false,
      onEvent: (event) => this.#follow(event),
    });
    const newChapter = this.runner.journey.openNewChapters(this.saves.game.auto);
    if (newChapter) this.saves.keepPlace(this.runner.journey.progress, newChapter);
    this.#presentation = new Presentation(work, this.runner, this.scenery, {
      screen: (events) => host.screen(events),
      sounds: (warn) => host.sounds(warn),
      onEnter: () => {
        this.scenery.isRewinding = false;
        this.scenery.boot = BOOTED;
        this.moves.hasRetried = false;
        if (this.runner.view?.kind === 'interaction') this.pages.bringControlsBack();
      },
      onStage: (stage) => (this.stageOnScreen = stage),
      onStageChange: () => this.#tell({ type: 'stage' }),
      onExit: (exitId) => void this.takeExit(exitId, 'stage'),
      onSystemAction: (action, chapterIndex) => this.answerSystemAction(action, chapterIndex),
      onPluginAction: (pluginId, actionId) => {
        const actions = this.#pluginActions.get(pluginId) ?? {};
        if (Object.hasOwn(actions, actionId)) actions[actionId]!();
        else onWarning(`没有扩展处理「${pluginId}」的动作「${actionId}」`);
      },
      onMessage: (text) => this.#toasts.say(text),
      renew: () => this.renew(),
      onOutsidePause: (isPaused) => {
        // The play button may be hidden, so a tap anywhere on the picture resumes the story.
        this.scenery.needsTap = isPaused;
        this.#setPaused(isPaused);
      },
      onWarning,
    });
    const { runner, scenery, screen, sounds } = this;
    this.media = new MediaControls({ runner, scenery, screen, sounds, setPaused: (is) => this.#setPaused(is) });
    this.pages = new Pages(scenery, {
      onCover: (isCovered) => {
        runner.interrupt(isCovered);
        this.#applyRunning();
      },
      onWarning,
    });
    this.recorder = new Recorder(onWarning);
    this.extensions = new Extensions(
      async () => {
        const { LivePlayer } = await insist(() => import('../extensions/sdk/livePlayer.ts'));
        return new LivePlayer(this, host.storage);
      },
      () => this.edit(this.work),
    );
    this.#entrance = new Entrance(this, options.startNodeId, () => host.onEvent({ type: 'ready' }));
    this.moves = new Moves(this, this.#entrance, () => this.#setPaused(false));
    void this.#entrance.unpack();
  }

  get work(): Work {
    return this.scenery.work;
  }

  get screen(): Screen {
    return this.#presentation.screen;
  }

  get sounds(): SoundDesk {
    return this.#presentation.sounds;
  }

  /** Whether the work's author plays from a chosen node, so that the story begins at once. */
  get startsAtOnce(): boolean {
    return this.#entrance.startNodeId !== undefined;
  }

  get themeLayout(): InteractionLayout {
    return resolveActiveTheme(this.work.snapshot.main.themes)?.layout ?? DEFAULT_INTERACTION_LAYOUT;
  }

  /** The story's variables by name, and those of the running stage with the prefix "local:". */
  get variables(): Record<string, VariableValue> {
    return { ...toRecord(this.runner.variables), ...Object.fromEntries(this.scenery.stage?.mounted?.locals() ?? []) };
  }

  // ---- Start

  load(): Promise<void> {
    return this.#entrance.load();
  }

  /** Handles the loading screen's buttons. */
  answerBoot(actionId: string): void {
    if (this.scenery.phase === 'package') return;
    if (actionId === BOOT_ACTIONS.back) this.openEntry();
    else if (actionId !== BOOT_ACTIONS.advance) void this.load();
    else if (this.scenery.boot.needsUserGesture) this.play();
  }

  begin(): void {
    if (this.#entrance.holds(() => this.begin()) || !this.#entrance.pass()) return;
    const { startNodeId, save } = this.#entrance;
    this.moves.restore(() => {
      if (startNodeId !== undefined && this.runner.start(startNodeId)) return this.passLock();
      const { journey } = this.runner;
      if (!save || !(journey.resume(save) || journey.resumeBefore(save))) this.runner.start();
    });
  }

  /** Carries out a request to play. During play, "continue" leaves the running story alone. */
  openPlayback(request: PlaybackRequest): void {
    this.pages.closeAll();
    if (this.scenery.phase !== 'playing') this.#entrance.decide(request);
    else if (request.start === 'new') this.moves.restart();
    else if (request.start === 'load') this.moves.loadSave(request.saveId ?? '');
    if (request.hideControls) this.pages.hideControls();
    else this.scenery.hasControls = true;
  }

  /** Saves, and returns to the start page; without one to the loading screen. */
  openEntry(): void {
    this.#saveOnLeaving();
    this.recorder.cancel();
    this.moves.restore(() => this.runner.stop());
    this.#presentation.clear();
    this.stageOnScreen = undefined;
    Object.assign(this.scenery, {
      lock: undefined,
      failure: '',
      isRewinding: false,
      isWaiting: false,
      needsTap: false,
    });
    this.pages.closeAll();
    this.scenery.hasControls = true;
    this.#entrance.decide(undefined);
  }

  // ---- Commands

  play(): void {
    if (this.#entrance.holds(() => this.play())) return;
    this.begin();
    this.#setPaused(false);
  }

  pause(): void {
    if (!this.#entrance.holds(() => this.pause())) this.#setPaused(true);
  }

  /** Pauses a scene or lets it go on. Never pauses an interaction, since that would stop its countdown. */
  togglePause(): void {
    if (this.scenery.isPaused || this.runner.playbackState === 'playing') this.#setPaused(!this.scenery.isPaused);
  }

  #setPaused(isPaused: boolean): void {
    this.runner.isPaused = isPaused;
    this.scenery.isPaused = isPaused;
    if (!isPaused) this.scenery.needsTap = false;
    this.pages.wakeBar();
    this.#applyRunning();
  }

  #applyRunning(): void {
    this.media.apply();
    this.#presentation.applyRunning();
  }

  /** Moves within the scene, but not past its next exit, so that the story still takes it. */
  seek(seconds: number): void {
    this.runner.seek(Math.min(seconds, this.runner.course?.nextTurn?.at ?? Infinity));
  }

  /** Follows the viewer's drag on the progress bar; `undefined` ends it. */
  drag(seconds: number | undefined): void {
    this.pages.wakeBar();
    this.#presentation.drag(seconds);
  }

  drop(seconds: number): void {
    this.drag(undefined);
    this.runner.scrub(seconds);
  }

  takeExit(exitId: string, by: ExitAuthor): boolean {
    const { view } = this.runner;
    if (view?.kind !== 'interaction' || !this.runner.takeExit(exitId, by)) return false;
    const { hit } = effectsOf(view.node, this.work.snapshot.main.themes);
    if (hit) this.screen.playEffect(hit);
    // The choice is made, so the stage goes while the film behind it plays to its end.
    if (this.runner.playbackState === 'pending_transition') this.scenery.stage = null;
    return true;
  }

  /** Handles the buttons of endings and stages. */
  answerSystemAction(action: StageSystemActionType, targetChapterIndex = 0): void {
    if (action === 'retry') this.moves.retry();
    else if (action === 'restart') this.moves.restartChapter(targetChapterIndex);
    else if (action === 'starmap') this.#openWayOn();
  }

  /** Opens the list of chapters if the ending has unlocked one, else the star map. */
  #openWayOn(): void {
    const { view } = this.runner;
    const isUnlocked = view?.kind === 'ending' && view.nextChapterIndex !== undefined;
    if (isUnlocked) this.pages.openChapters();
    else this.pages.openStarMap();
  }

  /** Registers the actions of an official view that stickers may trigger. The returned function removes them. */
  answerPluginActions(pluginId: string, actions: Record<string, () => unknown>): () => void {
    this.#pluginActions.set(pluginId, actions);
    return () => this.#pluginActions.get(pluginId) === actions && this.#pluginActions.delete(pluginId);
  }

  // ---- Spoken and typed answers

  get studioVoice(): StudioVoice | undefined {
    return this.#host.studioVoice;
  }

  get hasIntentService(): boolean {
    return this.#host.intentService !== undefined;
  }

  /** Whether spoken answers can be understood without the studio. */
  get canHear(): boolean {
    return this.hasIntentService && this.recorder.isSupported;
  }

  /**
   * Asks the backend which choice an answer means. The code for that loads with the first answer, since few works need
   * it. Never throws: the result names the failure.
   */
  async askIntent(request: IntentRequest): Promise<IntentResult> {
    try {
      const { askIntent } = await insist(() => import('../host/intentService.ts'));
      return await askIntent(this.#host.intentService, request);
    } catch (error) {
      return { optionId: null, confidence: 0, failure: 'network', reason: (error as Error).message };
    }
  }

  /** "smart" stops the countdown and lowers the sound; "freeze" stops both and the film. */
  listen(mode: ListeningMode | undefined): void {
    this.runner.isCountdownHeld = mode === 'smart' || mode === 'freeze';
    this.media.lower(mode === 'smart');
    this.#presentation.listen(mode);
  }

  // ---- The gate

  /** Whether the work plays in the studio, where the author can pass its locks. */
  get isTrial(): boolean {
    return this.work.plan.profile.target === 'studio-preview';
  }

  passLock(): void {
    if (!this.isTrial || !this.runner.lock) return;
    this.runner.gate.pass();
    if (this.runner.playbackState === 'pending_transition') this.scenery.stage = null;
    this.#showLock();
  }

  turnBack(): void {
    this.moves.restore(() => this.runner.journey.turnBack() || this.leave());
    this.#showLock();
  }

  /** Shows a lock's notice in place of every open page, or removes it. */
  #showLock(): void {
    this.scenery.lock = this.runner.lock;
    if (this.scenery.lock) this.pages.closeAll();
    else this.#applyRunning();
  }

  // ---- Pages over the story, which waits behind them

  get surfaces(): readonly Surface[] {
    return this.scenery.surfaces;
  }

  openSurface(surfaceId: string, askedBy?: string): void {
    this.pages.open(surfaceId, askedBy);
  }

  closeSurface(surfaceId?: string): void {
    this.pages.close(surfaceId);
  }

  tellFailure(extensionOrView: string, error: unknown): void {
    const reason = error instanceof Error ? error.message : String(error);
    this.#host.onEvent({ type: 'extension-failure', message: `${extensionOrView}: ${reason}` });
  }

  escape(): void {
    if (this.scenery.lock) this.turnBack();
    else this.pages.escape();
  }

  leave(): void {
    this.#host.onEvent({ type: 'left' });
  }

  /** Call this when a file is missing. True: there is a newer export, and the page is being reloaded. */
  async renew(): Promise<boolean> {
    const isNeeded = this.saves.isKept && Boolean(await this.#host.isOutdated?.());
    if (isNeeded) this.reload();
    return isNeeded;
  }

  /** Reloads the page, which then goes on at the viewer's place. */
  reload(): void {
    this.#isReloading = true;
    // Saves here, since a page already hidden gets no `visibilitychange`.
    this.#saveOnLeaving();
    reloadPage();
  }

  setVisible(isVisible: boolean): void {
    this.#presentation.setVisible(isVisible);
    if (!isVisible) this.#saveOnLeaving();
  }

  /** Takes over the author's edit. The story goes on at the same place, or begins anew if that is gone. */
  edit(edited: Work): void {
    const work = this.extensions.withoutFailed(edited);
    this.scenery.work = work;
    this.#presentation.work = work;
    void this.#entrance.unpack();
    this.pages.refresh();
    this.moves.restore(() => {
      const isThere = this.runner.update(work.snapshot);
      if (this.scenery.phase !== 'playing') void this.load();
      else if (!isThere) this.runner.journey.restart();
      else if (this.scenery.failure) this.moves.recover();
      else this.#presentation.refresh(this.runner.view!);
      this.runner.gate.askAgain();
    });
    this.#showLock();
  }

  dispose(): void {
    this.#saveOnLeaving();
    this.#entrance.close();
    this.extensions.dispose();
    this.recorder.cancel();
    this.runner.dispose();
    this.#presentation.clear();
  }

  /** Called with each frame of the page, and the seconds since the last one. */
  frame(passed: number): void {
    this.#presentation.frame(passed);
    if (this.runner.view?.kind !== 'scene') this.pages.wakeBar();
    else if (this.runner.isRunning) this.pages.calmDown(passed);
  }

  // ---- What the story does

  #follow(event: StoryEvent): void {
    if (event.type === 'variables') this.#tellVariables(event.changes);
    if (event.type === 'interaction' && !event.interactionId) this.#presentation.leaveStage();
    if (event.type === 'seek') this.#presentation.moveTo(event.seconds);
    if (event.type === 'locked') this.#showLock();
    if (event.type === 'checkpoint') this.scenery.lock = undefined;
    if (event.type === 'error') this.scenery.failure = event.message;
    this.#tell(event);
    if (event.type !== 'checkpoint' || !this.runner.view) return;
    this.#save();
    this.listen(undefined);
    this.media.apply();
    void this.#presentation.show(this.runner.view, !this.moves.isRestoring);
  }

  #tell(event: SessionEvent): void {
    this.#host.onEvent(event);
    this.follower?.(event);
  }

  #tellVariables(changes: VariableChange[]): void {
    this.scenery.stage?.tellVariables(this.runner.variables);
    if (this.moves.isRestoring) return;
    for (const change of changes) {
      const toast = describeChange(this.work.snapshot.variables, change);
      if (toast) this.#toasts.show(toast);
    }
  }

  /** If a second tab has saved since, only the next node is saved: leaving this one must not take the viewer back. */
  #saveOnLeaving(): void {
    if (this.saves.game.auto?.savedAt === this.#savedAt) this.#save();
  }

  #save(): void {
    const { journey, view, lock } = this.runner;
    // Doesn't save at a lock, since a scene would then resume past its locked exit.
    if (!view || lock) return;
    const place = this.#isReloading ? journey.place : journey.continuation();
    journey.progress = this.saves.keepPlace(journey.progress, place);
    this.#savedAt = this.saves.game.auto?.savedAt;
  }
}
