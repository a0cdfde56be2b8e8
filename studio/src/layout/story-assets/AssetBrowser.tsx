/*
 * Loads the project's folder tree, narrows it by category and search text, and hands the result to
 * `AssetPanel` together with the import actions. The category and search text live in the shared
 * view state, while the layout and the source are local state that is also stored for the next
 * start. Files to import come from the hidden file input or from the panel, and both ways end in
 * `onImportFiles`. Without a desktop runtime or a project folder there is no pool, and a notice
 * takes the place of the tools and the panel.
 */
import { FolderTree, LayoutGrid, RefreshCw, Upload } from 'lucide-react';
import { type ChangeEvent, type ReactNode, useCallback, useDeferredValue, useMemo, useRef, useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { matchesKindExtension, ownFilesFirst } from '#studio/state/files/assetKinds.ts';
import { previewFile } from '#studio/state/view/preview.ts';
import { setView, useView } from '#studio/state/view/viewState.ts';
import { diskPathsOf } from '../assets/assetDrag.ts';
import { AssetPanel, type AssetViewMode } from '../assets/AssetPanel.tsx';
import type { AssetView } from '../assets/AssetSourceBar.tsx';
import { filterTreeForBrowsing, flattenFiles, type FsFolder } from '../assets/fsTree.ts';
import { useAssetImportQueue } from '../assets/import-queue.ts';
import { useLocalFsTree } from '../assets/useLocalFsTree.ts';
import { CloudDraftBanner } from './CloudDraftBanner.tsx';

/**
 * The choices are read back under these names, so renaming one would reset users to the default.
 */
const VIEW_MODE_KEY = 'vantoro.resource_view_mode';
const SOURCE_KEY = 'vantoro.resource_source';

/**
 * Each value except `all` is also passed on as the file kind. The labels are made anew from `t`,
 * so they follow the language.
 */
const categoryTabs = (t: TranslateFn) => [
  { value: 'all', label: t('left_sidebar.resources.filter_all', '全部') },
  { value: 'videos', label: t('left_sidebar.resources.tab_videos', '视频') },
  { value: 'images', label: t('left_sidebar.resources.tab_images', '图片') },
  { value: 'audios', label: t('left_sidebar.resources.tab_audios', '音频') },
  { value: 'animation', label: t('left_sidebar.resources.filter_animation', '动效') },
];

/**
 * `as const` keeps the modes as literals, which `chooseView` needs.
 */
const viewModes = (t: TranslateFn) =>
  [
    { mode: 'grid', label: t('left_sidebar.resources.view_grid', '宫格首帧网格视图'), icon: <LayoutGrid /> },
    { mode: 'tree', label: t('left_sidebar.resources.view_tree', '目录树列表视图'), icon: <FolderTree /> },
  ] as const;

/**
 * Finds and imports the project's files. `children` are shown between header and search, and aren't drawn again by
 * typing.
 */
export function AssetBrowser({ children }: { children: ReactNode }) {
  const { t } = useLanguage();
  const work = useOpenWork();
  // Null in a browser, even when the work has a folder, and this switches the whole pool off.
  const projectRoot = isDesktopRuntime() ? work.projectRoot : null;
  const { tree: projectTree, loading, refresh } = useLocalFsTree(projectRoot);
  const pool = useMemo(() => (projectRoot ? { work, projectRoot, refresh } : null), [work, projectRoot, refresh]);
  // Keeps the same tree object until the project's tree changes, so that the memo in
  // `useFoundFiles` holds between renders.
  const tree = useMemo(() => projectTree && filterTreeForBrowsing(projectTree), [projectTree]);

  // Anything stored other than `tree`, or nothing at all, gives the grid.
  const [viewMode, setViewMode] = useState<AssetViewMode>(readStoredText(VIEW_MODE_KEY) === 'tree' ? 'tree' : 'grid');
  const category = useView(({ assetCategory }) => assetCategory);
  const search = useView(({ assetSearch }) => assetSearch);
  // The search field shows `search` at once, while the filtering uses this copy, which may lag
  // behind, so a long list doesn't hold up typing.
  const searchQuery = useDeferredValue(search);
  // Undefined means no filter by kind.
  const kind = category === 'all' ? undefined : category;
  const files = useFoundFiles(tree, kind, searchQuery);

  const [view, showView] = useState<AssetView>(readStoredText(SOURCE_KEY) === 'cloud' ? 'cloud' : 'local');
  const [revealed, setRevealed] = useState<string>();
  // A change of source also drops the revealed file, so that the mark doesn't return with a later
  // visit.
  const onViewChange = useCallback((next: AssetView) => {
    showView(next);
    setRevealed(undefined);
    // The downloads view isn't remembered; the next start opens the source used before it.
    if (next !== 'downloads') storeText(SOURCE_KEY, next);
  }, []);
  const onReveal = useCallback(
    (path: string) => {
      // Must come before `setRevealed`, because `onViewChange` clears the revealed path and the
      // last update wins.
      onViewChange('local');
      setRevealed(path);
      // Clears the filters, since they could hide the file.
      setView({ assetCategory: 'all', assetSearch: '' });
      previewFile(path);
    },
    [onViewChange],
  );

  // The queue receives `refresh` so that it can have the folder tree read again.
  const { state: importState, importFiles, cancelImport, dismissHUD } = useAssetImportQueue(refresh);
  const chooser = useRef<HTMLInputElement>(null);
  const onImportClick = useCallback(() => chooser.current?.click(), []);
  const onImportFiles = useCallback(
    // Ignores failures here, since the progress card shows them.
    (paths: string[], targetDir: string) => void importFiles(paths, targetDir).catch(() => undefined),
    [importFiles],
  );
  // Chosen files go to the project's root folder. A missing file list counts as an empty one.
  const importChosen = ({ target }: ChangeEvent<HTMLInputElement>) => {
    if (projectRoot) onImportFiles(diskPathsOf(target.files ?? []), projectRoot);
    // Empties the input, since the browser reports no change when the same file is chosen again.
    target.value = '';
  };
  const chooseView = (mode: AssetViewMode) => {
    setViewMode(mode);
    storeText(VIEW_MODE_KEY, mode);
  };

  return (
    <div className="story-assets">
      <header className="story-assets-head">
        <h2>{t('left_sidebar.story_assets.title', '作品与资产')}</h2>
        {pool && (
          <>
            <span className="studio-badge mr-auto ml-1" title={t('left_sidebar.resources.count_tip', '当前筛选素材数')}>
              {files.length}
            </span>
            {viewModes(t).map(({ mode, label, icon }) => (
              <IconButton key={mode} label={label} aria-pressed={mode === viewMode} onClick={() => chooseView(mode)}>
                {icon}
              </IconButton>
            ))}
            <IconButton label={t('left_sidebar.resources.import_btn', '导入素材')} onClick={onImportClick}>
              <Upload />
            </IconButton>
            <IconButton label={t('common.refresh', '刷新')} onClick={() => void refresh()}>
              <RefreshCw />
            </IconButton>
            <input ref={chooser} type="file" multiple hidden onChange={importChosen} />
          </>
        )}
      </header>
      {children}
      {pool ? (
        <div className="story-assets-pool">
          <div className="story-assets-filters" hidden={view === 'downloads'}>
            <SearchField
              placeholder={t('left_sidebar.resources.search_placeholder', '搜索素材文件名...')}
              clearLabel={t('left_sidebar.resources.clear_search', '清空搜索')}
              value={search}
              onChange={(assetSearch) => setView({ assetSearch })}
            />
            <SegmentedControl
              options={categoryTabs(t)}
              value={category}
              onChange={(assetCategory) => setView({ assetCategory })}
            />
            {view === 'local' && <CloudDraftBanner projectRoot={pool.projectRoot} onLocal={() => void refresh()} />}
          </div>
          <AssetPanel
            {...{ pool, tree, loading, kind, searchQuery, viewMode, importState, onImportFiles, onImportClick }}
            {...{ view, onViewChange, revealed, onReveal }}
            filteredGridFiles={files}
            onCancelImport={cancelImport}
            onDismissHUD={dismissHUD}
          />
        </div>
      ) : (
        <p className="panel-empty">{t('left_sidebar.resources.desktop_only', '资源池仅桌面端支持')}</p>
      )}
    </div>
  );
}

/**
 * Works in two memoized steps: the first depends on the tree and the kind, the second on the
 * query. Typing therefore repeats only the text comparison, not the walk through the tree, the
 * sorting or the lowercasing.
 */
function useFoundFiles(tree: FsFolder | null, kind: string | undefined, searchQuery: string) {
  const ofKind = useMemo(() => {
    // Before the tree is loaded the list is simply empty.
    const found = (tree ? flattenFiles(tree) : []).filter((file) => !kind || matchesKindExtension(file, kind));
    const files = ownFilesFirst(found, ({ relativePath }) => relativePath);
    // `texts` runs parallel to `files`, and the filter below pairs them by index, so both must
    // keep the same order and length.
    return { files, texts: files.map(({ relativePath }) => relativePath.toLowerCase()) };
  }, [tree, kind]);
  // A blank query becomes an empty string, which every path includes, so all files stay. ` Hero `
  // becomes `hero` and finds `images/Hero.png`; folder names match as well, since the whole
  // relative path is searched.
  const query = searchQuery.trim().toLowerCase();
  return useMemo(() => ofKind.files.filter((_, index) => ofKind.texts[index]!.includes(query)), [ofKind, query]);
}
