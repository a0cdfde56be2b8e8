/** Prepares the work for a build, and the records that are written beside it. */
import { buildExtensionPlan, resolveHostProfile } from '#core';
import { type PloqSnapshot, stripEditorOnlyFields, stripStageEditorBackups } from '#schema';
import type { BuildAssetsResult } from '#studio/platform/desktopBridge.ts';
import { remapAssetReferencesToResourceIds } from './assetReferences.ts';
import { type BuildTarget, type DependencyReader, extensionReleaseFor } from './extensionRelease.ts';
import { runtimeExtensionsNeedFullStoryGraph } from './extensionRisk.ts';
import { retainReachableGraph } from './pruneGraph.ts';

export type BuildAsset = BuildAssetsResult['entries'][number];

interface ExcludedExtension {
  id: string;
  version: string;
  reason: 'ordinary-runtime-code-excluded';
  affectedNodes: string[];
}

/** Tells the player what the build was made for. */
export interface BuildExportOptions {
  target: BuildTarget;
  ordinaryRuntimeCode: 'included' | 'excluded';
  bundledExtensions: string[];
  excludedExtensions?: ExcludedExtension[];
}

export interface BuildWork {
  /** The part of the work that viewers can reach. References don't name the exported files yet. */
  snapshot: PloqSnapshot;
  exportOptions: BuildExportOptions;
  /** Source folders of the official extensions that the work uses. Those in `entryDirs` draw its first screen. */
  keepDirs: string[];
  entryDirs: string[];
}

/** Removes scenes that viewers can't reach, unless an extension may jump to any scene. */
export const withoutUnreachable = (work: PloqSnapshot): PloqSnapshot =>
  runtimeExtensionsNeedFullStoryGraph(work) ? work : retainReachableGraph(work);

export async function prepareBuildWork(
  snapshot: PloqSnapshot,
  target: BuildTarget,
  dependencyReader: DependencyReader,
): Promise<BuildWork> {
  const release = extensionReleaseFor(snapshot);
  const released = release
    ? await release.prepareStandaloneRuntimeExtensions(snapshot, { dependencyReader })
    : { ...snapshot, runtimeExtensions: [] };
  const pruned = withoutUnreachable(released);

  const isPlatform = target === 'platform-web';
  const excluded = isPlatform ? excludedExtensions(pruned) : [];
  const work = isPlatform ? { ...pruned, runtimeExtensions: [] } : pruned;
  const { official } = buildExtensionPlan({ snapshot: work, profile: resolveHostProfile(target)! });
  const withEntry = official.filter(({ views }) => views.some(({ slot }) => slot === 'entry'));
  const foldersOf = (extensions: typeof official) => [
    ...new Set(extensions.map(({ definition }) => definition.sourceDir).filter(Boolean)),
  ];
  return {
    snapshot: work,
    exportOptions: {
      target,
      ordinaryRuntimeCode: isPlatform ? 'excluded' : 'included',
      bundledExtensions: official.map(({ definition }) => definition.id),
      ...(excluded.length > 0 && { excludedExtensions: excluded }),
    },
    keepDirs: foldersOf(official),
    entryDirs: foldersOf(withEntry),
  };
}

function excludedExtensions({ runtimeExtensions = [] }: PloqSnapshot): ExcludedExtension[] {
  return runtimeExtensions
    .filter(({ enabled }) => enabled)
    .map(({ id, version, bindings }) => {
      const nodes = bindings.flatMap(({ enabled, nodeId }) => (enabled && nodeId ? nodeId : []));
      return { id, version, reason: 'ordinary-runtime-code-excluded', affectedNodes: [...new Set(nodes)] };
    });
}

/** Points references to the exported files, and removes what only the editor reads. */
export function toBuildPayload(snapshot: PloqSnapshot, assets: readonly BuildAsset[]): PloqSnapshot {
  const resourceIds = new Map(assets.map(({ relativePath, resourceId }) => [relativePath, resourceId]));
  const urls = new Map(assets.map(({ relativePath, fileName }) => [relativePath, `assets/${fileName}`]));
  const remapped = remapAssetReferencesToResourceIds(snapshot, resourceIds, urls);
  return stripEditorOnlyFields(stripStageEditorBackups(remapped));
}

/** Lists each exported file by its id and by its path in the project, with and without "assets/". */
export function buildResourceIndex(
  assets: readonly BuildAsset[],
): Record<string, Pick<BuildAsset, 'relativePath' | 'fileName' | 'size'>> {
  return Object.fromEntries(
    assets.flatMap(({ resourceId, relativePath, fileName, size }) =>
      [resourceId, relativePath, relativePath.replace(/^assets\//, '')].map((key) => [
        key,
        { relativePath, fileName, size },
      ]),
    ),
  );
}

export interface BootSplash {
  mode: 'default' | 'custom' | 'none';
  /** Path of the author's picture in the project. */
  customAssetId?: string | undefined;
  durationSeconds: number;
}

export function bootSplashRecord({ mode, durationSeconds }: BootSplash, customImage: string | null) {
  return {
    mode: mode === 'custom' && !customImage ? 'default' : mode,
    durationSeconds: mode === 'none' ? 0 : durationSeconds,
    customImage,
  };
}

/** Hides the splash in the player's page, which always contains it. */
export function hideBootSplash(html: string): string {
  return html.replace(/<div\b[^>]*\sid=(["'])vantoro-boot-splash\1[^>]*>/i, (tag) =>
    tag.replace(/\sstyle=(["']).*?\1/i, '').replace(/^<div/i, '$& style="display:none"'),
  );
}
