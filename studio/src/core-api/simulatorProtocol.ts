/*
 * Carries the conversation between the studio and the player page in an iframe, over
 * `postMessage`. Outgoing messages are either commands, which get no answer, or requests, which
 * carry an id of their own and whose promise settles with the matching reply or a timeout.
 * Incoming messages are checked and then settle a waiting request or go to the handlers. A frame
 * must be attached before anything can be sent or received, and BRIDGE_READY from the player
 * starts the exchange afresh. After `destroy`, nothing more is posted and open requests are
 * rejected.
 */
import {
  PLAYER_BRIDGE_SOURCE,
  PLAYER_CONSOLE_SOURCE,
  type PlayerConsoleMessage,
  type PlayerRuntimeState,
  type SimulatorCommand,
  type SimulatorEvent,
  type SimulatorRequest,
  type StorySettings,
  STUDIO_BRIDGE_SOURCE,
  STUDIO_BRIDGE_VERSION,
  STUDIO_PLAYER_REQUEST_CAPABILITIES,
  type StudioVoiceAction,
  type StudioVoiceToken,
  WorkSender,
} from '#core';
import type { PloqSnapshot, VariableValue } from '#schema';

/**
 * An event whose handler isn't set is dropped, not kept for later.
 */
export interface StoryHandlers {
  /** The player asks for the whole work. */
  onBridgeReady?: () => void;
  onStoryReady?: (bundleId: string) => void;
  onSceneChange?: (sceneId: string) => void;
  /** Empty when no interaction is shown. */
  onInteractionChange?: (interactionId: string) => void;
  onVariablesChange?: (variables: Record<string, VariableValue>) => void;
  onVoiceAction?: (action: StudioVoiceAction) => void;
  /**
   * The slots are handed on as the string that arrived; nothing here parses them.
   */
  onSaveSync?: (bundleId: string, slotsRaw: string) => void;
  onBack?: () => void;
  onEnded?: (outcome: 'completion' | 'failure') => void;
  onError?: (message: string) => void;
}

/**
 * The player's whole message, envelope fields included, since `#receive` resolves with it
 * unchanged.
 */
type Reply = Record<string, unknown>;

interface PendingRequest {
  resolve: (reply: Reply) => void;
  reject: (error: Error) => void;
}

const REQUEST_TIMEOUT_MS = 8000;

/**
 * Joins the time in base 36 with up to six random characters, so that ids made in the same
 * millisecond still differ in practice.
 */
const newId = (prefix: string) => `${prefix}_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`;

/** Exchanges messages with the player page in the simulator's frame. */
export class StoryBridgeDriver {
  readonly #sessionId = newId('session');
  readonly #requests = new Map<string, PendingRequest>();
  #handlers: StoryHandlers;
  /**
   * While this is null, messages are dropped, not queued.
   */
  #frame: HTMLIFrameElement | null = null;
  /**
   * Used in both directions: as the target when posting, and, unless it is `*`, as the origin that
   * incoming messages must have.
   */
  #targetOrigin = '*';
  /**
   * Empty until the player's BRIDGE_READY, so requests that need an announced capability are
   * rejected before then.
   */
  #capabilities: readonly string[] = [];
  readonly #work = new WorkSender();
  #isDestroyed = false;

  constructor(handlers: StoryHandlers = {}) {
    this.#handlers = handlers;
    // The window keeps this listener, and with it the driver, until `destroy` removes it.
    window.addEventListener('message', this.#receive);
  }

  /**
   * Call this before the page announces itself: `#receive` ignores messages from a window other
   * than the attached frame's, so an earlier BRIDGE_READY would be lost.
   */
  attach(frame: HTMLIFrameElement | null, targetOrigin = '*'): void {
    this.#frame = frame;
    this.#targetOrigin = targetOrigin;
  }

  getSessionId = (): string => this.#sessionId;

  /**
   * Merges, so handlers that aren't passed stay as they were.
   */
  setHandlers(handlers: StoryHandlers): void {
    this.#handlers = { ...this.#handlers, ...handlers };
  }

  /**
   * These commands return at once and report neither arrival nor effect. A caller that needs the
   * outcome has to ask with `getRuntimeState` afterwards.
   */
  setPreferredMicrophone = (deviceId: string) => this.postCommand({ type: 'SET_PREFERRED_MICROPHONE', deviceId });
  setDebugProgressBar = (enabled: boolean) => this.postCommand({ type: 'SET_DEBUG_PROGRESS_BAR', enabled });
  setAutoTour = (enabled: boolean) => this.postCommand({ type: 'SET_AUTO_TOUR', enabled });
  selectOption = (optionId: string) => this.postCommand({ type: 'SELECT_OPTION', optionId });
  clearSaves = (bundleId: string) => this.postCommand({ type: 'CLEAR_SAVES', bundleId });
  resolveVoiceIntent = (optionId: string, text: string, token: StudioVoiceToken) =>
    this.postCommand({ type: 'RESOLVE_VOICE_INTENT', optionId, text, token });
  setVoiceAudioLevels = (levels: readonly number[]) =>
    this.postCommand({ type: 'SET_VOICE_AUDIO_LEVELS', levels: [...levels] });
  play = () => this.postCommand({ type: 'PLAY' });
  pause = () => this.postCommand({ type: 'PAUSE' });
  restart = () => this.postCommand({ type: 'RESTART' });
  toggleStarChart = () => this.postCommand({ type: 'TOGGLE_STAR_CHART' });
  jumpToScene = (sceneId: string) => this.postCommand({ type: 'JUMP_TO_SCENE', sceneId });
  seek = (seconds: number) => this.postCommand({ type: 'SEEK', seconds });
  teardown = () => this.postCommand({ type: 'TEARDOWN' });

  initStory(snapshot: PloqSnapshot, settings: StorySettings): void {
    this.postCommand({ type: 'INIT_STORY', ...this.#work.next(snapshot), ...settings });
  }

  getRuntimeState(timeoutMs?: number): Promise<{ state?: Partial<PlayerRuntimeState> }> {
    return this.request({ type: 'GET_RUNTIME_STATE' }, timeoutMs);
  }

  clickStageEntity(entityId: string, timeoutMs?: number): Promise<{ clicked?: boolean; reason?: string }> {
    return this.request({ type: 'CLICK_STAGE_ENTITY', entityId }, timeoutMs);
  }

  /**
   * The session id goes with each command; the player's events must bring it back to reach the
   * handlers.
   */
  postCommand(command: SimulatorCommand): void {
    this.#post({ ...command, sessionId: this.#sessionId });
  }

  /**
   * Failures come as rejections whose message starts with a code, such as
   * SIMULATOR_REQUEST_TIMEOUT.
   */
  request(command: SimulatorRequest, timeoutMs = REQUEST_TIMEOUT_MS): Promise<Reply> {
    const { type } = command;
    const needsSupport = (STUDIO_PLAYER_REQUEST_CAPABILITIES as readonly string[]).includes(type);
    // Only the listed types need the player's announcement. Rejecting here gives the real cause at
    // once instead of a timeout later.
    if (needsSupport && !this.#capabilities.includes(type)) {
      const advice = '请重新构建播放器并重启 Studio（npm run build:player）';
      const text = `播放器模块不支持 ${type}（运行中的播放器 bundle 过旧）。${advice}，再重试`;
      return Promise.reject(new Error(`SIMULATOR_PLAYER_OUTDATED: ${text}`));
    }
    const requestId = newId('req');
    return new Promise<Reply>((resolve, reject) => {
      const timer = setTimeout(() => {
        const text = `${type} 未在 ${timeoutMs}ms 内应答（试玩未就绪或播放器未挂载）`;
        // Taking the request out of the map means that a reply arriving after the timeout finds
        // nothing left to settle.
        this.#settle(requestId)?.reject(new Error(`SIMULATOR_REQUEST_TIMEOUT: ${text}`));
      }, timeoutMs);
      const stopWaiting = () => clearTimeout(timer);
      // Registered before the message is posted, so a reply can't miss it. Both functions stop the
      // timer first. If the message can't be sent, nothing rejects here, and the timer ends the
      // wait.
      this.#requests.set(requestId, {
        resolve: (reply) => (stopWaiting(), resolve(reply)),
        reject: (error) => (stopWaiting(), reject(error)),
      });
      this.#post({ ...command, requestId });
    });
  }

  destroy(): void {
    // Has to come before the flag is set, because `#post` drops messages once the driver is
    // destroyed.
    this.teardown();
    this.#isDestroyed = true;
    for (const requestId of this.#requests.keys()) {
      this.#settle(requestId)?.reject(new Error('SIMULATOR_BRIDGE_DESTROYED: 试玩会话已销毁'));
    }
    window.removeEventListener('message', this.#receive);
    this.#frame = null;
  }

  /** Removes a waiting request and gives it, so that it is settled only once. */
  #settle(requestId: string): PendingRequest | undefined {
    const request = this.#requests.get(requestId);
    this.#requests.delete(requestId);
    return request;
  }

  /**
   * Without a frame the message vanishes silently. An error from `postMessage`, as for a value
   * that can't be cloned, is logged and not thrown to the caller.
   */
  #post(message: Record<string, unknown>): void {
    if (this.#isDestroyed) return;
    const envelope = { source: STUDIO_BRIDGE_SOURCE, version: STUDIO_BRIDGE_VERSION, ...message };
    try {
      this.#frame?.contentWindow?.postMessage(envelope, this.#targetOrigin);
    } catch (error) {
      console.error('试玩指令未能送达播放器', error);
    }
  }

  /**
   * An arrow function in a field keeps `this`, and gives `destroy` the same function to remove
   * that the constructor added.
   */
  readonly #receive = ({ data, source, origin }: MessageEvent): void => {
    if (typeof data !== 'object' || data === null) return;
    const message = data as Record<string, unknown>;
    if (message.source === PLAYER_CONSOLE_SOURCE) return relayConsole(message as unknown as PlayerConsoleMessage);
    if (message.source !== PLAYER_BRIDGE_SOURCE || message.version !== STUDIO_BRIDGE_VERSION) return;
    // The test for a missing source matters: a null source would otherwise equal the null
    // `contentWindow` of a frame that has left the page.
    if (!source || source !== this.#frame?.contentWindow) return;
    if (this.#targetOrigin !== '*' && origin !== this.#targetOrigin) return;

    // Replies are matched by request id alone, before the session check, so they needn't carry the
    // session id.
    const request = typeof message.requestId === 'string' ? this.#settle(message.requestId) : undefined;
    if (request) return request.resolve(message);
    // BRIDGE_READY is let through without the session id, because a page that has just loaded
    // hasn't yet received a command carrying it.
    const isOurs = message.type === 'BRIDGE_READY' || message.sessionId === this.#sessionId;
    if (isOurs) this.#dispatch(message as unknown as SimulatorEvent);
  };

  #dispatch(event: SimulatorEvent): void {
    const handlers = this.#handlers;
    switch (event.type) {
      case 'BRIDGE_READY':
        // Both resets come before the handler runs, so `onBridgeReady` can call `initStory` or
        // send requests straight away.
        this.#work.startAnew(event);
        this.#capabilities = Array.isArray(event.capabilities) ? event.capabilities : [];
        return handlers.onBridgeReady?.();
      case 'STORY_READY':
        return handlers.onStoryReady?.(event.bundleId);
      case 'SCENE_CHANGE':
        return handlers.onSceneChange?.(event.sceneId);
      case 'INTERACTION_CHANGE':
        return handlers.onInteractionChange?.(event.interactionId);
      case 'VARIABLES_CHANGE':
        return handlers.onVariablesChange?.(event.variables);
      case 'VOICE_ACTION':
        return handlers.onVoiceAction?.(event.action);
      case 'SAVE_SYNC':
        return handlers.onSaveSync?.(event.bundleId, event.slotsRaw);
      case 'BACK':
        return handlers.onBack?.();
      case 'ENDED':
        return handlers.onEnded?.(event.outcome);
      case 'ERROR':
        return handlers.onError?.(event.message);
    }
  }
}

const BADGES = {
  log: 'background:#3b82f6;color:#fff',
  info: 'background:#06b6d4;color:#fff',
  warn: 'background:#f59e0b;color:#1c1917',
  error: 'background:#ef4444;color:#fff',
  debug: 'background:#8b5cf6;color:#fff',
};

/** Repeats the player's console messages in the studio's own console. */
function relayConsole({ level, args }: PlayerConsoleMessage): void {
  // The level arrives in a message, so it is checked before it picks a console method. `hasOwn`
  // also refuses inherited names such as `toString`; anything unknown is shown as `log`.
  const shown = Object.hasOwn(BADGES, level) ? level : 'log';
  const values: unknown[] = Array.isArray(args) ? args : [args];
  // `%c` uses up the second argument as the style of the badge. The values follow as separate
  // arguments, so objects can still be inspected.
  console[shown]('%cPlayer', `${BADGES[shown]};padding:0 4px;border-radius:3px`, ...values);
}
