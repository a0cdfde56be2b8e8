import { shallowReactive } from 'vue';
import {
  resolveStageVideoTime,
  sliceLengthOf,
  type StageMedia,
  type StagePreviewEvent,
  type StagePreviewPayload,
} from '#core';
import { PloqInteractionSchema, setLocalPathResolver, type VariableValue } from '#schema';
import { projectFiles } from '../host/assetAddresses.ts';
import type { Picture } from '../media/picture.ts';
import type { Screen, ScreenEvents } from '../media/screen.ts';
import type { SoundDesk } from '../media/soundDesk.ts';
import type { MountedStage, StageHostOptions } from '../stage/stageHost.ts';
import type { InteractionNode } from '../story/graph.ts';
import { InteractionRun } from './interactionRun.ts';

/** This close to the end, the play button starts from the beginning. */
const END_SLACK_SEC = 0.05;
const REPORT_EVERY_SEC = 0.1;

export interface StageTrialHost {
  screen(events: ScreenEvents): Screen;
  sounds(onWarning: (message: string) => void): SoundDesk;
  tell: (event: StagePreviewEvent) => void;
}

/** What the page shows of the trial. Only the trial writes it. */
export interface TrialScenery {
  payload: StagePreviewPayload;
  run: InteractionRun | null;
  ratio: number | undefined;
  countdown: number | undefined;
}

const BLANK = PloqInteractionSchema.parse({
  id: 'trial',
  unitId: '',
  label: '',
  number: '',
  slugline: '',
  choicePrompt: '',
  options: [],
});

const nodeOf = ({ stage, timeoutSeconds }: StagePreviewPayload): InteractionNode => ({
  kind: 'interaction',
  id: BLANK.id,
  chapterIndex: 0,
  interaction: { ...BLANK, stage, timeoutSeconds },
  exits: [],
});

/** Plays a single stage, as its author's play, pause and seek buttons command. */
export class StageTrial {
  readonly scenery: TrialScenery;
  readonly screen: Screen;
  readonly #sounds: SoundDesk;
  readonly #host: StageTrialHost;
  #time = 0;
  /** Seconds into the stage, through all rounds of a loop. */
  #elapsed = 0;
  #isPlaying = false;
  #revision = 0;
  #sinceReport = 0;
  #runs = 0;

  constructor(payload: StagePreviewPayload, host: StageTrialHost) {
    this.#host = host;
    this.scenery = shallowReactive<TrialScenery>({
      payload,
      run: null,
      ratio: payload.bgNaturalRatio ?? undefined,
      countdown: undefined,
    });
    const warn = (message: string) => host.tell({ type: 'PREVIEW_LOG', level: 'warn', message });
    this.#sounds = host.sounds(warn);
    this.screen = host.screen({
      onFilmEnd: () => {
        // A film frozen at its last frame reports an end too, but the stage plays on.
        if (this.#payload.background.mode !== 'scene_freeze_frame') this.#endFilm();
      },
      onFailure: (message) =>
        host.tell({ type: 'PREVIEW_LOG', level: 'error', message: `背景视频无法播放：${message}` }),
      onWaiting: () => undefined,
      onBlocked: () => undefined,
      onOutsidePause: () => undefined,
      onWarning: warn,
    });
  }

  get #payload(): StagePreviewPayload {
    return this.scenery.payload;
  }

  /** Shows the stage, and reports it as ready once it is on the page. */
  async load(): Promise<void> {
    this.#host.tell({ type: 'PREVIEW_LOADING' });
    setLocalPathResolver(projectFiles(this.#payload.projectRoot));
    await this.#showBackground();
    this.#startRun(() => this.#host.tell({ type: 'PREVIEW_READY' }));
  }

  async #showBackground(): Promise<void> {
    const { background } = this.#payload;
    const isLoop = this.#isRepeated;
    const from = isLoop ? background.timeRange.start : this.#filmTime;
    if (!(await this.screen.show(pictureOf(background, from, isLoop)))) return;
    const { ratio, length } = this.screen;
    if (this.#isRepeated && this.#time > 0) this.screen.seek(this.#filmTime);
    if (!ratio) return;
    this.scenery.ratio = ratio;
    this.#host.tell({ type: 'PREVIEW_METADATA', naturalRatio: ratio, ...(length && { duration: length }) });
  }

  get #filmTime(): number {
    const { length } = this.screen;
    const time = this.#isWaitingFilm && length ? this.#time % length : this.#time;
    return resolveStageVideoTime(time, this.#payload.background, length);
  }

  #startRun(onMount?: () => void): void {
    const { globalVariables } = this.#payload;
    this.#time = 0;
    this.#elapsed = 0;
    const run = new InteractionRun(
      `trial-${++this.#runs}`,
      nodeOf(this.#payload),
      new Map(Object.entries(globalVariables)),
      this.#stageHost(),
      () => onMount?.(),
    );
    run.setRunning(this.#isPlaying);
    this.scenery.run = run;
  }

  #stageHost(): StageHostOptions {
    const { tell } = this.#host;
    return {
      ...(this.#isWaitingFilm && { timeWindowClock: 'elapsed' }),
      onOutputTriggered: (outputId, outputName) => tell({ type: 'PREVIEW_OUTPUT', outputId, outputName }),
      onSystemAction: (action, payload) => tell({ type: 'PREVIEW_SYSTEM_ACTION', action, ...(payload && { payload }) }),
      onPluginAction: (pluginId, actionId) => tell({ type: 'PREVIEW_PLUGIN_ACTION', pluginId, actionId }),
      onPlayAudio: (assetId) => this.#sounds.playOnce(assetId),
      onLog: (level, message) => {
        // The countdown would log ten times a second.
        if (!message.includes('SYS:COUNTDOWN_PROGRESS')) tell({ type: 'PREVIEW_LOG', level, message });
      },
    };
  }

  /** Takes over an edit. The run keeps its own variables and its time, unless `resetKey` has changed. */
  update(payload: StagePreviewPayload): void {
    const before = this.#payload;
    this.scenery.payload = payload;
    setLocalPathResolver(projectFiles(payload.projectRoot));
    const { run } = this.scenery;
    if (payload.resetKey !== before.resetKey) this.#startRun();
    else if (run) {
      run.edit(nodeOf(payload));
      run.mounted?.engine.updateGlobalVariables(changedValues(before.globalVariables, payload.globalVariables));
    }
    if (JSON.stringify(payload.background) !== JSON.stringify(before.background)) void this.#showBackground();
  }

  // ---- Transport

  command(action: 'play' | 'pause' | 'seek', revision: number, time = 0): void {
    if (revision < this.#revision) return;
    this.#revision = revision;
    if (action === 'seek') this.#seek(time);
    else this.#setPlaying(action === 'play');
    this.#report();
  }

  #setPlaying(isPlaying: boolean): void {
    const { duration } = this.#payload;
    if (isPlaying && !this.#isLoop && duration > 0 && this.#time >= duration - END_SLACK_SEC) this.#seek(0);
    this.#isPlaying = isPlaying;
    this.screen.setRunning(isPlaying);
    this.#sounds.setRunning(isPlaying);
    this.scenery.run?.setRunning(isPlaying);
  }

  #seek(time: number): void {
    this.#time = Math.max(0, time);
    this.#elapsed = this.#time;
    this.screen.seek(this.#filmTime);
    this.scenery.run?.mounted?.engine.setTime(this.#time);
    this.#showCountdown();
  }

  get #isLoop(): boolean {
    return this.#payload.background.mode === 'scene_loop_slice';
  }

  /** Whether the interaction's own film repeats until the time limit. Without a limit the stage ends with the film. */
  get #isWaitingFilm(): boolean {
    return this.#payload.background.mode === 'interaction_video' && this.#payload.timeoutSeconds > 0;
  }

  get #isRepeated(): boolean {
    return this.#isLoop || this.#isWaitingFilm;
  }

  /** Whether the film's time drives the trial. Otherwise, as over a still picture, the page's clock does. */
  get #followsFilm(): boolean {
    const { bgMediaType, mode } = this.#payload.background;
    const isStill = mode === 'scene_freeze_frame';
    return bgMediaType === 'video' && !isStill && !this.#isWaitingFilm && this.screen.length !== undefined;
  }

  /** Called at each frame of the page, with the seconds since the last one. */
  frame(passed: number): void {
    if (!this.#isPlaying) return;
    this.screen.frame();
    this.#elapsed += passed;
    const { background, duration, timeoutSeconds } = this.#payload;
    if (this.#followsFilm) this.#time = Math.max(0, this.screen.time - (this.#isLoop ? background.timeRange.start : 0));
    else this.#time += passed;
    if (!this.#followsFilm && this.#isLoop && this.#time >= sliceLengthOf(background)) this.#endFilm();

    const countdown = this.#showCountdown();
    const filmTime = this.#isWaitingFilm ? this.screen.time : this.#time;
    this.scenery.run?.frame({ elapsed: this.#elapsed, filmTime, countdown });
    this.#sounds.frame(passed, undefined);
    this.#sinceReport += passed;
    const isOver = !this.#isLoop && duration > 0 && this.#time >= duration && this.#elapsed >= timeoutSeconds;
    if (isOver) this.#finish();
    else if (this.#sinceReport >= REPORT_EVERY_SEC) this.#report();
  }

  #showCountdown(): number | undefined {
    const { timeoutSeconds } = this.#payload;
    this.scenery.countdown = timeoutSeconds > 0 ? Math.max(0, timeoutSeconds - this.#elapsed) : undefined;
    return this.scenery.countdown;
  }

  #endFilm(): void {
    if (!this.#isRepeated) return this.#finish();
    if (this.#isLoop) this.#time = 0;
    this.scenery.run?.filmStartsOver();
  }

  #finish(): void {
    this.#time = this.#payload.duration;
    // In the game a still picture has no end, so rules that wait for a film's end must not run here either.
    if (this.#followsFilm) this.scenery.run?.mounted?.engine.handleMediaEnd();
    this.#setPlaying(false);
    this.#report();
  }

  #report(): void {
    this.#sinceReport = 0;
    this.#host.tell({
      type: 'PREVIEW_STATE',
      videoTime: this.#time,
      playing: this.#isPlaying,
      activeTime: this.#elapsed,
      revision: this.#revision,
    });
  }

  get mounted(): MountedStage | undefined {
    return this.scenery.run?.mounted;
  }

  dispose(): void {
    this.#isPlaying = false;
    this.scenery.run = null;
    this.screen.clear();
    this.#sounds.clear();
  }
}

/** The variables that the author has changed. Other values stay as the stage itself has set them. */
function changedValues(
  before: Record<string, VariableValue>,
  now: Record<string, VariableValue>,
): Record<string, VariableValue> {
  return Object.fromEntries(Object.entries(now).filter(([name, value]) => !Object.is(before[name], value)));
}

/** A looping film begins at `from` in each round. */
function pictureOf(
  { bgMediaType, bgMediaUrl: address = '', mode, timeRange }: StageMedia,
  from: number,
  isLoop: boolean,
): Picture {
  if (!address || bgMediaType === 'none') return { kind: 'none' };
  if (bgMediaType === 'image') return { kind: 'image', address, fit: 'stage' };
  const film = { kind: 'film', address, from, volume: 1 } as const;
  if (mode === 'scene_freeze_frame') return { ...film, isStill: true };
  return { ...film, isLoop, ...(mode === 'scene_loop_slice' && { to: timeRange.end }) };
}
