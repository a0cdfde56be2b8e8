/*
 * Gives extension views a player whose story stands still. What they read is derived from the
 * work, the preview's node and phase, and the variables they have declared or written: `#place`
 * finds graph, scene and interaction, `#values` adds the variables, and `moment` and
 * `describeStory` build on both. Most commands are only reported through `onCommand`; variables
 * and storage are also kept in memory, so that a view can read back what it wrote. Call `dispose`
 * at the end to stop the watchers.
 */
import { shallowRef, watch } from 'vue';
import type { PlayerExtensionMediaState, PlayerGamePhase, PlayerSaveSummary, StoryDataSource } from 'vts-runtime-sdk';
import { clampVariables, createInitialVars, type StoryVariables } from '#core';
import { PloqInteractionSchema, type VariableValue } from '#schema';
import { describeInteraction, describeValues, describeVariables, memo, nameNode } from '../extensions/sdk/moment.ts';
import { type Moment, News, type Player } from '../extensions/sdk/player.ts';
import { coversStory } from '../extensions/surfaces.ts';
import type { SurfaceHost } from '../extensions/viewProps.ts';
import { describeStory, type StoryWay, withProgress } from '../story/dataSource.ts';
import { type InteractionNode, readInteraction, StoryGraph } from '../story/graph.ts';
import { type DeclaredVariables, NONE_DECLARED, withDeclared } from '../story/variables.ts';

const SAMPLE_ID = '__bind_interaction__';

/** The story's state for a previewed view, and handlers for its commands. */
export interface Preview {
  readonly phase: PlayerGamePhase;
  /** Whether the view needs an interaction. If `nodeId` names none, it gets a sample. */
  readonly isInteraction: boolean;
  readonly nodeId: string | undefined;
  readonly way: StoryWay;
  /** Reports a view's command. In a preview, commands don't move the story. */
  onCommand(name: string, details: unknown[]): void;
  onLeave(): void;
}

const SILENT = { assetRef: null, playing: false, volume: 1, muted: false };
/**
 * Fixed values: the media commands are reported but don't change what `media.get` returns.
 */
const NO_MEDIA: PlayerExtensionMediaState = {
  bgmVolume: 1,
  playbackRate: 1,
  userPlaybackRate: 1,
  playbackState: 'playing',
  video: { sceneId: null, assetRef: null, currentTime: 0, duration: 0, paused: true, muted: false, volume: 1 },
  bgm: SILENT,
  zoneMusic: SILENT,
};

/**
 * Builds an interaction with two buttons, each bound to the output with its own id: `sample-1` and
 * `sample-2`. Parsing it by the schema makes it pass the same check as authored data.
 */
function sampleInteraction(): InteractionNode {
  const outputs = ['选项一', '选项二'].map((name, index) => ({ id: `sample-${index + 1}`, name }));
  const entities = outputs.map(({ id, name }) => ({
    id,
    name,
    type: 'button',
    triggerBinding: { mode: 'output', outputId: id },
  }));
  const texts = { unitId: '', label: '示例互动', number: '', slugline: '', choicePrompt: '' };
  const sample = { id: SAMPLE_ID, ...texts, options: [], stage: { entities, outputs } };
  return readInteraction(PloqInteractionSchema.parse(sample), 0);
}

/** The player of a preview: views can read the work, but their commands don't move the story. */
export class PreviewPlayer implements Player {
  readonly news = new News();
  readonly host: SurfaceHost;
  readonly isHeld = false;
  readonly videoTime = 0;
  readonly #preview: Preview;
  readonly #registered = shallowRef(NONE_DECLARED);
  /**
   * A shallow ref notices only a new map, not a change inside the old one. So `setVariable`
   * replaces the map.
   */
  readonly #written = shallowRef<StoryVariables>(new Map());
  /**
   * Lives only as long as this player, so nothing a view stores outlasts the preview.
   */
  readonly #stored = new Map<string, string>();
  readonly #releases: (() => void)[];

  /**
   * These fields are set before the constructor's body runs. That works because `#command` reads
   * `#preview` only when the command is called.
   */
  readonly submit = this.#command('interaction.submit');
  readonly finish = this.#command('interaction.finish');
  readonly goTo: Player['goTo'] = (nodeId, way) => this.#preview.onCommand(`story.${way}`, [nodeId]);
  readonly restart = this.#command('story.restart');
  readonly openPlayback = this.#command('navigation.openPlayback');
  readonly openEntry = this.#command('navigation.openEntry');
  readonly askIntent = async () => ({ optionId: null, confidence: 0, reason: '预览里不识别输入' });
  readonly sounds = { playOnce: this.#command('audio.playSound'), preload: () => undefined };
  readonly saves = {
    list: () => [],
    rename: this.#command('saves.rename'),
    remove: this.#command('saves.remove'),
  };
  readonly storage: Player['storage'] = {
    getItem: (key) => this.#stored.get(key) ?? null,
    setItem: (key, value) => void this.#stored.set(key, value),
    removeItem: (key) => void this.#stored.delete(key),
  };
  /**
   * Answers as a device that can't record would, so a preview never asks for the microphone.
   */
  readonly recorder: Player['recorder'] = {
    permission: async () => 'unsupported',
    start: async () => false,
    stop: async () => null,
    cancel: () => undefined,
    onLevels: () => () => undefined,
  };
  readonly media: Player['media'] = {
    get: () => NO_MEDIA,
    setBgmVolume: this.#command('media.setBgmVolume'),
    setUserPlaybackRate: this.#command('media.setUserPlaybackRate'),
    video: { ...this.#track('video'), seek: this.#command('media.video.seek') },
    bgm: this.#track('bgm'),
    zoneMusic: this.#track('zoneMusic'),
  };

  constructor(host: SurfaceHost, preview: Preview) {
    this.host = host;
    this.#preview = preview;
    // The watchers turn changes of the phase and the moment into news for the views. Their stop
    // functions are kept for `dispose`.
    this.#releases = [
      watch(
        () => preview.phase,
        (phase) => this.news.tell({ type: 'phase', phase }),
      ),
      watch(this.moment, () => this.news.tell({ type: 'moment' })),
    ];
  }

  /**
   * Makes a handler that reports its name and arguments and returns true, though nothing in the
   * story moves.
   */
  #command(name: string) {
    return (...details: unknown[]): true => {
      this.#preview.onCommand(name, details);
      return true;
    };
  }

  #track(name: string) {
    // Joins the names: `play` of the track `bgm` is reported as `media.bgm.play`.
    const command = (action: string) => this.#command(`media.${name}.${action}`);
    return {
      play: command('play'),
      pause: command('pause'),
      setVolume: command('setVolume'),
      setMuted: command('setMuted'),
    };
  }

  get phase(): PlayerGamePhase {
    return this.#preview.phase;
  }

  get isRunning(): boolean {
    return !this.host.surfaces.some(coversStory);
  }

  readonly #place = memo(
    () => [this.host.work, this.#preview.nodeId, this.#preview.isInteraction],
    () => {
      const graph = new StoryGraph(this.host.work.snapshot);
      const node = graph.find(this.#preview.nodeId ?? '');
      const own = node?.kind === 'interaction' ? node : undefined;
      // The sample steps in when a view needs an interaction and the node is missing or is a
      // scene.
      const interaction = own ?? (this.#preview.isInteraction ? sampleInteraction() : undefined);
      // For an interaction, this is the scene it is reached from; otherwise the named node itself.
      // If neither exists, the story's start is used below.
      const scene = own ? graph.find(graph.originOf(own.id)?.sceneId ?? '') : node;
      return { graph, interaction, scene: scene ?? graph.start() };
    },
  );

  readonly #values = memo(
    () => [this.#place(), this.#registered.value, this.#written.value],
    () => {
      const declared = withDeclared(this.host.work.snapshot.variables, this.#registered.value);
      // Written values replace the initial ones, and the limits are applied last. So a value out
      // of range is kept as written but read within its limits.
      const variables = clampVariables(declared, new Map([...createInitialVars(declared), ...this.#written.value]));
      const locals = this.#place().interaction?.interaction.stage?.localVariables ?? [];
      // Local variables keep their defaults, since `setVariable` writes only to the story's
      // variables.
      return { declared, variables, locals: Object.fromEntries(locals.map((one) => [one.name, one.defaultValue])) };
    },
  );

  readonly moment = memo(
    () => [this.#values(), this.phase, this.isRunning],
    (): Moment => {
      const isPlaying = this.phase === 'playing';
      const { graph, interaction, scene } = this.#place();
      // Null outside the playing phase. While playing, the interaction comes before its scene, so
      // a sample's id can appear here.
      const nodeId = (isPlaying && (interaction ?? scene)?.id) || null;
      const state = interaction ? 'waiting_interaction' : 'playing';
      return {
        ready: true,
        playbackState: isPlaying ? (this.isRunning ? state : 'interrupted') : 'idle',
        execution: { sessionId: 'preview', executionRevision: 0, nodeId, nodeExecutionId: nodeId && `${nodeId}#0` },
        scene: isPlaying ? nameNode(scene) : null,
        currentInteraction: isPlaying && interaction ? describeInteraction(graph, interaction, this.#values()) : null,
        retiring: null,
        ...describeValues(this.#values()),
      };
    },
  );

  readonly describeStory = memo(
    () => [this.#values(), this.#preview.way],
    (): StoryDataSource => ({
      ...withProgress(describeStory(this.host.work.snapshot), this.#preview.way),
      variables: describeVariables(this.#values()),
    }),
  );

  declare(variables: DeclaredVariables): void {
    // Adds to what was declared before, so several views can each declare their own variables.
    this.#registered.value = withDeclared(this.#registered.value, variables);
  }

  setVariable(name: string, value: VariableValue): void {
    this.#preview.onCommand('variables.set', [name, value]);
    this.#written.value = new Map(this.#written.value).set(name, value);
  }

  /**
   * Returns a summary with the current scene, but keeps no save: `saves.list` stays empty. Outside
   * the playing phase, the scene id is empty.
   */
  createSave(label = ''): PlayerSaveSummary {
    this.#preview.onCommand('saves.create', [label]);
    const sceneId = this.moment().scene?.id ?? '';
    return { id: 'preview', label, savedAt: new Date().toISOString(), chapterIndex: 0, sceneId, isAuto: false };
  }

  leave(): void {
    this.#preview.onLeave();
  }

  dispose(): void {
    for (const release of this.#releases) release();
  }
}
