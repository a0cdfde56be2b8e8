/** A template carries its media as a web build does: converted, and so perhaps under other endings. */
import {
  findAssetInAnyTree,
  GAME_ASSET_PREFIX,
  logicalAssetPath,
  type PloqAssetFolder,
  type PloqSnapshot,
} from '#schema';
import { type BuildAssetsProgress, type BuildMediaOptions, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { collectLocalAssetReferences, remapAssetReferences } from '#studio/state/export/assetReferences.ts';

export interface TranscodedWork {
  snapshot: PloqSnapshot;
  relativePaths: string[];
  /** The converted file for each of the paths. */
  sources: Record<string, string>;
}

export type OnTranscodeProgress = (progress: BuildAssetsProgress) => void;

const ENDING = /\.[^./]*$/;

export async function transcodeSubmissionAssets(
  snapshot: PloqSnapshot,
  projectRoot: string,
  options: BuildMediaOptions,
  onProgress: OnTranscodeProgress,
): Promise<TranscodedWork> {
  const bridge = getProjectBridge();
  const references = collectLocalAssetReferences(snapshot);
  if (references.length === 0) return { snapshot, relativePaths: [], sources: {} };
  const unsubscribe = bridge.onExportBuildDistProgress(onProgress);
  const { cancelled, failures, entries } = await bridge
    .exportBuildDistAssets(projectRoot, references, options)
    .finally(unsubscribe);
  if (cancelled) throw new Error('转码已取消');
  const [failure] = failures;
  if (failure)
    throw new Error(`素材转码失败（${failures.length} 个）：${failure.relativePath} — ${errorText(failure.error)}`);

  const renamed = new Map<string, string>();
  const sources: TranscodedWork['sources'] = {};
  const taken = new Set<string>();
  for (const { relativePath, fileName } of entries) {
    const [stem, ending] = [relativePath.replace(ENDING, ''), ENDING.exec(fileName)?.[0].toLowerCase() ?? ''];
    let path = stem + ending;
    for (let number = 2; taken.has(path.toLowerCase()); number++) path = `${stem}-${number}${ending}`;
    taken.add(path.toLowerCase());
    renamed.set(relativePath, path);
    sources[path] = `build/dist/assets/${fileName}`;
  }
  return { snapshot: withRenamedFiles(snapshot, renamed), relativePaths: Object.keys(sources), sources };
}

/** Besides the story's fields, the pool's entries and the extensions name files. */
function withRenamedFiles(snapshot: PloqSnapshot, renamed: ReadonlyMap<string, string>): PloqSnapshot {
  const rename = (reference: string) => {
    const path = renamed.get(logicalAssetPath(reference.trim()));
    if (path === undefined) return reference;
    return reference.trim().startsWith(GAME_ASSET_PREFIX) ? GAME_ASSET_PREFIX + path : path;
  };
  const inFolder = (folder: PloqAssetFolder): PloqAssetFolder => ({
    ...folder,
    assets: folder.assets.map((entry) => ({ ...entry, url: entry.url && rename(entry.url) })),
    children: folder.children.map(inFolder),
  });
  const work = remapAssetReferences(snapshot, rename);
  const { resources } = work;
  // Extensions find their media by the pool's ids alone, and those stay.
  const { runtimeExtensions } = remapAssetReferences(snapshot, (reference) =>
    findAssetInAnyTree(resources, logicalAssetPath(reference)) ? reference : rename(reference),
  );
  return {
    ...work,
    resources: resources && {
      ...resources,
      images: inFolder(resources.images),
      videos: inFolder(resources.videos),
      audios: inFolder(resources.audios),
    },
    runtimeExtensions,
  };
}
