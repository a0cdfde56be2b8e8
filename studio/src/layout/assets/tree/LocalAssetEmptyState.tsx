import { FolderOpen, Search } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { AssetPanelProps } from '../AssetPanel.tsx';
import { filterTree, flattenFiles } from '../fsTree.ts';

type EmptyStateProps = Pick<AssetPanelProps, 'tree' | 'loading' | 'kind' | 'searchQuery'>;

/** Says why the tree shows no file. */
export function LocalAssetEmptyState({ tree, loading, kind, searchQuery }: EmptyStateProps) {
  const { t } = useLanguage();
  if (loading) return <div className="asset-empty">{t('left_sidebar.resources.loading', '读取中…')}</div>;
  const hasFiles = (ofKind?: string) => tree !== null && flattenFiles(filterTree(tree, { kind: ofKind })).length > 0;
  if (searchQuery.trim() && hasFiles(kind)) {
    return (
      <div className="asset-empty">
        <Search />
        <strong>{t('left_sidebar.resources.search_empty', '未找到匹配素材')}</strong>
        <p>{t('left_sidebar.resources.search_empty_hint', '试试其他关键词')}</p>
      </div>
    );
  }
  return (
    <div className="asset-empty">
      <FolderOpen />
      <strong>
        {hasFiles()
          ? t('left_sidebar.resources.empty_category', '暂无此类素材')
          : t('left_sidebar.resources.empty_folder', '暂无素材')}
      </strong>
      <p>{t('left_sidebar.resources.empty_drop_hint', '拖入文件，开始创作')}</p>
    </div>
  );
}
