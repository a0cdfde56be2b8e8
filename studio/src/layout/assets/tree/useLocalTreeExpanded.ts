import { useEffect, useMemo, useRef, useState } from 'react';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { getView, setView, useView } from '#studio/state/view/viewState.ts';

const SAVE_DELAY_MS = 500;
const NONE: readonly string[] = [];

/** The paths of all folders above a file: "", "a" and "a/b" for "a/b/c.mp4". */
const foldersAbove = (path: string): string[] =>
  path.split('/').map((_, depth, names) => names.slice(0, depth).join('/'));

const warn = (error: unknown) => console.warn('[assetTree] 无法读写文件夹的展开状态:', error);

/** `has` tells whether a folder is open. */
export type OpenFolders = Pick<ReadonlySet<string>, 'has'>;

/**
 * Keeps the set of open folders while the work is open, and stores it in the project. Opening a folder within a
 * category stores nothing. During a search all folders are open, except for those that the author closes.
 */
export function useLocalTreeExpanded(projectRoot: string, kind: string | undefined, query: string, revealed = '') {
  const expanded = useView(({ openAssetFolders }) => openAssetFolders);
  const [closed, setClosed] = useState<{ query: string; folders: readonly string[] }>({ query: '', folders: [] });
  const isRemembering = useRef(false);
  const saveTimer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    const setExpanded = (folders: Iterable<string>) =>
      setView({ openAssetFolders: new Set([...folders, ...(revealed ? foldersAbove(revealed) : [])]) });
    if (revealed) setExpanded(getView().openAssetFolders);
    if (kind) return undefined;
    let isWanted = true;
    const restore = async () => {
      const { resourceTree } = await getProjectBridge().readLocalState(projectRoot);
      if (!isWanted) return;
      const stored = (resourceTree as { expandedPaths?: unknown } | undefined)?.expandedPaths;
      if (Array.isArray(stored)) setExpanded(stored);
      isRemembering.current = true;
    };
    restore().catch(warn);
    return () => {
      isWanted = false;
      isRemembering.current = false;
    };
  }, [projectRoot, kind, revealed]);

  const closedInSearch = closed.query === query ? closed.folders : NONE;
  const openFolders = useMemo<OpenFolders>(
    () => (query ? { has: (folder) => !closedInSearch.includes(folder) } : expanded),
    [query, closedInSearch, expanded],
  );
  const setOpen = (folder: string, isOpen: boolean) => {
    if (query) {
      const others = closedInSearch.filter((path) => path !== folder);
      setClosed({ query, folders: isOpen ? others : [...others, folder] });
      return;
    }
    const next = new Set(expanded);
    if (isOpen) next.add(folder);
    else next.delete(folder);
    setView({ openAssetFolders: next });
    if (!isRemembering.current) return;
    // The timer goes on when the tree unmounts. Otherwise a change made just before would be lost.
    clearTimeout(saveTimer.current);
    saveTimer.current = setTimeout(() => {
      const resourceTree = { expandedPaths: [...next] };
      getProjectBridge().patchLocalState(projectRoot, { resourceTree }).catch(warn);
    }, SAVE_DELAY_MS);
  };
  return { openFolders, setOpen };
}
