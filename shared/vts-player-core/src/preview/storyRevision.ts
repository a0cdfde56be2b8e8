import { canonicalJson, extensionFingerprint, type PloqSnapshot, sha256Hex } from '#schema';

/**
 * Changes with everything that changes what a preview plays, and with nothing else: not with the author's notes, and not
 * with the order of members.
 */
export function computeStoryRevision(snapshot: PloqSnapshot): string {
  const { main, chapters, variables, resources, officialExtensions = [] } = snapshot;
  const runtimeExtensions = (snapshot.runtimeExtensions ?? []).map(extensionFingerprint);
  return sha256Hex(canonicalJson({ main, chapters, variables, resources, runtimeExtensions, officialExtensions }));
}
