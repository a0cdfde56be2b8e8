/** Before an agent task first changes an extension's sources, they are put aside, so that undoing the task brings them back. */
import { whileToolRuns, whileToolWrites } from '#studio/extensibility/workspace/consent.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { isUnderAgentWritableRoot } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

/** What a task's message keeps of the sources that the task has written. */
export interface TaskSources {
  /** The sources as they were. Null when they could not be put aside: they stay as the task left them. */
  codeCheckpoint: string | null;
  /** When they were, in milliseconds since 1970. */
  codeCheckpointAt: number;
  /** The folders in `extensions-dev` that the task has changed. */
  codeFolders: string[];
}

/** By task. A failed checkpoint stays too: one that is taken later would hold the task's own first changes. */
const taskSources = createSignalStore<ReadonlyMap<string, TaskSources>>(new Map());

const shouldCheckpointPath = (path: string) => isUnderAgentWritableRoot(path.replaceAll('\\', '/').replace(/^\/+/, ''));

/** Undefined while the task has changed no sources. */
export const sourcesOfTask = (taskId: string): TaskSources | undefined => taskSources.get().get(taskId);

/** The listener hears of a folder before a tool writes there: a kill right after that must not cost the way back. */
export const followTaskSources = taskSources.subscribe;

const keepSources = (taskId: string, sources: TaskSources) =>
  taskSources.set((known) => new Map(known).set(taskId, sources));

function noteFolders(taskId: string, folders: string[]): void {
  const known = sourcesOfTask(taskId);
  const added = folders.filter((name) => !known?.codeFolders.includes(name));
  if (known && added.length > 0) keepSources(taskId, { ...known, codeFolders: [...known.codeFolders, ...added] });
}

/** A write goes on without a checkpoint, but not once its task was stopped: nobody could take it back. */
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

/** Brings back all extensions, or those in `folders`. */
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

/**
 * Runs what a tool writes into the extensions' sources. Every tool that may write there goes through here or through
 * `runBesideSources`: what it leaves runs only after the author's next yes.
 */
export const changeSources = <Result>(
  { projectRoot, caller }: StudioExecutionContext,
  change: () => Promise<Result>,
): Promise<Result> =>
  caller.source === 'agent'
    ? whileToolWrites(projectRoot, change, (folders) => noteFolders(caller.taskId ?? '', folders))
    : change();

/** For a command. What it leaves doesn't go back with its task: the author may have written that meanwhile, in any program. */
export const runBesideSources = <Result>(
  { projectRoot, caller }: StudioExecutionContext,
  run: () => Promise<Result>,
): Promise<Result> => (caller.source === 'agent' ? whileToolRuns(projectRoot, run) : run());

function report(error: unknown): undefined {
  console.warn('[code checkpoint]', error);
}
