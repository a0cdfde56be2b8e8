import { useMemo } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { TranscodeBatchResult } from '#studio/platform/desktopBridge.ts';
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { refactorAssetPathsInSnapshot } from '#studio/state/files/renamedPaths.ts';
import { normalizeSlashes } from '../../assets/fsTree.ts';

/** Has the work use the new files wherever it names their originals; absent where it names none. */
export function RelinkButton({
  projectRoot,
  results,
}: Pick<TranscodeBatchResult, 'results'> & { projectRoot: string }) {
  const { t } = useLanguage();
  const work = useOpenWork();
  const shown = useShownWork();
  const changes = useMemo(() => {
    const root = `${normalizeSlashes(projectRoot)}/`;
    const inProject = (path: string) => normalizeSlashes(path).replace(root, '');
    return results.map(({ sourcePath, targetPath }) => ({
      oldRelPath: inProject(sourcePath),
      newRelPath: inProject(targetPath),
    }));
  }, [projectRoot, results]);
  const isInUse = useMemo(
    () => shown !== null && refactorAssetPathsInSnapshot(shown, changes).changedCount > 0,
    [shown, changes],
  );
  if (!isInUse) return null;
  const relink = () => {
    work.edit((latest) => refactorAssetPathsInSnapshot(latest, changes).nextSnapshot, {
      description: '改用转码后的文件',
    });
    notify('success', t('transcode.dialog.relinked', '作品已改用转码后的文件，原文件仍在原处'));
  };
  return <StudioButton onClick={relink}>{t('transcode.dialog.relink', '在作品中改用新文件')}</StudioButton>;
}
