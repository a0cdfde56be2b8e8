/** Edits of the work's general data. Each returns a new snapshot that shares unchanged records. */
import type { PloqAssetFolder, PloqMain, PloqMeta, PloqResources, PloqSnapshot, PloqVariablesFile } from '#schema';
import { mapChanged } from '../edits/records.ts';

export type VariablesUpdate = (latest: PloqVariablesFile) => PloqVariablesFile;

/** Changes the work's `meta`. When its orientation changes, the loading screen turns too. */
export function withMeta(snapshot: PloqSnapshot, meta: PloqMeta): PloqSnapshot {
  const { main } = snapshot;
  const isTurned = meta.screenOrientation !== main.meta.screenOrientation;
  const loadingScreen = isTurned
    ? syncLoadingScreenOrientation(main.loadingScreen, meta.screenOrientation)
    : main.loadingScreen;
  return { ...snapshot, main: { ...main, meta, ...(loadingScreen && { loadingScreen }) } };
}

function syncLoadingScreenOrientation(
  loadingScreen: PloqMain['loadingScreen'],
  orientation: PloqMeta['screenOrientation'],
): PloqMain['loadingScreen'] {
  if (!loadingScreen || loadingScreen.stage.orientation === orientation) return loadingScreen;
  const { baseWidth, baseHeight } = loadingScreen.stage;
  const isAcross = baseWidth && baseHeight && baseWidth > baseHeight !== (orientation === 'landscape');
  const frame = isAcross ? { baseWidth: baseHeight, baseHeight: baseWidth } : {};
  return { ...loadingScreen, stage: { ...loadingScreen.stage, ...frame, orientation } };
}

/** Replaces the asset pool. Cover, game video and scene videos lose their references to removed assets. */
export function withResources(snapshot: PloqSnapshot, resources: PloqResources): PloqSnapshot {
  const { main, chapters, resources: old } = snapshot;
  const images = removedAssets(old?.images, resources.images);
  const videos = removedAssets(old?.videos, resources.videos);
  const { meta } = main;
  const gameCoverAssetId = images.has(meta.gameCoverAssetId) ? '' : meta.gameCoverAssetId;
  const gameVideoAssetId = videos.has(meta.gameVideoAssetId) ? '' : meta.gameVideoAssetId;
  const keepsGameAssets = gameCoverAssetId === meta.gameCoverAssetId && gameVideoAssetId === meta.gameVideoAssetId;
  return {
    ...snapshot,
    resources,
    main: keepsGameAssets ? main : { ...main, meta: { ...meta, gameCoverAssetId, gameVideoAssetId } },
    chapters: mapChanged(chapters, (chapter) => {
      const scenes = mapChanged(chapter.scenes, (scene) =>
        videos.has(scene.videoAssetId) ? { ...scene, videoAssetId: '' } : scene,
      );
      return scenes === chapter.scenes ? chapter : { ...chapter, scenes };
    }),
  };
}

function removedAssets(old: PloqAssetFolder | undefined, next: PloqAssetFolder | undefined): ReadonlySet<string> {
  const kept = new Set(assetIds(next));
  return new Set(assetIds(old).filter((id) => id !== '' && !kept.has(id)));
}

function assetIds(folder: PloqAssetFolder | undefined): string[] {
  return folder ? [...folder.assets.map(({ id }) => id), ...folder.children.flatMap(assetIds)] : [];
}
