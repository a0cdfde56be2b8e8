/** Types and functions that the hosted and the local model share. */
import { estimateTokens } from '../context/tokens.ts';
import type { AgentTokenUsage, ContextSize, ThinkingEffort } from '../conversations/records.ts';
import type { AgentTool } from '../loop/messages.ts';

export interface UsageReport {
  /** Identifies one model call. When a call reports more than once, its last report counts. */
  request: symbol;
  isHosted: boolean;
  usage: Pick<AgentTokenUsage, 'promptTokens' | 'completionTokens'> & Partial<AgentTokenUsage>;
  costCredits?: number;
}

export interface LlmOptions {
  taskId: string;
  modelKey?: string;
  thinkingEffort?: ThinkingEffort;
  contextSize?: ContextSize;
  enableThinking?: boolean;
  onStepUsage?: (report: UsageReport) => void;
  /** The project to read mentioned images from. */
  imageHost?: { projectRoot: string };
  textOnly?: boolean;
}

/** Estimates the size of the tools as they are sent, with their parameters, which are most of it. */
export const estimateToolTokens = (tools: readonly AgentTool[]): number =>
  estimateTokens(JSON.stringify(wireTools(tools)));

export const wireTools = (tools: readonly AgentTool[]) =>
  tools.map(({ name, description, parameters }) => ({ type: 'function', function: { name, description, parameters } }));
