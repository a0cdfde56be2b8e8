/** The agent's files in a project's system folder. Work on one file takes its turn, so a read sees every write asked before it. */
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { workKeyAt } from '#studio/state/document/openedWorks.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { onSaved } from '#studio/state/saving/saveStatus.ts';

const turns = createQueues();

interface UnwrittenText {
  text: string;
  workKey: string;
  /** What the file held when the text was refused. Once that is different, another window has gone on with it. */
  held?: string | null;
}

/** By their paths, those that a full disk has kept out or that are just being written. They stay when their work is closed. */
const unwritten = new Map<string, UnwrittenText>();
onSaved(() => writeRefused());

export const cleanRoot = (root: string | null): string | null =>
  root?.replaceAll('\\', '/').replace(/\/+$/, '') || null;

const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/.HV/'));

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

async function writeText(path: string, text: string, workKey: string): Promise<void> {
  const bridge = getProjectBridge();
  unwritten.set(path, { text, workKey });
  try {
    await bridge.writeTextFile(path, text);
    unwritten.delete(path);
  } catch (error) {
    const held = await bridge.readTextFileIfExists(path).catch(() => undefined);
    unwritten.set(path, { text, workKey, held });
    throw error;
  }
}

async function change(path: string, work: () => Promise<unknown>): Promise<void> {
  await turns(path, work).catch((error: unknown) => console.warn(`[agent] 无法更新 ${path}:`, error));
}

async function refusedText(path: string): Promise<string | undefined> {
  const refused = unwritten.get(path);
  if (!refused || refused.workKey !== workKeyAt(folderOf(path))) return undefined;
  const { text, held } = refused;
  const read = () => getProjectBridge().readTextFileIfExists(path);
  if (held === undefined || (await read().catch(() => held)) === held) return text;
  unwritten.delete(path);
  return undefined;
}

/** A work that was closed meanwhile may be gone, and must not come to life again as a folder with a conversation. */
function writeRefused(): void {
  const openFolder = cleanRoot(openDocument.work.projectRoot);
  for (const [path, { workKey }] of unwritten) {
    if (folderOf(path) !== openFolder) continue;
    void change(path, async () => {
      const text = await refusedText(path);
      if (text !== undefined) await writeText(path, text, workKey);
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
    read: () => turns(path, async () => (await refusedText(path)) ?? bridge.readTextFileIfExists(path)),
    write: (text) => {
      const workKey = workKeyAt(root);
      return change(path, () => writeText(path, text, workKey));
    },
    remove: () => replace(() => bridge.deletePath(path)),
    moveAside: () => replace(() => bridge.renamePath(path, `${name.split('/').at(-1)}.unreadable-${Date.now()}`)),
  };
}

/** The names in a folder of the agent's, also of files that a full disk has kept out. */
export async function listAgentFiles(projectRoot: string, folder: string): Promise<string[]> {
  const path = `${agentFile(projectRoot, folder)!.path}/`;
  const tree = await getProjectBridge().readDirTreeIfExists(path.slice(0, -1));
  const listed = tree?.isDir ? tree.children.map(({ name }) => name) : [];
  const refused = [...unwritten].filter(
    ([each, { workKey }]) => each.startsWith(path) && workKey === workKeyAt(projectRoot),
  );
  return [...new Set([...listed, ...refused.map(([each]) => each.slice(path.length))])];
}

export function agentFilesWritten(): Promise<unknown> {
  writeRefused();
  return turns.idle();
}
