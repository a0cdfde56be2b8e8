import { stat } from 'node:fs/promises';
import { dirname, extname, resolve } from 'node:path';
import type { KeptFile } from '../bridge/records.ts';
import { say } from '../language.ts';
import type { DesktopRuntime, DesktopWindow, SystemServices } from '../runtime/index.ts';
import type { ServedFiles } from '../servedFiles.ts';
import { assertFolderAnswers, PATIENCE_MS } from './folderAnswers.ts';
import { importBundle, readBundle } from './bundleImport.ts';
import { ownFolder, refuseOwnLinks } from './ownPlaces.ts';
import * as projectFs from './projectFs.ts';
import { SYSTEM_DIR } from './projectMeta.ts';
import { changeRecycleBin, recycleBinPath } from './recycleBin.ts';
import type { ProjectServices } from './services.ts';
import { commitSnapshot, markOutsideChanges, recoverSnapshot } from './snapshotJournal.ts';
import { messageOf } from '../unknownValues.ts';

interface Needs {
  runtime: DesktopRuntime;
  project: ProjectServices;
  served: ServedFiles;
}

/** Registers the channels of project folders. Paths that pages want to write to are checked first. */
export function registerProjectFsHandlers(needs: Needs): void {
  needs.project.recent
    .purgeExpiredTrashedProjects()
    .catch((error: unknown) => console.warn('[projectFs] 清理过期回收站失败:', error));
  registerFolderHandlers(needs);
  registerFileHandlers(needs);
  registerSnapshotHandlers(needs);
  registerRecentHandlers(needs);
}

function registerFolderHandlers({ runtime: { channels }, project, served }: Needs): void {
  const { folders, meta, guard, open } = project;
  channels.handle('project:pick-parent-directory', (from) => folders.pickFolder(say('选择作品保存位置'), from));
  channels.handle('project:get-drafts-directory', () => folders.getDraftsDirectory());
  channels.handle('project:pick-drafts-directory', (from) => folders.pickDraftsDirectory(from));
  channels.handle('project:set-drafts-directory', (_, folder) => folders.setDraftsDirectory(folder));
  channels.handle('project:pick-export-directory', (from, path) => folders.pickExportDirectory(from, path));
  channels.handle('project:pick-single-file', async (from, options) => {
    const file = await folders.pickSingleFile(from, options);
    if (file) served.give(from.id, file);
    return file;
  });
  channels.handle('project:create-folder', async (from, parentDir, title, projectMeta) => {
    if (!projectFs.isPathInsideRoot(await folders.getFolderForNewWork(), parentDir)) {
      throw new Error('只能在草稿目录下新建作品');
    }
    const path = await meta.createProjectFolder(parentDir, title, projectMeta);
    await open.claim(from, path);
    return path;
  });
  channels.handle('project:read-bundle', (_, archive) => readBundle(archive));
  channels.handle('project:import-bundle', async (_, archive, work) =>
    importBundle(archive, work, await folders.getFolderForNewWork(), meta),
  );
  channels.handle('project:pick-existing-folder', async (from) => {
    const path = await folders.pickFolder(say('打开作品'), from);
    if (!path) return null;
    const projectMeta = await meta.readProjectMeta(path);
    return { path: await open.pathOf(path), meta: projectMeta };
  });

  channels.handle('project:read-meta', (_, projectRoot) => meta.readProjectMeta(projectRoot));
  channels.handle('project:write-meta', async (_, projectRoot, projectMeta) =>
    meta.writeProjectMeta(await guard.assertWritableProjectPath(projectRoot, '工程配置'), projectMeta),
  );
  channels.handle('project:read-local-state', (_, projectRoot) => meta.readLocalState(projectRoot));
  channels.handle('project:patch-local-state', async (_, projectRoot, patch) =>
    meta.patchLocalState(await guard.assertWritableProjectPath(projectRoot, '本地状态'), patch),
  );
  channels.handle('project:watch-dir', (from, projectRoot) => open.watchProjectDir(from, projectRoot));
  channels.handle('project:unwatch-dir', (from) => open.unwatchProjectDir(from));
}

async function assertWithin(path: string, within: string | undefined, label = '读文件'): Promise<string> {
  if (within && !(await projectFs.staysInProject(within, path))) throw new Error(`${label} 越出允许的作品目录`);
  return path;
}

const readable = async (path: string, within?: string): Promise<string> =>
  refuseOwnLinks(await assertWithin(path, within));

function registerFileHandlers({ runtime: { channels, system }, project: { files, authorFiles, guard } }: Needs): void {
  channels.handle('project:read-dir-tree', (_, path, leftOut) => projectFs.readDirTree(path, leftOut));
  channels.handle('project:read-dir-tree-if-exists', async (_, path, within) =>
    projectFs.readDirTreeIfExists(await readable(path, within), within),
  );
  channels.handle('project:read-text-file', async (_, path, within) =>
    projectFs.readFileBytes(await readable(path, within)),
  );
  channels.handle('project:read-text-file-if-exists', async (_, path, within) =>
    projectFs.readFileBytesIfExists(await readable(path, within)),
  );
  channels.handle('project:read-binary-file-if-exists', async (_, path, within) =>
    projectFs.readBinaryFileIfExists(await readable(path, within)),
  );
  channels.handle('project:path-exists', (_, path) => projectFs.pathExists(path));
  const writable = async (path: string, label: string, within?: string) =>
    assertWithin(await guard.assertWritableProjectPath(path, label), within, label);
  const tell = (from: DesktopWindow, kept: KeptFile | null) => {
    if (kept) from.send('project:file-kept', kept);
  };
  channels.handle('project:write-text-file', async (from, path, text, within, madeFrom) =>
    tell(from, await authorFiles.write(await writable(path, '写文件', within), text, madeFrom)),
  );
  channels.handle('project:write-binary-file', async (from, path, base64, within, madeFrom) => {
    const place = await writable(path, '写二进制', within);
    tell(from, await authorFiles.write(place, Buffer.from(base64, 'base64'), madeFrom));
  });
  channels.handle('project:write-text-if-unchanged', async (_, path, text, madeFrom, within) =>
    authorFiles.writeIfUnchanged(await writable(path, '写文件', within), text, madeFrom),
  );
  channels.handle('project:create-subfolder', async (_, parentDir, name) =>
    projectFs.createSubfolder(await guard.assertWritableProjectPath(parentDir, '新建文件夹'), name),
  );

  channels.handle('project:import-paths', async (from, sources, targetDir) =>
    files.importPathsToFolder(sources, await guard.assertWritableProjectPath(targetDir, '导入目标'), from),
  );
  channels.handle('project:cancel-import', (from) => files.cancelActiveImport(from));
  channels.handle('project:delete-path', async (from, path, within) => {
    const removable = await guard.assertRemovablePath(path, '删除');
    await assertWithin(dirname(removable), within, '删除');
    tell(from, await authorFiles.delete(removable));
  });
  channels.handle('project:rename-path', async (_, path, newName) =>
    files.renamePath(await guard.assertRemovablePath(path, '重命名'), newName),
  );
  channels.handle('project:copy-paths', async (_, sources, targetDir) =>
    files.copyPathsToFolder(sources, await guard.assertWritableProjectPath(targetDir, '复制目标')),
  );
  channels.handle('project:move-paths', async (_, sources, targetDir, within) => {
    const checked: string[] = [];
    for (const source of sources) {
      const movable = await guard.assertRemovablePath(source, '移动源');
      await assertWithin(dirname(movable), within, '移动源');
      checked.push(movable);
    }
    return files.movePathsToFolder(checked, await guard.assertWritableProjectPath(targetDir, '移动目标'));
  });
  channels.handle('project:reveal-in-file-manager', (_, path) => system.showInFileManager(path));
  channels.handle('project:open-path-in-file-manager', (_, path) =>
    openInFileManager(system, path).then(() => '', messageOf),
  );
}

/** Opens plain folders only. Files, and macOS folders like "X.app", are shown in their parent, or they might run. */
async function openInFileManager(system: SystemServices, asked: string): Promise<void> {
  const path = await projectFs.realPath(asked);
  const isPlainFolder = (await stat(path)).isDirectory() && !(process.platform === 'darwin' && extname(path));
  await (isPlainFolder ? system.openFile(path) : system.showInFileManager(path));
}

function registerSnapshotHandlers({
  runtime: { channels },
  project: { guard, diskOps, meta, open, unwritten },
}: Needs): void {
  channels.handle('project:commit-snapshot', async (_, projectRoot, ...story) => {
    try {
      const root = await guard.assertWritableProjectPath(projectRoot, '保存快照');
      const originals = await commitSnapshot(root, ...story);
      await meta.keepProjectMeta(root);
      return originals;
    } catch (error) {
      const detail = messageOf(error);
      // The page logs this refusal itself, with what it knows of the story.
      if (!detail.includes('章节数为 0'))
        diskOps.logDiskOp({ level: 'error', op: 'commit-snapshot', projectRoot, detail });
      throw error;
    }
  });
  channels.handle('project:recover-snapshot', async (from, projectRoot) => {
    const root = await open.pathOf(await guard.assertProjectPath(projectRoot, '恢复快照'));
    // Refuses links in the system folder now: later writes there, such as a conversation's, would fail unnoticed.
    await ownFolder(root, SYSTEM_DIR, false);
    await refuseWhileOpenIn(await open.claim(from, root));
    return { ...(await recoverSnapshot(root)), projectRoot: root };
  });
  channels.handle('project:mark-outside-changes', (_, projectRoot) => markOutsideChanges(resolve(projectRoot)));
  channels.handle('project:keep-unwritten', (_, projectRoot, edits) => unwritten.keep(resolve(projectRoot), edits));
  channels.handle('project:find-unwritten', (_, projectRoot) => unwritten.find(resolve(projectRoot)));
  channels.handle('project:drop-unwritten', (_, projectRoot) => unwritten.drop(resolve(projectRoot)));
  channels.handle('project:change-recycle-bin', async (_, projectRoot, changes) => {
    await guard.assertWritableProjectPath(recycleBinPath(projectRoot), '回收池');
    await changeRecycleBin(projectRoot, changes);
  });
}

/** If another window has the work open, brings that window to the front and fails. */
async function refuseWhileOpenIn(other: DesktopWindow | undefined): Promise<void> {
  if (!other) return;
  await other.show();
  throw new Error('该作品已在另一个窗口中打开');
}

function registerRecentHandlers({ runtime: { channels }, project: { recent, copies, guard, open } }: Needs): void {
  channels.handle('project:get-recent', () => recent.getRecentProjects());
  channels.handle('project:touch-recent', (_, path, title) => recent.touchRecentProject(path, title));
  channels.handle('project:remove-recent', (_, path) => recent.removeRecentProject(path));
  channels.handle('project:find-work-copies', (_, path) => copies.findUnaccepted(path));
  channels.handle('project:accept-work-copies', (_, path) => copies.accept(path));
  channels.handle('project:get-trashed', () => recent.getTrashedProjects());
  channels.handle('project:trash', async (from, path) => {
    await assertFolderAnswers(path, PATIENCE_MS);
    const root = await guard.assertRemovablePath(path, '移到回收站');
    await refuseWhileOpenIn(await open.findWindow(root, from));
    return recent.trashProject(root);
  });
  channels.handle('project:restore-trashed', (_, path) => recent.restoreTrashedProject(path));
  channels.handle('project:hard-delete-trashed', async (from, path, forGood) => {
    await refuseWhileOpenIn(await open.findWindow(path, from));
    return recent.hardDeleteTrashedProject(path, forGood);
  });
  channels.handle('project:clear-all-trashed', (_, shown) => recent.clearAllTrashedProjects(shown));
}
