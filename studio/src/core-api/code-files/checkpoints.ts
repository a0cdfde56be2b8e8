/** Before an agent task first changes an extension's sources, they are put aside, so that undoing the task brings them back. */
import { whileToolWrites } from '#studio/extensibility/workspace/consent.ts';
import { isUnderAgentWritableRoot } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

/** By task. Null stays too: a checkpoint taken later would hold the task's own first changes. */
const checkpoints = new Map<string, string | null>();

const shouldCheckpointPath = (path: string) => isUnderAgentWritableRoot(path.replaceAll('\\', '/').replace(/^\/+/, ''));

/** Undefined while the task has changed no sources. */
export const takeTaskCodeCheckpoint = (taskId: string): string | null | undefined => checkpoints.get(taskId);

/** A write goes on without a checkpoint, but not once its task was stopped: nobody could take it back. */
export async function ensureTaskCodeCheckpoint(
  path: string,
  { projectRoot, caller: { taskId }, signal }: StudioExecutionContext,
): Promise<void> {
  if (!taskId || !projectRoot || !shouldCheckpointPath(path) || checkpoints.has(taskId)) return;
  const answer = await globalThis.vantoroDesktop?.project.createCodeCheckpoint(projectRoot, taskId).catch(report);
  if (answer?.error) report(answer.error);
  checkpoints.set(taskId, answer?.commit ?? null);
  signal?.throwIfAborted();
}

export async function restoreTaskCodeCheckpoint(projectRoot: string, commit: string | null): Promise<boolean> {
  if (!projectRoot || !commit) return false;
  const restore = async () => globalThis.vantoroDesktop?.project.restoreCodeCheckpoint(projectRoot, commit);
  const answer = await whileToolWrites(projectRoot, restore).catch(report);
  if (answer?.error) report(answer.error);
  return answer?.ok === true;
}

/**
 * Runs what a tool does to the extensions' sources. Every tool that may write there goes through here: what it leaves
 * runs only after the author's next yes.
 */
export const changeSources = <Result>(
  { projectRoot, caller }: StudioExecutionContext,
  change: () => Promise<Result>,
): Promise<Result> => (caller.source === 'agent' ? whileToolWrites(projectRoot, change) : change());

function report(error: unknown): undefined {
  console.warn('[code checkpoint]', error);
}
