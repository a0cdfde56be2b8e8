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

/** Older works stored handles in other forms, which at least end in the option's id. */
export function matchesOptionHandle(sourceHandle: string | null | undefined, optionId: string): boolean {
  return !!sourceHandle && sourceHandle.endsWith(optionId);
}

/**
 * The connection by which one of an interaction's exits leaves it. A handle that merely ends in the exit's id counts only
 * when no handle is exact and no other exit, nor the countdown, owns it.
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

/** The exit through which a connection leaves its interaction: the one that its handle names, or else ends in. */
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
 * The options that an interaction offers: its exits that some entity fires. A running stage may deny those whose entities
 * are hidden; without an answer from it the binding alone decides.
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
