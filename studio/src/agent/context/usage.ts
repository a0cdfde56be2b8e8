/** Estimates how full the model's context is before a message is sent. */
import { ESTIMATED_IMAGE_TOKENS, isVisionImagePath } from '#studio/core-api/imageCodec.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { parseAttachRefs } from '../attachments/mentions.ts';
import type { AgentUiMessage } from '../conversations/records.ts';
import { fallbackTranscriptFromUi } from '../conversations/transcripts.ts';
import type { AgentChatMessage } from '../loop/messages.ts';
import { CHAT_TOOLS, generateAgentTools } from '../loop/studioTools.ts';
import { estimateToolTokens } from '../models/request.ts';
import { systemPromptForMode } from '../skills/skills.ts';
import { compactTokenLimitForWindow, contextWindowOf, estimateChatMessagesTokens, estimateTokens } from './tokens.ts';

export interface HistoryUsage {
  /**
   * Tells whether the stored transcript was measured, or one rebuilt from the shown messages
   * because the transcript was empty.
   */
  source: 'transcript' | 'ui';
  systemTokens: number;
  /** The tokens of the history, with the system prompt. */
  historyTokens: number;
}

export type AgentContextUsage = ReturnType<typeof computeContextUsage>;

/**
 * Gives 999 as "999" and 12,340 as "12.3K".
 */
export const formatTokensK = (count: number): string => (count >= 1000 ? `${(count / 1000).toFixed(1)}K` : `${count}`);

/** The size of the tools' descriptions in each agent mode. Missing until it is measured, since the tools load late. */
export const toolTokens = createSignalStore<Readonly<Record<string, number>>>({});

export async function measureTools(agentMode: string): Promise<void> {
  // Each mode is measured once; later calls return at once.
  if (toolTokens.get()[agentMode] !== undefined) return;
  const tools = await generateAgentTools(createUnusedContext, agentMode === 'chat' ? CHAT_TOOLS : {});
  // Merges into the value current at this moment, so that a mode measured during the wait above
  // isn't lost.
  toolTokens.set((known) => ({ ...known, [agentMode]: estimateToolTokens(tools) }));
}

/**
 * Measuring needs only the tools' descriptions. A tool that asks for its context gets this error.
 */
const createUnusedContext = () => {
  throw new Error('这些工具只用于测量');
};

export function measureHistory(
  transcript: readonly AgentChatMessage[],
  shown: readonly AgentUiMessage[],
  agentMode: string,
): HistoryUsage {
  const history = transcript.length > 0 ? transcript : fallbackTranscriptFromUi(shown);
  const system = history.filter(({ role }) => role === 'system');
  // A history without a system message is measured as if the mode's prompt were already in it. The
  // addition goes into both totals, so systemTokens stays a part of historyTokens.
  const addedPrompt = system.length > 0 ? 0 : estimateTokens(systemPromptForMode(agentMode));
  // Finds images by the attachment mentions in the author's texts and adds a fixed estimate for
  // each. Other kinds of attachments add nothing here.
  const images = history
    .flatMap(({ role, content }) => (role === 'user' ? parseAttachRefs(content) : []))
    .filter(({ kind, relativePath }) => kind === 'assets' && isVisionImagePath(relativePath));
  return {
    source: transcript.length > 0 ? 'transcript' : 'ui',
    systemTokens: addedPrompt + estimateChatMessagesTokens(system),
    historyTokens: addedPrompt + estimateChatMessagesTokens(history) + images.length * ESTIMATED_IMAGE_TOKENS,
  };
}

/** Compares the used tokens with the compaction limit, less the size of the tools' descriptions. */
export function computeContextUsage(
  history: HistoryUsage,
  contextSize: string,
  extraTokens: number,
  toolDefinitionTokens = 0,
) {
  const windowTokens = contextWindowOf(contextSize);
  // The tools' descriptions are sent with each request, so they lower the line instead of raising
  // the used tokens. A 200,000 window with 12,000 tokens of tools gives 180,000 - 12,000 =
  // 168,000.
  const compactLine = compactTokenLimitForWindow(windowTokens) - toolDefinitionTokens;
  const usedTokens = history.historyTokens + extraTokens;
  // Rounded to one decimal and held between 0.5 and 100: 84,000 of 168,000 gives 50. Rounding can
  // reach 100 just below the line, as with 167,950, so overCompactLine compares the token counts
  // themselves.
  const percent = Math.min(100, Math.max(0.5, Math.round((usedTokens / compactLine) * 1000) / 10));
  return {
    ...history,
    extraTokens,
    toolDefinitionTokens,
    windowTokens,
    compactLine,
    usedTokens,
    percent,
    overCompactLine: usedTokens >= compactLine,
  };
}
