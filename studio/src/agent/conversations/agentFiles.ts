/** The agent's files in a project's system folder. Work on one file takes its turn, so a read sees every write asked before it. */
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { followSaveStatus, getSaveStatus } from '#studio/state/saving/saveStatus.ts';

const turns = createQueues();

/** Texts by their paths that a full disk has kept out, or that are just being written. They stay when their work is closed. */
const unwritten = new Map<string, { text: string; since: number }>();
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

async function writeText(path: string, text: string, since = Date.now()): Promise<void> {
  unwritten.set(path, { text, since });
  await getProjectBridge().writeTextFile(path, text);
  unwritten.delete(path);
}

async function change(path: string, work: () => Promise<unknown>): Promise<void> {
  await turns(path, work).catch((error: unknown) => console.warn(`[agent] 无法更新 ${path}:`, error));
}

/** Undefined too where a new work has taken the place of a deleted one. */
async function refusedText(path: string): Promise<{ text: string; since: number } | undefined> {
  const refused = unwritten.get(path);
  if (!refused) return undefined;
  const folder = path.slice(0, path.lastIndexOf('/.HV/'));
  const meta = await getProjectBridge()
    .readMeta(folder)
    .catch(() => null);
  if ((meta?.importedAt ?? 0) <= refused.since) return refused;
  unwritten.delete(path);
  return undefined;
}

function writeRefused(): void {
  for (const path of unwritten.keys()) {
    void change(path, async () => {
      const refused = await refusedText(path);
      if (refused) await writeText(path, refused.text, refused.since);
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
    read: () => turns(path, async () => (await refusedText(path))?.text ?? bridge.readTextFileIfExists(path)),
    write: (text) => change(path, () => writeText(path, text)),
    remove: () => replace(() => bridge.deletePath(path)),
    moveAside: () => replace(() => bridge.renamePath(path, `${name.split('/').at(-1)}.unreadable-${Date.now()}`)),
  };
}

/** The names in a folder of the agent's, also of files that a full disk has kept out. */
export async function listAgentFiles(projectRoot: string, folder: string): Promise<string[]> {
  const path = `${agentFile(projectRoot, folder)!.path}/`;
  const tree = await getProjectBridge().readDirTreeIfExists(path.slice(0, -1));
  const listed = tree?.isDir ? tree.children.map(({ name }) => name) : [];
  const refused = [...unwritten.keys()].filter((each) => each.startsWith(path)).map((each) => each.slice(path.length));
  return [...new Set([...listed, ...refused])];
}

export function agentFilesWritten(): Promise<unknown> {
  writeRefused();
  return turns.idle();
}
