/*
 * Plays one work at a time for the studio: messages from the link become calls on the current
 * PlaySession, and that session's events go back as messages. INIT_STORY either edits the running
 * session or replaces it, and the other playback commands do nothing to a session that isn't
 * there. The host built for each session leads its events to #tell, which turns them into messages
 * marked with the latest session ID. Variables are sent when they differ from those last told, and
 * before the node change that follows them.
 */
import {
  type ClickRefusal,
  type InitStoryCommand,
  PLAYER_BRIDGE_SOURCE,
  type PlayerRuntimeState,
  type SimulatorCommand,
  type SimulatorEvent,
  type SimulatorRequest,
  STUDIO_BRIDGE_SOURCE,
  STUDIO_BRIDGE_VERSION,
  STUDIO_PLAYER_REQUEST_CAPABILITIES,
  WORK_CHANGES,
  WorkReceiver,
} from '#core';
import { setLocalPathResolver, type VariableValue } from '#schema';
import { warnAboutExtensions } from '../extensions/warnings.ts';
import { projectFiles } from '../host/assetAddresses.ts';
import { Saves } from '../host/saves.ts';
import { describeWork, prepareWork } from '../host/work.ts';
import type { StudioVoice, StudioVoiceMessage } from '../play/listening.ts';
import { PlaySession, type SessionEvent, type SessionHost } from '../play/playSession.ts';
import type { Message, StudioLink } from './studioLink.ts';

/**
 * The bridge supplies onEvent itself, in #host, so the page must not expect to see session events.
 */
export interface SimulatorPage extends Omit<SessionHost, 'onEvent'> {
  onSession(session: PlaySession | null): void;
  onDebugProgressBar(isOn: boolean): void;
}

/**
 * A request carries an ID that its REQUEST_RESULT repeats, so the studio can match the two.
 */
type Incoming = (SimulatorCommand & { sessionId: string }) | (SimulatorRequest & { requestId: string });

/** Lets the studio's device simulator play a work on this page. */
export class SimulatorBridge {
  readonly #studio: StudioLink;
  readonly #page: SimulatorPage;
  readonly #voiceListeners = new Set<(message: StudioVoiceMessage) => void>();
  #session: PlaySession | null = null;
  #sessionId = '';
  readonly #work = new WorkReceiver();
  #autoTour = false;
  /**
   * The variables as last sent. Emptying this makes the next comparison count every defined
   * variable as changed.
   */
  #toldVariables: Record<string, VariableValue> = {};
  #willTellVariables = false;

  constructor(studio: StudioLink, page: SimulatorPage) {
    this.#studio = studio;
    this.#page = page;
    studio.listen((message) => {
      const { source, version } = message;
      if (source === STUDIO_BRIDGE_SOURCE && version === STUDIO_BRIDGE_VERSION) this.#receive(message as Incoming);
    });
    // Sent after the listener is in place, so that a quick INIT_STORY isn't missed.
    this.#askForWork();
  }

  #askForWork(): void {
    this.#send({ type: 'BRIDGE_READY', capabilities: [...STUDIO_PLAYER_REQUEST_CAPABILITIES, WORK_CHANGES] });
  }

  #post(message: Message): void {
    // The message is spread last, so it must not have a source or version of its own.
    this.#studio.post({ source: PLAYER_BRIDGE_SOURCE, version: STUDIO_BRIDGE_VERSION, ...message });
  }

  #send(event: SimulatorEvent): void {
    this.#post({ ...event, ...(event.type !== 'BRIDGE_READY' && { sessionId: this.#sessionId }) });
  }

  #receive(message: Incoming): void {
    const session = this.#session;
    switch (message.type) {
      case 'INIT_STORY':
        // Set before the work is taken, so that an ERROR from opening it already carries the new
        // ID.
        this.#sessionId = message.sessionId;
        return this.#takeWork(message);
      case 'CLEAR_SAVES':
        return Saves.clear(message.bundleId, this.#page.storage);
      case 'TEARDOWN':
        return this.#end();
      case 'SET_AUTO_TOUR':
        // Kept here too because #tell reads it at 'ready' to decide whether the session begins at
        // once.
        this.#autoTour = message.enabled;
        if (session) session.runner.autoTour = message.enabled;
        return;
      case 'SET_DEBUG_PROGRESS_BAR':
        return this.#page.onDebugProgressBar(message.enabled);
      case 'GET_RUNTIME_STATE':
        return this.#post({ type: 'REQUEST_RESULT', requestId: message.requestId, state: this.#describeState() });
      case 'CLICK_STAGE_ENTITY': {
        // Only null and undefined become NOT_READY, so a successful click has to return another
        // falsy value. Without a session or a stage, the answer is clicked: false with NOT_READY.
        const reason: ClickRefusal = session?.stageOnScreen?.click(message.entityId) ?? 'NOT_READY';
        return this.#post({ type: 'REQUEST_RESULT', requestId: message.requestId, clicked: !reason, reason });
      }
      case 'PLAY':
        return session?.play();
      case 'PAUSE':
        return session?.pause();
      case 'RESTART':
        return session?.moves.restart();
      case 'SEEK':
        return session?.seek(message.seconds);
      case 'JUMP_TO_SCENE':
        if (session && !session.moves.jump(message.sceneId)) console.warn(`找不到节点：${message.sceneId}`);
        // The command comes from the studio, so it passes a lock.
        return session?.passLock();
      case 'SELECT_OPTION':
        if (session?.runner.view?.kind === 'interaction') session.takeExit(message.optionId, 'option');
        else console.warn('现在没有可以选择的互动');
        return session?.passLock();
      case 'TOGGLE_STAR_CHART':
        return session?.pages.toggleStarMap();
      case 'SET_PREFERRED_MICROPHONE':
        if (session) session.recorder.deviceId = message.deviceId;
        return;
      case 'RESOLVE_VOICE_INTENT':
      case 'SET_VOICE_AUDIO_LEVELS':
        for (const tell of this.#voiceListeners) tell(message);
    }
  }

  #takeWork(message: InitStoryCommand): void {
    const snapshot = this.#work.take(message);
    // Nothing but the session ID has changed at this point, so a running session plays on until
    // the studio sends the work again.
    if (!snapshot) return this.#askForWork();
    const { initialSceneId, clearSaves, autoTour, projectRoot } = message;
    this.#autoTour = autoTour;
    this.#page.onDebugProgressBar(message.debugProgressBar);
    const before = this.#session;
    // An edit keeps the viewer's place. Clearing saves or naming a start scene needs a new
    // session: with initialSceneId 's3', even the same work starts afresh at 's3'.
    const goesOn = before && !clearSaves && !initialSceneId;
    if (before) before.runner.autoTour = autoTour;
    setLocalPathResolver(projectFiles(projectRoot));
    try {
      const work = (message.changes ? describeWork : prepareWork)(snapshot, 'studio-preview');
      warnAboutExtensions(work);
      // The scope is also the bundleId that the studio gets, so a different scope means another
      // work and a new session.
      if (goesOn && before.work.scope === work.scope) {
        before.edit(work);
        // A session that isn't playing yet reports itself once it is ready.
        if (before.scenery.phase === 'playing') this.#tellPlace(before);
        return;
      }
      // Reached only once the new work is prepared. If preparing throws, the earlier session stays
      // and the studio gets an ERROR.
      this.#end();
      this.#begin(new PlaySession(work, this.#host(), { autoTour, startNodeId: initialSceneId }));
      this.#session!.recorder.deviceId = message.preferredMicrophoneId;
    } catch (error) {
      this.#send({ type: 'ERROR', message: `作品无法打开：${(error as Error).message}` });
    }
  }

  /**
   * The spread copies own properties only, so a page whose methods sit on a class prototype would
   * lose them here.
   */
  #host(): SessionHost {
    const studioVoice: StudioVoice = {
      send: (action) => this.#send({ type: 'VOICE_ACTION', action }),
      listen: (listener) => {
        this.#voiceListeners.add(listener);
        return () => this.#voiceListeners.delete(listener);
      },
    };
    return { ...this.#page, studioVoice, onEvent: (event) => this.#tell(event) };
  }

  /**
   * The field is set before loading starts, because #tell drops events while there is no session.
   * The caller must have disposed of the earlier session.
   */
  #begin(session: PlaySession): void {
    this.#session = session;
    this.#page.onSession(session);
    void session.load();
  }

  #end(): void {
    this.#session?.dispose();
    this.#session = null;
    this.#page.onSession(null);
  }

  #tell(event: SessionEvent): void {
    const session = this.#session;
    if (!session) return;
    switch (event.type) {
      case 'ready':
        // At STORY_READY the studio resets the variables that it shows, so all of them are sent again.
        this.#toldVariables = {};
        this.#send({ type: 'STORY_READY', bundleId: session.work.scope });
        // Beginning comes after STORY_READY, so the studio hears of the story before its first
        // scene.
        if (this.#autoTour || session.startsAtOnce) session.begin();
        return;
      case 'scene':
        // This sends changes that are already waiting, ahead of the scene message. The later call
        // gathers those that come with the new scene.
        this.#tellVariables();
        this.#send({ type: 'SCENE_CHANGE', sceneId: event.sceneId });
        return this.#tellVariablesSoon();
      case 'interaction':
        this.#tellVariables();
        return this.#send({ type: 'INTERACTION_CHANGE', interactionId: event.interactionId });
      case 'variables':
      case 'stage':
        return this.#tellVariablesSoon();
      case 'ended':
        this.#tellVariables();
        return this.#send({ type: 'ENDED', outcome: event.outcome });
      case 'saved':
        return this.#send({ type: 'SAVE_SYNC', bundleId: session.work.scope, slotsRaw: event.text });
      case 'left':
        this.#send({ type: 'BACK' });
        session.dispose();
        // The same work starts over in a new session. The page gets it directly, without the null
        // that #end would pass in between.
        return this.#begin(new PlaySession(session.work, this.#host()));
      case 'warning':
        return console.warn(event.message);
      case 'error':
      case 'extension-failure':
        return this.#send({ type: 'ERROR', message: event.message });
      case 'locked':
        return console.info(`「${session.runner.lock?.label}」需要解锁，故事停在这里`);
      case 'seek':
      case 'checkpoint':
    }
  }

  /**
   * Reports where an edited session stands, since it goes on playing without a new 'ready' event.
   */
  #tellPlace(session: PlaySession): void {
    this.#send({ type: 'STORY_READY', bundleId: session.work.scope });
    const { view, origin } = session.runner;
    if (!view) return;
    const interactionId = view.kind === 'interaction' ? view.node.id : '';
    // For an interaction 'i1' entered from scene 's1', this sends 's1' and then 'i1'. For a plain
    // scene 's2', it sends 's2' and then an empty interaction ID.
    this.#send({ type: 'SCENE_CHANGE', sceneId: interactionId ? (origin?.sceneId ?? '') : view.node.id });
    this.#send({ type: 'INTERACTION_CHANGE', interactionId });
    this.#toldVariables = {};
    this.#tellVariables(true);
  }

  /** Sends changes that happen together as one message. */
  #tellVariablesSoon(): void {
    // Three events in one turn queue one microtask. If #tellVariables runs before it, the flag is
    // cleared and the microtask sends nothing.
    if (this.#willTellVariables) return;
    this.#willTellVariables = true;
    queueMicrotask(() => this.#tellVariables());
  }

  /**
   * Sends all variables if one has changed. A new node is reported after them, which keeps the studio's log in order.
   */
  #tellVariables(isAsked = this.#willTellVariables): void {
    this.#willTellVariables = false;
    const session = this.#session;
    if (!isAsked || !session) return;
    const { variables } = session;
    // Names from both sides are compared, so a removed variable counts as a change: told {a: 1, b:
    // 2} and now {a: 1} differ at b.
    const names = Object.keys({ ...variables, ...this.#toldVariables });
    if (names.every((name) => variables[name] === this.#toldVariables[name])) return;
    // Keeps the object itself, so finding the next change depends on the session giving out a new
    // object instead of altering this one.
    this.#toldVariables = variables;
    this.#send({ type: 'VARIABLES_CHANGE', variables });
  }

  /**
   * Reads the state at the moment of the request, so variables may be newer here than in the last
   * VARIABLES_CHANGE. An interaction is reported together with the scene that led to it.
   */
  #describeState(): PlayerRuntimeState | Record<string, never> {
    const session = this.#session;
    if (!session) return {};
    const { runner, scenery, screen, variables } = session;
    const { view } = runner;
    const isInteraction = view?.kind === 'interaction';
    return {
      phase: scenery.phase,
      playbackState: scenery.phase === 'loading' || scenery.phase === 'package' ? 'loading' : runner.playbackState,
      chapterIndex: view?.node.chapterIndex ?? 0,
      sceneId: isInteraction ? (runner.origin?.sceneId ?? '') : (view?.node.id ?? ''),
      interactionId: isInteraction ? view.node.id : '',
      time: runner.time,
      duration: screen.length ?? 0,
      paused: runner.isPaused,
      ending: view?.kind === 'ending' ? view.outcome : null,
      options: runner.options,
      buttons: session.stageOnScreen?.buttons ?? [],
      entered: runner.execution?.executionRevision ?? 0,
      variables,
    };
  }
}
