/*
 * Decides what the preview tab shows and when it is emptied. Local paths, remote files and window
 * requests all end in `show`, which replaces the three preview values together. A path that names
 * a preset empties the preview and sets the stage context instead. While a local file is shown on
 * the desktop, changes in the project folder trigger a check whether it still exists.
 */
import { useCallback, useEffect, useEffectEvent } from 'react';
import { isDesktopRuntime } from './auth/bundleFiles.ts';
import { getCloudDraftManifest } from './auth/cloudDrafts.ts';
import {
  type AssetPreviewRequest,
  OPEN_ASSET_PREVIEW_EVENT,
  resolveAssetPreviewTarget,
} from './canvas-nodes/media/assetPreview.ts';
import { useWindowRequest } from './navigation.ts';
import type { StudioState } from './state/document/useStudioState.ts';
import { useWorkState } from './state/document/useWorkState.ts';
import type { StageTarget } from './state/document/viewState.ts';

const createPreview = () => ({
  /** A project-relative path, or the name of a remote file. */
  previewAsset: null as string | null,
  /** Where a remote file lies; null for a file of the project. */
  previewUrl: null as string | null,
  /** Fetches a remote file into the project. */
  previewDownload: null as (() => void) | null,
});

type Preview = ReturnType<typeof createPreview>;

interface PreviewInput extends Pick<StudioState, 'selectedChapterIndex' | 'setStageContext' | 'setForceViewportTab'> {
  projectRoot: string | null;
  chapterTitle: string;
}

export type PreviewController = ReturnType<typeof usePreviewAssetController>;

/** What the preview tab shows. Presets open in the stage editor instead. */
export function usePreviewAssetController({
  projectRoot,
  selectedChapterIndex: chapterIndex,
  chapterTitle,
  setStageContext,
  setForceViewportTab,
}: PreviewInput) {
  // Tied to the project root: under another root the preview starts empty.
  const [preview, set] = useWorkState(projectRoot, createPreview);
  const { previewAsset, previewUrl } = preview;

  // Sets all three values, so that the address or download of an earlier remote file can't stay
  // beside a local path.
  const show = useCallback(
    (next: Preview) => {
      set.previewAsset(next.previewAsset);
      set.previewUrl(next.previewUrl);
      // A setter would call the function itself.
      set.previewDownload(() => next.previewDownload);
    },
    [set],
  );
  const resetPreview = useCallback(() => show(createPreview()), [show]);
  // A remote file has only a name and no path to check, so null turns the watching off.
  useVanishedFile(projectRoot, previewUrl ? null : previewAsset, resetPreview);

  const handlePreviewFile = useCallback(
    (path: string) => {
      // Without a project there is no root to build the preset's path from, so such a file is
      // shown in the preview tab like the others.
      const preset = projectRoot ? findPreset(projectRoot, path) : null;
      show(preset ? createPreview() : { previewAsset: path, previewUrl: null, previewDownload: null });
      if (preset) setStageContext({ ...preset, chapterIndex, chapterTitle });
      setForceViewportTab(preset ? 'stage' : 'preview');
    },
    [projectRoot, chapterIndex, chapterTitle, show, setStageContext, setForceViewportTab],
  );

  const handlePreviewRemote = useCallback(
    (name: string, url: string, download?: () => void) => {
      show({ previewAsset: name, previewUrl: url, previewDownload: download ?? null });
      setForceViewportTab('preview');
    },
    [show, setForceViewportTab],
  );

  // Local targets take the same way as `handlePreviewFile`, so a requested preset opens on the
  // stage too. Remote ones come without a download, and a request without a target is ignored.
  const handlePreviewRequest = useCallback(
    (request: AssetPreviewRequest) => {
      const target = resolveAssetPreviewTarget(request);
      if (target?.mode === 'local') handlePreviewFile(target.relativePath);
      else if (target) handlePreviewRemote(target.name, target.url);
    },
    [handlePreviewFile, handlePreviewRemote],
  );
  useWindowRequest(OPEN_ASSET_PREVIEW_EVENT, handlePreviewRequest);

  return { ...preview, resetPreview, handlePreviewFile, handlePreviewRemote };
}

const PRESET_KINDS = [
  ['.ending-preset.json', 'ending'],
  ['.stage-preset.json', 'interaction'],
] as const;

/**
 * Recognises a preset by the end of its file name and gives null for other files. With the root
 * 'C:\work\' and the path 'ends\sad.ending-preset.json', the label is 'sad', the kind 'ending',
 * and both id and file path are 'C:/work/ends/sad.ending-preset.json'.
 */
export function findPreset(
  projectRoot: string,
  path: string,
): Omit<StageTarget, 'chapterIndex' | 'chapterTitle'> | null {
  const name = path.split(/[\\/]/).at(-1) ?? '';
  for (const [suffix, presetKind] of PRESET_KINDS) {
    if (!name.endsWith(suffix)) continue;
    const file = toAbsolutePath(projectRoot, path);
    const targetLabel = name.slice(0, -suffix.length);
    return {
      targetType: 'preset',
      targetId: file,
      targetLabel,
      endingVariant: 'failure',
      presetFilePath: file,
      presetKind,
    };
  }
  return null;
}

/**
 * Joins both with forward slashes and a single one between them: '/rain/' and '/雨.png' give
 * '/rain/雨.png'. A root of '/' becomes empty first, so it doesn't lead to a double slash.
 */
function toAbsolutePath(projectRoot: string, path: string): string {
  const [root, relative] = [projectRoot, path].map((part) => part.replaceAll('\\', '/')) as [string, string];
  return `${root.replace(/\/+$/, '')}/${relative.replace(/^\/+/, '')}`;
}

/** A file that is deleted outside is no longer shown. Those of a cloud draft may not have arrived yet. */
function useVanishedFile(projectRoot: string | null, path: string | null, onVanished: () => void): void {
  // Calls the newest callback without being a dependency, so a new callback doesn't renew the
  // subscription.
  const vanished = useEffectEvent(onVanished);
  useEffect(() => {
    if (!projectRoot || !path || !isDesktopRuntime()) return undefined;
    // The manifest is looked up without leading slashes, while paths may come with them.
    const relative = path.replace(/^[\\/]+/, '');
    const cloudAssets = getCloudDraftManifest(projectRoot)?.assets;
    const { project } = globalThis.vantoroDesktop!;
    if (!project?.onDirChanged || (cloudAssets && Object.hasOwn(cloudAssets, relative))) return undefined;

    // Unsubscribing doesn't stop a check that is already waiting. Without this flag its late
    // answer could empty the preview of the next file.
    let isShown = true;
    const check = async () => {
      // A failed query counts as existing, so an error doesn't close the preview.
      const exists = await project.pathExists(toAbsolutePath(projectRoot, path)).catch(() => true);
      if (isShown && !exists) vanished();
    };
    const unsubscribe = project.onDirChanged(() => void check());
    return () => {
      isShown = false;
      unsubscribe();
    };
  }, [projectRoot, path]);
}
