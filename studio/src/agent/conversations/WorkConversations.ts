import { roundTo } from '#core';
import type { AgentReport } from '#studio/core-api/agent-bridge/dispatcher.ts';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { getLruEntry } from '#studio/platform/lru.ts';
import { visibleUserText } from '../attachments/visibleText.ts';
import { cutText } from '../context/tokens.ts';
import { newAgentId } from '../ids.ts';
import { forgetCheckpoints } from '../revert/checkpoints.ts';
import type { AgentSession, AgentSessionMeta, AgentUiMessage } from './records.ts';
import { agentSessionRuntime, runningTasks } from './runState.ts';
import { ConversationStorage } from './storage.ts';
import { appendUserNote, changeTranscript, deleteTranscript, forgetTranscripts } from './transcripts.ts';

export type MessagesUpdate = (messages: AgentUiMessage[]) => AgentUiMessage[];

const CONTENT_LRU_MAX = 8;
const STORAGE_DELAY_MS = 400;
const DISK_DELAY_MS = 1000;
const READ_RETRY_MS = 2000;
const DEFAULT_TITLE = '新对话';
const TITLE_LENGTH = 14;
const NOT_LOADED: AgentUiMessage[] = [];

const warn = (error: unknown) => console.warn('[agent] 无法读取会话:', error);

const newSession = (number: number, title = `${DEFAULT_TITLE} ${number}`): AgentSessionMeta => ({
  id: newAgentId('session', 4),
  title,
  createdAt: Date.now(),
  updatedAt: Date.now(),
  messageCount: 0,
  totalCostCredits: 0,
  thinkingEffort: 'medium',
  contextSize: '200k',
});

function recomputeMeta(session: AgentSessionMeta, messages: readonly AgentUiMessage[]): AgentSessionMeta {
  // A message that has only attached files can't give the conversation a title.
  const hasWords = ({ role, text }: AgentUiMessage) => role === 'user' && visibleUserText(text) !== '';
  const opening = session.title.startsWith(DEFAULT_TITLE) && messages.find(hasWords)?.text;
  const cost = messages.reduce((sum, { costCredits }) => sum + (costCredits ?? 0), session.clearedCostCredits ?? 0);
  return {
    ...session,
    title: (opening && cutText(visibleUserText(opening), TITLE_LENGTH).trim()) || session.title,
    messageCount: messages.length,
    totalCostCredits: roundTo(cost, 4),
    updatedAt: Date.now(),
  };
}

/** The newest instance for each project folder. */
const openings = new Map<string | null, WeakRef<WorkConversations>>();

/** The conversations of one project. Its reads, timers and tasks stay with it, whatever project is opened next. */
export class WorkConversations {
  readonly root: string | null;
  #sessions: AgentSessionMeta[];
  #activeId: string;
  #activeView: AgentSession | undefined;
  #viewedRecord: AgentSessionMeta | undefined;
  /** The instance that took over when the project was opened again. Late changes, such as a task's cost, go there. */
  #next: WorkConversations | undefined;
  #isIndexDue = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  readonly #storage: ConversationStorage;
  readonly #changed: () => void;
  readonly #indexRead: Promise<void>;
  /** The messages of conversations that are in memory, the least recently used first. */
  readonly #contents = new Map<string, AgentUiMessage[]>();
  readonly #loading = new Map<string, { waiting: MessagesUpdate[]; done: Promise<void> }>();
  readonly #due = new Set<string>();
  /** Conversations created or changed here, which the list on the disk may not have yet. */
  readonly #touched = new Set<string>();
  /** Deleted conversations, which the list on the disk may still have. */
  readonly #deleted = new Set<string>();

  constructor(root: string | null, changed: () => void) {
    this.root = root;
    this.#changed = changed;
    const earlier = openings.get(root)?.deref();
    if (earlier) {
      if (earlier.#timer) void earlier.flush();
      earlier.#next = this;
    }
    openings.set(root, new WeakRef(this));
    forgetTranscripts();
    this.#storage = new ConversationStorage(root);
    const { sessions, activeId } = this.#storage.readMirror();
    this.#sessions = sessions.length > 0 ? sessions : [newSession(1)];
    this.#activeId = '';
    this.#activate(activeId);
    this.#indexRead = this.#readIndex().catch(warn);
    this.#storage
      .takeReports(async (reports) => {
        for (const report of reports) await this.leaveReport(report);
        await this.flush();
      })
      .catch(warn);
  }

  getSessions(): AgentSessionMeta[] {
    return this.#sessions;
  }

  getActiveSessionId(): string {
    return this.#activeId;
  }

  listedOrActive(sessionId: string | undefined): string {
    return sessionId && this.#find(sessionId) ? sessionId : this.#activeId;
  }

  /** Gives the same object until the record or its messages change. */
  getActiveSession(): AgentSession {
    const record = this.#find(this.#activeId)!;
    const messages = this.#contents.get(record.id) ?? NOT_LOADED;
    if (this.#viewedRecord !== record || this.#activeView?.messages !== messages) {
      this.#viewedRecord = record;
      this.#activeView = { ...record, messages };
    }
    return this.#activeView;
  }

  /** Gives a conversation's messages. If they aren't in memory, gives an empty list and starts to read them. */
  getSessionMessages(sessionId: string): AgentUiMessage[] {
    if (this.#next) return this.#next.getSessionMessages(sessionId);
    const messages = getLruEntry(this.#contents, sessionId);
    if (!messages && this.#find(sessionId)) this.#load(sessionId);
    return messages ?? NOT_LOADED;
  }

  async readSessionMessages(sessionId: string): Promise<AgentUiMessage[]> {
    if (this.#next) return this.#next.readSessionMessages(sessionId);
    await this.#indexRead;
    this.getSessionMessages(sessionId);
    await this.#loading.get(sessionId)?.done;
    return this.getSessionMessages(sessionId);
  }

  createSession(title?: string): string {
    const session = newSession(this.#sessions.length + 1, title || undefined);
    this.#sessions = [session, ...this.#sessions];
    this.#contents.set(session.id, []);
    this.#touched.add(session.id);
    this.#activate(session.id);
    this.#evict();
    this.#saveSoon();
    return session.id;
  }

  switchSession(sessionId: string): void {
    if (!this.#find(sessionId)) return;
    this.#activate(sessionId);
    this.#changed();
  }

  /** Deletes a conversation. The last conversation is emptied instead. */
  deleteSession(sessionId: string): void {
    if (!this.#find(sessionId)) return;
    if (this.#sessions.length === 1) return this.clearCurrentSession();
    this.#forgetTasks(sessionId);
    this.#sessions = this.#sessions.filter(({ id }) => id !== sessionId);
    this.#deleted.add(sessionId);
    this.#contents.delete(sessionId);
    this.#due.delete(sessionId);
    this.#storage.removeMessages(sessionId);
    this.#activate(this.#activeId);
    this.#saveSoon();
  }

  clearCurrentSession(): void {
    const sessionId = this.#activeId;
    this.#forgetTasks(sessionId);
    this.#changeRecord(sessionId, (record) => ({ ...record, clearedCostCredits: record.totalCostCredits }));
    this.updateSessionMessages(sessionId, () => []);
  }

  updateSessionMessages(sessionId: string, update: MessagesUpdate): void {
    if (this.#next) return this.#next.updateSessionMessages(sessionId, update);
    if (!this.#find(sessionId)) return;
    const before = getLruEntry(this.#contents, sessionId);
    if (!before) {
      this.#touched.add(sessionId);
      return void this.#load(sessionId).push(update);
    }
    const messages = update(before);
    if (messages === before) return;
    this.#contents.set(sessionId, messages);
    this.#due.add(sessionId);
    this.#changeRecord(sessionId, (record) => recomputeMeta(record, messages));
  }

  /** Adds a report to its conversation. The running task reads it, or else the next one does. */
  async leaveReport({ text, sender, sessionId: asked }: AgentReport): Promise<void> {
    await this.#indexRead;
    const sessionId = this.listedOrActive(asked);
    await this.readSessionMessages(sessionId);
    const queueId = runningTasks.get(sessionId)?.enqueueSteering(text);
    const message: AgentUiMessage = { role: 'user', text, sender, ...(queueId && { queueId, queueState: 'queued' }) };
    this.updateSessionMessages(sessionId, (messages) => [...messages, message]);
    if (sessionId !== this.#activeId) agentSessionRuntime.update(sessionId, { needsReview: true });
    if (!queueId) await changeTranscript(this.root, sessionId, (stored) => appendUserNote(stored, text));
  }

  /** Writes all unsaved changes now. `isLast`: the page is closing and can't read the list on the disk first. */
  async flush({ isLast = false } = {}): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#storage.writeMirror(this.#sessions, this.#activeId);
    for (const sessionId of this.#due) this.#write(sessionId);
    await this.#indexRead;
    if (!this.#isIndexDue) return;
    this.#isIndexDue = false;
    try {
      if (!isLast) await this.#takeInOthers();
      this.#storage.writeIndex(this.#sessions);
    } catch (error) {
      // A list that can't be read now isn't overwritten; the next change tries again.
      this.#isIndexDue = true;
      warn(error);
    }
  }

  /** Adds conversations that are only in the list on the disk, as after a sync from another computer. */
  async #takeInOthers(): Promise<void> {
    const others = await this.#storage.readOthers((id) => this.#find(id) !== undefined || this.#deleted.has(id));
    if (others.length === 0) return;
    this.#sessions = [...this.#sessions, ...others];
    this.#changed();
  }

  #find(sessionId: string | null): AgentSessionMeta | undefined {
    return this.#sessions.find(({ id }) => id === sessionId);
  }

  #activate(wanted: string | null): void {
    this.#activeId = (this.#find(wanted) ?? this.#sessions[0]!).id;
    this.#storage.writeMirror(this.#sessions, this.#activeId);
    this.getSessionMessages(this.#activeId);
  }

  /** Reads the list in the project's folder. It wins over the mirror, as another computer may have changed it. */
  async #readIndex(): Promise<void> {
    if (!this.#storage.hasFolder) return;
    const { sessions: listed, isOlderForm } = await this.#storage.readIndex();
    const sessions = listed.filter(({ id }) => !this.#deleted.has(id));
    if (sessions.length === 0) return this.#leaveOutMissing();
    const begun = this.#sessions.filter(({ id }) => this.#touched.has(id) && !sessions.some((s) => s.id === id));
    this.#sessions = [...begun, ...sessions.map((s) => (this.#touched.has(s.id) && this.#find(s.id)) || s)];
    this.#activate(this.#activeId);
    if (isOlderForm) this.#saveSoon();
    else this.#changed();
  }

  /** Removes mirrored conversations whose messages are gone: they may belong to an earlier work in the same folder. */
  async #leaveOutMissing(): Promise<void> {
    const missing = new Set<string>();
    for (const { id, messageCount } of this.#sessions) {
      const found = messageCount > 0 ? await this.#storage.readMessages(id).catch(() => null) : null;
      if (found?.length === 0) missing.add(id);
    }
    const present = this.#sessions.filter(({ id }) => this.#touched.has(id) || !missing.has(id));
    if (present.length === this.#sessions.length) return;
    this.#sessions = present.length > 0 ? present : [newSession(1)];
    this.#activate(this.#activeId);
    this.#changed();
  }

  /** Starts to read a conversation, and gives the list of updates that wait for it. */
  #load(sessionId: string): MessagesUpdate[] {
    const underWay = this.#loading.get(sessionId);
    if (underWay) return underWay.waiting;
    const waiting: MessagesUpdate[] = [];
    const done = this.#readWhenFree(sessionId).then((messages) => {
      this.#loading.delete(sessionId);
      if (!this.#find(sessionId)) return;
      this.#contents.set(sessionId, messages);
      for (const update of waiting) this.updateSessionMessages(sessionId, update);
      this.#evict();
      this.#changed();
    });
    this.#loading.set(sessionId, { waiting, done });
    return waiting;
  }

  /** Reads the messages, and retries after a failure: another program may lock the file for a while. */
  async #readWhenFree(sessionId: string): Promise<AgentUiMessage[]> {
    for (let failures = 0; ; failures++) {
      try {
        return await this.#storage.readMessages(sessionId);
      } catch (error) {
        if (this.#next || !this.#find(sessionId)) return [];
        const reason = errorText(error);
        if (failures === 1)
          notify(
            'warning',
            translate('agent.task.file_locked', '对话记录暂时无法读取，正在重试：{reason}', { reason }),
          );
        await new Promise((resolve) => setTimeout(resolve, READ_RETRY_MS));
      }
    }
  }

  #evict(): void {
    for (const sessionId of this.#contents.keys()) {
      if (this.#contents.size <= CONTENT_LRU_MAX) return;
      if (sessionId === this.#activeId || agentSessionRuntime.get(sessionId).running) continue;
      this.#write(sessionId);
      this.#contents.delete(sessionId);
    }
  }

  #forgetTasks(sessionId: string): void {
    runningTasks.get(sessionId)?.stop({ forget: true });
    void deleteTranscript(this.root, sessionId);
    const loaded = this.#contents.get(sessionId);
    Promise.resolve(loaded ?? this.#storage.readMessages(sessionId))
      .then((messages) => {
        const taskIds = messages.flatMap(({ taskId, hasModifications }) => (taskId && hasModifications ? taskId : []));
        return forgetCheckpoints(this.root, taskIds);
      })
      .catch(warn);
  }

  #changeRecord(sessionId: string, change: (record: AgentSessionMeta) => AgentSessionMeta): void {
    this.#sessions = this.#sessions.map((record) => (record.id === sessionId ? change(record) : record));
    this.#touched.add(sessionId);
    this.#saveSoon();
  }

  #write(sessionId: string): void {
    const messages = this.#contents.get(sessionId);
    if (this.#due.delete(sessionId) && messages) this.#storage.writeMessages(sessionId, messages);
  }

  /** Saves a while after the first change of a burst, so that a streaming answer is saved as it grows. */
  #saveSoon(): void {
    this.#isIndexDue = true;
    this.#timer ??= setTimeout(() => void this.flush(), this.#storage.hasFolder ? DISK_DELAY_MS : STORAGE_DELAY_MS);
    this.#changed();
  }
}
