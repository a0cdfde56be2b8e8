import type { StageSystemActionType } from '#schema';
import type { Work } from '../host/work.ts';
import { loadLibrary } from '../media/animationLibraries.ts';
import { nextPictures, type Picture, pictureOf } from '../media/picture.ts';
import type { Screen, ScreenEvents } from '../media/screen.ts';
import type { SoundDesk } from '../media/soundDesk.ts';
import type { MountedStage, StageHostOptions } from '../stage/stageHost.ts';
import type { StoryView } from '../story/events.ts';
import type { StoryRunner } from '../story/runner.ts';
import { effectsOf, isSameZone, musicOf, zoneOf } from './atmosphere.ts';
import { type InteractionView, InteractionRun, playedNode } from './interactionRun.ts';
import type { ListeningMode } from './listening.ts';
import type { Scenery } from './scenery.ts';
import { say } from '../shell/texts.ts';

/** A stage that the story has left stays on the screen for this time at most. */
const FAREWELL_MS = 800;
/** The part of a countdown, at its end, that counts as urgent. */
const URGENT_PART = 1 / 3;

export interface PresentationHost {
  screen(events: ScreenEvents): Screen;
  sounds(onWarning: (message: string) => void): SoundDesk;
  /** Called when a node's picture, or an ending, is on the screen. */
  onEnter(): void;
  onStage(stage: MountedStage | undefined): void;
  onStageChange(): void;
  onExit(exitId: string): void;
  onSystemAction(action: StageSystemActionType, targetChapterIndex?: number): void;
  onPluginAction(pluginId: string, actionId: string): void;
  onMessage(text: string): void;
  /** Called when a file is missing. True: there is a newer export, and the page is being reloaded. */
  renew(): Promise<boolean>;
  onOutsidePause(isPaused: boolean): void;
  onWarning(message: string): void;
}

/** Lets picture, sound and stage follow the story, and the story follow the film. */
export class Presentation {
  work: Work;
  readonly screen: Screen;
  readonly sounds: SoundDesk;
  readonly #runner: StoryRunner;
  readonly #scenery: Scenery;
  readonly #host: PresentationHost;
  readonly #clockListeners = new Set<(reading: { active: boolean }) => void>();
  /** The view whose picture is on the screen. Only this view's time runs. */
  #shown: StoryView | null = null;
  /** The picture that was asked for last, unless it has failed. */
  #picture: Picture | undefined;
  /** Where to begin a scene whose picture is still to come. */
  #seekTo: number | undefined;
  #isVisible = true;
  #isDragging = false;
  #listening: ListeningMode | undefined;

  constructor(work: Work, runner: StoryRunner, scenery: Scenery, host: PresentationHost) {
    this.work = work;
    this.#runner = runner;
    this.#scenery = scenery;
    this.#host = host;
    // A missing file may have another name in a newer export.
    const lose = (message: string) => {
      host.onWarning(message);
      void host.renew();
    };
    this.sounds = host.sounds(lose);
    this.screen = host.screen({
      onFilmEnd: () => this.#endFilm(),
      onFailure: (message) => void this.#loseFilm(message),
      onWaiting: (isWaiting) => (scenery.isWaiting = isWaiting),
      onBlocked: () => {
        scenery.needsTap = true;
        this.applyRunning();
      },
      onOutsidePause: (isPaused) => host.onOutsidePause(isPaused),
      onWarning: lose,
    });
  }

  get #themes() {
    return this.work.snapshot.main.themes;
  }

  // ---- From node to node

  /** `isFollowing`: the story has moved on by itself or by the viewer's choice, so a picture that stays may run on. */
  async show(view: StoryView, isFollowing = false): Promise<void> {
    const leaving = this.#shown;
    this.#shown = null;
    this.#seekTo = undefined;
    this.#scenery.view = view;
    this.#scenery.failure = '';
    this.#host.onStage(undefined);
    this.applyRunning();
    if (view.kind === 'ending') {
      this.#shown = view;
      this.#host.onEnter();
      return;
    }
    const picture = pictureOf(view, this.work.snapshot.resources);
    const isSameNode = view.node === leaving?.node;
    const staysOn = isFollowing && isSameNode && view.kind === 'interaction' && this.#staysOn(view, picture);
    // An interaction that decides by itself may lead back into the running film, and no effect may interrupt that.
    const playsOn = staysOn || (isSameNode && view.kind === 'scene' && view.startAt > 0);
    const exit = leaving && leaving.kind !== 'ending' ? effectsOf(leaving.node, this.#themes).exit : undefined;
    if (exit && !playsOn) this.screen.playEffect(exit);
    this.#picture = picture;
    if (picture && !(await (staysOn || this.screen.show(picture)))) return;
    // Rules may lead from question to question for ever. The page would hang if that took no time.
    const isNextQuestion = isFollowing && view.kind === 'interaction' && leaving?.kind === view.kind;
    if (isNextQuestion && this.#scenery.time === 0) await new Promise((resolve) => setTimeout(resolve));
    if (this.#runner.view === view) this.#enter(view, playsOn);
  }

  /**
   * Whether the picture runs on when an exit leads back to its question, as after taking a thing. It starts over with a
   * time limit, and for rules that wait for a moment of the film.
   */
  #staysOn({ node: { interaction } }: InteractionView, picture: Picture | undefined): boolean {
    const rules = interaction.stage?.entities.flatMap(({ receivers }) => receivers) ?? [];
    const isTimed = interaction.timeoutSeconds > 0 || rules.some((rule) => rule.listenSourceType === 'time_video');
    return !isTimed && JSON.stringify(picture) === JSON.stringify(this.#picture);
  }

  /** Starts a node once its picture is on the screen. */
  #enter(view: Exclude<StoryView, { kind: 'ending' }>, playsOn: boolean): void {
    this.#shown = view;
    this.#scenery.time = this.#runner.time;
    this.#scenery.ratio = this.screen.ratio;
    this.#scenery.stage = view.kind === 'interaction' ? this.#stageFor(view) : null;
    if (this.#seekTo !== undefined) this.screen.seek(this.#seekTo);
    this.#seekTo = undefined;
    const { enter, idle } = effectsOf(view.node, this.#themes);
    if (enter && !playsOn) this.screen.playEffect(enter);
    this.screen.holdEffect(idle);
    this.#chooseMusic(view);
    this.applyRunning();
    this.#prepareNext(view);
    this.#host.onEnter();
  }

  #chooseMusic({ node }: StoryView): void {
    this.sounds.enterZone(zoneOf(node));
    this.sounds.setNodeMusic(musicOf(node, this.#themes));
  }

  #prepareNext(view: StoryView): void {
    const { graph, origin } = this.#runner;
    // A picture that can't be loaded ahead is reported when the story needs it.
    this.screen.prepare(nextPictures(view, graph, this.work.snapshot.resources, origin)).catch(() => undefined);
    const next = graph.nextNodes(view.node.id).filter((node) => node.kind === 'interaction');
    for (const { type } of next.flatMap(({ interaction }) => interaction.stage?.entities ?? []))
      if (type === 'pag' || type === 'lottie') loadLibrary(type).catch(() => undefined);
  }

  /** Shows the same moment of the story after an edit of the work. */
  refresh(view: StoryView): void {
    const { resources } = this.work.snapshot;
    const [old, now] = [this.#shown && pictureOf(this.#shown, resources), pictureOf(view, resources)];
    this.#scenery.view = view;
    if (view.kind === 'interaction') this.#scenery.stage?.edit(playedNode(view));
    const isFilm = old?.kind === 'film' && now?.kind === 'film';
    const playsOn = isFilm && old.address === now.address && !now.isLoop && !now.isStill;
    if (playsOn) this.screen.setVolume(now.volume);
    if (!playsOn && view.kind !== 'ending' && JSON.stringify(old) !== JSON.stringify(now)) void this.show(view);
    else {
      this.#shown = view;
      this.#chooseMusic(view);
      this.#prepareNext(view);
    }
  }

  #endFilm(): void {
    const { view } = this.#runner;
    if (!view || view !== this.#shown) return;
    if (view.kind === 'interaction') this.#scenery.stage?.filmStartsOver();
    this.#runner.mediaEnded();
  }

  /**
   * Handles a film that can't be played. An interaction goes on without that film; a scene stops with an error.
   */
  async #loseFilm(message: string): Promise<void> {
    const { view } = this.#runner;
    this.#picture = undefined;
    if ((await this.#host.renew()) || view !== this.#runner.view) return;
    if (view?.kind === 'interaction') {
      this.#host.onWarning(`互动「${view.node.interaction.label}」的背景视频无法播放：${message}`);
      if (this.#runner.loseBackground()) void this.show(this.#runner.view!);
    } else if (view?.kind === 'scene') {
      this.#runner.fail(say('film.failed', { scene: view.node.scene.label, reason: message }));
      this.applyRunning();
    }
  }

  clear(): void {
    this.#shown = null;
    this.screen.clear();
    this.sounds.clear();
    this.#scenery.view = null;
    this.#scenery.stage = null;
  }

  // ---- The stage of an interaction

  #stageFor(view: InteractionView): InteractionRun {
    const { node, background } = view;
    const runner = this.#runner;
    const key = runner.execution!.nodeExecutionId;
    const { stage } = this.#scenery;
    if (stage?.key === key) {
      // The same run goes on when only the picture behind the stage has changed.
      this.#host.onStage(stage.mounted);
      return stage;
    }
    return new InteractionRun(
      key,
      playedNode(view),
      runner.variables,
      this.#stageHost(background.kind, node.interaction.timeoutSeconds > 0),
      (mounted) => {
        runner.attachStage(mounted);
        this.#host.onStage(mounted);
      },
    );
  }

  #stageHost(background: InteractionView['background']['kind'], hasTimeout: boolean): StageHostOptions {
    const host = this.#host;
    const runner = this.#runner;
    const key = runner.execution?.nodeExecutionId;
    // With a time limit, stickers over the interaction's own film follow the interaction's time, which doesn't start
    // over.
    const followsFilm = background === 'slice' || (background === 'video' && !hasTimeout);
    return {
      gameClock: { onTick: (listener) => this.#listenToClock(listener) },
      ...(!followsFilm && { timeWindowClock: 'elapsed' }),
      // One click can set off two exits. The second one must not answer the next question.
      onOutputTriggered: (outputId) => runner.execution?.nodeExecutionId === key && host.onExit(outputId),
      onVariableMutation: (name, value) => {
        runner.setVariable(name, value);
        // The story may have clamped the value to the variable's limits, so the stage is told what it became.
        this.#scenery.stage?.tellVariables(runner.variables);
      },
      onSystemAction: (action, target) => host.onSystemAction(action, target?.targetChapterIndex),
      onPluginAction: (pluginId, actionId) => host.onPluginAction(pluginId, actionId),
      onPlayAudio: (assetId) => this.sounds.playOnce(assetId),
      onToast: (notice, kind) => kind === 'info' && host.onMessage(say('play.closed_choice', { notice })),
      onStateChange: () => host.onStageChange(),
      onLog: (level, message) => level === 'warn' && host.onWarning(message),
    };
  }

  /** Freezes the stage that the story leaves. It goes with the next picture, or after `FAREWELL_MS`. */
  leaveStage(): void {
    const { stage } = this.#scenery;
    if (!stage) return;
    stage.freeze();
    setTimeout(() => {
      if (this.#scenery.stage === stage) this.#scenery.stage = null;
    }, FAREWELL_MS);
  }

  // ---- Time

  #listenToClock(listener: (reading: { active: boolean }) => void): () => void {
    this.#clockListeners.add(listener);
    return () => this.#clockListeners.delete(listener);
  }

  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    this.applyRunning();
  }

  listen(mode: ListeningMode | undefined): void {
    if (mode === this.#listening) return;
    this.#listening = mode;
    const shown = this.#shown;
    if (shown?.kind === 'interaction') {
      const { idle, listening = idle } = effectsOf(shown.node, this.#themes);
      this.screen.holdEffect(mode ? listening : idle);
    }
    this.applyRunning();
  }

  get #isRunning(): boolean {
    const isHeld = this.#scenery.needsTap || this.#isDragging || this.#listening === 'freeze';
    return this.#runner.isRunning && this.#isVisible && !isHeld;
  }

  /** Film, sound and stage run or stand still with the story. */
  applyRunning(): void {
    const isRunning = this.#isRunning;
    const { stage } = this.#scenery;
    this.screen.setRunning(isRunning);
    this.sounds.setRunning(isRunning);
    // The sticker that is held to speak must still react to its release.
    const isHeard = this.#listening === 'freeze' && this.#runner.isRunning;
    stage?.setRunning((isRunning || isHeard) && !stage.state.isFrozen);
    for (const tell of this.#clockListeners) tell({ active: isRunning });
  }

  moveTo(seconds: number): void {
    const { view } = this.#runner;
    this.#scenery.time = seconds;
    if (view !== this.#shown) this.#seekTo = seconds;
    else if (view?.kind === 'scene') this.screen.seek(seconds);
    else this.#scenery.stage?.seek(seconds);
  }

  /** While the viewer drags the progress bar, the picture follows and the story waits. */
  drag(seconds: number | undefined): void {
    this.#isDragging = seconds !== undefined;
    this.applyRunning();
    if (seconds === undefined) return;
    this.#scenery.time = seconds;
    this.screen.seek(seconds);
  }

  /** Called with each frame of the page, and the seconds since the last one. */
  frame(passed: number): void {
    const [runner, screen, scenery, view] = [this.#runner, this.screen, this.#scenery, this.#shown];
    if (!view || view !== runner.view || !this.#isRunning) return;
    screen.frame();
    if (view.kind === 'scene' && view.node.scene.videoAssetId) {
      if (screen.length !== undefined) runner.course?.setMediaLength(screen.length);
      runner.mediaTime(screen.time);
    } else runner.tick(view.kind === 'scene' ? passed * scenery.rate : passed);
    if (runner.view !== view) return;
    if (view.kind === 'interaction') this.#tellStage(view);
    this.sounds.frame(passed, this.#untilZoneEnds(view));
    scenery.countdown = runner.countdown;
    scenery.time = runner.time;
  }

  #tellStage({ node, background }: InteractionView): void {
    const { countdown, time } = this.#runner;
    const filmStart = background.kind === 'slice' ? background.start : 0;
    const hasFilm = background.kind === 'slice' || background.kind === 'video';
    const filmTime = hasFilm ? Math.max(0, this.screen.time - filmStart) : undefined;
    if (background.kind === 'video') this.#runner.filmTime = filmTime;
    this.#scenery.stage?.frame({ elapsed: time, filmTime, countdown });
    const { urgency } = effectsOf(node, this.#themes);
    if (this.#listening) return;
    if (urgency && countdown !== undefined && countdown <= node.interaction.timeoutSeconds * URGENT_PART) {
      this.screen.holdEffect(urgency);
    }
  }

  /** The film's seconds until another music begins, if that moment is known in advance. */
  #untilZoneEnds({ node }: StoryView): number | undefined {
    const { course, graph, origin, pendingExit, time } = this.#runner;
    // A choice that waits for the interaction's film is taken when the film ends. Without a connection it leads back.
    const turn =
      node.kind === 'interaction' && pendingExit !== undefined
        ? {
            at: this.screen.length ?? Infinity,
            connection: graph.exitConnection(node, pendingExit) ?? { target: origin?.sceneId ?? '' },
          }
        : course?.nextTurn;
    const target = turn?.connection && graph.find(turn.connection.target);
    if (!turn || !target || isSameZone(target, node)) return undefined;
    return Math.max(0, turn.at - (node.kind === 'scene' ? time : this.screen.time));
  }
}
