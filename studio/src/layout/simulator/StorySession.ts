/*
 * Runs one play-through of the open work between the studio and the player's page. The bridge's
 * events drive it: a loaded page is sent the story, a ready story receives the settings, and
 * scenes, interactions and variables then update the session's record, the log and the runtime
 * state. Edits come in through update and are sent after a short wait. A single timer carries the
 * automatic tour, and a module variable lets the next session go on with a story that was left
 * running.
 */
import { createInitialVars, getUnifiedInteractionOptions, isOptionEnabled } from '#core';
import { type PloqRuntimeExtension, type PloqSnapshot, type VariableValue, withoutSources } from '#schema';
import { pushSimulatorEvent } from '#studio/core-api/simulatorControls.ts';
import { StoryBridgeDriver } from '#studio/core-api/simulatorProtocol.ts';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import { clearRuntimeState, setRuntimeState } from '#studio/registries/signals/runtimeState.ts';
import { consumeSandboxStartScene } from '#studio/registries/signals/simulator.ts';
import { isCloudDraft, remoteAddressOf } from '#studio/state/downloads/cloudDrafts.ts';
import { remapAssetReferences } from '#studio/state/export/assetReferences.ts';
import { consumeSandboxSaveClear, saveScopeOf } from './sandboxSaves.ts';
import {
  describeChangeReason,
  describeSceneChange,
  diffVariables,
  formatVariableChangeLines,
  interactionLabel,
} from './sessionLog.ts';
import { SimulatorVoiceSession } from './voice/SimulatorVoiceSession.ts';

/**
 * The snapshot is compared by identity, so an edit has to arrive as a new object; a change made in
 * place would not be sent.
 */
export interface StorySessionInput {
  snapshot: PloqSnapshot;
  projectRoot: string | null;
  debugProgressBar: boolean;
  autoTour: boolean;
  selectedMicrophoneId: string;
}

/** Edits wait this long, so that typing doesn't send a whole chapter with every letter. */
const SEND_DELAY_MS = 300;
/** How long the last step of the story counts as the reason for a changed variable. */
const REASON_LIFETIME_MS = 5000;
/**
 * Each wait starts with the event it is named after and ends with a choice or, after an ending, a
 * restart.
 */
const TOUR_DELAYS_MS = { storyReady: 1500, interaction: 3000, switchedOn: 1000, ending: 3000 };

/** The work whose story was running when the last session ended, and the digests of its extensions then. */
let leftRunning: { scope: string; code: string } | undefined;

/**
 * Digests 'a' and 'b' give 'a,b', so a changed, added, removed or moved extension counts as
 * different code.
 */
const extensionCodeOf = ({ runtimeExtensions = [] }: PloqSnapshot) =>
  runtimeExtensions.map(({ digest }) => digest).join();

/** One session of the simulator, which plays the open work and follows every edit. */
export class StorySession {
  readonly bridge: StoryBridgeDriver;
  readonly #voice: SimulatorVoiceSession;
  readonly #onReady: () => void;
  #input: StorySessionInput;
  /**
   * Stays true once the page has first reported. Until then edits are only stored.
   */
  #isPageReady = false;
  /**
   * Also stays true when the page loads again, so onReady is called once per session.
   */
  #isStoryReady = false;
  /**
   * Set by any scene or opened interaction, and unset by an ending.
   */
  #isRunning = false;
  /** Whether the page was loaded again in the middle of the story, for instance for another language. */
  #wasInterrupted = false;
  #sendTimer: ReturnType<typeof setTimeout> | undefined;
  #tourTimer: ReturnType<typeof setTimeout> | undefined;

  #interactionId = '';
  #sceneId: string | null = null;
  /**
   * In the order of their first visit, without the scenes that were reached by going back.
   */
  #visitedSceneIds: string[] = [];
  /** As the player has reported them; the work's first ones until then. */
  #variables: Record<string, VariableValue> = {};
  #reason = { text: '', markedAt: 0 };

  constructor(input: StorySessionInput, onReady: () => void) {
    this.#input = input;
    this.#onReady = onReady;
    // The handlers use the voice session, which is created only afterwards. That works because
    // they read the field when a message arrives.
    this.bridge = new StoryBridgeDriver({
      onBridgeReady: () => this.#greetPage(),
      onStoryReady: (bundleId) => this.#beginStory(bundleId),
      onSceneChange: (sceneId) => this.#enterScene(sceneId),
      onInteractionChange: (interactionId) => this.#enterInteraction(interactionId),
      onVariablesChange: (variables) => this.#takeVariables(variables),
      onVoiceAction: (action) => void this.#voice.handleVoiceAction(action),
      onEnded: (outcome) => this.#end(outcome),
      onError: (message) => {
        pushLog('error', translate('play_log.play_player_failed', '[试玩] 播放器异常：{message}', { message }));
        pushSimulatorEvent({ type: 'error', detail: { message } });
      },
    });
    // A function and not a fixed object, so the voice session sees the input, interaction and
    // variables of the moment.
    this.#voice = new SimulatorVoiceSession(this.bridge, () => ({
      ...this.#input,
      interactionId: this.#interactionId,
      variables: this.#variables,
    }));
  }

  /**
   * An arrow function, so it keeps its session when it is handed over on its own, as the player's
   * frame does.
   */
  isReady = (): boolean => this.#isStoryReady;

  update(input: StorySessionInput): void {
    const before = this.#input;
    this.#input = input;
    if (this.#isPageReady && (before.snapshot !== input.snapshot || before.projectRoot !== input.projectRoot)) {
      // A waiting timer is kept, not restarted. Edits at 0, 100 and 290 ms are sent together at
      // 300 ms, and steady typing can't put the sending off for ever.
      this.#sendTimer ??= setTimeout(() => this.#sendStory(), SEND_DELAY_MS);
    }
    // Earlier changes of the settings need no message, because the start of the story reads them
    // from the stored input.
    if (!this.#isStoryReady) return;
    if (before.selectedMicrophoneId !== input.selectedMicrophoneId) this.#tellMicrophone();
    if (before.debugProgressBar !== input.debugProgressBar) this.bridge.setDebugProgressBar(input.debugProgressBar);
    if (before.autoTour !== input.autoTour) this.#tellAutoTour();
  }

  dispose(): void {
    const { snapshot } = this.#input;
    // A session that closes before its story was ready leaves the older note alone, so the next
    // one can still use it.
    if (this.#isStoryReady) {
      leftRunning = this.#isRunning ? { scope: saveScopeOf(snapshot), code: extensionCodeOf(snapshot) } : undefined;
    }
    // Timers and recording are stopped before the bridge goes, as both would send through it.
    clearTimeout(this.#sendTimer);
    clearTimeout(this.#tourTimer);
    this.#voice.cancelRecordingSession();
    this.bridge.destroy();
    clearRuntimeState();
  }

  /**
   * Sends the story to a page that has loaded. An answer that is being spoken is cancelled, since a page that was
   * loaded again knows nothing of it.
   */
  #greetPage(): void {
    this.#isPageReady = true;
    // Read before anything of the new page arrives: if the story was running, the reloaded page
    // has to be told to play once it is ready.
    this.#wasInterrupted = this.#isRunning;
    this.#voice.cancelRecordingSession();
    this.#sendStory();
  }

  /**
   * Called at once for a loaded page and by the timer for edits. Clearing the timer here merges a
   * waiting edit into this message, and the reset lets update start another.
   */
  #sendStory(): void {
    clearTimeout(this.#sendTimer);
    this.#sendTimer = undefined;
    const { snapshot, projectRoot, debugProgressBar, autoTour, selectedMicrophoneId } = this.#input;
    // Returns before the requests below are consumed, so they wait for a work that can be played.
    if (snapshot.chapters.length === 0) return this.bridge.teardown();

    const scope = saveScopeOf(snapshot);
    // Consuming removes the request, so the next edit doesn't clear the saves again. The start
    // scene is treated alike.
    const clearSaves = consumeSandboxSaveClear(scope);
    if (clearSaves) this.bridge.clearSaves(scope);
    const initialSceneId = consumeSandboxStartScene() ?? undefined;
    // The record starts over with the story, so the first reported variables are compared with the
    // work's own initial values and not with those of the earlier run.
    this.#sceneId = null;
    this.#visitedSceneIds = [];
    this.#variables = Object.fromEntries(createInitialVars(snapshot.variables));
    this.#markReason('');
    pushLog(
      'info',
      translate('play_log.play_loading', '[试玩] 加载剧情会话 {scope}{value}', {
        scope,
        value: initialSceneId ? translate('play_log.node', '（从节点起播：{initialSceneId}）', { initialSceneId }) : '',
      }),
    );
    // A missing root or start scene leaves its key out altogether instead of sending an empty
    // value.
    this.bridge.initStory(projectSnapshotForPlayback(snapshot, projectRoot), {
      ...(projectRoot && { projectRoot }),
      debugProgressBar,
      autoTour,
      preferredMicrophoneId: selectedMicrophoneId,
      clearSaves,
      ...(initialSceneId && { initialSceneId }),
    });
  }

  /**
   * Runs whenever a story is ready, also after an edit was sent. What follows the check of
   * readiness happens once per session.
   */
  #beginStory(bundleId: string): void {
    const { snapshot, autoTour } = this.#input;
    const initial = Object.fromEntries(createInitialVars(snapshot.variables));
    setRuntimeState({ variables: initial, active: true });
    pushSimulatorEvent({ type: 'ready', detail: { bundleId } });
    pushLog(
      'info',
      translate('play_log.play_ready', '[试玩] 沙箱就绪 · {title}', {
        title: snapshot.main.meta.title || bundleId || translate('play_log.untitled_work', '未命名作品'),
      }),
    );
    // An interaction may still be open when an edited story is ready again, so the tour plans its
    // choice anew.
    if (autoTour && this.#interactionId) this.#chooseIn(TOUR_DELAYS_MS.storyReady);
    if (this.#wasInterrupted) this.bridge.play();
    this.#wasInterrupted = false;
    this.#goOnWithNewCode();

    if (this.#isStoryReady) return;
    // Set before the settings are told, since from here on update passes their changes on
    // directly.
    this.#isStoryReady = true;
    this.#onReady();
    this.#tellMicrophone();
    this.bridge.setDebugProgressBar(this.#input.debugProgressBar);
    this.#tellAutoTour();
  }

  /**
   * Plays at once if the author left a running story to change an extension's code. The code editor takes the
   * simulator's place, so the author comes back to a new session.
   */
  #goOnWithNewCode(): void {
    const { snapshot } = this.#input;
    // Goes on only for the same work with different code. Left with 'a,b' and opened with 'a,c' it
    // plays; with 'a,b' again it doesn't.
    if (leftRunning?.scope !== saveScopeOf(snapshot) || leftRunning.code === extensionCodeOf(snapshot)) return;
    // Used up before playing, so a later start in this session isn't taken for a return.
    leftRunning = undefined;
    if (!this.#isRunning) this.bridge.play();
  }

  #enterScene(sceneId: string): void {
    const { snapshot } = this.#input;
    this.#isRunning = true;
    // A scene reported twice in a row is neither logged nor recorded again, though the event is
    // still passed on.
    if (sceneId !== this.#sceneId) {
      const { text, rewind } = describeSceneChange(snapshot, sceneId, this.#visitedSceneIds, this.#sceneId);
      if (!rewind) this.#visitedSceneIds.push(sceneId);
      // Needs the scene being left, so the field may change only after this.
      this.#markReason(describeChangeReason(snapshot, this.#sceneId, sceneId));
      pushLog('info', text);
    }
    this.#sceneId = sceneId;
    pushSimulatorEvent({ type: 'scene', detail: { sceneId } });
    // A new scene makes a planned choice or restart obsolete.
    clearTimeout(this.#tourTimer);
  }

  /**
   * An empty id means that the interaction was left. Going straight from one to another logs only
   * the entry into the second.
   */
  #enterInteraction(interactionId: string): void {
    const left = this.#interactionId;
    const nameOf = (id: string) => `「${interactionLabel(this.#input.snapshot, id)}」`;
    if (interactionId && interactionId !== left) {
      pushLog('info', translate('play_log.interaction_enters', '[交互] 进入{name}', { name: nameOf(interactionId) }));
      this.#markReason(translate('play_log.interaction', '交互{name}', { name: nameOf(interactionId) }));
    } else if (!interactionId && left) {
      pushLog('info', translate('play_log.interaction_leaves', '[交互] 离开{name}', { name: nameOf(left) }));
      this.#markReason(translate('play_log.after_interaction', '离开交互{name}', { name: nameOf(left) }));
    }
    this.#interactionId = interactionId;
    if (interactionId) this.#isRunning = true;
    pushSimulatorEvent({ type: 'interaction', detail: { interactionId } });
    // Needed for leaving, where no new choice is planned that would cancel the old one.
    clearTimeout(this.#tourTimer);
    if (interactionId) this.#chooseIn(TOUR_DELAYS_MS.interaction);
  }

  #takeVariables(variables: Record<string, VariableValue>): void {
    // The comparison has to come before the old values are replaced.
    const changes = diffVariables(this.#variables, variables);
    this.#variables = variables;
    setRuntimeState({ variables, active: true });
    pushSimulatorEvent({ type: 'variables', detail: { variables } });
    // Taking the reason uses it up, so one step of the story explains only the next report of
    // variables.
    const lines = formatVariableChangeLines(this.#input.snapshot, changes, this.#takeReason());
    for (const line of lines) pushLog('info', line);
  }

  #end(outcome: 'completion' | 'failure'): void {
    // From now on neither a reload nor a new session resumes this story.
    this.#isRunning = false;
    pushLog(
      'info',
      outcome === 'completion'
        ? translate('play_log.ending_good_ending', '[结局] 达成通关')
        : translate('play_log.ending_bad_ending', '[结局] 失败收场'),
    );
    pushSimulatorEvent({ type: 'ended', detail: { outcome } });
    this.#tourIn(TOUR_DELAYS_MS.ending, () => this.bridge.restart());
  }

  #markReason(text: string): void {
    this.#reason = { text, markedAt: Date.now() };
  }

  /**
   * Reads the reason before clearing it. Marked at 1000 and taken at 6000 it still counts, as 5000
   * is within the limit; at 6001 it is dropped.
   */
  #takeReason(): string {
    const { text, markedAt } = this.#reason;
    this.#markReason('');
    return Date.now() - markedAt <= REASON_LIFETIME_MS ? text : '';
  }

  #tellMicrophone(): void {
    const { selectedMicrophoneId } = this.#input;
    // Without a selection nothing is sent, and the player keeps its own choice.
    if (selectedMicrophoneId) this.bridge.setPreferredMicrophone(selectedMicrophoneId);
  }

  /**
   * Switching on goes on from where the story stands: an open interaction gets an answer after a
   * second, otherwise the story is played.
   */
  #tellAutoTour(): void {
    const { autoTour } = this.#input;
    this.bridge.setAutoTour(autoTour);
    if (!autoTour) clearTimeout(this.#tourTimer);
    else if (this.#interactionId) this.#chooseIn(TOUR_DELAYS_MS.switchedOn);
    else this.bridge.play();
  }

  /** Plans the automatic tour's next step, and cancels one that still waits. */
  #tourIn(delayMs: number, step: () => void): void {
    clearTimeout(this.#tourTimer);
    if (this.#input.autoTour) this.#tourTimer = setTimeout(step, delayMs);
  }

  /**
   * Everything is looked up when the wait is over, so edits and variables that arrived meanwhile
   * count.
   */
  #chooseIn(delayMs: number): void {
    this.#tourIn(delayMs, () => {
      const { snapshot } = this.#input;
      const nodes = snapshot.chapters.flatMap(({ interactions }) => interactions);
      const interaction = nodes.find(({ id }) => id === this.#interactionId);
      const variables = new Map(Object.entries(this.#variables));
      const open = getUnifiedInteractionOptions(interaction).filter((option) => isOptionEnabled(option, variables));
      // With three open options and a random 0.5 the index is 1, the second one. With none the
      // result is undefined, and the tour waits.
      const chosen = open[Math.floor(Math.random() * open.length)];
      if (chosen) this.bridge.selectOption(chosen.id);
    });
  }
}

/**
 * Keyed weakly by the work's own list, so an entry can go once that list is no longer used.
 */
const playedExtensions = new WeakMap<PloqRuntimeExtension[], PloqRuntimeExtension[]>();

/** Removes the sources, and caches the result: a list that is the same object isn't sent to the player again. */
function withoutAnySources(extensions: PloqRuntimeExtension[]): PloqRuntimeExtension[] {
  const played = playedExtensions.get(extensions) ?? extensions.map(withoutSources);
  playedExtensions.set(extensions, played);
  return played;
}

/**
 * The work as it is sent to the player: without the sources of extensions, and with online addresses for files of a
 * cloud draft that aren't downloaded yet.
 */
export function projectSnapshotForPlayback(work: PloqSnapshot, projectRoot: string | null): PloqSnapshot {
  // Without extensions the work itself is passed on, which keeps its identity.
  const { runtimeExtensions } = work;
  const snapshot = runtimeExtensions?.length
    ? { ...work, runtimeExtensions: withoutAnySources(runtimeExtensions) }
    : work;
  // Other projects need no remapping of their references.
  if (!projectRoot || !isCloudDraft(projectRoot)) return snapshot;
  return remapAssetReferences(snapshot, (reference) => remoteAddressOf(projectRoot, reference));
}
