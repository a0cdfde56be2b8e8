/** Saves the extensions' sources before an agent task first edits them, so that a revert can restore them. */
import { whileToolRuns, whileToolWrites } from '#studio/extensibility/workspace/consent.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { isUnderAgentWritableRoot } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

/** What a task's message stores about the sources that the task has changed. */
export interface TaskSources {
  /** The sources before the task's first edit, as a git commit. Null when that failed: a revert leaves them alone. */
  codeCheckpoint: string | null;
  /** When that commit was made, in milliseconds since 1970. */
  codeCheckpointAt: number;
  /** The folders in `extensions-dev` that a revert restores. */
  codeFolders: string[];
}

/** Sources by task id. A failed checkpoint isn't tried again: a later one would contain the task's own changes. */
const taskSources = createSignalStore<ReadonlyMap<string, TaskSources>>(new Map());

const shouldCheckpointPath = (path: string) => isUnderAgentWritableRoot(path.replaceAll('\\', '/').replace(/^\/+/, ''));

/** Undefined until the task's checkpoint was tried. */
export const sourcesOfTask = (taskId: string): TaskSources | undefined => taskSources.get().get(taskId);

/** Subscribes to changes of `taskSources`, so that a task can store them in its message. */
export const followTaskSources = taskSources.subscribe;

const keepSources = (taskId: string, sources: TaskSources) =>
  taskSources.set((known) => new Map(known).set(taskId, sources));

function noteFolders(taskId: string, folders: string[]): void {
  const known = sourcesOfTask(taskId);
  const added = folders.filter((name) => !known?.codeFolders.includes(name));
  if (known && added.length > 0) keepSources(taskId, { ...known, codeFolders: [...known.codeFolders, ...added] });
}

/** Makes a task's checkpoint before its first write. If this fails, the write still goes on. */
export async function ensureTaskCodeCheckpoint(
  path: string,
  { projectRoot, caller: { taskId }, signal }: StudioExecutionContext,
): Promise<void> {
  if (!taskId || !projectRoot || !shouldCheckpointPath(path)) return;
  if (!sourcesOfTask(taskId)) {
    const codeCheckpointAt = Date.now();
    const answer = await globalThis.vantoroDesktop?.project.createCodeCheckpoint(projectRoot, taskId).catch(report);
    if (answer?.error) report(answer.error);
    keepSources(taskId, { codeCheckpoint: answer?.commit ?? null, codeCheckpointAt, codeFolders: [] });
  }
  signal?.throwIfAborted();
  noteFolders(taskId, path.split('/').slice(1, 2));
}

/** Restores the sources of all extensions, or of those in `folders`. */
export async function restoreCodeCheckpoint(
  projectRoot: string,
  commit: string,
  folders: string[] | undefined,
): Promise<boolean> {
  const restore = async () => globalThis.vantoroDesktop?.project.restoreCodeCheckpoint(projectRoot, commit, folders);
  const answer = await whileToolWrites(projectRoot, restore).catch(report);
  if (answer?.error) report(answer.error);
  return answer?.ok === true;
}

/** Changes sources. If an agent does so, the new code runs only after the author agrees. */
export const changeSources = <Result>(
  { projectRoot, caller }: StudioExecutionContext,
  change: () => Promise<Result>,
): Promise<Result> =>
  caller.source === 'agent'
    ? whileToolWrites(projectRoot, change, (folders) => noteFolders(caller.taskId ?? '', folders))
    : change();

/** Runs a command. Its changes aren't noted for a revert, since the author may edit the same folders meanwhile. */
export const runBesideSources = <Result>(
  { projectRoot, caller }: StudioExecutionContext,
  run: () => Promise<Result>,
): Promise<Result> => (caller.source === 'agent' ? whileToolRuns(projectRoot, run) : run());

function report(error: unknown): undefined {
  console.warn('[code checkpoint]', error);
}
