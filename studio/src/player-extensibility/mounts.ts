/** Where the views of a work's extensions are mounted. */
import { getOfficialExtension, isArtifactViewActive } from '#core';
import type { PloqExtensionView, PloqRuntimeExtension, PloqSnapshot } from '#schema';

/** How many mounts of enabled extensions each story node carries, also those that are switched off for the moment. */
export function buildNodeExtensionMountCounts(snapshot: PloqSnapshot | null | undefined): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { enabled, bindings } of snapshot?.runtimeExtensions ?? []) {
    if (enabled === false) continue;
    for (const { nodeId } of bindings ?? []) if (nodeId) counts.set(nodeId, (counts.get(nodeId) ?? 0) + 1);
  }
  return counts;
}

/** Whether a game or another way to answer is mounted on the node, beside its buttons. */
export function hasInteractionLayer(
  snapshot: Pick<PloqSnapshot, 'runtimeExtensions' | 'officialExtensions'> | null | undefined,
  nodeId: string,
): boolean {
  const isMounted = (
    { enabled, bindings }: Pick<PloqRuntimeExtension, 'enabled' | 'bindings'>,
    views: readonly PloqExtensionView[],
  ) => {
    const layers = views.filter(({ slot }) => slot === 'interaction');
    const here = bindings.filter((binding) => binding.nodeId === nodeId);
    return enabled && layers.some((view) => isArtifactViewActive({ bindings: here }, view));
  };
  const { runtimeExtensions = [], officialExtensions = [] } = snapshot ?? {};
  return (
    runtimeExtensions.some((extension) => isMounted(extension, extension.views)) ||
    officialExtensions.some((extension) => isMounted(extension, getOfficialExtension(extension.id)?.views ?? []))
  );
}
