/** The agent's files in a project's system folder. Work on one file takes its turn, so a read sees every write asked before it. */
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';

const turns = createQueues();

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

/** Null without a project folder. */
export function agentFile(projectRoot: string | null, name: string): AgentFile | null {
  const root = cleanRoot(projectRoot);
  if (!root || !isDesktopRuntime()) return null;
  const path = `${root}/.HV/${name}`;
  const bridge = getProjectBridge();
  const change = async (work: () => Promise<unknown>) => {
    await turns(path, work).catch((error: unknown) => console.warn(`[agent] 无法更新 ${name}:`, error));
  };
  return {
    path,
    read: () => turns(path, () => bridge.readTextFileIfExists(path)),
    write: (text) => change(() => bridge.writeTextFile(path, text)),
    remove: () => change(() => bridge.deletePath(path)),
    moveAside: () => change(() => bridge.renamePath(path, `${name.split('/').at(-1)}.unreadable-${Date.now()}`)),
  };
}

export const agentFilesWritten = (): Promise<unknown> => turns.idle();

export const checkpointFile = (projectRoot: string | null, taskId: string): AgentFile | null =>
  agentFile(projectRoot, `agent-checkpoints/${safeFileName(taskId)}.json`);
