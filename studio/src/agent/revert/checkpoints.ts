/** The work as it was before a task and before each of its writing steps. Snapshots never change, so these are references. */
import { isPlainObject, type PloqSnapshot } from '#schema';
import { checkpointFile } from '../conversations/agentFiles.ts';
import { parseJson } from '../json.ts';

export interface TaskCheckpoints {
  anchor: PloqSnapshot | null;
  /** By tool call id. */
  steps: Map<string, PloqSnapshot>;
}

/** The checkpoints of unfinished tasks, by task id. */
export const openCheckpoints = new Map<string, TaskCheckpoints>();

/** A snapshot's sections and chapters, each as its place in the file's `parts`. */
type PackedSnapshot = Record<string, number | number[]>;

/** What snapshots share is written once; nothing is redacted, for it all goes back into the work. */
export function packCheckpoints(taskId: string, { anchor, steps }: TaskCheckpoints): string {
  const places = new Map<unknown, number>();
  const place = (part: unknown) => places.get(part) ?? places.set(part, places.size).size - 1;
  const pack = (snapshot: PloqSnapshot): PackedSnapshot =>
    Object.fromEntries(
      Object.entries(snapshot)
        .filter(([, part]) => part !== undefined)
        .map(([key, part]) => [key, Array.isArray(part) ? part.map(place) : place(part)]),
    );
  const packedSteps = Object.fromEntries([...steps].map(([id, snapshot]) => [id, pack(snapshot)]));
  return JSON.stringify({ taskId, anchor: anchor && pack(anchor), steps: packedSteps, parts: [...places.keys()] });
}

export async function persistStepCheckpoints(projectRoot: string | null, taskId: string): Promise<void> {
  const checkpoints = openCheckpoints.get(taskId);
  if (checkpoints?.steps.size) await checkpointFile(projectRoot, taskId)?.write(packCheckpoints(taskId, checkpoints));
}

/** Loads the work as it was before the given step, or without one before the task; null when that is no longer kept. */
export async function loadCheckpoint(
  projectRoot: string | null,
  taskId: string,
  toolCallId?: string,
): Promise<PloqSnapshot | null> {
  const open = openCheckpoints.get(taskId);
  if (open) return toolCallId ? (open.steps.get(toolCallId) ?? null) : open.anchor;
  const file = parseJson(await checkpointFile(projectRoot, taskId)?.read());
  if (!isPlainObject(file) || !isPlainObject(file.steps)) return null;
  const { parts } = file;
  const stored = toolCallId ? file.steps[toolCallId] : file.anchor;
  if (!isPlainObject(stored)) return null;
  // Files without parts hold whole snapshots.
  if (!Array.isArray(parts)) return stored as unknown as PloqSnapshot;
  const sections = Object.entries(stored as PackedSnapshot).map(([key, at]) => [
    key,
    Array.isArray(at) ? at.map((index) => parts[index]) : parts[at],
  ]);
  return Object.fromEntries(sections) as PloqSnapshot;
}
