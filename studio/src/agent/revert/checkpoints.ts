/** The work as it was before a task and before each of its writing steps. Snapshots never change, so these are references. */
import { isPlainObject, type PloqChapter, type PloqSnapshot } from '#schema';
import { parseJson } from '#studio/platform/parseJson.ts';
import { checkpointFile } from '../conversations/agentFiles.ts';

export interface TaskCheckpoints {
  anchor: PloqSnapshot | null;
  /** By tool call id. */
  steps: Map<string, PloqSnapshot>;
}

/** The checkpoints of unfinished tasks, by task id. */
export const openCheckpoints = new Map<string, TaskCheckpoints>();

/** A record whose parts, also those in lists, are places in the file's `parts`. */
type PackedRecord = Record<string, number | number[]>;

/** Gives each different part a place, in the order in which they come. */
function createPlaces() {
  const places = new Map<unknown, number>();
  const placeOf = (part: unknown) => places.get(part) ?? places.set(part, places.size).size - 1;
  return { placeOf, list: () => [...places.keys()] };
}

/**
 * What snapshots share is written once, down to the single node, for a task may change one chapter a hundred times. Nothing is
 * redacted, for it all goes back into the work.
 */
export function packCheckpoints(taskId: string, { anchor, steps }: TaskCheckpoints): string {
  const parts = createPlaces();
  const chapters = createPlaces();
  const pack = (record: object): PackedRecord =>
    Object.fromEntries(
      Object.entries(record)
        .filter(([, part]) => part !== undefined)
        .map(([key, part]) => [key, Array.isArray(part) ? part.map(parts.placeOf) : parts.placeOf(part)]),
    );
  const packSnapshot = ({ chapters: list, ...sections }: PloqSnapshot): PackedRecord => ({
    ...pack(sections),
    chapters: list.map(chapters.placeOf),
  });
  const packed = {
    taskId,
    anchor: anchor && packSnapshot(anchor),
    steps: Object.fromEntries([...steps].map(([id, snapshot]) => [id, packSnapshot(snapshot)])),
    chapters: chapters.list().map((chapter) => pack(chapter as PloqChapter)),
  };
  return JSON.stringify({ ...packed, parts: parts.list() });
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
  const { parts, chapters } = file;
  const stored = toolCallId ? file.steps[toolCallId] : file.anchor;
  if (!isPlainObject(stored)) return null;
  // Files without parts hold whole snapshots, and those without chapters have them among the parts.
  if (!Array.isArray(parts)) return stored as unknown as PloqSnapshot;
  const unpack = (record: PackedRecord) =>
    Object.fromEntries(
      Object.entries(record).map(([key, at]) => [key, Array.isArray(at) ? at.map((place) => parts[place]) : parts[at]]),
    );
  const snapshot = unpack(stored as PackedRecord);
  if (Array.isArray(chapters))
    snapshot.chapters = (stored.chapters as number[]).map((place) => unpack(chapters[place]));
  return snapshot as unknown as PloqSnapshot;
}
