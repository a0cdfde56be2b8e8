import { type IntentCandidate, normalizeUtterance, type OptionIntents } from '#core';
import { askIntentBackend, type IntentFailure } from './backend.ts';

export interface ExpansionRequest {
  options: readonly IntentCandidate[];
  hints: Readonly<OptionIntents>;
  prompt?: string;
  perOption?: number;
  signal?: AbortSignal;
}

export interface ExpansionResult {
  /** New example sentences by option id; none after a failure. */
  expansions: Record<string, string[]>;
  failure?: IntentFailure;
  /** The backend's error message. */
  message?: string;
}

const FAILURES = { EXPAND_TIMEOUT: 'timeout', EXPAND_EMPTY: 'empty' } as const;

/** Has the backend write more example sentences in the style of the author's. Failures are returned, not thrown. */
export async function expandUtterances(request: ExpansionRequest): Promise<ExpansionResult> {
  const { options, hints, prompt = '', perOption = 20, signal } = request;
  const body = {
    prompt,
    perOption,
    options: options.map(({ id, text = '' }) => ({ id, text, seeds: hints[id]?.utterances ?? [] })),
  };
  const answer = await askIntentBackend({ name: 'expand-utterances', body, failures: FAILURES, signal });
  if (answer.failure) return { expansions: {}, ...answer };
  return { expansions: (answer.data.expansions ?? {}) as Record<string, string[]> };
}

/** Adds new example sentences to the author's, and leaves out duplicates. */
export function mergeExpansions(
  current: Readonly<OptionIntents>,
  expansions: Readonly<Record<string, readonly string[]>>,
): OptionIntents {
  const merged = { ...current };
  for (const [optionId, added] of Object.entries(expansions)) {
    const utterances = [...(current[optionId]?.utterances ?? [])];
    const known = new Set(['', ...utterances.map(normalizeUtterance)]);
    for (const utterance of added) {
      const normalized = normalizeUtterance(utterance);
      if (!known.has(normalized)) utterances.push(utterance);
      known.add(normalized);
    }
    merged[optionId] = { ...current[optionId], utterances };
  }
  return merged;
}
