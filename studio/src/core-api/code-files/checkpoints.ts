/** Before an agent task first changes an extension's sources, they are put aside, so that undoing the task brings them back. */
import { whileToolWrites } from '#studio/extensibility/workspace/consent.ts';
import { isUnderAgentWritableRoot } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

/** What a task's message keeps of the sources that the task has written. */
export interface TaskSources {
  /** The sources as they were. Null when they could not be put aside: they stay as the task left them. */
  codeCheckpoint: string | null;
  /** The folders in `extensions-dev` that the task has changed. */
  codeFolders: string[];
}

/** By task. A failed checkpoint stays too: one that is taken later would hold the task's own first changes. */
const taskSources = new Map<string, TaskSources>();

const shouldCheckpointPath = (path: string) => isUnderAgentWritableRoot(path.replaceAll('\\', '/').replace(/^\/+/, ''));

/** Undefined while the task has changed no sources. */
export const sourcesOfTask = (taskId: string): TaskSources | undefined => taskSources.get(taskId);

/** A write goes on without a checkpoint, but not once its task was stopped: nobody could take it back. */
export async function ensureTaskCodeCheckpoint(
  path: string,
  { projectRoot, caller: { taskId }, signal }: StudioExecutionContext,
): Promise<void> {
  if (!taskId || !projectRoot || !shouldCheckpointPath(path) || taskSources.has(taskId)) return;
  const answer = await globalThis.vantoroDesktop?.project.createCodeCheckpoint(projectRoot, taskId).catch(report);
  if (answer?.error) report(answer.error);
  taskSources.set(taskId, { codeCheckpoint: answer?.commit ?? null, codeFolders: [] });
  signal?.throwIfAborted();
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
 * Runs what a tool does to the extensions' sources. Every tool that may write there goes through here: what it leaves
 * runs only after the author's next yes.
 */
export function changeSources<Result>(
  { projectRoot, caller }: StudioExecutionContext,
  change: () => Promise<Result>,
): Promise<Result> {
  if (caller.source !== 'agent') return change();
  return whileToolWrites(projectRoot, change, (folders) => {
    const written = taskSources.get(caller.taskId ?? '');
    if (written) written.codeFolders = [...new Set([...written.codeFolders, ...folders])];
  });
}

function report(error: unknown): undefined {
  console.warn('[code checkpoint]', error);
}
