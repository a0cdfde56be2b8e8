/** What studio and player ask the backend's models about an answer, and how they read the reply. */
import type { IntentCandidate, OptionIntentHints } from './match.ts';

export interface IntentSituation {
  candidates: readonly IntentCandidate[];
  hints?: Readonly<Record<string, Readonly<OptionIntentHints> | undefined>>;
  prompt?: string;
  variables?: Readonly<Record<string, unknown>>;
}

const MAX_CONTEXT_VARS = 12;
const MAX_VARIABLE_TEXT = 40;

/** Keeps the first few variables, without long texts. */
function sanitizeVariables(variables: Readonly<Record<string, unknown>> = {}): Record<string, unknown> {
  const isUsable = (value: unknown) =>
    typeof value === 'number' ||
    typeof value === 'boolean' ||
    (typeof value === 'string' && value.length <= MAX_VARIABLE_TEXT);
  const usable = Object.entries(variables).filter(([, value]) => isUsable(value));
  return Object.fromEntries(usable.slice(0, MAX_CONTEXT_VARS));
}

export const describeSituation = ({ prompt = '', variables, candidates, hints = {} }: IntentSituation) => ({
  prompt,
  variables: sanitizeVariables(variables),
  candidates: candidates.map(({ id, text = '' }) => {
    const { keywords, utterances } = hints[id] ?? {};
    return { id, text, keywords, utterances };
  }),
});

/** Reads a model's choice. If the model names an option that was never offered, there is no choice. */
export function readChoice(reply: Record<string, unknown>, candidates: readonly IntentCandidate[]) {
  const chosen = candidates.find(({ id }) => id === reply.optionId);
  const confidence = Number.parseFloat(String(reply.confidence));
  return { optionId: chosen?.id ?? null, confidence: chosen && Number.isFinite(confidence) ? confidence : 0 };
}

export function recordingFormatOf(mimeType: string): string {
  if (mimeType.includes('webm')) return 'webm';
  return mimeType.includes('mp4') ? 'm4a' : 'wav';
}
