import type { PloqChapter } from '#schema';

/** Tells which of a new author's first steps have been done in a chapter. */
export function readFirstFlow(chapter: PloqChapter | null | undefined) {
  const { scenes = [], interactions = [], connections = [] } = chapter ?? {};
  const ids = new Set(interactions.map(({ id }) => id));
  return {
    hasScene: scenes.length > 0,
    hasVideo: scenes.some(({ videoAssetId }) => Boolean(videoAssetId)),
    hasBranch: connections.some(({ target }) => ids.has(target)),
  };
}
