import { memo } from 'react';
import { AssetImportProgressHUD } from './AssetImportProgressHUD.tsx';
import type { AssetPool } from './fileChanges.ts';
import type { FsFile, FsFolder } from './fsTree.ts';
import { MediaGridAssetGridPane } from './grid/MediaGridAssetGridPane.tsx';
import type { AssetImportState } from './import-queue.ts';
import { LocalAssetsTree } from './tree/LocalAssetsTree.tsx';

export type AssetViewMode = 'grid' | 'tree';

export interface AssetPanelProps {
  pool: AssetPool;
  /** Without the project's structure. */
  tree: FsFolder | null;
  loading: boolean;
  kind: string | undefined;
  searchQuery: string;
  viewMode: AssetViewMode;
  /** The tree's files of that kind which the search finds. */
  filteredGridFiles: readonly FsFile[];
  /** Both are absolute. */
  onImportFiles: (paths: string[], targetDir: string) => void;
  onImportClick: () => void;
  importState: AssetImportState;
  onCancelImport: () => void;
  onDismissHUD: () => void;
}

/** The project's files, as cards or as a tree. */
export const AssetPanel = memo(function AssetPanel(props: AssetPanelProps) {
  const { pool, tree, loading, kind, searchQuery, onImportFiles, onImportClick } = props;
  return (
    <div className="asset-panel">
      {props.viewMode === 'grid' ? (
        <MediaGridAssetGridPane
          {...{ pool, loading, onImportFiles, onImportClick }}
          files={props.filteredGridFiles}
          emptyHint={searchQuery ? '未匹配到相关素材' : undefined}
        />
      ) : (
        <LocalAssetsTree {...{ pool, tree, loading, kind, searchQuery, onImportFiles }} />
      )}
      <AssetImportProgressHUD
        state={props.importState}
        onCancel={props.onCancelImport}
        onDismiss={props.onDismissHUD}
      />
    </div>
  );
});
