/** Where the views of a work's extensions are mounted. */
import type { PloqSnapshot } from '#schema';

/** How many mounts of enabled extensions each story node carries, also those that are switched off for the moment. */
export function buildNodeExtensionMountCounts(snapshot: PloqSnapshot | null | undefined): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { enabled, bindings } of snapshot?.runtimeExtensions ?? []) {
    if (enabled === false) continue;
    for (const { nodeId } of bindings ?? []) if (nodeId) counts.set(nodeId, (counts.get(nodeId) ?? 0) + 1);
  }
  return counts;
}
