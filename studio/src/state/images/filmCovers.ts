/** Makes covers from the first frames of films. */
import { logicalAssetPath, resolveAssetUrl } from '#schema';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import type { OpenWork } from '../document/OpenDocument.ts';
import { readFirstFrame } from '../media/decodeFirstFrame.ts';
import { storePicture } from './projectImages.ts';

const COVER_WIDTH = 480;
const PAGE_STILL = { width: COVER_WIDTH, type: 'image/webp', quality: 0.85, timeoutMs: 8000 };

/** Stores the first frame of a video as a picture, and returns its path in the project. */
export async function makeCover(
  { projectRoot, current }: OpenWork,
  video: string,
  signal = new AbortController().signal,
) {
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

/**
 * The path proposed for a video's cover. It contains a hash of the video's path, since two folders may have videos of
 * the same name.
 */
export function getCoverPathForVideo(videoAssetId: string): string {
  const id = videoAssetId.replaceAll('\\', '/');
  const base = (id.split('/').at(-1) || 'video').replace(/\.[^./]+$/, '').replace(/[^\w\u4e00-\u9fa5-]/g, '_');
  const hash = id.split('').reduce((sum, unit) => (Math.imul(sum, 31) + unit.charCodeAt(0)) | 0, 0);
  return `assets/images/covers/cover_${base}_${Math.abs(hash).toString(36).slice(0, 4)}.webp`;
}
