/*
 * Draws the game layer cards of an interaction in a fixed order: layers on the node, bindings that
 * are still pending, and last the card that asks for a view. The first two lists are derived from
 * the snapshot, and the cards share one `mounts` to change it. Which extension is being chosen is
 * held by the parent as an id.
 */
import { useMemo } from 'react';
import type { PloqResources, PloqSnapshot } from '#schema';
import { listInteractionLayers } from '#studio/player-extensibility/mounts/interactionLayers.ts';
import { listExtensionViewMounts } from '#studio/player-extensibility/mounts/nodeMounts.ts';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { CustomInteractionLayerCard } from './CustomInteractionLayerCard.tsx';
import { NewMountCard, PendingMountCard } from './ExtensionViewMountCards.tsx';

export interface InteractionLayerCardsProps {
  nodeId: string;
  snapshot: PloqSnapshot;
  resources?: PloqResources | undefined;
  /** The extension that was picked in the add menu and has several views. */
  choosingExtensionId: string | undefined;
  /**
   * Called after a view was mounted, and also when the author removes the choosing card without
   * picking one.
   */
  onChosen: () => void;
}

/** The cards of the extension views that are on the node, and of those that can be bound to it. */
export function InteractionLayerCards({ choosingExtensionId, onChosen, ...surroundings }: InteractionLayerCardsProps) {
  const mounts = useExtensionViewMounts();
  const { snapshot, nodeId } = surroundings;
  // Both lists are rebuilt only for another snapshot object or node, so an edit has to replace the
  // snapshot rather than change it in place.
  const { layers, pending } = useMemo(
    () => ({
      layers: listInteractionLayers(snapshot, nodeId),
      pending: listExtensionViewMounts(snapshot, nodeId).filter(({ scope }) => scope === 'pending'),
    }),
    [snapshot, nodeId],
  );
  // If the snapshot has no extension with this id, the choosing card is not drawn.
  const choosing = snapshot.runtimeExtensions?.find(({ id }) => id === choosingExtensionId);
  return (
    <>
      {layers.map((layer) => (
        <CustomInteractionLayerCard
          key={`${layer.extensionId}/${layer.viewId}/${layer.bindingId}`}
          layer={layer}
          mounts={mounts}
          {...surroundings}
        />
      ))}
      {pending.map((mount) => (
        <PendingMountCard
          key={`${mount.extension.id}/${mount.binding.id}`}
          mount={mount}
          mounts={mounts}
          {...surroundings}
        />
      ))}
      {choosing && <NewMountCard extension={choosing} nodeId={nodeId} mounts={mounts} onDone={onChosen} />}
    </>
  );
}
