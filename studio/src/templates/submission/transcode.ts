/** Converts a template's media as for a web build. This may change file extensions, so references are renamed too. */
import {
  findAssetInAnyTree,
  GAME_ASSET_PREFIX,
  logicalAssetPath,
  type PloqAssetFolder,
  type PloqSnapshot,
} from '#schema';
import {
  type BuildAssetsProgress,
  type BuildMediaOptions,
  getProjectBridge,
  TEMPLATE_FILE_LIMIT,
  templateContentType,
  toTemplatePath,
} from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { mediaKindOf } from '#studio/platform/mediaKinds.ts';
import { assertAssetsDownloaded } from '#studio/state/downloads/cloudDrafts.ts';
import { collectLocalAssetReferences, remapAssetReferences } from '#studio/state/export/assetReferences.ts';
import { collectFullSizePictures } from '#studio/state/export/fullSizePictures.ts';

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
  // Check first what the main process would refuse after the conversion.
  assertAssetsDownloaded(projectRoot);
  if (references.length > TEMPLATE_FILE_LIMIT) throw new Error('模板素材清单数量超限');
  for (const path of references) if (mediaKindOf(path) === 'other') templateContentType(path);
  if (references.length === 0) return { snapshot, relativePaths: [], sources: {} };
  const unsubscribe = bridge.onExportBuildDistProgress(onProgress);
  const { cancelled, failures, entries } = await bridge
    .exportBuildDistAssets(projectRoot, references, {
      ...options,
      fullSizePictures: collectFullSizePictures(snapshot),
    })
    .finally(unsubscribe);
  if (cancelled) throw new Error('转码已取消');
  const [failure] = failures;
  if (failure)
    throw new Error(`素材转码失败（${failures.length} 个）：${failure.relativePath} — ${errorText(failure.error)}`);

  const renamed = new Map<string, string>();
  const sources: TranscodedWork['sources'] = {};
  const paths = new TemplatePaths();
  for (const { relativePath, fileName } of entries) {
    const ending = ENDING.exec(fileName)?.[0].toLowerCase() ?? '';
    const path = paths.take(relativePath.replace(ENDING, '') + ending);
    renamed.set(relativePath, path);
    sources[path] = `build/dist/assets/${fileName}`;
  }
  return { snapshot: withRenamedFiles(snapshot, renamed), relativePaths: Object.keys(sources), sources };
}

/**
 * Assigns paths in the template. Some disks ignore letter case, so of files whose names differ only in case, all but
 * the first get a number, and such folders become one.
 */
class TemplatePaths {
  readonly #files = new Set<string>();
  /** The first spelling of each folder, by its path in lower case. */
  readonly #folders = new Map<string, string>();

  take(wanted: string): string {
    const names = toTemplatePath(wanted).split('/');
    const file = names.pop()!;
    const folder = names.reduce((parent, name) => {
      const path = `${parent}${name}/`;
      const known = this.#folders.get(path.toLowerCase()) ?? path;
      this.#folders.set(path.toLowerCase(), known);
      return known;
    }, '');
    let path = folder + file;
    for (let number = 2; this.#files.has(path.toLowerCase()); number++) {
      path = folder + file.replace(ENDING, `-${number}$&`);
    }
    this.#files.add(path.toLowerCase());
    return path;
  }
}

/** Replaces the paths of renamed files in the story, in the asset pool and in extensions. */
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
  // Extensions find media in the pool only by id, so these ids must not be replaced.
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
