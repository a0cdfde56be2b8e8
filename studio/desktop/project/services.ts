import type { DesktopRuntime } from '../runtime/index.ts';
import { AuthorFiles } from './authorFiles.ts';
import { OpenProjects } from './openProjects.ts';
import { DiskOpLog } from './diskOpLog.ts';
import { FileOperations } from './fileOperations.ts';
import { ProjectMetaFiles } from './projectMeta.ts';
import { readRecentProjectCover } from './recentCover.ts';
import { RecentProjects } from './recentProjects.ts';
import { UnwrittenStories } from './unwrittenStories.ts';
import { UserFolders } from './userFolders.ts';
import { WorkCopies } from './workCopies.ts';
import { WriteGuard } from './writeGuard.ts';

export type ProjectServices = ReturnType<typeof createProjectServices>;

export function createProjectServices({ app, system }: Pick<DesktopRuntime, 'app' | 'system'>) {
  const diskOps = new DiskOpLog(app.userDataFolder);
  const folders = new UserFolders(app, system);
  const files = new FileOperations(diskOps.logDiskOp);
  const authorFiles = new AuthorFiles(system, diskOps.logDiskOp);
  const open = new OpenProjects((window) => files.isImporting(window));
  const meta = new ProjectMetaFiles(diskOps.logDiskOp, () => open.watchedRoots);
  const recent = new RecentProjects({
    userDataFolder: app.userDataFolder,
    system,
    meta,
    readCover: readRecentProjectCover,
    getDraftsDirectory: () => folders.getDraftsDirectory(),
  });
  const guard = new WriteGuard({
    drafts: () => folders.getDraftsDirectory(),
    recent: () => recent.listedFolders(),
    watched: () => open.watchedRoots,
    exports: () => folders.userChosenExportDirs,
    personal: () => Promise.all((['desktop', 'downloads', 'documents'] as const).map((name) => app.userFolder(name))),
  });
  const copies = new WorkCopies(app.userDataFolder, recent);
  const unwritten = new UnwrittenStories(app.userDataFolder);
  return { diskOps, folders, meta, files, authorFiles, open, recent, copies, guard, unwritten };
}
