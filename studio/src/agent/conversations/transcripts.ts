/** The model's history of a conversation. The file has marks of compactions, then the history, then a seal. */
import { isPlainObject } from '#schema';
import { setLruEntry } from '#studio/platform/lru.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { jsonDigest } from '#studio/state/files/assetFiles.ts';
import type { AgentChatMessage } from '../loop/messages.ts';
import { agentFile, safeFileName } from './agentFiles.ts';
import type { AgentUiMessage } from './records.ts';
import { durableImageMessages } from './redaction.ts';

export const COMPACT_SUMMARY_PREFIX = '[context-summary]';
/** The number of cached histories. It is small, since they include screenshots. */
const CACHED_TRANSCRIPTS = 8;

interface CompactMark {
  type: 'compact';
  sessionId: string;
  historyVersion: number;
  ts: number;
}

export interface AgentTranscript {
  sessionId: string;
  historyVersion: number;
  compacted: boolean;
  messages: AgentChatMessage[];
  updatedAt: number;
  marks: CompactMark[];
}

const cache = new Map<string, AgentTranscript | null>();
const turns = createQueues();

const fileOf = (root: string | null, sessionId: string) =>
  agentFile(root, `agent-threads/${safeFileName(sessionId)}.jsonl`);

function parseTranscript(text: string): AgentTranscript | null {
  const records = text.split('\n').filter(Boolean).map(parseJson);
  const { ts, ...snapshot } = (records.pop() ?? {}) as AgentTranscript & { ts: number };
  return ts ? { ...snapshot, updatedAt: ts, marks: records as CompactMark[] } : null;
}

const SEAL_KEY = 'halvenor:agent_transcript_key';

/**
 * Returns a history's seal, made with the user's secret key: a received work could hide instructions for the model in
 * its history.
 */
function sealOf(text: string): Promise<string> {
  const key = readStoredText(SEAL_KEY) ?? crypto.randomUUID();
  storeText(SEAL_KEY, key);
  return jsonDigest([key, text]);
}

/** Checks the seal in the last line and gives the lines before it; an empty text when the seal is wrong. */
async function withoutSeal(raw: string): Promise<string> {
  const end = raw.trimEnd().lastIndexOf('\n') + 1;
  const [text, last] = [raw.slice(0, end), parseJson(raw.slice(end))];
  return isPlainObject(last) && last.seal === (await sealOf(text)) ? text : '';
}

async function read(root: string | null, sessionId: string): Promise<AgentTranscript | null> {
  const file = fileOf(root, sessionId);
  if (!file) return null;
  if (cache.has(file.path)) return cache.get(file.path) ?? null;
  try {
    const transcript = parseTranscript(await withoutSeal((await file.read()) ?? ''));
    setLruEntry(cache, file.path, transcript, CACHED_TRANSCRIPTS);
    return transcript;
  } catch (error) {
    console.warn('[agent] 无法读取对话记录:', error);
    return null;
  }
}

export const loadTranscript = (root: string | null, sessionId: string): Promise<AgentTranscript | null> =>
  turns(sessionId, () => read(root, sessionId));

/** Replaces the history by what `change` makes of the stored one; an empty result writes nothing. */
export function changeTranscript(
  root: string | null,
  sessionId: string,
  change: (stored: readonly AgentChatMessage[]) => readonly AgentChatMessage[],
): Promise<void> {
  return turns(sessionId, async () => {
    const file = fileOf(root, sessionId);
    const previous = await read(root, sessionId);
    const messages = change(previous?.messages ?? []).map((message) =>
      message.fromAuthor ? { ...message, fromAuthor: undefined } : message,
    );
    if (!file || messages.length === 0) return;
    const ts = Date.now();
    const compacted = messages.some(({ content }) => content.startsWith(COMPACT_SUMMARY_PREFIX));
    const isNewVersion = compacted && !previous?.compacted;
    const historyVersion = (previous?.historyVersion ?? 0) + Number(isNewVersion);
    const marks = [...(previous?.marks ?? [])];
    if (isNewVersion) marks.push({ type: 'compact', sessionId, historyVersion, ts });
    const head = { sessionId, historyVersion, compacted };
    setLruEntry(cache, file.path, { ...head, messages, updatedAt: ts, marks }, CACHED_TRANSCRIPTS);
    const snapshot = { type: 'snapshot', ...head, messages: durableImageMessages(messages), ts };
    const text = [...marks, snapshot].map((record) => `${JSON.stringify(record)}\n`).join('');
    await file.write(`${text}${JSON.stringify({ type: 'seal', seal: await sealOf(text) })}\n`);
  });
}

export const persistLoopTranscript = (
  root: string | null,
  sessionId: string,
  messages: readonly AgentChatMessage[],
): Promise<void> => changeTranscript(root, sessionId, () => messages);

export function deleteTranscript(root: string | null, sessionId: string): Promise<void> {
  return turns(sessionId, async () => {
    const file = fileOf(root, sessionId);
    if (!file) return;
    cache.delete(file.path);
    await file.remove();
  });
}

/** Clears the cache when a work is opened: another window or computer may have changed the files. */
export const forgetTranscripts = (): void => cache.clear();

export const transcriptsWritten = (): Promise<unknown> => turns.idle();

/** Appends a note to a history. An empty history stays empty, so the next task starts from the shown messages. */
export const appendUserNote = (messages: readonly AgentChatMessage[], content: string): readonly AgentChatMessage[] =>
  messages.length > 0 ? [...messages, { role: 'user', content }] : messages;

/** Prepares a history for a new task: without the old system prompt and a last message whose calls never ran. */
export function historyForNewTask(messages: readonly AgentChatMessage[]): AgentChatMessage[] {
  const history = messages.filter(({ role }) => role !== 'system');
  return history.at(-1)?.toolCalls?.length ? history.slice(0, -1) : history;
}

/** Builds a history from what the panel shows, for a conversation without a transcript. */
export const fallbackTranscriptFromUi = (messages: readonly AgentUiMessage[]): AgentChatMessage[] =>
  messages.flatMap((message) => {
    const { role, text, thinking } = message;
    const steps = describeSteps(message);
    if (role === 'assistant' && thinking?.trim()) return [{ role, content: text, thinking }, ...steps];
    return text.trim() ? [{ role, content: text }, ...steps] : steps;
  });

/**
 * Lists a task's successful steps in a message of their own: inside the assistant's text, the model would imitate the
 * list. Only tool names are taken, since a received work could hide instructions in the rest.
 */
function describeSteps({ toolCalls = [], isReverted }: AgentUiMessage): AgentChatMessage[] {
  const steps = toolCalls
    .filter(({ name, status }) => status === 'success' && /^[\w-]{1,64}$/.test(name))
    .map(({ name, reverted }) => name + (reverted || isReverted ? '（已被用户撤销，不再有效）' : ''));
  return steps.length > 0 ? [{ role: 'user', content: `[系统] 以上任务执行过的操作：${steps.join('、')}` }] : [];
}

export async function loadHistory(
  root: string | null,
  sessionId: string,
  shown: readonly AgentUiMessage[],
): Promise<AgentChatMessage[]> {
  const transcript = await loadTranscript(root, sessionId);
  return transcript?.messages.length ? historyForNewTask(transcript.messages) : fallbackTranscriptFromUi(shown);
}
