/** Stores a project's conversations as files in its folder, else in `localStorage`, which always mirrors the list. */
import { isPlainObject } from '#schema';
import type { AgentReport } from '#studio/core-api/agent-bridge/dispatcher.ts';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { type AgentFile, agentFile, safeFileName } from './agentFiles.ts';
import { type AgentSessionMeta, type AgentUiMessage, closeOpenSteps } from './records.ts';
import { imageSafeJsonReplacer } from './redaction.ts';

function getStorageKeys(root: string | null): { indexKey: string; activeKey: string } {
  const name = root?.replaceAll('\\', '/').toLowerCase() ?? '';
  let hash = 0;
  for (let index = 0; index < name.length; index++) hash = (hash * 31 + name.charCodeAt(index)) | 0;
  const suffix = root ? `proj_${Math.abs(hash).toString(36)}` : 'global';
  return { indexKey: `halvenor:agent_sessions_${suffix}`, activeKey: `halvenor:agent_active_session_id_${suffix}` };
}

/** Cached JSON of messages: while an answer streams, only its own message has to be converted again. */
const messageTexts = new WeakMap<AgentUiMessage, string>();

function messageText(message: AgentUiMessage): string {
  let text = messageTexts.get(message);
  if (text !== undefined) return text;
  // The snapshot goes back into the work on a revert, so its images must stay.
  const { preModificationSnapshot: snapshot, ...shown } = message;
  text = JSON.stringify(shown, imageSafeJsonReplacer);
  if (snapshot) text = `${text.slice(0, -1)},"preModificationSnapshot":${JSON.stringify(snapshot)}}`;
  messageTexts.set(message, text);
  return text;
}

const entriesWith = <Entry>(list: unknown, textField: string): Entry[] =>
  Array.isArray(list) ? list.filter((entry) => isPlainObject(entry) && typeof entry[textField] === 'string') : [];

/** Marks a task that ran when the studio was killed as interrupted, and a queued message as an ordinary one. */
function asEnded(message: AgentUiMessage): AgentUiMessage {
  if (message.queueState === 'queued') return { ...message, queueState: undefined };
  if (message.role !== 'assistant' || !message.taskId || message.status) return message;
  const notRun = translate('agent.steps.not_run', '该操作未执行');
  const toolCalls = message.toolCalls && closeOpenSteps(message.toolCalls, notRun);
  const text = message.text || translate('agent.task.stopped', '（任务已被中止）');
  return { ...message, text, toolCalls, isThinking: false, status: 'interrupted' };
}

/** Reads a list. A damaged file is moved aside; a locked one makes the call reject, so it isn't taken for empty. */
async function readList(file: AgentFile): Promise<unknown> {
  const text = await file.read();
  if (!text?.trim()) return [];
  const list = parseJson(text);
  if (Array.isArray(list)) return list;
  console.warn(`[agent] 文件已损坏，已另存: ${file.path}`);
  await file.moveAside();
  notify(
    'warning',
    translate('agent.task.file_damaged', '对话记录已损坏，无法显示。原文件保留在作品的 {folder} 文件夹中。', {
      folder: file.path.slice(file.path.lastIndexOf('.HV/'), file.path.lastIndexOf('/')),
    }),
  );
  return [];
}

const reportTurns = createQueues();

export class ConversationStorage {
  readonly #root: string | null;
  readonly #keys: ReturnType<typeof getStorageKeys>;
  readonly #indexFile: AgentFile | null;

  constructor(root: string | null) {
    this.#root = root;
    this.#keys = getStorageKeys(root);
    this.#indexFile = agentFile(root, 'agent-sessions/index.json');
  }

  get hasFolder(): boolean {
    return this.#indexFile !== null;
  }

  readMirror(): { sessions: AgentSessionMeta[]; activeId: string | null } {
    const sessions = this.#migrate(parseJson(readStoredText(this.#keys.indexKey)));
    return { sessions, activeId: readStoredText(this.#keys.activeKey) };
  }

  writeMirror(sessions: readonly AgentSessionMeta[], activeId: string): void {
    storeText(this.#keys.indexKey, JSON.stringify(sessions));
    storeText(this.#keys.activeKey, activeId);
  }

  /** `isOlderForm`: the list came from the single file of earlier versions, which is only ever read. */
  async readIndex(): Promise<{ sessions: AgentSessionMeta[]; isOlderForm: boolean }> {
    const sessions = this.#migrate(this.#indexFile && (await readList(this.#indexFile)));
    if (sessions.length > 0) return { sessions, isOlderForm: false };
    const older = await agentFile(this.#root, 'agent-sessions.json')
      ?.read()
      .catch((error: unknown) => console.warn('[agent] 无法读取旧版会话:', error));
    return { sessions: this.#migrate(parseJson(older ?? null)), isOlderForm: true };
  }

  /** Reads the conversations from the folder's list that this window doesn't know, as after a sync. */
  async readOthers(isKnown: (sessionId: string) => boolean): Promise<AgentSessionMeta[]> {
    const list = this.#indexFile ? await readList(this.#indexFile) : [];
    return this.#migrate(entriesWith<AgentSessionMeta>(list, 'id').filter(({ id }) => !isKnown(id)));
  }

  writeIndex(sessions: readonly AgentSessionMeta[]): void {
    void this.#indexFile?.write(JSON.stringify(sessions));
  }

  async readMessages(sessionId: string): Promise<AgentUiMessage[]> {
    const file = this.#fileOf(sessionId);
    const list = file ? await readList(file) : parseJson(readStoredText(this.#keyOf(sessionId)));
    return entriesWith<AgentUiMessage>(list, 'text').map(asEnded);
  }

  writeMessages(sessionId: string, messages: readonly AgentUiMessage[]): void {
    const text = `[${messages.map(messageText).join(',')}]`;
    const file = this.#fileOf(sessionId);
    if (file) void file.write(text);
    else storeText(this.#keyOf(sessionId), text);
  }

  removeMessages(sessionId: string): void {
    const file = this.#fileOf(sessionId);
    if (file) void file.remove();
    else globalThis.localStorage?.removeItem(this.#keyOf(sessionId));
  }

  /** Stores a report for a work that isn't open in this window. The work's next opening adds it to a conversation. */
  addReport(report: AgentReport): Promise<void> {
    return this.#changeReports((reports, file) => file.write(JSON.stringify([...reports, report])));
  }

  takeReports(take: (reports: AgentReport[]) => Promise<void>): Promise<void> {
    return this.#changeReports(async (reports, file) => {
      if (reports.length === 0) return;
      await take(reports);
      await file.remove();
    });
  }

  #changeReports(change: (reports: AgentReport[], file: AgentFile) => Promise<void>): Promise<void> {
    const file = agentFile(this.#root, 'agent-reports.json');
    if (!file) return Promise.resolve();
    return reportTurns(file.path, async () => change(entriesWith<AgentReport>(await readList(file), 'text'), file));
  }

  /** Moves messages out of the list, where earlier versions kept them. */
  #migrate(list: unknown): AgentSessionMeta[] {
    return entriesWith<AgentSessionMeta & { messages?: unknown }>(list, 'id').map(({ messages, ...record }) => {
      const inline = entriesWith<AgentUiMessage>(messages, 'text');
      if (inline.length > 0) this.writeMessages(record.id, inline);
      return { ...record, messageCount: record.messageCount ?? inline.length };
    });
  }

  #fileOf(sessionId: string): AgentFile | null {
    return agentFile(this.#root, `agent-sessions/${safeFileName(sessionId)}.json`);
  }

  #keyOf(sessionId: string): string {
    return `${this.#keys.indexKey}::msgs::${sessionId}`;
  }
}
