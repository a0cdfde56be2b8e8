/*
 * Cleans a stored connection list and matches each connection with its source node, so that the
 * start handle can be checked against the handles this node has now. Scenes and interactions are
 * indexed by id once, and each connection then passes the scene repair, the interaction repair or
 * neither. Where no better handle is found, the stored one stays. Repairs are made on copies, so
 * the caller's connections keep their values.
 */
import { normalizeInteractionExits } from '../stage-branches.ts';
import { isPlainObject } from './schemaSalvage.ts';

type Raw = Record<string, unknown>;

/** Repairs the handles at which connections start. `scenes` and `interactions` must be normalized already. */
export function normalizeConnections(raw: unknown, scenes: unknown[] = [], interactions: unknown[] = []): Raw[] {
  if (!Array.isArray(raw)) return [];
  const sceneById = indexById(scenes);
  const interactionById = indexById(interactions);
  return raw.filter(isPlainObject).flatMap((connection) => {
    // An empty string counts as missing here, so a connection with a blank end is dropped as well.
    if (!connection.source || !connection.target) return [];
    const healed = { ...connection };
    const scene = sceneById.get(healed.source);
    if (scene) healed.sourceHandle = sceneHandleOrEnd(scene, healed.sourceHandle);
    const interaction = interactionById.get(healed.source);
    if (interaction) healed.sourceHandle = repairExitHandle(interaction, healed.sourceHandle);
    return [healed];
  });
}

function indexById(nodes: unknown[]): Map<unknown, Raw> {
  // Nodes without a string id can't be looked up. If two nodes share an id, the later one wins.
  return new Map(nodes.filter(isPlainObject).flatMap((node) => (typeof node.id === 'string' ? [[node.id, node]] : [])));
}

function sceneHandleOrEnd(scene: Raw, sourceHandle: unknown): unknown {
  const handles = (scene.handles as unknown[]).filter(isPlainObject);
  if (sourceHandle && handles.some(({ id }) => id === sourceHandle)) return sourceHandle;
  const duration = typeof scene.totalDuration === 'number' ? scene.totalDuration : 0;
  // The tolerance absorbs rounding: with a duration of 10, a handle at 9.96 counts as the end, one
  // at 9.9 doesn't. Without such a handle the last one is used.
  const atEnd = handles.find(({ timestamp }) => typeof timestamp === 'number' && timestamp >= duration - 0.05);
  return (atEnd ?? handles.at(-1))?.id ?? sourceHandle;
}

/** Finds an exit's handle. Older connections store the exit's id instead, or a handle that ends with this id. */
export function repairExitHandle<T>(interaction: unknown, sourceHandle: T): T | string {
  if (typeof sourceHandle !== 'string' || !sourceHandle) return sourceHandle;
  // These handles must be kept before the suffix search below, or an exit with the id `1` would
  // capture `option-1`.
  if (sourceHandle === 'timeout' || sourceHandle.startsWith('option-')) return sourceHandle;
  const exits = normalizeInteractionExits(interaction as Parameters<typeof normalizeInteractionExits>[0]);
  // An exact id goes first, since a short id could also be the ending of another exit's id.
  const exit = exits.find(({ id }) => id === sourceHandle) ?? exits.find(({ id }) => sourceHandle.endsWith(id));
  return exit?.handleId ?? sourceHandle;
}
