/** Asks the backend's models which choice a typed or spoken answer means. A packaged work pays with its key. */
import { describeSituation, type IntentSituation, readChoice, recordingFormatOf } from '#core';
import type { Recording } from '../media/recorder.ts';

/** What the player reads from the "app-config.json" of a packaged work. */
export interface IntentService {
  apiBase: string;
  projectKey: string;
  /**
   * Sent as a header of its own, which is left out when this is missing or empty.
   */
  authorUserId?: string;
}

export interface IntentRequest extends IntentSituation {
  /**
   * Not sent as `input` when there is `audio`.
   */
  text?: string;
  audio?: Recording;
  signal?: AbortSignal;
}

export interface IntentResult {
  optionId: string | null;
  confidence: number;
  transcription?: string;
  /**
   * 'network' also covers a request that the caller has aborted.
   */
  failure?: 'timeout' | 'credits' | 'network' | 'server';
  reason?: string;
}

/**
 * One limit for the whole of `askIntent`: with a recording, three requests in turn share these 30
 * seconds.
 */
const PATIENCE_MS = 30_000;

class Refusal extends Error {
  readonly failure: IntentResult['failure'];

  constructor(code: string, message: string) {
    super(message);
    // `post` passes the text 'undefined' when an answer has no code, and `upload` passes an empty
    // one: both end up as 'server'.
    this.failure = code === 'INSUFFICIENT_CREDITS' ? 'credits' : code.endsWith('TIMEOUT') ? 'timeout' : 'server';
  }
}

/** Finds the choice that the viewer's answer means. Never throws: the result names the failure. */
export async function askIntent(service: IntentService | undefined, request: IntentRequest): Promise<IntentResult> {
  const nothing = { optionId: null, confidence: 0 };
  if (!service) return { ...nothing, failure: 'server', reason: '这个版本没有连接识别服务' };
  const patience = AbortSignal.timeout(PATIENCE_MS);
  // The web views of older phones lack `AbortSignal.any`.
  const asking = new AbortController();
  const { signal } = asking;
  // Either signal ends the request in progress. A signal that was aborted earlier sends no event
  // any more, hence the check in the `try` block.
  for (const end of [patience, request.signal]) end?.addEventListener('abort', () => asking.abort());
  try {
    request.signal?.throwIfAborted();
    const { text: input = '', audio, candidates } = request;
    const sentence = audio ? await upload(service, audio, signal) : { input };
    const body = { ...sentence, ...describeSituation(request) };
    const answer = await post(service, audio ? 'match-voice-intent' : 'match-intent', body, signal);
    const { transcription, reason } = answer;
    return {
      ...readChoice(answer, candidates),
      ...(typeof transcription === 'string' && { transcription }),
      ...(typeof reason === 'string' && { reason }),
    };
  } catch (error) {
    // Both signals abort `asking` in the same way, so the error can't tell them apart, but
    // `patience` can. A Refusal keeps the cause it was made with.
    const failure = error instanceof Refusal ? error.failure : patience.aborted ? 'timeout' : 'network';
    return { ...nothing, failure, reason: (error as Error).message };
  }
}

async function upload(service: IntentService, { blob }: Recording, signal: AbortSignal) {
  const mimeType = blob.type || 'audio/webm';
  const format = recordingFormatOf(mimeType);
  // The backend hands out an address, the recording itself goes there by PUT, and `fileUrl` then
  // stands for it in the request that finds the choice.
  const { uploadUrl, fileUrl } = await post(service, 'audio-upload-url', { ext: format, mimeType }, signal);
  if (typeof uploadUrl !== 'string') throw new Refusal('', '录音没有上传地址');
  const stored = await fetch(uploadUrl, { method: 'PUT', headers: { 'Content-Type': mimeType }, body: blob, signal });
  if (!stored.ok) throw new Refusal('', `录音上传失败（${stored.status}）`);
  return { audioUrl: fileUrl, format };
}

async function post(service: IntentService, name: string, body: unknown, signal: AbortSignal) {
  const { apiBase, projectKey, authorUserId } = service;
  // One slash at the end of `apiBase` is dropped, so that the path never starts with two.
  const response = await fetch(`${apiBase.replace(/\/$/, '')}/api/player/${name}`, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      'X-Project-Key': projectKey,
      ...(authorUserId && { 'X-Author-User-Id': authorUserId }),
    },
    body: JSON.stringify(body),
    signal,
  });
  type Envelope = { success?: boolean; code?: string; message?: string; data?: Record<string, unknown> };
  // A body that isn't JSON becomes null, and so a Refusal that names the HTTP status.
  const answer = (await response.json().catch(() => null)) as Envelope | null;
  // `success` may be absent: with a 2xx status, an object is refused only for an explicit false.
  // Without `data`, the caller gets an empty object and no error.
  if (response.ok && answer && answer.success !== false) return answer.data ?? {};
  throw new Refusal(String(answer?.code), answer?.message ?? `识别服务出错（${response.status}）`);
}
