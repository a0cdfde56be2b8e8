/** The agent's files in a project's `.HV` folder. Calls for one file run in order, so reads see all earlier writes. */
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { workKeyAt } from '#studio/state/document/workKeys.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { onSaved } from '#studio/state/saving/saveStatus.ts';

const turns = createQueues();

interface UnwrittenText {
  text: string;
  workKey: string;
  /** The file's content when the write failed. If it differs later, somebody else has written newer text. */
  held?: string | null;
}

/** Texts that the disk hasn't taken yet, by path. After a work closes, they wait until it is open again. */
const unwritten = new Map<string, UnwrittenText>();
onSaved(() => writeRefused());

export const cleanRoot = (root: string | null): string | null =>
  root?.replaceAll('\\', '/').replace(/\/+$/, '') || null;

const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/.HV/'));

export const safeFileName = (id: string): string => id.replace(/[^\w-]/g, '_');

export interface AgentFile {
  path: string;
  read: () => Promise<string | null>;
  /** `write`, `remove` and `moveAside` never reject: the conversation goes on in memory, and the console tells why. */
  write: (text: string) => Promise<void>;
  remove: () => Promise<void>;
  /** Renames a damaged file, so that it isn't overwritten. */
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

/** Writes the open work's refused texts again. For a closed work, this could re-create a deleted folder. */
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

/** Gives access to one of the agent's files; null without a project folder. */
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

/** Lists the files in one of the agent's folders, with those that the disk has refused. */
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
