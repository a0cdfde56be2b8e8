import { type PloqResources, resolveAssetUrl } from '#schema';
import { detectVideoDuration } from './durationProbe.ts';
import { getMediaFacts } from './thumbnails.ts';

/** Returns the length of a scene's video in seconds; 0 if the video can't be read. */
export async function measureSceneVideo(
  resources: PloqResources | undefined,
  projectRoot: string | null | undefined,
  assetId: string,
): Promise<number> {
  const address = resolveAssetUrl(resources, 'videos', assetId);
  const seconds = address ? await detectVideoDuration(address) : null;
  if (seconds !== null || !projectRoot) return seconds ?? 0;
  // The page can't play every kind of video that the main process can read.
  return (await getMediaFacts(projectRoot, assetId.trim())).duration ?? 0;
}
