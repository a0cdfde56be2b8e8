import type { OpenWork } from '#studio/state/document/openWork.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { getCoverPathForVideo, makeCover } from '#studio/state/images/filmCovers.ts';
import { type CoverOptions, findPending, withCovers } from './sceneCovers.ts';

export interface CoversProgress {
  /** The number of the current video. */
  current: number;
  total: number;
  currentVideoName: string;
}

export interface CoversResult {
  /** False when every video failed, which leaves the work as it was. */
  success: boolean;
  processedVideosCount: number;
  updatedScenesCount: number;
  failedVideos: string[];
}

/** Makes the covers one video after another, then writes them into the latest work. A cancelled run writes none. */
export async function executeAutoExtractCovers(
  work: OpenWork,
  options: CoverOptions,
  onProgress: (progress: CoversProgress) => void,
  signal: AbortSignal,
): Promise<CoversResult> {
  const videos = work.current ? findPending(work.current, options).videos : [];
  const coversInUse = new Set(
    work.current?.chapters.flatMap(({ scenes }) => scenes.map((scene) => scene.coverAssetId)),
  );
  const covers = new Map<string, string>();
  const failedVideos: string[] = [];
  for (const [index, video] of videos.entries()) {
    onProgress({ current: index + 1, total: videos.length, currentVideoName: fileNameOf(video) });
    const usual = getCoverPathForVideo(video);
    // Keeps a cover that another scene uses already, since the author may have edited the picture.
    const isKept = options.skipExistingCover && coversInUse.has(usual);
    const cover = isKept ? usual : await makeCover(work, video, signal).catch(() => null);
    signal.throwIfAborted();
    if (cover) covers.set(video, cover);
    else failedVideos.push(video);
  }

  const success = covers.size > 0 || failedVideos.length === 0;
  const result = { success, processedVideosCount: covers.size, updatedScenesCount: 0, failedVideos };
  if (!success) return result;
  work.edit(
    (latest) => {
      const covered = withCovers(latest, covers, options);
      result.updatedScenesCount = covered.updatedScenesCount;
      return covered.snapshot;
    },
    { description: '自动生成场景封面' },
  );
  return result;
}
