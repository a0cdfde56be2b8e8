import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqInteraction,
  type StandardPloqOption,
} from '#schema';

/** The handle of the exit that is taken when an interaction's countdown runs out. */
export const TIMEOUT_HANDLE_ID = 'timeout';

/** The handle through which connections leave an interaction by one of its options. */
export function optionHandleId(optionId: string): string {
  return `option-${optionId}`;
}

/** Whether a handle may be the option's. Older works stored handles in other forms, all ending in the option's id. */
export function matchesOptionHandle(sourceHandle: string | null | undefined, optionId: string): boolean {
  return !!sourceHandle && sourceHandle.endsWith(optionId);
}

/**
 * Finds the connection that leaves an interaction by the given exit. An exact handle goes before one that only ends in
 * the exit's id.
 */
export function findOptionConnection<T extends { sourceHandle?: string | null }>(
  connections: readonly T[],
  exits: readonly { id: string }[],
  exitId: string,
): T | undefined {
  const handleId = optionHandleId(exitId);
  return (
    connections.find(({ sourceHandle }) => sourceHandle === handleId || sourceHandle === exitId) ??
    connections.find(
      ({ sourceHandle }) =>
        sourceHandle !== TIMEOUT_HANDLE_ID && findConnectionExit(exits, sourceHandle)?.id === exitId,
    )
  );
}

/** Finds the exit that a connection's handle names, or else an exit whose id the handle ends in. */
export function findConnectionExit<T extends { id: string }>(
  exits: readonly T[],
  sourceHandle: string | null | undefined,
): T | undefined {
  return (
    exits.find(({ id }) => sourceHandle === optionHandleId(id) || sourceHandle === id) ??
    exits.find(({ id }) => matchesOptionHandle(sourceHandle, id))
  );
}

/**
 * Lists the options that an interaction offers: the exits that some entity triggers. Exits for which
 * `isStageOutputAvailable` returns false are left out.
 */
export function getUnifiedInteractionOptions(
  interaction: PloqInteraction | null | undefined,
  isStageOutputAvailable?: (outputId: string, boundEntityIds: string[]) => boolean | undefined,
): StandardPloqOption[] {
  const migrated = interaction?.options?.length
    ? (normalizeInteractionNode(interaction) as Pick<PloqInteraction, 'stage'>)
    : interaction;
  return normalizeInteractionExits(migrated)
    .filter(
      ({ id, boundEntityIds }) => boundEntityIds.length > 0 && isStageOutputAvailable?.(id, boundEntityIds) !== false,
    )
    .map(({ id, name, requiredConditions, variableEffects }) => ({
      type: 'standard',
      id,
      text: name,
      requiredConditions,
      variableEffects,
      inheritLayout: true,
      layoutOverride: {},
    }));
}
