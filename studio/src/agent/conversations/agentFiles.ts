/** The agent's files in a project's system folder. Work on one file takes its turn, so a read sees every write asked before it. */
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { followSaveStatus, getSaveStatus } from '#studio/state/saving/saveStatus.ts';

const turns = createQueues();

/**
 * Texts by their paths that a full disk has kept out, or that are just being written. They stay when their work is closed, and are
 * for it alone: another one may come to lie in its place.
 */
const unwritten = new Map<string, { text: string; workId: string | undefined }>();
followSaveStatus(() => {
  if (getSaveStatus().status === 'saved') writeRefused();
});

export const cleanRoot = (root: string | null): string | null =>
  root?.replaceAll('\\', '/').replace(/\/+$/, '') || null;

/** The ids of the works that were last open here, by their folders. */
const openedWorks = new Map<string, string>();
const noteOpenWork = () => {
  const { projectRoot, current } = openDocument.work;
  if (projectRoot && current) openedWorks.set(cleanRoot(projectRoot)!, current.main.meta.bundleId);
};
noteOpenWork();
openDocument.subscribe(noteOpenWork);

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

async function writeText(path: string, text: string, workId: string | undefined): Promise<void> {
  unwritten.set(path, { text, workId });
  await getProjectBridge().writeTextFile(path, text);
  unwritten.delete(path);
}

async function change(path: string, work: () => Promise<unknown>): Promise<void> {
  await turns(path, work).catch((error: unknown) => console.warn(`[agent] 无法更新 ${path}:`, error));
}

function refusedText(path: string): string | undefined {
  const refused = unwritten.get(path);
  return refused?.workId === openedWorks.get(folderOf(path)) ? refused?.text : undefined;
}

/** A work that was closed meanwhile may be gone, and must not come to life again as a folder with a conversation. */
function writeRefused(): void {
  const openFolder = cleanRoot(openDocument.work.projectRoot);
  for (const [path, { workId }] of unwritten) {
    if (folderOf(path) !== openFolder) continue;
    void change(path, async () => {
      const text = refusedText(path);
      if (text !== undefined) await writeText(path, text, workId);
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
    read: () => turns(path, async () => refusedText(path) ?? bridge.readTextFileIfExists(path)),
    write: (text) => {
      const workId = openedWorks.get(root);
      return change(path, () => writeText(path, text, workId));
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
  const refused = [...unwritten.keys()].filter((each) => each.startsWith(path)).map((each) => each.slice(path.length));
  return [...new Set([...listed, ...refused])];
}

export function agentFilesWritten(): Promise<unknown> {
  writeRefused();
  return turns.idle();
}
