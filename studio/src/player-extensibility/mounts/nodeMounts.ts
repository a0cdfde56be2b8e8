/** Finds where the views of a work's extensions are mounted. */
import { getOfficialExtension, isArtifactViewActive } from '#core';
import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqExtensionBinding,
  type PloqExtensionSlot,
  type PloqExtensionView,
  type PloqInteraction,
  type PloqRuntimeExtension,
  type PloqSnapshot,
  type UnifiedLogicalExit,
} from '#schema';
import { peek } from '#studio/state/edits/records.ts';

/**
 * A binding together with the extension and view it belongs to, so that callers need not look them
 * up again.
 */
export interface ExtensionViewMount {
  extension: PloqRuntimeExtension;
  binding: PloqExtensionBinding;
  view: PloqExtensionView;
  /** "pending": the view still waits for a node. */
  scope: 'node' | 'pending' | 'global';
}

/**
 * Functions that take this type treat a missing work like an empty one.
 */
type Work = PloqSnapshot | null | undefined;

/**
 * Matches the id exactly, so a binding without a `viewId` finds nothing, even if the extension has
 * just one view. It is generic because official definitions have their own view type.
 */
export function resolveBindingView<View extends { id: string }>(
  { views }: { views: readonly View[] },
  { viewId }: Pick<PloqExtensionBinding, 'viewId'>,
): View | undefined {
  return views.find(({ id }) => id === viewId);
}

/**
 * Bindings that are switched off are included, and callers filter them if they need to. A binding
 * is skipped if its view is gone or belongs to another slot.
 */
function listMounts(snapshot: Work, slot: PloqExtensionSlot): Omit<ExtensionViewMount, 'scope'>[] {
  const extensions = snapshot?.runtimeExtensions?.filter(({ enabled }) => enabled !== false) ?? [];
  return extensions.flatMap((extension) =>
    extension.bindings.flatMap((binding) => {
      const view = resolveBindingView(extension, binding);
      return view?.slot === slot ? [{ extension, binding, view }] : [];
    }),
  );
}

/** Enabled ordinary extensions' interaction views on the node, and then those that could still be bound to it. */
export function listExtensionViewMounts(snapshot: Work, nodeId: string): ExtensionViewMount[] {
  const mounts = listMounts(snapshot, 'interaction');
  // A binding on a different node is in neither group. An empty `nodeId` matches no mount in the
  // first group, so waiting views aren't listed twice.
  return [
    ...mounts
      .filter(({ binding }) => binding.nodeId && binding.nodeId === nodeId)
      .map((mount) => ({ ...mount, scope: 'node' as const })),
    ...mounts.filter(({ binding }) => !binding.nodeId).map((mount) => ({ ...mount, scope: 'pending' as const })),
  ];
}

/**
 * Contains only bindings that are on. A mount without a node is "global" here, never "pending",
 * whatever the slot.
 */
export function listSlotMounts(snapshot: Work, slot: PloqExtensionSlot): ExtensionViewMount[] {
  return listMounts(snapshot, slot)
    .filter(({ binding }) => binding.enabled)
    .map((mount) => ({ ...mount, scope: mount.binding.nodeId ? 'node' : 'global' }));
}

/** Counts the mounts of enabled ordinary extensions on each node, including mounts that are switched off. */
export function buildNodeExtensionMountCounts(snapshot: Work): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { enabled, bindings } of snapshot?.runtimeExtensions ?? []) {
    if (enabled === false) continue;
    // Two bindings on "a" and one without a node give `{ a: 2 }`. Nodes without mounts are absent
    // from the map, so readers need their own default of 0.
    for (const { nodeId } of bindings ?? []) if (nodeId) counts.set(nodeId, (counts.get(nodeId) ?? 0) + 1);
  }
  return counts;
}

/** Whether a game or another way to answer is mounted on the node. */
export function hasInteractionLayer(
  snapshot: Pick<PloqSnapshot, 'runtimeExtensions' | 'officialExtensions'> | null | undefined,
  nodeId: string,
): boolean {
  const isMounted = (
    { enabled, bindings }: Pick<PloqRuntimeExtension, 'enabled' | 'bindings'>,
    views: readonly PloqExtensionView[],
  ) => {
    const layers = views.filter(({ slot }) => slot === 'interaction');
    // Narrowing the bindings to this node first matters: otherwise a view that is active on
    // another node would count here as well.
    const here = bindings.filter((binding) => binding.nodeId === nodeId);
    return enabled && layers.some((view) => isArtifactViewActive({ bindings: here }, view));
  };
  const { runtimeExtensions = [], officialExtensions = [] } = snapshot ?? {};
  // An official record that the catalogue doesn't know has no views, so it never counts as a
  // layer.
  return (
    runtimeExtensions.some((extension) => isMounted(extension, extension.views)) ||
    officialExtensions.some((extension) => isMounted(extension, getOfficialExtension(extension.id)?.views ?? []))
  );
}

export function findInteractionNode(snapshot: Work, nodeId: string | undefined): PloqInteraction | undefined {
  if (!nodeId) return undefined;
  const isWanted = ({ id }: PloqInteraction) => id === nodeId;
  // Searches the chapters in order and takes the first that contains the id.
  const chapter = snapshot?.chapters.find((other) => peek(other, 'interactions').some(isWanted));
  return chapter?.interactions.find(isWanted);
}

/** Finds a node. Options that an older studio has stored are converted to exits. */
export function normalizedInteractionNode(
  snapshot: Work,
  nodeId: string | undefined,
): Pick<PloqInteraction, 'stage'> | undefined {
  // A node without such options is returned as it is in the snapshot, not as a copy, so treat the
  // result as read-only.
  const node = findInteractionNode(snapshot, nodeId);
  return node?.options?.length ? normalizeInteractionNode(node) : node;
}

/**
 * Joins the nodes of all chapters, since a binding names its node without naming a chapter. The
 * checks of bindings use this set to tell real nodes from deleted ones.
 */
export function interactionNodeIds(snapshot: PloqSnapshot): Set<string> {
  return new Set(snapshot.chapters.flatMap((chapter) => peek(chapter, 'interactions').map(({ id }) => id)));
}

export type InteractionExit = Pick<
  UnifiedLogicalExit,
  'id' | 'name' | 'sourceKind' | 'requiredConditions' | 'variableEffects' | 'boundEntityIds'
>;

/** The node's exits, which a mounted view may take. */
export function collectInteractionExits(snapshot: Work, nodeId: string): InteractionExit[] {
  // An exit with a blank name is numbered by its position among all exits: if the second of three
  // has none, it becomes "出口 #2", whether or not the first is named.
  return normalizeInteractionExits(normalizedInteractionNode(snapshot, nodeId)).map(
    ({ id, name, sourceKind, requiredConditions, variableEffects, boundEntityIds }, index) => ({
      id,
      name: name.trim() || `出口 #${index + 1}`,
      sourceKind,
      requiredConditions,
      variableEffects,
      boundEntityIds,
    }),
  );
}
