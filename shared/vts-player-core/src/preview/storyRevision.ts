import { canonicalJson, extensionFingerprint, type PloqSnapshot, sha256Hex } from '#schema';

/** Hashes what a preview plays. The order of an object's keys doesn't change the hash. */
export function computeStoryRevision(snapshot: PloqSnapshot): string {
  const { main, chapters, variables, resources, officialExtensions = [] } = snapshot;
  const runtimeExtensions = (snapshot.runtimeExtensions ?? []).map(extensionFingerprint);
  return sha256Hex(canonicalJson({ main, chapters, variables, resources, runtimeExtensions, officialExtensions }));
}
