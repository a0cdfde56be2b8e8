/** The model's side of a conversation, kept between tasks: a line for each compaction, then one with the whole history. */
import { isPlainObject } from '#schema';
import { setLruEntry } from '#studio/platform/lru.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import type { AgentChatMessage } from '../loop/messages.ts';
import { agentFile, safeFileName } from './agentFiles.ts';
import type { AgentUiMessage } from './records.ts';
import { durableImageMessages } from './redaction.ts';

export const COMPACT_SUMMARY_PREFIX = '[context-summary]';
/** Cached histories hold their screenshots. */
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

const isChatMessage = (value: unknown): value is AgentChatMessage =>
  isPlainObject(value) &&
  typeof value.content === 'string' &&
  ['system', 'user', 'assistant', 'tool'].includes(value.role as string);

/** A damaged line loses nothing else. The older form is one object without a type. */
function parseTranscript(raw: string, fileSessionId: string): AgentTranscript | null {
  const marks: CompactMark[] = [];
  let transcript: AgentTranscript | null = null;
  for (const record of raw.split('\n').map(parseJson).filter(isPlainObject)) {
    const sessionId = typeof record.sessionId === 'string' ? record.sessionId : fileSessionId;
    const historyVersion = typeof record.historyVersion === 'number' ? record.historyVersion : 0;
    const time = record.ts ?? record.updatedAt;
    const updatedAt = typeof time === 'number' ? time : Date.now();
    if (record.type === 'compact') {
      marks.push({ type: 'compact', sessionId, historyVersion, ts: updatedAt });
      if (transcript) Object.assign(transcript, { historyVersion, compacted: true, updatedAt });
    } else if (Array.isArray(record.messages)) {
      const messages = durableImageMessages(record.messages.filter(isChatMessage));
      transcript = { sessionId, historyVersion, compacted: record.compacted === true, messages, updatedAt, marks };
    }
  }
  return transcript;
}

async function read(root: string | null, sessionId: string): Promise<AgentTranscript | null> {
  const file = fileOf(root, sessionId);
  if (!file) return null;
  if (cache.has(file.path)) return cache.get(file.path) ?? null;
  try {
    const transcript = parseTranscript((await file.read()) ?? '', sessionId);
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
    await file.write([...marks, snapshot].map((record) => `${JSON.stringify(record)}\n`).join(''));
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

/** At an opening: somebody else may have gone on with the work meanwhile. */
export const forgetTranscripts = (): void => cache.clear();

export const transcriptsWritten = (): Promise<unknown> => turns.idle();

/** A note alone is no history. */
export const appendUserNote = (messages: readonly AgentChatMessage[], content: string): readonly AgentChatMessage[] =>
  messages.length > 0 ? [...messages, { role: 'user', content }] : messages;

/** A task brings its own system prompt, and does not go on from calls that never ran. */
export function historyForNewTask(messages: readonly AgentChatMessage[]): AgentChatMessage[] {
  const history = messages.filter(({ role }) => role !== 'system');
  return history.at(-1)?.toolCalls?.length ? history.slice(0, -1) : history;
}

/** For a conversation without a transcript: the words alone. */
export const fallbackTranscriptFromUi = (messages: readonly AgentUiMessage[]): AgentChatMessage[] =>
  messages.flatMap(({ role, text, thinking }) => {
    if (role === 'assistant' && thinking?.trim()) return [{ role, content: text, thinking }];
    return text.trim() ? [{ role, content: text }] : [];
  });

export async function loadHistory(
  root: string | null,
  sessionId: string,
  shown: readonly AgentUiMessage[],
): Promise<AgentChatMessage[]> {
  const transcript = await loadTranscript(root, sessionId);
  return transcript?.messages.length ? historyForNewTask(transcript.messages) : fallbackTranscriptFromUi(shown);
}
