/*
 * Switches the asset panel between local files, cloud libraries and downloads, with the bar of
 * view buttons below. It holds no state: the view, the search, the selection and the import all
 * come in as props, and each change goes back through a callback. The local view in turn is either
 * a grid or a tree.
 */
import { lazy, memo, Suspense } from 'react';
import { AssetImportProgressHUD } from './AssetImportProgressHUD.tsx';
import { AssetSourceBar, type AssetView } from './AssetSourceBar.tsx';
import type { AssetPool } from './fileChanges.ts';
import type { FsFile, FsFolder } from './fsTree.ts';
import { MediaGridAssetGridPane } from './grid/MediaGridAssetGridPane.tsx';
import type { AssetImportState } from './import-queue.ts';
import { LocalAssetsTree } from './tree/LocalAssetsTree.tsx';

/**
 * The code of the cloud and download views is fetched when each is first shown, so opening the
 * panel on local files doesn't wait for it.
 */
const CloudAssetsTree = lazy(async () => ({ default: (await import('./cloud/CloudAssetsTree.tsx')).CloudAssetsTree }));
const CloudDownloadPanel = lazy(async () => ({
  default: (await import('./downloads/CloudDownloadPanel.tsx')).CloudDownloadPanel,
}));

export type AssetViewMode = 'grid' | 'tree';

export interface AssetPanelProps {
  pool: AssetPool;
  /** The project's files, without the studio's own data. */
  tree: FsFolder | null;
  loading: boolean;
  kind: string | undefined;
  searchQuery: string;
  view: AssetView;
  onViewChange: (view: AssetView) => void;
  /** The file that the local views select and scroll to when they appear. */
  revealed: string | undefined;
  /**
   * Called when an entry of the download list is opened.
   */
  onReveal: (relativePath: string) => void;
  /**
   * Counts only while `view` is "local".
   */
  viewMode: AssetViewMode;
  /** The files of this kind that match the search. */
  filteredGridFiles: readonly FsFile[];
  /** Takes absolute paths. */
  onImportFiles: (paths: string[], targetDir: string) => void;
  onImportClick: () => void;
  importState: AssetImportState;
  onCancelImport: () => void;
  onDismissHUD: () => void;
}

/** Shows the project's files, the author's cloud libraries, or the list of downloads. */
export const AssetPanel = memo(function AssetPanel(props: AssetPanelProps) {
  // `memo` compares the props shallowly, so a changed tree or import state must arrive as a new
  // object, or the panel isn't drawn again.
  const { pool, kind, searchQuery, view, onViewChange } = props;
  const { projectRoot } = pool;
  // The local view and the import card stand outside `Suspense`, so they don't vanish while a lazy
  // view loads. The cloud view shows no import card.
  return (
    <>
      <div className="asset-panel">
        {view === 'local' && <LocalAssets {...props} />}
        <Suspense>
          {view === 'cloud' && <CloudAssetsTree {...{ pool, kind, searchQuery }} />}
          {view === 'downloads' && <CloudDownloadPanel projectRoot={projectRoot} onOpen={props.onReveal} />}
        </Suspense>
        {view !== 'cloud' && (
          <AssetImportProgressHUD
            state={props.importState}
            onCancel={props.onCancelImport}
            onDismiss={props.onDismissHUD}
          />
        )}
      </div>
      <AssetSourceBar {...{ projectRoot, view, onViewChange }} />
    </>
  );
});

function LocalAssets(props: AssetPanelProps) {
  const { pool, tree, loading, kind, searchQuery, revealed, onImportFiles, onImportClick } = props;
  // The grid receives files that are already filtered and only needs to know whether a search is
  // on. The tree gets all files, along with the kind and the query.
  return props.viewMode === 'grid' ? (
    <MediaGridAssetGridPane
      {...{ pool, loading, revealed, onImportFiles, onImportClick }}
      files={props.filteredGridFiles}
      isSearch={searchQuery.trim() !== ''}
    />
  ) : (
    <LocalAssetsTree {...{ pool, tree, loading, kind, searchQuery, revealed, onImportFiles }} />
  );
}
