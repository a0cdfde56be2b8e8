import { shallowReactive } from 'vue';
import { EMPTY_UNIVERSAL_STAGE, type StoryVariables, withoutTimeWindows } from '#core';
import { buildCountdownVariables, type PloqInteraction, type UniversalStageData } from '#schema';
import type { MountedStage, StageHostOptions } from '../stage/stageHost.ts';
import type { StoryView } from '../story/events.ts';
import type { InteractionNode } from '../story/graph.ts';
import { toRecord } from '../story/progress.ts';

const PROGRESS_PER_SECOND = 10;

/** The times of an interaction that its stage follows. */
export interface StageMoment {
  /** Seconds into the interaction. */
  elapsed: number;
  /** Seconds into the film behind the stage, or into its looping slice. */
  filmTime: number | undefined;
  /** Seconds left to decide. */
  countdown: number | undefined;
}

export type InteractionView = Extract<StoryView, { kind: 'interaction' }>;

/** The interaction as it plays. Over a still picture of a scene, its stickers show all the time, as the editor says. */
export function playedNode({ node, background }: InteractionView): InteractionNode {
  const { interaction } = node;
  const { stage } = interaction;
  const isStill = background.kind === 'still' && (background.scene.videoAssetId || background.scene.coverAssetId);
  if (!stage || !isStill) return node;
  return {
    ...node,
    interaction: { ...interaction, stage: { ...stage, entities: withoutTimeWindows(stage.entities) } },
  };
}

const contentOf = ({ stage, choicePrompt }: PloqInteraction) => ({
  stage: stage ?? EMPTY_UNIVERSAL_STAGE,
  question: choicePrompt,
});

/** One run of an interaction's stage. The stage gets its times, countdown and variables from here. */
export class InteractionRun {
  readonly key: string;
  readonly nodeId: string;
  readonly host: StageHostOptions;
  /** `failedView`: the key of the extension's view that has given way to the stage. */
  readonly state: { stage: UniversalStageData; question: string; isFrozen: boolean; failedView?: string };
  /** The time limit in seconds; 0 or -1 means no countdown. */
  readonly total: number;
  readonly #onMount: (stage: MountedStage) => void;
  #mounted: MountedStage | undefined;
  #isRunning = true;
  #second = Infinity;
  #part = Infinity;

  constructor(
    key: string,
    { interaction }: InteractionNode,
    variables: StoryVariables,
    host: StageHostOptions,
    onMount: (stage: MountedStage) => void,
  ) {
    this.key = key;
    this.nodeId = interaction.id;
    this.state = shallowReactive({ ...contentOf(interaction), isFrozen: false });
    this.total = interaction.timeoutSeconds;
    this.#onMount = onMount;
    const countdown = buildCountdownVariables(Math.max(0, this.total), Math.max(0, this.total));
    this.host = {
      ...host,
      globalVariables: { ...toRecord(variables), ...countdown },
      readOnlyGlobalVariables: Object.keys(countdown),
    };
  }

  get mounted(): MountedStage | undefined {
    return this.#mounted;
  }

  /** Starts the stage. Called once, when the layer is mounted. */
  mount(stage: MountedStage): void {
    this.#mounted = stage;
    this.#onMount(stage);
    const { engine } = stage;
    engine.start();
    engine.setTransportPaused(!this.#isRunning);
    engine.handleMediaStart();
    if (this.total > 0) engine.handleCountdownStart(this.total);
  }

  setRunning(isRunning: boolean): void {
    this.#isRunning = isRunning;
    this.#mounted?.engine.setTransportPaused(!isRunning);
  }

  edit({ interaction }: InteractionNode): void {
    Object.assign(this.state, contentOf(interaction));
  }

  /** Stops a stage that the story has left. It stays on the screen for a moment. */
  freeze(): void {
    this.state.isFrozen = true;
    this.setRunning(false);
  }

  tellVariables(variables: StoryVariables): void {
    // The effects of a choice must not open other options on a stage that was left.
    if (!this.state.isFrozen) this.#mounted?.engine.updateGlobalVariables(toRecord(variables));
  }

  frame({ elapsed, filmTime, countdown }: StageMoment): void {
    const engine = this.#mounted?.engine;
    if (!engine || this.state.isFrozen) return;
    // Without a film, rules that wait for a film's time follow the interaction's, as in the studio's trial.
    engine.onTimeTick({ elapsedSec: elapsed, videoRelativeSec: filmTime ?? elapsed });
    if (countdown !== undefined) this.#countDown(countdown);
  }

  /**
   * Tells the stage the remaining time. Its variables change only once a second, since each change runs the stage's
   * variable receivers again.
   */
  #countDown(left: number): void {
    const [engine, total] = [this.#mounted!.engine, this.total];
    const second = Math.ceil(left);
    const part = Math.ceil(left * PROGRESS_PER_SECOND);
    if (part === this.#part) return;
    this.#part = part;
    if (second === this.#second) return engine.handleCountdownProgress(left / total, left, total);
    const isFirst = this.#second === Infinity;
    this.#second = second;
    engine.updateGlobalVariables(buildCountdownVariables(second, total));
    if (!isFirst) engine.handleCountdownTick(second, total);
    if (left === 0) engine.handleCountdownEnd(total);
  }

  filmStartsOver(): void {
    this.#mounted?.engine.handleMediaEnd();
    this.#mounted?.engine.handleMediaStart();
  }

  seek(elapsedSec: number): void {
    this.#mounted?.engine.seekPosition({ elapsedSec });
  }
}
