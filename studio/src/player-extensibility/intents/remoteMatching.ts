import { describeSituation, type IntentCandidate, type IntentMatch, type IntentSituation, readChoice } from '#core';
import { getCurrentAuthUser } from '#studio/auth/session/account.ts';
import { askIntentBackend, type IntentFailure } from './backend.ts';

interface RemoteMatchInput extends IntentSituation {
  signal?: AbortSignal;
}

export interface RemoteIntentResult {
  /** The chosen candidate's id; null when there is none. */
  optionId: string | null;
  confidence: number;
  failure?: IntentFailure;
  /** The backend's error message. */
  message?: string;
  modelKey?: string;
  reason?: string;
  /** The backend doubts the model's answer. */
  hallucinated?: boolean;
  /** What the model was asked, and its raw answer. */
  context?: Record<string, unknown>;
  rawResponse?: Record<string, unknown>;
}

export interface RemoteVoiceIntentResult extends RemoteIntentResult {
  transcription: string;
}

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

function readVerdict(data: Record<string, unknown>, candidates: readonly IntentCandidate[]): RemoteIntentResult {
  return {
    ...readChoice(data, candidates),
    modelKey: textOf(data.modelKey),
    reason: textOf(data.reason),
    hallucinated: Boolean(data.hallucinated),
    context: data.context as RemoteIntentResult['context'],
    rawResponse: data.rawResponse as RemoteIntentResult['rawResponse'],
  };
}

function authorHeader(): Record<string, string> | undefined {
  const userId = getCurrentAuthUser()?.userId;
  return userId ? { 'X-Author-User-Id': userId } : undefined;
}

/** Asks a language model which option a sentence means. Failures are returned, not thrown. */
export async function matchIntentRemotely({
  input,
  signal,
  ...situation
}: RemoteMatchInput & { input: string }): Promise<RemoteIntentResult> {
  const answer = await askIntentBackend({
    name: 'match-intent',
    body: { input, ...describeSituation(situation) },
    failures: { INTENT_TIMEOUT: 'timeout' },
    headers: authorHeader(),
    signal,
  });
  if (answer.failure) return { optionId: null, confidence: 0, ...answer };
  return readVerdict(answer.data, situation.candidates);
}

/** Asks a language model which option a recording means. Upload the recording first. */
export async function matchVoiceIntentRemotely({
  audioUrl,
  format,
  signal,
  ...situation
}: RemoteMatchInput & { audioUrl: string; format?: string }): Promise<RemoteVoiceIntentResult> {
  const answer = await askIntentBackend({
    name: 'match-voice-intent',
    body: { audioUrl, format: format || 'webm', ...describeSituation(situation) },
    failures: { VOICE_INTENT_TIMEOUT: 'timeout' },
    headers: authorHeader(),
    signal,
  });
  if (answer.failure) return { optionId: null, confidence: 0, transcription: '', ...answer };
  const transcription = textOf(answer.data.transcription)?.trim() ?? '';
  return { ...readVerdict(answer.data, situation.candidates), transcription };
}

export interface IntentProbeResult {
  local: IntentMatch;
  /** Absent when the local answer was clear enough. */
  remote?: RemoteIntentResult;
  threshold: number;
  localHit: boolean;
  ambiguous: boolean;
}
