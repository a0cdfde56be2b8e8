/** A scene's end exit stands for its clip having played to the end, and is where connections go that name no exit. */
import type { PloqConnection, PloqHandle, PloqScene } from '#schema';
import { joined, translate } from '#studio/i18n/language.tsx';

/** Seconds. */
export const TIME_EPSILON = 0.01;

function endExitId(sceneId: string): string {
  return `h-default-${sceneId}`;
}

export function createEndExit(sceneId: string, duration: number): PloqHandle {
  const label = translate('canvas.new.end_exit', '场景完播');
  return { id: endExitId(sceneId), timestamp: duration, label, loopDuration: 0, loopVolume: 0 };
}

/** End exits that were made elsewhere have other ids and are known by their time. */
export function findEndExit(
  sceneId: string,
  exits: readonly PloqHandle[] | undefined,
  duration: number | undefined,
): PloqHandle | undefined {
  const isAtEnd = ({ timestamp }: PloqHandle) =>
    duration !== undefined && Math.abs(timestamp - duration) <= TIME_EPSILON;
  return exits?.find(({ id }) => id === endExitId(sceneId)) ?? exits?.find(isAtEnd);
}

export function round2(seconds: number): number {
  return Number(seconds.toFixed(2));
}

/** The end exit moves with the duration; the others stay where they are, as far as the scene still reaches. */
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

/** What an update of a node does to exits that it doesn't give itself: they follow the duration, and a new clip has no loops. */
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

/**
 * A loop up to the scene's end makes the end exit earlier by its length. Without the loop the exit stands at the end again, or the
 * rest of the clip would never be seen.
 */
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

/** Says which of a scene's exits come earlier, or loop for less, with these new ones. Empty when all is kept. */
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

/** The exit from which a new connection leaves a node; empty for nodes other than scenes, which offer none by default. */
export function resolveSourceHandle(
  scenes: readonly PloqScene[],
  nodeId: string,
  handleId?: string | null,
): { scenes: PloqScene[]; handleId: string } {
  if (handleId) return { scenes: [...scenes], handleId };
  const ensured = ensureEndExit(scenes, nodeId);
  return { scenes: ensured.scenes, handleId: ensured.handleId ?? '' };
}

/** Connections that leave a scene without naming an exit get its end exit. */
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
