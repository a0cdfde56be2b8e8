/** The end exit of a scene, taken when its clip has ended. New connections use it unless they name another. */
import { hasReached, isEndHandle } from '#core';
import type { PloqConnection, PloqHandle, PloqScene } from '#schema';
import { joined, translate } from '#studio/i18n/language.tsx';

/** Times that differ by no more seconds than this count as equal. */
export const TIME_EPSILON = 0.01;

function endExitId(sceneId: string): string {
  return `h-default-${sceneId}`;
}

export function createEndExit(sceneId: string, duration: number): PloqHandle {
  const label = translate('canvas.new.end_exit', '场景完播');
  return { id: endExitId(sceneId), timestamp: duration, label, loopDuration: 0, loopVolume: 0 };
}

/** Finds the end exit by its id, or by its time where the id differs, as in copied scenes. */
export function findEndExit(
  sceneId: string,
  exits: readonly PloqHandle[] | undefined,
  duration = NaN,
): PloqHandle | undefined {
  // Imported works round times, so a length may differ more from its end exit. An exit far behind it is never reached.
  const isNearEnd = (time: number) => hasReached(time, duration) && hasReached(duration, time);
  return (
    exits?.find(({ id }) => id === endExitId(sceneId)) ??
    exits?.find((exit) => isEndHandle(exit) && isNearEnd(exit.timestamp)) ??
    exits?.find(({ timestamp }) => Math.abs(timestamp - duration) <= TIME_EPSILON)
  );
}

export function round2(seconds: number): number {
  return Number(seconds.toFixed(2));
}

/** Fits exits to a new duration: the end exit moves to the new end, the others only if they lie beyond it. */
export function syncExitsToDuration(
  sceneId: string,
  exits: readonly PloqHandle[],
  previousDuration: number | undefined,
  duration: number,
): PloqHandle[] {
  if (previousDuration === duration) return [...exits];
  const endExit = findEndExit(sceneId, exits, previousDuration);
  return exits.map((exit) => {
    const timestamp = round2(exit === endExit ? duration : Math.min(exit.timestamp, duration));
    const room = Math.max(0, duration - timestamp);
    return { ...exit, timestamp, loopDuration: round2(Math.min(exit.loopDuration ?? 0, room)) };
  });
}

/** Adapts exits that an update doesn't set itself: they follow a new duration, and a new video removes loops. */
export function handlesPatchFor(
  previous: { id?: unknown; handles?: unknown; totalDuration?: unknown },
  update: { handles?: unknown; totalDuration?: unknown },
  isVideoChanged: boolean,
): { handles?: PloqHandle[] } {
  if (Array.isArray(update.handles) || !Array.isArray(previous.handles)) return {};
  const stored = previous.handles as PloqHandle[];
  const id = String(previous.id);
  const length = typeof previous.totalDuration === 'number' ? previous.totalDuration : undefined;
  let handles = isVideoChanged ? stored.map((exit) => withoutLoop(exit, { id, handles: stored }, length)) : stored;
  const { totalDuration } = update;
  if (typeof totalDuration === 'number' && length !== undefined && totalDuration !== length) {
    handles = syncExitsToDuration(id, handles, length, totalDuration);
  }
  return handles === stored ? {} : { handles };
}

/** Removes an exit's loop. If it ran to the scene's end, an end exit moves there, so that the whole clip plays. */
export function withoutLoop(
  exit: PloqHandle,
  { id, handles }: Pick<PloqScene, 'id' | 'handles'>,
  duration: number | undefined,
): PloqHandle {
  const isLoopToEnd =
    duration !== undefined &&
    exit.loopDuration > 0 &&
    Math.abs(exit.timestamp + exit.loopDuration - duration) <= TIME_EPSILON &&
    (findEndExit(id, handles, duration) ?? exit) === exit;
  return { ...exit, timestamp: isLoopToEnd ? duration : exit.timestamp, loopDuration: 0 };
}

/** Lists exits that come earlier in `handles` or loop for less time. The end exit may come earlier. */
export function describeLostTimes(scene: PloqScene, handles: readonly PloqHandle[] = scene.handles): string {
  const endExit = findEndExit(scene.id, scene.handles, scene.totalDuration);
  const losses = scene.handles.flatMap((exit) => {
    const { timestamp: to, loopDuration: rest } = handles.find(({ id }) => id === exit.id) ?? exit;
    const { label, timestamp: from, loopDuration: loop } = exit;
    if (rest >= loop && (exit === endExit || to >= from)) return [];
    const text = '「{label}」{from}s → {to}s，循环 {loop}s → {rest}s';
    return translate('canvas.exit_moved', text, { label, from, to, loop, rest });
  });
  return joined(losses, '；');
}

export function ensureEndExit(
  scenes: readonly PloqScene[],
  sceneId: string,
): { scenes: PloqScene[]; handleId: string | undefined } {
  const scene = scenes.find(({ id }) => id === sceneId);
  if (!scene) return { scenes: [...scenes], handleId: undefined };
  const present = findEndExit(sceneId, scene.handles, scene.totalDuration);
  if (present) return { scenes: [...scenes], handleId: present.id };
  const endExit = createEndExit(sceneId, scene.totalDuration);
  const extended = { ...scene, handles: [...(scene.handles ?? []), endExit] };
  return { scenes: scenes.map((other) => (other === scene ? extended : other)), handleId: endExit.id };
}

/** Picks the exit for a new connection: the given one, or a scene's end exit. Empty for other nodes. */
export function resolveSourceHandle(
  scenes: readonly PloqScene[],
  nodeId: string,
  handleId?: string | null,
): { scenes: PloqScene[]; handleId: string } {
  if (handleId) return { scenes: [...scenes], handleId };
  const ensured = ensureEndExit(scenes, nodeId);
  return { scenes: ensured.scenes, handleId: ensured.handleId ?? '' };
}

/** Attaches connections without an exit to their scene's end exit. */
export function attachEndExits(
  scenes: readonly PloqScene[],
  connections: readonly PloqConnection[],
): { scenes: PloqScene[]; connections: PloqConnection[] } {
  let attached = [...scenes];
  const sceneIds = new Set(scenes.map(({ id }) => id));
  const bound = connections.map((connection) => {
    if (connection.sourceHandle || !sceneIds.has(connection.source)) return connection;
    const ensured = resolveSourceHandle(attached, connection.source);
    attached = ensured.scenes;
    return { ...connection, sourceHandle: ensured.handleId };
  });
  return { scenes: attached, connections: bound };
}
