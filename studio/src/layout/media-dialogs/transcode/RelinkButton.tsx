/*
 * Swaps file paths in the open work after a batch. While drawing, it turns the results into pairs
 * of old and new project paths and tries them on the shown work, which tells whether the button
 * has anything to do. A click applies the same pairs to the latest state of the work in one edit.
 * For earlier conversions, the pairs are then gone through one by one, so that the scenes follow
 * the new cut.
 */
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { TranscodeBatchResult } from '#studio/platform/desktopBridge.ts';
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { followNewCut } from '#studio/state/edits/newCuts.ts';
import { refactorAssetPathsInSnapshot } from '#studio/state/files/renamedPaths.ts';
import { measureSceneVideo } from '#studio/state/media/sceneVideo.ts';
import { normalizeSlashes } from '../../assets/fsTree.ts';

type RelinkButtonProps = Pick<TranscodeBatchResult, 'results'> & { projectRoot: string; replacesEarlier?: boolean };

/**
 * Makes the work use the new files instead of the originals, or instead of earlier conversions (`replacesEarlier`).
 * Hidden if there is nothing to replace.
 */
export function RelinkButton({ projectRoot, results, replacesEarlier }: RelinkButtonProps) {
  const { t } = useLanguage();
  const work = useOpenWork();
  const shown = useShownWork();
  const root = `${normalizeSlashes(projectRoot)}/`;
  // With the root `/work/`, `/work/dawn.webm` becomes `dawn.webm`. A path that doesn't contain the
  // root, such as a relative `sourcePath`, keeps its folders.
  const inProject = (path: string) => normalizeSlashes(path).replace(root, '');
  const changes = results.flatMap(({ sourcePath, earlierPaths, targetPath }) => {
    // Several earlier paths give one pair each, all leading to the same new file.
    const replaced = replacesEarlier ? earlierPaths : [sourcePath];
    return replaced.map((path) => ({ oldRelPath: inProject(path), newRelPath: inProject(targetPath) }));
  });
  if (!shown || refactorAssetPathsInSnapshot(shown, changes).changedCount === 0) return null;
  const relink = async () => {
    work.edit((latest) => refactorAssetPathsInSnapshot(latest, changes).nextSnapshot, {
      description: '改用转码后的文件',
    });
    notify('success', t('transcode.dialog.relinked', '作品已改用转码后的文件，原文件仍在原处'));
    if (!replacesEarlier) return;
    for (const { oldRelPath, newRelPath } of changes) {
      // The work already points to the new film, so the old one is measured by its former path,
      // and its length is handed on with the new path.
      const formerLength = await measureSceneVideo(work.current?.resources, projectRoot, oldRelPath);
      await followNewCut(work, newRelPath, formerLength);
    }
  };
  return (
    <StudioButton onClick={() => void relink()}>
      {replacesEarlier
        ? t('transcode.dialog.relink_earlier', '替换作品中先前的转码')
        : t('transcode.dialog.relink', '在作品中改用新文件')}
    </StudioButton>
  );
}
