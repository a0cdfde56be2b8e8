/** Sets what the preview tab shows. Presets open in the stage editor instead. */
import { useEffect } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { openDocument, useOpenWork } from '../document/openWork.ts';
import { getCloudDraftManifest } from '../downloads/cloudDrafts.ts';
import { TextFileDraft } from '../saving/TextFileDraft.ts';
import { type AssetPreviewRequest, OPEN_ASSET_PREVIEW_EVENT, resolveAssetPreviewTarget } from './assetPreview.ts';
import { useWindowRequest } from './navigation.ts';
import { getView, setView, type StageTarget, useView } from './viewState.ts';

/**
 * These three fields change together. A null `previewUrl` marks a file of the project, so an
 * address left over from a remote preview would make a local file count as remote.
 */
const NO_PREVIEW = { previewAsset: null, previewUrl: null, previewDownload: null };

export const resetPreview = (): void => setView(NO_PREVIEW);

/** Closes the preview of a file that can't be shown, and a notice says why. */
export function givePreviewUp(reason: string): void {
  notify('error', reason, { id: 'preview-failed' });
  resetPreview();
}

export const missingFileText = (): string => translate('viewport.preview.asset_deleted', '素材文件已被移动或删除');

export function previewFile(path: string): void {
  const { projectRoot, current } = openDocument.work;
  // With no project open, a preset can't be given an absolute path, so it is previewed like any
  // other file.
  const preset = projectRoot ? findPreset(projectRoot, path) : null;
  if (!preset) return setView({ ...NO_PREVIEW, previewAsset: path, forceViewportTab: 'preview' });
  const chapterIndex = getView().selectedChapterIndex;
  const chapterTitle = current?.chapters[chapterIndex]?.title ?? '';
  setView({ ...NO_PREVIEW, stageContext: { ...preset, chapterIndex, chapterTitle }, forceViewportTab: 'stage' });
}

export function previewRemote(name: string, url: string, download?: () => void): void {
  // Null is written when there is no download, because `setView` keeps fields that are left out
  // and the last file's download would stay.
  setView({ previewAsset: name, previewUrl: url, previewDownload: download ?? null, forceViewportTab: 'preview' });
}

function servePreviewRequest(request: AssetPreviewRequest): void {
  // A request that resolves to no target leaves the view as it is.
  const target = resolveAssetPreviewTarget(request);
  if (target?.mode === 'local') previewFile(target.relativePath);
  else if (target) previewRemote(target.name, target.url);
}

/** Handles preview requests, and closes previews of deleted files. Call it once in each window. */
export function usePreviewAssetController(): void {
  useWindowRequest(OPEN_ASSET_PREVIEW_EVENT, servePreviewRequest);
  // A remote preview holds only a name in `previewAsset`, which must not be looked up on disk, so
  // null turns the watching off.
  const localFile = useView(({ previewAsset, previewUrl }) => (previewUrl ? null : previewAsset));
  useVanishedFile(useOpenWork().projectRoot, localFile);
}

const PRESET_KINDS = [
  ['.ending-preset.json', 'ending'],
  ['.stage-preset.json', 'interaction'],
] as const;

export function findPreset(
  projectRoot: string,
  path: string,
): Omit<StageTarget, 'chapterIndex' | 'chapterTitle'> | null {
  // Accepts both kinds of separator. 'stages/rain.stage-preset.json' gives the name
  // 'rain.stage-preset.json' and, without the suffix, the label 'rain'.
  const name = path.split(/[\\/]/).at(-1) ?? '';
  for (const [suffix, presetKind] of PRESET_KINDS) {
    if (!name.endsWith(suffix)) continue;
    const file = toAbsolutePath(projectRoot, path);
    const targetLabel = name.slice(0, -suffix.length);
    return { targetType: 'preset', targetId: file, targetLabel, presetFilePath: file, presetKind };
  }
  return null;
}

/**
 * Expects a project-relative path, with or without a leading separator: 'C:\work\' and
 * '/img/a.png' give 'C:/work/img/a.png'. An absolute path would be appended to the root once more.
 */
function toAbsolutePath(projectRoot: string, path: string): string {
  const [root, relative] = [projectRoot, path].map((part) => part.replaceAll('\\', '/')) as [string, string];
  return `${root.replace(/\/+$/, '')}/${relative.replace(/^\/+/, '')}`;
}

/** Closes the preview when its file is deleted. Skips a cloud draft's files, which may not be downloaded yet. */
function useVanishedFile(projectRoot: string | null, path: string | null): void {
  useEffect(() => {
    if (!projectRoot || !path || !isDesktopRuntime()) return undefined;
    const relative = path.replace(/^[\\/]+/, '');
    const cloudAssets = getCloudDraftManifest(projectRoot)?.assets;
    const { project } = globalThis.vantoroDesktop!;
    if (cloudAssets && Object.hasOwn(cloudAssets, relative)) return undefined;

    // The checks below wait for the disk and may finish after the preview has moved on. Without
    // this flag they would close the preview of another file.
    let isShown = true;
    const check = async () => {
      // Null means that the file is missing. A failed read becomes undefined, which proves nothing
      // and leaves the preview open.
      const file = await project.readDirTreeIfExists(toAbsolutePath(projectRoot, path)).catch(() => undefined);
      if (isShown && file === null) await leaveMissingFile();
    };
    const leaveMissingFile = async () => {
      // Save unsaved text first: this creates the file again.
      await TextFileDraft.of(projectRoot, path)
        .flush()
        .catch(() => undefined);
      // Looks again after the flush, which may have restored the file. A failed look counts as
      // present, so only a definite absence closes the preview.
      const isBack = await project.pathExists(toAbsolutePath(projectRoot, path)).catch(() => true);
      if (isShown && !isBack) givePreviewUp(missingFileText());
    };
    // The check runs on directory changes, not at the start, so a file that was already missing
    // stays in the preview until the next change.
    const unsubscribe = project.onDirChanged(() => void check());
    return () => {
      isShown = false;
      unsubscribe();
    };
  }, [projectRoot, path]);
}
