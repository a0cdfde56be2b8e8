/** The contract between the player and a stage layer. */
import type { InjectionKey, Ref } from 'vue';
import type {
  ClickRefusal,
  ControlsRoom,
  StageRuntimeEngine,
  StageRuntimeEngineOptions,
  StageSystemTexts,
} from '#core';
import type { InteractionLayout, PloqResources, UniversalStageData } from '#schema';
import type { StageView } from '../story/choices.ts';

/** The engine's callbacks that belong to the layer, and not to its host. */
type DrawingCallback =
  | 'onAnimation'
  | 'onVisualTransition'
  | 'onMotion'
  | 'onMotionStream'
  | 'onPlayModeChange'
  | 'onTakeoverAnimation';

/** The corner that the player's own buttons take, once they have been drawn. */
export const controlsKey: InjectionKey<Readonly<Ref<ControlsRoom | undefined>>> = Symbol('controls');

/** What the layer reads once, when it is mounted: the first variables, the clocks and the host's callbacks. */
export type StageHostOptions = Omit<StageRuntimeEngineOptions, 'stage' | DrawingCallback>;

/** A layer plays one run of a stage. For another run, give it another `key`. */
export interface StageLayerProps {
  /** An edited stage takes effect without starting over. */
  stage: UniversalStageData;
  host: StageHostOptions;
  resources?: PloqResources | undefined;
  /** The look of the active interaction theme, for buttons and stickers that follow it. */
  themeLayout?: InteractionLayout | null | undefined;
  /** Width divided by height of the picture behind the stage; undefined without a picture. */
  backgroundRatio?: number | undefined;
  /** Texts that the host supplies, such as those of an ending. */
  systemTexts?: StageSystemTexts | undefined;
  /** The stage is over: it is still visible, but takes no input. */
  isFrozen?: boolean;
}

/**
 * A mounted stage, which the layer gives its host with the event "ready". The host starts the engine, and the layer
 * disposes of it.
 */
export interface MountedStage extends StageView {
  readonly engine: StageRuntimeEngine;
  /** The visible buttons of a stage that takes input; `enabled` tells which can be pressed. */
  readonly buttons: { id: string; text: string; enabled: boolean }[];
  /** A whole click on an entity, as if the viewer had made it. */
  click(entityId: string): ClickRefusal;
}
