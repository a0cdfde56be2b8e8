/** The work as it was before a task and before each of its writing steps. Snapshots never change, so none is copied. */
import { isPlainObject, type PloqSnapshot } from '#schema';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { agentFile, safeFileName } from '../conversations/agentFiles.ts';
import { type PackedStates, packStates, unpackState } from './packing.ts';
import { dropTexts, keepTexts, type NamedParts, readParts } from './sharedTexts.ts';

export interface TaskCheckpoints {
  anchor: PloqSnapshot | null;
  /** By tool call id. */
  steps: Map<string, PloqSnapshot>;
  /** The checksums of the anchor's parts, once these are stored. */
  named?: NamedParts;
}

/** The checkpoints of unfinished tasks, by task id. */
export const openCheckpoints = new Map<string, TaskCheckpoints>();

/** A queue for each project, so that no stored part is deleted while another task is about to refer to it. */
const turns = createQueues();
export const checkpointsWritten = (): Promise<unknown> => turns.idle();

const fileOf = (root: string, taskId: string) => agentFile(root, `agent-checkpoints/${safeFileName(taskId)}.json`);

/** Writes a task's checkpoints to the disk, images included, since a revert puts them back. Never rejects. */
export async function persistStepCheckpoints(root: string | null, taskId: string): Promise<void> {
  const checkpoints = openCheckpoints.get(taskId);
  const file = root && fileOf(root, taskId);
  if (!file || !checkpoints?.anchor || checkpoints.steps.size === 0) return;
  const { anchor, steps } = checkpoints;
  await turns(root, async () => {
    checkpoints.named ??= await keepTexts(root, taskId, anchor);
    await file.write(JSON.stringify({ taskId, named: checkpoints.named, ...packStates(anchor, steps) }));
  }).catch(report);
}

/** Loads the work as it was before a step, or before the whole task if no step is given; null if it can't be loaded. */
export async function loadCheckpoint(
  root: string | null,
  taskId: string,
  toolCallId?: string,
): Promise<PloqSnapshot | null> {
  const open = openCheckpoints.get(taskId);
  if (open) return toolCallId ? (open.steps.get(toolCallId) ?? null) : open.anchor;
  if (!root) return null;
  return turns(root, async () => {
    const file = parseJson(await fileOf(root, taskId)?.read());
    if (!isPlainObject(file) || !isPlainObject(file.steps)) return null;
    const before = file.named ? await readParts(root, file.named as NamedParts) : undefined;
    if (before && !toolCallId) return before;
    const state = toolCallId ? file.steps[toolCallId] : file.anchor;
    if (!isPlainObject(state)) return null;
    // Files of the first versions contain whole snapshots.
    if (!Array.isArray(file.parts)) return state as unknown as PloqSnapshot;
    return unpackState(file as unknown as PackedStates, state as PackedStates['steps'][string], before);
  }).catch(report);
}

export async function forgetCheckpoints(root: string | null, taskIds: readonly string[]): Promise<void> {
  if (!root || taskIds.length === 0) return;
  await turns(root, async () => {
    for (const taskId of taskIds) await fileOf(root, taskId)?.remove();
    await dropTexts(root, taskIds);
  }).catch(report);
}

function report(error: unknown): null {
  console.warn('[agent checkpoint]', error);
  return null;
}
