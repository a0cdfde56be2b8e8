/** Whether a message can go out now, and what it is likely to cost. */
import type { AgentModel } from '../model-picker/useModels.ts';

/**
 * Gives credits, rounded up to four decimals. For 1,000 prompt tokens at the default prices the
 * answer counts as 800 tokens: (40,000 + 128,000) / 100 = 1,680, which gives 0.168.
 */
export function estimateRequiredCredits(promptTokens: number, pricing?: AgentModel['pricing']): number {
  const { inputCreditsPerMillion = 40, outputCreditsPerMillion = 160 } = pricing ?? {};
  // Estimates the answer at 60% of the prompt, held between 800 and 4,000 tokens.
  const completionTokens = Math.min(4000, Math.max(800, Math.ceil((promptTokens * 6) / 10)));
  return Math.ceil((promptTokens * inputCreditsPerMillion + completionTokens * outputCreditsPerMillion) / 100) / 10_000;
}

export function getAgentSendBlockReason(state: {
  usingLocal: boolean;
  localReady: boolean;
  user: { credits: number } | null;
  estimate: number;
}): 'local-config' | 'login' | 'credits' | null {
  // A local model needs neither login nor credits.
  if (state.usingLocal) return state.localReady ? null : 'local-config';
  if (!state.user) return 'login';
  // A balance that isn't a finite number doesn't block sending.
  return Number.isFinite(state.user.credits) && state.user.credits < state.estimate ? 'credits' : null;
}
