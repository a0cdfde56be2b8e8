import { useEffect, useRef, useState } from 'react';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';

const SAVE_DELAY_MS = 500;

/** From the project's own folder, whose path is empty, down to that of the file. */
const foldersAbove = (path: string): string[] =>
  path.split('/').map((_, depth, names) => names.slice(0, depth).join('/'));

const warn = (error: unknown) => console.warn('[assetTree] 无法读写文件夹的展开状态:', error);

/** The open folders. The project remembers those of the whole tree, not those opened within a category. */
export function useLocalTreeExpanded(projectRoot: string, kind: string | undefined, revealed = '') {
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(foldersAbove(revealed)));
  const isRemembering = useRef(false);
  const saveTimer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    if (kind) return undefined;
    let isWanted = true;
    const restore = async () => {
      const { resourceTree } = await getProjectBridge().readLocalState(projectRoot);
      if (!isWanted) return;
      const stored = (resourceTree as { expandedPaths?: unknown } | undefined)?.expandedPaths;
      if (Array.isArray(stored)) setExpanded(new Set([...stored, ...(revealed ? foldersAbove(revealed) : [])]));
      isRemembering.current = true;
    };
    restore().catch(warn);
    return () => {
      isWanted = false;
      isRemembering.current = false;
    };
  }, [projectRoot, kind, revealed]);

  const setOpen = (folder: string, isOpen: boolean) => {
    const next = new Set(expanded);
    if (isOpen) next.add(folder);
    else next.delete(folder);
    setExpanded(next);
    if (!isRemembering.current) return;
    // The timer outlives the tree: a click on a node of the canvas takes the tree away at once.
    clearTimeout(saveTimer.current);
    saveTimer.current = setTimeout(() => {
      const resourceTree = { expandedPaths: [...next] };
      getProjectBridge().patchLocalState(projectRoot, { resourceTree }).catch(warn);
    }, SAVE_DELAY_MS);
  };
  return { expanded, setOpen };
}
