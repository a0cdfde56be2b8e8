/** Finds the scenes that get the first frame of their video as a cover, and sets the covers. */
import type { PloqChapter, PloqScene, PloqSnapshot } from '#schema';
import { mapChanged, withFields } from '#studio/state/edits/records.ts';

export interface CoverOptions {
  /** The id of one chapter, since its position may change while videos are read; null for all chapters. */
  chapterId: string | null;
  skipExistingCover: boolean;
  syncFirstSceneToChapterCover: boolean;
}

const isInScope = ({ unitId }: PloqChapter, chapterId: string | null): boolean => !chapterId || unitId === chapterId;
const videoOf = (scene: PloqScene): string => scene.videoAssetId?.trim() ?? '';
const hasCover = (scene: PloqScene): boolean => Boolean(scene.coverAssetId?.trim());

export const scanVideoScenes = ({ chapters }: PloqSnapshot, chapterId: string | null): PloqScene[] =>
  chapters.flatMap((chapter) => (isInScope(chapter, chapterId) ? chapter.scenes.filter(videoOf) : []));

/** Counts the scenes that get a cover, and lists their videos, each one once. */
export function findPending(snapshot: PloqSnapshot, options: CoverOptions): { scenes: number; videos: string[] } {
  const scenes = scanVideoScenes(snapshot, options.chapterId).filter(
    (scene) => !options.skipExistingCover || !hasCover(scene),
  );
  return { scenes: scenes.length, videos: [...new Set(scenes.map(videoOf))] };
}

/** Sets the covers of scenes and chapters. `covers` maps each video to its cover. */
export function withCovers(
  snapshot: PloqSnapshot,
  covers: ReadonlyMap<string, string>,
  { chapterId, skipExistingCover, syncFirstSceneToChapterCover }: CoverOptions,
): { snapshot: PloqSnapshot; updatedScenesCount: number } {
  let updatedScenesCount = 0;
  const coverScene = (scene: PloqScene) => {
    const coverAssetId = covers.get(videoOf(scene));
    if (!coverAssetId || (skipExistingCover && hasCover(scene))) return scene;
    updatedScenesCount++;
    return withFields(scene, { coverAssetId });
  };
  const chapters = mapChanged(snapshot.chapters, (chapter) => {
    if (!isInScope(chapter, chapterId)) return chapter;
    const scenes = mapChanged(chapter.scenes, coverScene);
    const first = scenes.find(hasCover);
    const takesFirst = syncFirstSceneToChapterCover && first && !(skipExistingCover && chapter.coverImageAssetId);
    return withFields(chapter, { scenes, ...(takesFirst && { coverImageAssetId: first.coverAssetId }) });
  });
  return { snapshot: withFields(snapshot, { chapters }), updatedScenesCount };
}
