/** The window messages between the studio and the player page that plays a work in its device simulator. */
import type { VariableValue } from '#schema';
import type { SentWork, WORK_CHANGES } from './workChanges.ts';

export const STUDIO_BRIDGE_SOURCE = 'VANTORO_STUDIO';
export const PLAYER_BRIDGE_SOURCE = 'VANTORO_PLAYER';
export const PLAYER_CONSOLE_SOURCE = 'VANTORO_PLAYER_CONSOLE';
export const PLAYER_CHORD_SOURCE = 'VANTORO_PLAYER_CHORD';
export const STUDIO_BRIDGE_VERSION = 1;

/** Requests that an older player may not know. The studio sends only those that the player has announced. */
export const STUDIO_PLAYER_REQUEST_CAPABILITIES = ['GET_RUNTIME_STATE', 'CLICK_STAGE_ENTITY'] as const;
export type StudioPlayerRequestCapability = (typeof STUDIO_PLAYER_REQUEST_CAPABILITIES)[number];

/** Proof that a voice action belongs to one run of one interaction: the player makes it, the studio hands it back. */
export interface StudioVoiceToken {
  ownerId: string;
  execution: {
    sessionId: string;
    executionRevision: number;
    nodeId: string;
    nodeExecutionId: string;
  };
}

export function isStudioVoiceToken(value: unknown): value is StudioVoiceToken {
  const token = value as Partial<StudioVoiceToken> | null | undefined;
  const execution = token?.execution as Partial<StudioVoiceToken['execution']> | null | undefined;
  const isText = (text: unknown) => typeof text === 'string' && text !== '';
  return (
    [token?.ownerId, execution?.sessionId, execution?.nodeId, execution?.nodeExecutionId].every(isText) &&
    Number.isSafeInteger(execution?.executionRevision) &&
    execution!.executionRevision! >= 0
  );
}

export interface StudioVoiceAction {
  type: 'START_RECORD' | 'STOP_RECORD' | 'CANCEL_RECORD' | 'SUBMIT_TEXT';
  token: StudioVoiceToken;
  interactionId?: string;
  text?: string;
}

export interface StorySettings {
  projectRoot?: string;
  debugProgressBar: boolean;
  autoTour: boolean;
  preferredMicrophoneId: string;
  clearSaves: boolean;
  initialSceneId?: string;
}

/** A page that has missed an edit asks for the whole work with another "BRIDGE_READY". */
export type InitStoryCommand = { type: 'INIT_STORY' } & SentWork & StorySettings;

export type SimulatorCommand =
  | InitStoryCommand
  | { type: 'SET_PREFERRED_MICROPHONE'; deviceId: string }
  | { type: 'SET_DEBUG_PROGRESS_BAR' | 'SET_AUTO_TOUR'; enabled: boolean }
  | { type: 'SELECT_OPTION'; optionId: string }
  | { type: 'CLEAR_SAVES'; bundleId: string }
  | { type: 'RESOLVE_VOICE_INTENT'; optionId: string; text: string; token: StudioVoiceToken }
  | { type: 'SET_VOICE_AUDIO_LEVELS'; levels: number[] }
  | { type: 'PLAY' | 'PAUSE' | 'RESTART' | 'TOGGLE_STAR_CHART' | 'TEARDOWN' }
  | { type: 'JUMP_TO_SCENE'; sceneId: string }
  | { type: 'SEEK'; seconds: number };

export type SimulatorRequest = { type: 'GET_RUNTIME_STATE' } | { type: 'CLICK_STAGE_ENTITY'; entityId: string };

/** The player page's reports. All but the first carry the session of the newest "INIT_STORY". */
export type SimulatorEvent =
  | { type: 'BRIDGE_READY'; capabilities: readonly (StudioPlayerRequestCapability | typeof WORK_CHANGES)[] }
  | { type: 'STORY_READY'; bundleId: string }
  | { type: 'SCENE_CHANGE'; sceneId: string }
  | { type: 'INTERACTION_CHANGE'; interactionId: string }
  | { type: 'VARIABLES_CHANGE'; variables: Record<string, VariableValue> }
  | { type: 'VOICE_ACTION'; action: StudioVoiceAction }
  | { type: 'SAVE_SYNC'; bundleId: string; slotsRaw: string }
  | { type: 'BACK' }
  | { type: 'ENDED'; outcome: 'completion' | 'failure' }
  | { type: 'ERROR'; message: string };

/** The answer to "GET_RUNTIME_STATE". */
export interface PlayerRuntimeState {
  phase: 'package' | 'entry' | 'loading' | 'playing';
  playbackState: string;
  chapterIndex: number;
  sceneId: string;
  interactionId: string;
  time: number;
  duration: number;
  paused: boolean;
  ending: 'completion' | 'failure' | null;
  options: { id: string; text: string; enabled: boolean }[];
  /** The visible buttons of the stage on the screen, disabled ones included. */
  buttons: { id: string; text: string; enabled: boolean }[];
  /** Rises whenever the story enters a node, even the same one again. */
  entered: number;
  variables: Record<string, VariableValue>;
}

/** Why a click on a stage entity was not dispatched; empty when it was. */
export type ClickRefusal = '' | 'NOT_READY' | 'NOT_FOUND' | 'HIDDEN' | 'IGNORES_EVENTS';

export interface PlayerConsoleMessage {
  source: typeof PLAYER_CONSOLE_SOURCE;
  level: 'log' | 'info' | 'warn' | 'error' | 'debug';
  args: unknown[];
}

/** A key press while the player had the focus, with the fields of a keyboard event. */
export interface PlayerChordMessage {
  source: typeof PLAYER_CHORD_SOURCE;
  chord: { key: string; code: string; ctrlKey: boolean; metaKey: boolean; shiftKey: boolean; altKey: boolean };
}
