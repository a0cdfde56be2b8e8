import { logicalAssetPath, resolveAssetUrl } from '#schema';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { storePicture } from '#studio/state/images/projectImages.ts';
import { readFirstFrame } from '#studio/state/media/decodeFirstFrame.ts';
import { type CoverOptions, findPending, getCoverPathForVideo, withCovers } from './sceneCovers.ts';

const COVER_WIDTH = 480;
const PAGE_STILL = { width: COVER_WIDTH, type: 'image/webp', quality: 0.85, timeoutMs: 8000 };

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

/** Stores the first frame of a video as a picture, and returns its path in the project. */
async function makeCover({ projectRoot, current }: OpenWork, video: string, signal: AbortSignal) {
  if (!projectRoot) return null;
  const bridge = getProjectBridge();
  const path = getCoverPathForVideo(video);
  const made = await bridge
    .extractVideoFrame(projectRoot, logicalAssetPath(video), path, { maxWidth: COVER_WIDTH, quality: 80 })
    .catch(() => null);
  if (made?.success) return made.outputPath;

  // If the main process gets no frame, the page may still be able to play the video, for example an online one.
  const url = resolveAssetUrl(current?.resources, 'videos', video);
  if (!url || signal.aborted) return null;
  const still = await readFirstFrame(url, signal, PAGE_STILL);
  return storePicture(projectRoot, path, decodeBase64ToBytes(still.slice(still.indexOf(',') + 1)));
}
