import { type IntentCandidate, normalizeUtterance, type OptionIntents } from '#core';
import { dispatchCreditsLocked, parseRequiredCredits } from './credits.ts';

export interface ExpansionRequest {
  options: readonly IntentCandidate[];
  hints: Readonly<OptionIntents>;
  prompt?: string;
  /** How many sentences to write for each option. */
  perOption?: number;
  signal?: AbortSignal;
}

export type ExpansionFailure = 'network' | 'credits' | 'timeout' | 'empty' | 'server';

export interface ExpansionResult {
  /** New example sentences by option id; none after a failure. */
  expansions: Record<string, string[]>;
  failure?: ExpansionFailure;
  /** The backend's own words. */
  message?: string;
}

interface ExpansionAnswer {
  success?: boolean;
  code?: unknown;
  message?: unknown;
  data?: { expansions?: Record<string, string[]> };
}

const FAILURES: Readonly<Record<string, ExpansionFailure>> = {
  INSUFFICIENT_CREDITS: 'credits',
  EXPAND_TIMEOUT: 'timeout',
  EXPAND_EMPTY: 'empty',
};

/** Has the backend write more example sentences in the style of the author's own. Every failure is a result. */
export async function expandUtterances(request: ExpansionRequest): Promise<ExpansionResult> {
  const { options, hints, prompt = '', perOption = 20, signal } = request;
  const body = {
    prompt,
    perOption,
    options: options.map(({ id, text = '' }) => ({ id, text, seeds: hints[id]?.utterances ?? [] })),
  };
  let response: Response;
  try {
    response = await fetch('/api/creator/agent/expand-utterances', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      credentials: 'include',
      body: JSON.stringify(body),
      signal,
    });
  } catch {
    return { expansions: {}, failure: 'network' };
  }
  const answer = (await response.json().catch(() => null)) as ExpansionAnswer | null;
  if (response.ok && answer && answer.success !== false) return { expansions: answer.data?.expansions ?? {} };

  const failure = FAILURES[String(answer?.code)] ?? 'server';
  if (failure === 'credits') dispatchCreditsLocked(parseRequiredCredits(answer));
  return { expansions: {}, failure, message: typeof answer?.message === 'string' ? answer.message : undefined };
}

/** Adds new example sentences to the author's, without those that say the same. */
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
