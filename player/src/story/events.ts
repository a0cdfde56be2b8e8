import type { InteractionBackground } from './background.ts';
import type { InteractionNode, SceneNode } from './graph.ts';
import type { VariableChange } from './variables.ts';

/** What the viewer sees now. Entering a node makes a new object, even for the same node. */
export type StoryView =
  | { kind: 'scene'; node: SceneNode; startAt: number }
  | { kind: 'interaction'; node: InteractionNode; background: InteractionBackground }
  | { kind: 'ending'; node: SceneNode; outcome: Outcome; nextChapterIndex?: number };

export type Outcome = 'completion' | 'failure';

/** Who asks for an exit. An "option" or a "voice" may take only exits that the viewer can see. */
export type ExitAuthor = 'stage' | 'extension' | 'option' | 'voice' | 'countdown';

export type StoryEvent =
  | { type: 'scene'; sceneId: string }
  /** An empty id: the interaction was left. */
  | { type: 'interaction'; interactionId: string }
  | { type: 'variables'; changes: VariableChange[] }
  | { type: 'ended'; outcome: Outcome }
  /** The host must move its media to this time. */
  | { type: 'seek'; seconds: number }
  /** The story has entered a node or an ending: the moment to save. */
  | { type: 'checkpoint' }
  /** A move waits until the runner's `lock` is opened. */
  | { type: 'locked' }
  | { type: 'warning'; message: string }
  | { type: 'error'; message: string };

export type PlaybackState =
  | 'idle'
  | 'playing'
  | 'waiting_interaction'
  | 'pending_transition'
  | 'interrupted'
  | 'game_over'
  | 'completed'
  | 'error'
  | 'disposed';

export interface ExecutionIdentity {
  sessionId: string;
  executionRevision: number;
  nodeId: string;
  nodeExecutionId: string;
}
