/** Holds the open work's conversations, also while the panel is closed. */
import { agentBridgeDispatcher } from '#studio/core-api/agent-bridge/dispatcher.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { lastWrites, leavingQuestions } from '#studio/state/saving/lastWrites.ts';
import { checkpointsWritten } from '../revert/checkpoints.ts';
import { agentFilesWritten, cleanRoot } from './agentFiles.ts';
import type { AgentUiMessage } from './records.ts';
import { agentSessionRuntime, revertsDone, runningTasks } from './runState.ts';
import { ConversationStorage } from './storage.ts';
import { transcriptsWritten } from './transcripts.ts';
import { type MessagesUpdate, WorkConversations } from './WorkConversations.ts';

const EMIT_COALESCE_MS = 50;

const notifications = createSignalStore(0);
let isPausing = false;
let isDue = false;

/** Calls the listeners, then pauses them for a moment, so that the panel isn't drawn at each streamed chunk. */
function emitChange(): void {
  isDue = isPausing;
  if (isPausing) return;
  isPausing = true;
  setTimeout(() => {
    isPausing = false;
    if (isDue) emitChange();
  }, EMIT_COALESCE_MS);
  notifications.set((count) => count + 1);
}

agentSessionRuntime.subscribe(emitChange);

let work = openDocument.work;
let current = new WorkConversations(cleanRoot(work.projectRoot), emitChange);

const stopAllTasks = () => [...runningTasks.values()].forEach((task) => task.stop());

openDocument.subscribe(() => {
  if (openDocument.work === work) return;
  work = openDocument.work;
  stopAllTasks();
  const root = cleanRoot(work.projectRoot);
  if (root === current.root) return;
  void current.flush();
  current = new WorkConversations(root, emitChange);
  emitChange();
});

// Closing a work waits for running reverts: interrupted, a revert would restore the sources but not the story.
leavingQuestions.add(() => revertsDone().then(() => true));
lastWrites.add(async () => {
  stopAllTasks();
  await revertsDone();
  await Promise.all([current.flush(), transcriptsWritten(), checkpointsWritten()]);
  await agentFilesWritten();
});

globalThis.addEventListener?.('pagehide', () => void current.flush({ isLast: true }));
globalThis.document?.addEventListener('visibilitychange', () => void (document.hidden && current.flush()));

export const agentSessionStore = {
  /** Listeners hear of changes, also of what the tasks are doing, at most once in 50 ms. */
  subscribe: notifications.subscribe,
  /** The open project's conversations. Take them before an `await`: the project may change. */
  ofOpenWork: (): WorkConversations => current,
  getSessions: () => current.getSessions(),
  getActiveSessionId: () => current.getActiveSessionId(),
  getActiveSession: () => current.getActiveSession(),
  getSessionMessages: (sessionId: string) => current.getSessionMessages(sessionId),
  createSession: (title?: string) => current.createSession(title),
  switchSession: (sessionId: string) => current.switchSession(sessionId),
  deleteSession: (sessionId: string) => current.deleteSession(sessionId),
  clearCurrentSession: () => current.clearCurrentSession(),
  updateSessionMessages: (sessionId: string, update: MessagesUpdate) =>
    current.updateSessionMessages(sessionId, update),
};

agentBridgeDispatcher.setConversations({
  getActiveSessionId: agentSessionStore.getActiveSessionId,
  getSessionMessages: agentSessionStore.getSessionMessages,
  appendMessages: (sessionId, added) =>
    current.updateSessionMessages(sessionId, (messages) => [...messages, ...(added as AgentUiMessage[])]),
  leaveReport(projectRoot, report) {
    const root = cleanRoot(projectRoot);
    return root === current.root ? current.leaveReport(report) : new ConversationStorage(root).addReport(report);
  },
});
