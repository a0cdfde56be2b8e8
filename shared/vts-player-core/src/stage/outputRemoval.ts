/** Removes an exit from a stage, with everything that led to it. */
import {
  normalizeInteractionExits,
  type PloqConnection,
  type PloqInteraction,
  type PloqSnapshot,
  type StageEntity,
  type StageSignalReceiver,
  type UniversalStageData,
} from '#schema';
import { matchesOptionHandle, optionHandleId, TIMEOUT_HANDLE_ID } from '../engine/index.ts';

export function withoutStageOutput(stage: UniversalStageData, outputId: string): UniversalStageData {
  return {
    ...stage,
    outputs: stage.outputs.filter(({ id }) => id !== outputId),
    entities: stage.entities.map((entity) => unbindEntity(entity, outputId)),
  };
}

function unbindEntity(entity: StageEntity, outputId: string): StageEntity {
  const { triggerBinding, receivers } = entity;
  const isBound = triggerBinding.mode === 'output' && triggerBinding.outputId === outputId;
  const kept = receivers.flatMap((receiver) => unbindReceiver(receiver, outputId) ?? []);
  const isSame = kept.length === receivers.length && kept.every((receiver, index) => receiver === receivers[index]);
  if (!isBound && isSame) return entity;
  return { ...entity, receivers: kept, triggerBinding: isBound ? { mode: 'none' } : triggerBinding };
}

/** Removes an output from a receiver. Undefined if the receiver did nothing else. */
function unbindReceiver(receiver: StageSignalReceiver, outputId: string): StageSignalReceiver | undefined {
  const triggersOutput = (action: Pick<StageSignalReceiver, 'actionType' | 'targetOutputId'>) =>
    action.actionType === 'trigger_output' && action.targetOutputId === outputId;
  const { actions, targetOutputId } = receiver;
  if (!actions?.length) return triggersOutput(receiver) ? undefined : receiver;
  const kept = actions.filter((action) => !triggersOutput(action));
  if (kept.length === 0) return undefined;
  if (kept.length === actions.length && targetOutputId !== outputId) return receiver;
  return { ...receiver, actions: kept, targetOutputId: targetOutputId === outputId ? '' : targetOutputId };
}

/** Removes an interaction's exit and its connections. Returns the same snapshot if the exit is unknown. */
export function removeInteractionStageOutput(
  snapshot: PloqSnapshot,
  interactionId: string,
  outputId: string,
): PloqSnapshot {
  const replacements = new Map<PloqInteraction, PloqInteraction>();
  for (const interaction of snapshot.chapters.flatMap(({ interactions }) => interactions)) {
    const { id, stage } = interaction;
    if (id !== interactionId || !stage?.outputs.some((output) => output.id === outputId)) continue;
    replacements.set(interaction, { ...interaction, stage: withoutStageOutput(stage, outputId) });
  }
  if (replacements.size === 0) return snapshot;

  const remainingIds = [...replacements.values()].flatMap(normalizeInteractionExits).map(({ id }) => id);
  const withoutExit = (connections: readonly PloqConnection[]) =>
    connections.filter(
      ({ source, sourceHandle }) => source !== interactionId || !isExitOf(sourceHandle, outputId, remainingIds),
    );
  const { main } = snapshot;
  return {
    ...snapshot,
    main: main.globalConnections ? { ...main, globalConnections: withoutExit(main.globalConnections) } : main,
    chapters: snapshot.chapters.map((chapter) =>
      chapter.interactions.some((interaction) => replacements.has(interaction))
        ? {
            ...chapter,
            interactions: chapter.interactions.map((interaction) => replacements.get(interaction) ?? interaction),
            connections: withoutExit(chapter.connections),
          }
        : chapter,
    ),
  };
}

/** Whether a handle is the removed exit's. Old handles only end in an exit's id, so other exits may match too. */
function isExitOf(handle: string, outputId: string, remainingIds: readonly string[]): boolean {
  if (handle === TIMEOUT_HANDLE_ID) return false;
  if (handle === outputId || handle === optionHandleId(outputId)) return true;
  return matchesOptionHandle(handle, outputId) && !remainingIds.some((id) => matchesOptionHandle(handle, id));
}
