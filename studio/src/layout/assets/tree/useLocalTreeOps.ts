/*
 * Turns the asset tree into a flat list of rows and connects that list with clicks, keys and menu
 * commands. The open folders come from `useLocalTreeExpanded`; with the filtered tree and the
 * parent of a new folder they determine `rows`. Selection and clipboard hold relative paths, so
 * the handlers look up the nodes among the rows of the current render. Naming takes two steps: a
 * command sets `naming`, then `finishNaming` runs the file operation with the typed name.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useMemo, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { setResourcePoolCommandHandlers } from '#studio/registries/handlers.ts';
import { appendAgentMention } from '#studio/registries/signals/agentMention.ts';
import {
  copyPathsAsText,
  mentionOf,
  openInPreview,
  openTranscodeDialog,
  runRemoveImageBackground,
  showInFileManager,
} from '../fileActions.ts';
import { type AssetPool, confirmDelete, createFolder, pasteEntries, renameEntry } from '../fileChanges.ts';
import { flattenFiles, type FsFolder, type FsTreeNode, meantBy } from '../fsTree.ts';
import { extendSelection, NO_SELECTION, selectAll, selectOnly } from '../selection.ts';
import { openRows, selectedNodes, targetFolderOf } from './rows.ts';
import { useLocalTreeExpanded } from './useLocalTreeExpanded.ts';

/** The thing whose name is being typed: an entry to rename, or a new folder inside `parent`. */
type Naming = { renamed: FsTreeNode; parent?: undefined } | { renamed?: undefined; parent: string };

interface TreeView {
  /** The whole tree, including files that the kind and the search hide. */
  tree: FsFolder | null;
  kind?: string | undefined;
  searchQuery: string;
  /**
   * Selected only on the first render, as the initial state. The folders above it open again
   * whenever it changes.
   */
  revealed?: string | undefined;
}

/** The tree's open folders, selection and clipboard, and the handlers for clicks, keys and menu commands. */
export function useLocalTreeOps(
  pool: AssetPool,
  tree: FsFolder | null,
  { tree: whole, kind, searchQuery, revealed }: TreeView,
) {
  const { t } = useLanguage();
  const { openFolders, setOpen } = useLocalTreeExpanded(pool.projectRoot, kind, searchQuery.trim(), revealed);
  const [selection, setSelection] = useState(revealed ? selectOnly(revealed) : NO_SELECTION);
  const filter = `${kind} ${searchQuery.trim()}`;
  const [lastFilter, setLastFilter] = useState(filter);
  // Setting state during rendering makes React render again before the old selection is shown
  // under the new filter. In that pass both values are equal, which ends the loop.
  if (filter !== lastFilter) {
    setLastFilter(filter);
    // Keeps only files selected. A selected folder could now include files that were hidden before.
    const files = new Set(whole && flattenFiles(whole).map(({ relativePath }) => relativePath));
    // Without a whole tree `files` is empty, and so is the selection afterwards.
    setSelection({ ...selection, paths: new Set([...selection.paths].filter((path) => files.has(path))) });
  }
  const [clipboard, setClipboard] = useState<readonly string[]>([]);
  const [naming, setNaming] = useState<Naming | null>(null);
  // `??` keeps an empty parent as '', which differs from null, no new folder. A rename gives null,
  // so starting one doesn't rebuild the rows.
  const draftParent = naming?.parent ?? null;
  const rows = useMemo(() => (tree ? openRows(tree, openFolders, draftParent) : []), [tree, openFolders, draftParent]);

  const shownNodes = () => rows.flatMap(({ node }) => node ?? []);
  const selected = () => selectedNodes(selection.paths, shownNodes());
  /** The rows that a command on a row applies to: the whole selection if the row is part of it, else the row alone. */
  const rowsOf = (node: FsTreeNode | null): FsTreeNode[] => {
    if (!node) return [];
    return selection.paths.has(node.relativePath) ? selected() : [node];
  };
  const operandsOf = (node: FsTreeNode | null) => meantBy(rowsOf(node));
  const clearSelection = () => setSelection(NO_SELECTION);
  // Copying nothing keeps the earlier clipboard.
  const copy = (nodes: FsTreeNode[]) => nodes.length > 0 && setClipboard(nodes.map((node) => node.relativePath));
  const paste = (node?: FsTreeNode | null) =>
    clipboard.length > 0 && void pasteEntries(pool, clipboard, targetFolderOf(node));

  // Without a dependency list this runs after each render, so the commands see the current
  // selection, clipboard and rows.
  useEffect(() =>
    setResourcePoolCommandHandlers({
      onAddToChat: ({ node }) =>
        appendAgentMention(
          operandsOf(node)
            .map(({ relativePath }) => mentionOf(relativePath))
            .join(' '),
        ),
      onTranscodeMedia: ({ node }) => openTranscodeDialog(pool, operandsOf(node)),
      onRemoveImageBackground: ({ node }, mode) => node && void runRemoveImageBackground(pool, node, mode, t),
      onNewFolder({ node }) {
        // Opens the target first, so that the row for the new name isn't inside a closed folder.
        setOpen(targetFolderOf(node), true);
        setNaming({ parent: targetFolderOf(node) });
      },
      onCopy: ({ node }) => copy(operandsOf(node)),
      onPaste: ({ node }) => paste(node),
      onRename: ({ node }) => node && setNaming({ renamed: node }),
      onRevealInFileManager: ({ node }) => showInFileManager(node ?? { path: pool.projectRoot, isDir: true }),
      onCopyPath: ({ node }) => copyPathsAsText(rowsOf(node), 'relativePath'),
      onCopyAbsolutePath: ({ node }) => copyPathsAsText(rowsOf(node), 'path'),
      onDelete: ({ node }) => node && void confirmDelete(pool, operandsOf(node), t, clearSelection),
    }),
  );

  function handleRowClick(event: MouseEvent, node: FsTreeNode): void {
    // With a result the click only changes the selection. Otherwise the row is selected alone, and
    // a folder toggles or a file opens.
    const extended = extendSelection(selection, node.relativePath, event, shownNodes());
    setSelection(extended ?? selectOnly(node.relativePath));
    if (extended) return;
    if (node.isDir) setOpen(node.relativePath, !openFolders.has(node.relativePath));
    else openInPreview(node);
  }

  function handleKeyDown(event: KeyboardEvent): void {
    // Ctrl+A and Cmd+A both give 'Mod+a'. Shift isn't part of the chord.
    const chord = `${event.ctrlKey || event.metaKey ? 'Mod+' : ''}${event.key.toLowerCase()}`;
    const only = () => (selected().length === 1 ? selected()[0] : undefined);
    if (chord === 'Mod+a') setSelection(selectAll(shownNodes()));
    else if (chord === 'Mod+c') copy(meantBy(selected()));
    else if (chord === 'Mod+v') paste(only());
    else if (chord === 'f2') {
      const renamed = only();
      if (renamed) setNaming({ renamed });
    } else return;
    // Reached by the four known chords even if they had nothing to do, as F2 with two rows
    // selected. Other keys have returned and go on.
    event.preventDefault();
    event.stopPropagation();
  }

  /** Renames the entry or creates the folder. With an empty name nothing happens. */
  async function finishNaming(name: string): Promise<void> {
    // `naming` keeps this render's value below, although the name field is already closing.
    setNaming(null);
    if (!naming || !name || name === naming.renamed?.name) return;
    if (!naming.renamed) return void createFolder(pool, naming.parent, name);
    const path = await renameEntry(pool, naming.renamed, name);
    if (path) setSelection(selectOnly(path));
  }

  // For a new folder `namingIndex` finds the row without a node, as both compared paths are then
  // undefined.
  return {
    rows,
    openFolders,
    selected: selection.paths,
    hasClipboard: clipboard.length > 0,
    /** -1 while no name is being typed. */
    namingIndex: naming ? rows.findIndex(({ node }) => node?.relativePath === naming.renamed?.relativePath) : -1,
    // A row within the selection leaves it whole, so commands still apply to all selected rows.
    select: ({ relativePath }: FsTreeNode) =>
      selection.paths.has(relativePath) || setSelection(selectOnly(relativePath)),
    clearSelection,
    rowsOf,
    operandsOf,
    handleRowClick,
    handleKeyDown,
    finishNaming,
  };
}
