/*
 * Picks the message for a tree without files to show: still loading, nothing found, nothing of
 * this kind, or no files at all. It tells the last three apart by filtering the tree again without
 * the search text.
 */
import { FolderOpen, Search } from 'lucide-react';
import { EmptyPanel, LoadingPanel } from '#studio/components/EmptyPanel.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { AssetPanelProps } from '../AssetPanel.tsx';
import { filterTree, flattenFiles } from '../fsTree.ts';

type EmptyStateProps = Pick<AssetPanelProps, 'tree' | 'loading' | 'kind' | 'searchQuery'>;

/** Says why the tree shows no file. */
export function LocalAssetEmptyState({ tree, loading, kind, searchQuery }: EmptyStateProps) {
  const { t } = useLanguage();
  // Comes first, because a missing tree would otherwise be reported as having no files.
  if (loading) return <LoadingPanel>{t('left_sidebar.resources.loading', '读取中…')}</LoadingPanel>;
  // Leaving out the kind counts files of every kind. A null tree counts as empty.
  const hasFiles = (ofKind?: string) => tree !== null && flattenFiles(filterTree(tree, { kind: ofKind })).length > 0;
  // Blames the search only if this kind has files without it. Otherwise other keywords couldn't
  // help.
  if (searchQuery.trim() && hasFiles(kind)) {
    return (
      <EmptyPanel icon={<Search />} title={t('left_sidebar.resources.search_empty', '未找到匹配素材')}>
        {t('left_sidebar.resources.search_empty_hint', '试试其他关键词')}
      </EmptyPanel>
    );
  }
  return (
    <EmptyPanel
      icon={<FolderOpen />}
      title={
        hasFiles()
          ? t('left_sidebar.resources.empty_category', '暂无此类素材')
          : t('left_sidebar.resources.empty_folder', '暂无素材')
      }
    >
      {t('left_sidebar.resources.empty_drop_hint', '拖入文件，开始创作')}
    </EmptyPanel>
  );
}
