import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { refactorAssetPathsInSnapshot } from '#studio/state/files/renamedPaths.ts';
import { normalizeSlashes } from '../../assets/fsTree.ts';

interface RelinkButtonProps {
  projectRoot: string;
  label: string;
  /** Pairs of full paths: a file, and the new one that the work is to use instead. */
  files: [from: string, to: string][];
}

/** Has the work use the new files; absent where it names none of the former. */
export function RelinkButton({ projectRoot, label, files }: RelinkButtonProps) {
  const { t } = useLanguage();
  const work = useOpenWork();
  const shown = useShownWork();
  const root = `${normalizeSlashes(projectRoot)}/`;
  const inProject = (path: string) => normalizeSlashes(path).replace(root, '');
  const changes = files.map(([from, to]) => ({ oldRelPath: inProject(from), newRelPath: inProject(to) }));
  if (!shown || refactorAssetPathsInSnapshot(shown, changes).changedCount === 0) return null;
  const relink = () => {
    work.edit((latest) => refactorAssetPathsInSnapshot(latest, changes).nextSnapshot, {
      description: '改用转码后的文件',
    });
    notify('success', t('transcode.dialog.relinked', '作品已改用转码后的文件，原文件仍在原处'));
  };
  return <StudioButton onClick={relink}>{label}</StudioButton>;
}
