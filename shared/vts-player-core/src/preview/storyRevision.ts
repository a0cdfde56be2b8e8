import { canonicalJson, extensionFingerprint, type PloqSnapshot, sha256Hex } from '#schema';

/**
 * Hashes everything that a preview plays. Neither the author's notes nor the order of an object's keys change the hash.
 */
export function computeStoryRevision(snapshot: PloqSnapshot): string {
  const { main, chapters, variables, resources, officialExtensions = [] } = snapshot;
  const runtimeExtensions = (snapshot.runtimeExtensions ?? []).map(extensionFingerprint);
  return sha256Hex(canonicalJson({ main, chapters, variables, resources, runtimeExtensions, officialExtensions }));
}
