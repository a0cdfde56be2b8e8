/** The window messages by which the stage editor tries a stage out on the player page. */
import type {
  InteractionLayout,
  PloqResources,
  StageSystemActionType,
  UniversalStageData,
  VariableValue,
} from '#schema';
import type { StageMedia } from '../stage/media.ts';
import type { StageSystemTexts } from '../stage/textBinding.ts';

export const STAGE_PREVIEW_SOURCE = 'VANTORO_STAGE_PREVIEW';
export const STAGE_PREVIEW_PLAYER_SOURCE = 'VANTORO_STAGE_PREVIEW_PLAYER';
export const STAGE_PREVIEW_VERSION = 2;

/** The state of the trial. Each update carries all of it. */
export interface StagePreviewPayload {
  stage: UniversalStageData;
  globalVariables: Record<string, VariableValue>;
  resources: PloqResources;
  systemTexts: StageSystemTexts;
  /** Names that the stage may read, but not change. */
  readOnlyGlobalVariables: string[];
  previewRespectVisibility: boolean;
  themeLayout: InteractionLayout | null;
  background: StageMedia;
  projectRoot?: string;
  /** The device, in pixels. */
  containerW: number;
  containerH: number;
  bgNaturalRatio: number | null;
  /** What an interaction asks; empty for any other stage. */
  question: string;
  /** The time that an interaction leaves for its choice; 0 for any other stage. */
  timeoutSeconds: number;
  /** Restarts the trial whenever this number changes. */
  resetKey: number;
  duration: number;
  videoTime: number;
  playing: boolean;
}

export type StagePreviewCommand =
  | { type: 'INIT_STAGE_PREVIEW' | 'UPDATE_STAGE_PREVIEW'; payload: StagePreviewPayload }
  /** Only "seek" names a time. */
  | { type: 'PREVIEW_TRANSPORT'; action: 'play' | 'pause' | 'seek'; videoTime?: number; revision: number }
  | { type: 'PREVIEW_TEARDOWN' };

/** All but "PREVIEW_BRIDGE_READY" carry the session of their "INIT_STAGE_PREVIEW". */
export type StagePreviewEvent =
  | { type: 'PREVIEW_BRIDGE_READY' | 'PREVIEW_LOADING' | 'PREVIEW_READY' }
  | { type: 'PREVIEW_STATE'; videoTime: number; playing: boolean; activeTime: number; revision: number }
  | { type: 'PREVIEW_METADATA'; naturalRatio: number; duration?: number }
  | { type: 'PREVIEW_OUTPUT'; outputId: string; outputName: string }
  | { type: 'PREVIEW_SYSTEM_ACTION'; action: StageSystemActionType; payload?: { targetChapterIndex: number } }
  | { type: 'PREVIEW_PLUGIN_ACTION'; pluginId: string; actionId: string }
  | { type: 'PREVIEW_LOG'; level: 'info' | 'warn' | 'error'; message: string }
  | { type: 'PREVIEW_ERROR'; message: string };
