/** Changes to the project's files. Each one reports its own failure, and the file list is read again in any case. */
import { nameKey, type PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { joined, translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { getProjectBridge, sanitizeItemName } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { listPendingCloudAssets } from '#studio/state/downloads/cloudDrafts.ts';
import { remapDetachedReferences } from '#studio/state/export/assetReferences.ts';
import { loadPackagingConfig } from '#studio/state/export/packagingConfig.ts';
import { fileNameOf, isStructure, isSupportedPreviewFile } from '#studio/state/files/assetKinds.ts';
import { logMove } from '#studio/state/files/moveLog.ts';
import { pathFollowers } from '#studio/state/files/pathFollowers.ts';
import { isMediaFilePath } from '#studio/state/files/projectPaths.ts';
import {
  followReference,
  normalizePath,
  type PathChange,
  refactorAssetPathsInSnapshot,
  resolveRenamedPath,
} from '#studio/state/files/renamedPaths.ts';
import { changedNames } from '#studio/state/history/changedNames.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { resetPreview } from '#studio/state/view/preview.ts';
import { getView, setView } from '#studio/state/view/viewState.ts';
import {
  endingOf,
  flattenFiles,
  type FsTreeNode,
  hasNamesake,
  isWithin,
  normalizeSlashes,
  outermost,
  parentPathOf,
} from './fsTree.ts';
import { treeOf } from './useLocalFsTree.ts';

export interface AssetPool {
  work: OpenWork;
  projectRoot: string;
  refresh: () => Promise<void>;
}

const pathIn = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name);

/** `relativePath` is empty for the project folder itself. */
export const absolutePathOf = ({ projectRoot }: AssetPool, relativePath: string): string =>
  relativePath ? `${projectRoot}/${relativePath}` : projectRoot;

type Failure = `${'create' | 'rename' | 'move' | 'paste' | 'delete'}_failed`;

/** Runs a change and reports its failure. Null when it failed. */
async function attempt<Result>(
  pool: AssetPool,
  failure: Failure,
  change: () => Promise<Result>,
): Promise<Result | null> {
  try {
    const result = await change();
    editHistory.noteFileChange();
    return result;
  } catch (error) {
    notify('error', translate(`left_sidebar.resources.${failure}`, '', { message: errorText(error) }));
    return null;
  } finally {
    await pool.refresh();
  }
}

/** Refuses names that start with a dot and those of the studio's own data, since no view shows such entries. */
function assertVisibleName(parent: string, name: string): void {
  if (name.startsWith('.')) throw new Error(translate('left_sidebar.resources.name_hidden', '名称不能以「.」开头'));
  // Compares by `nameKey`: on Windows and macOS a folder "Build" is the same as "build", which holds the exports.
  if (isStructure(nameKey(pathIn(parent, name))))
    throw new Error(translate('left_sidebar.resources.name_reserved', '「{name}」是工程保留的名称', { name }));
}

/** Refuses to change files that aren't downloaded yet, since a cloud draft finds them by their paths. */
function assertDownloaded({ projectRoot }: AssetPool, entries: readonly string[]): void {
  const remote = listPendingCloudAssets(projectRoot).find((path) => entries.some((entry) => isWithin(path, entry)));
  if (remote)
    throw new Error(
      translate('left_sidebar.resources.still_in_cloud', '「{name}」还在云端，请先下载到本地', { name: remote }),
    );
}

function localPreview(): string | null {
  const { previewAsset, previewUrl } = getView();
  return previewAsset && !previewUrl ? normalizePath(previewAsset) : null;
}

/**
 * Moves files and updates all references to them. The move is logged first, so that the next opening can update the
 * references if the studio ends in between. If the log can't be written, as on a full disk, nothing moves.
 */
async function moveFiles(
  pool: AssetPool,
  planned: readonly PathChange[],
  move: (done: PathChange[]) => Promise<void>,
): Promise<PathChange[]> {
  const at = Date.now();
  const tree = treeOf(pool.projectRoot).state.get().tree;
  const withNamesake = (change: PathChange): PathChange =>
    tree && hasNamesake(tree, change.oldRelPath) ? { ...change, hadNamesake: true } : change;
  // If a new name is taken, the move chooses another one or fails, so these changes can't be logged beforehand.
  const isTaken = await Promise.all(
    planned.map(({ newRelPath }) => getProjectBridge().pathExists(absolutePathOf(pool, newRelPath))),
  );
  const names = planned.map(({ newRelPath }) => nameKey(newRelPath));
  const changes = planned
    .filter((_, index) => !isTaken[index] && names.indexOf(names[index]!) === index)
    .map(withNamesake);
  await logMove(pool.projectRoot, { at, changes, isUnderWay: true });
  const done: PathChange[] = [];
  try {
    await move(done);
  } finally {
    followMove(pool, at, done.map(withNamesake));
  }
  return done;
}

/** Updates all references to moved files, in the work and elsewhere. `at` is the time of the move in the log. */
export function followMove(
  { work, projectRoot }: Pick<AssetPool, 'work' | 'projectRoot'>,
  at: number,
  moved: readonly PathChange[],
): void {
  const changes = moved.filter(({ oldRelPath, newRelPath }) => oldRelPath !== newRelPath);
  const follow = (state: PloqSnapshot) => refactorAssetPathsInSnapshot(state, changes).nextSnapshot;
  const isOpen = work.current !== null;
  // Saves at once, since the story on the disk still has the old names. The save status shows a failure.
  const isEdited = changes.length > 0 && work.edit(follow, { undo: 'lasting' });
  const saved = isEdited ? projectSaveController.flush(projectRoot) : Promise.resolve();
  saved
    .then(
      () => isOpen,
      () => false,
    )
    .then((isStored) => logMove(projectRoot, { at, changes, isUnderWay: !isStored }))
    .catch((error: unknown) => console.warn('[fileChanges] 移动记录未能写入', error));
  if (changes.length === 0) return;
  const previewed = resolveRenamedPath(localPreview(), changes);
  if (previewed !== null) setView({ previewAsset: previewed });
  for (const follower of pathFollowers) follower(projectRoot, changes);
}

export const createFolder = (pool: AssetPool, parent: string, name: string) =>
  attempt(pool, 'create_failed', () => {
    assertVisibleName(parent, sanitizeItemName(name));
    return getProjectBridge().createSubfolder(absolutePathOf(pool, parent), name);
  });

/**
 * Adds the old extension if the typed name has no suitable one, since players, viewers and exports need it. The ".5" of
 * "Episode 1.5" is no extension.
 */
function withEnding(node: FsTreeNode, typed: string): string {
  const isOfKind = [isMediaFilePath, isSupportedPreviewFile].find((isKind) => isKind(node.name));
  const hasEnding = isOfKind ? isOfKind(typed) : /\.(?!\d+$)[a-z\d]+$/i.test(typed);
  return hasEnding ? typed : typed + endingOf(node);
}

/** Renames a file or folder. Resolves to its new path in the project, or to null after a failure. */
export const renameEntry = (pool: AssetPool, node: FsTreeNode, typed: string) =>
  attempt(pool, 'rename_failed', async () => {
    const { path, relativePath } = node;
    const name = withEnding(node, sanitizeItemName(typed));
    const parent = parentPathOf(relativePath);
    assertVisibleName(parent, name);
    assertDownloaded(pool, [relativePath]);
    const renamedTo = (newName: string) => ({ oldRelPath: relativePath, newRelPath: pathIn(parent, newName) });
    const [renamed] = await moveFiles(pool, [renamedTo(name)], async (done) => {
      done.push(renamedTo(fileNameOf(await getProjectBridge().renamePath(path, name))));
    });
    return renamed!.newRelPath;
  });

/**
 * Finds the dragged entries that can move into the folder. Leaves out files from outside the project, entries that are
 * already there, and folders that contain the target.
 */
export function movableEntries(projectRoot: string, paths: readonly string[], folder: string): string[] {
  const root = `${normalizeSlashes(projectRoot)}/`;
  const own = paths
    .map(normalizeSlashes)
    .flatMap((path) => (path.startsWith(root) && !path.includes('/../') ? [path.slice(root.length)] : []));
  return outermost(own).filter((path) => !`${folder}/`.startsWith(`${path}/`) && parentPathOf(path) !== folder);
}

/** Moves entries into a folder. If one fails, the references to those moved before it are still updated. */
export const moveEntries = (pool: AssetPool, entries: readonly string[], folder: string) =>
  attempt(pool, 'move_failed', async () => {
    assertDownloaded(pool, entries);
    const movedTo = (oldRelPath: string, newName: string) => ({ oldRelPath, newRelPath: pathIn(folder, newName) });
    const planned = entries.map((entry) => movedTo(entry, fileNameOf(entry)));
    return moveFiles(pool, planned, async (done) => {
      for (const entry of entries) {
        const source = absolutePathOf(pool, entry);
        const [moved] = await getProjectBridge().movePaths([source], absolutePathOf(pool, folder));
        done.push(movedTo(entry, fileNameOf(moved!)));
      }
    });
  });

/** Copies entries into a folder. A folder that is pasted onto itself is copied beside itself. */
export const pasteEntries = (pool: AssetPool, entries: readonly string[], folder: string) =>
  attempt(pool, 'paste_failed', () => {
    const copied = outermost(entries);
    const target = copied.includes(folder) ? parentPathOf(folder) : folder;
    const sources = copied.map((path) => absolutePathOf(pool, path));
    return getProjectBridge().copyPaths(sources, absolutePathOf(pool, target));
  });

/** The question before deleting. */
function deletionOf(nodes: readonly FsTreeNode[], t: TranslateFn): string {
  const [{ name, isDir }] = nodes as [FsTreeNode];
  const count = nodes.length;
  const files = nodes.flatMap(flattenFiles).length;
  if (count === 1 && isDir)
    return t('left_sidebar.resources.delete_folder', '确定删除文件夹「{name}」和其中的 {files} 个文件？', {
      name,
      files,
    });
  if (count === 1) return t('left_sidebar.resources.delete_message', '确定删除素材「{name}」？', { name });
  return nodes.some((node) => node.isDir)
    ? t('left_sidebar.resources.delete_multi_files', '确定删除选中的 {count} 项，共 {files} 个文件？', { count, files })
    : t('left_sidebar.resources.delete_multi_message', '确定删除选中的 {count} 项？', { count });
}

/** Names the places that use the files. Finds them by a trial move: every reference that would change is a use. */
async function usersOf({ work, projectRoot }: AssetPool, paths: readonly string[]): Promise<string[]> {
  const { current } = work;
  if (!current) return [];
  const changes = paths.map((path) => ({ oldRelPath: path, newRelPath: `.gone/${path}` }));
  const users = changedNames(current, refactorAssetPathsInSnapshot(current, changes).nextSnapshot);
  // Unreadable packaging settings count as no use. Packaging itself reports them.
  const packaging = await loadPackagingConfig(projectRoot).catch(() => null);
  const isPackaged = remapDetachedReferences(packaging, (file) => followReference(file, changes)) !== packaging;
  return isPackaged ? [...users, translate('left_sidebar.packaging.title', '打包设置')] : users;
}

export async function confirmDelete(
  pool: AssetPool,
  nodes: readonly FsTreeNode[],
  t: TranslateFn,
  onDeleted: () => void,
): Promise<void> {
  const entries = nodes.map(({ relativePath }) => relativePath);
  const remove = async () => {
    assertDownloaded(pool, entries);
    for (const entry of entries) {
      await getProjectBridge().deletePath(absolutePathOf(pool, entry));
      if (isWithin(localPreview() ?? '', entry)) resetPreview();
    }
    onDeleted();
  };
  const users = await usersOf(pool, entries);
  dialogRegistry.open('builtin.dialog.confirm', {
    title: t('left_sidebar.resources.delete_title', '删除确认'),
    message: deletionOf(nodes, t),
    detail: t('left_sidebar.resources.delete_detail', '文件会移到系统回收站，可以从那里取回。'),
    note:
      users.length > 0 &&
      t('left_sidebar.resources.delete_in_use', '{count} 处正在使用：{names}', {
        count: users.length,
        names: joined(users.slice(0, 8)) + (users.length > 8 ? '…' : ''),
      }),
    confirmLabel: t('common.delete', '删除'),
    cancelLabel: t('common.cancel', '取消'),
    danger: true,
    // The author has asked for this, though the packaging settings had to be read first.
    isUnasked: false,
    onConfirm: () => void attempt(pool, 'delete_failed', remove),
  });
}
