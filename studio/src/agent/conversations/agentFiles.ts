/** The agent's files in a project's system folder. Work on one file takes its turn, so a read sees every write asked before it. */
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { followSaveStatus, getSaveStatus } from '#studio/state/saving/saveStatus.ts';

const turns = createQueues();

/** Texts by their paths that a full disk has kept out, or that are just being written. */
const unwritten = new Map<string, string>();
followSaveStatus(() => {
  if (getSaveStatus().status === 'saved') writeRefused();
});

export const cleanRoot = (root: string | null): string | null =>
  root?.replaceAll('\\', '/').replace(/\/+$/, '') || null;

export const safeFileName = (id: string): string => id.replace(/[^\w-]/g, '_');

export interface AgentFile {
  path: string;
  read: () => Promise<string | null>;
  /** This and the next two never fail: the conversation goes on in memory, and the log says why. */
  write: (text: string) => Promise<void>;
  remove: () => Promise<void>;
  /** Keeps a file that can't be read from being overwritten. */
  moveAside: () => Promise<void>;
}

async function writeText(path: string, text: string): Promise<void> {
  unwritten.set(path, text);
  await getProjectBridge().writeTextFile(path, text);
  unwritten.delete(path);
}

async function change(path: string, work: () => Promise<unknown>): Promise<void> {
  await turns(path, work).catch((error: unknown) => console.warn(`[agent] 无法更新 ${path}:`, error));
}

/** A work that was closed meanwhile may be gone, and must not come to life again as a folder with a conversation. */
function writeRefused(): void {
  const openFolder = `${cleanRoot(openDocument.work.projectRoot)}/`;
  for (const path of unwritten.keys()) {
    const isOpen = path.startsWith(openFolder);
    void change(path, async () => {
      const text = unwritten.get(path);
      if (isOpen && text !== undefined) await writeText(path, text);
      else unwritten.delete(path);
    });
  }
}

/** Null without a project folder. */
export function agentFile(projectRoot: string | null, name: string): AgentFile | null {
  const root = cleanRoot(projectRoot);
  if (!root || !isDesktopRuntime()) return null;
  const path = `${root}/.HV/${name}`;
  const bridge = getProjectBridge();
  const replace = (work: () => Promise<unknown>) =>
    change(path, () => {
      unwritten.delete(path);
      return work();
    });
  return {
    path,
    read: () => turns(path, () => bridge.readTextFileIfExists(path)),
    write: (text) => change(path, () => writeText(path, text)),
    remove: () => replace(() => bridge.deletePath(path)),
    moveAside: () => replace(() => bridge.renamePath(path, `${name.split('/').at(-1)}.unreadable-${Date.now()}`)),
  };
}

export function agentFilesWritten(): Promise<unknown> {
  writeRefused();
  return turns.idle();
}

export const checkpointFile = (projectRoot: string | null, taskId: string): AgentFile | null =>
  agentFile(projectRoot, `agent-checkpoints/${safeFileName(taskId)}.json`);
