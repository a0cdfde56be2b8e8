// The template channels. Only the studio's pages may call them, and a window's tasks end with the window.
import { join } from 'node:path';
import { storageFetch } from '../backend/objectStorage.ts';
import { VTS_API_BASE } from '../backend/reachability.ts';
import type { ProjectServices } from '../project/services.ts';
import type { DesktopRuntime, DesktopWindow } from '../runtime/index.ts';
import { isStudioPage } from '../windows.ts';
import type { TemplateDownloadManager } from './downloadManager.ts';
import type { OnProgress } from './progress.ts';
import { templateDownloadRequestId, templateReviewDownloadRequest } from './requests.ts';
import { validateTemplateProjectRoot } from './safePaths.ts';
import { TemplateTransferManager } from './transferManager.ts';

export function registerTemplateTransferHandlers(
  { app, channels, schemes: { pageOrigin } }: DesktopRuntime,
  project: ProjectServices,
  apiBase = VTS_API_BASE,
): void {
  const manager = new TemplateTransferManager({
    tasksRoot: join(app.userDataFolder, 'templates', 'tasks'),
    authorizeRoot: (owner, root) => validateTemplateProjectRoot(root, project.open.getOpenedProjectRoot(owner)),
    fetch: storageFetch(app, apiBase),
  });
  const ownerOf = owners(pageOrigin, '模板桥仅允许 Studio 窗口主 frame 调用', (owner) => {
    manager.releaseOwner(owner).catch((error: unknown) => console.error('[templates] 窗口任务释放失败', error));
  });

  channels.handle('templates:prepare', async (from, request) => {
    const prepared = await manager.prepare(ownerOf(from), request);
    if (!isGone(from)) return prepared;
    await manager.release(from.id, prepared.taskId);
    throw new Error('Studio 窗口已关闭，模板准备已取消');
  });
  channels.handle('templates:upload', (from, request) =>
    manager.upload(ownerOf(from), request, (progress) => {
      if (isGone(from)) return;
      assertTemplateSenderUrl(from.address, pageOrigin);
      from.send('templates:upload-progress', progress);
    }),
  );
  channels.handle('templates:release', (from, taskId) => manager.release(ownerOf(from), taskId));
}

export function registerTemplateDownloadHandlers(
  { app, channels, schemes: { pageOrigin } }: DesktopRuntime,
  project: ProjectServices,
  apiBase = VTS_API_BASE,
  onAddresses?: (addresses: string[]) => Promise<void>,
): void {
  const deps = {
    getBackendBaseUrl: () => apiBase,
    getDraftsDirectory: () => project.folders.getFolderForNewWork(),
    writeProjectMeta: project.meta.writeProjectMeta.bind(project.meta),
    touchRecentProject: project.recent.touchRecentProject.bind(project.recent),
    fetch: storageFetch(app, apiBase),
    onAddresses,
  };
  type Mode = 'published' | 'review';
  const managers: Partial<Record<Mode, TemplateDownloadManager>> = {};
  const downloading = new Set<number>();
  const ownerOf = owners(pageOrigin, '模板下载仅允许 Studio 窗口主 frame 调用', (owner) => {
    for (const manager of Object.values(managers)) manager.cancelOwner(owner);
  });

  async function exclusive<T>(from: DesktopWindow, mode: Mode, work: (manager: TemplateDownloadManager) => Promise<T>) {
    if (downloading.has(ownerOf(from))) throw new Error('当前窗口正在下载模板，请勿重复下载');
    downloading.add(from.id);
    try {
      // The manager is imported late, since it contains the reader of the story format, which the start doesn't need.
      const { TemplateDownloadManager: Manager } = await import('./downloadManager.ts');
      ownerOf(from);
      return await work(
        (managers[mode] ??= new Manager({ ...deps, ...(mode === 'review' && { downloadMode: mode }) })),
      );
    } finally {
      downloading.delete(from.id);
    }
  }

  const draftsBy = (how: 'download' | 'openOnline', mode: Mode) => async (from: DesktopWindow, request: unknown) => {
    ownerOf(from);
    if (mode === 'review') templateReviewDownloadRequest(request);
    const draft = await exclusive(from, mode, (manager) =>
      manager[how](from.id, request, progressTo(from), () => void ownerOf(from)),
    );
    ownerOf(from);
    // The author may have opened another work meanwhile. Then that one stays the window's project.
    const { open } = project;
    const hasWork = open.watchedRoots.includes(open.getOpenedProjectRoot(from.id) ?? '');
    if (!hasWork) open.registerOpenedProjectRoot(from, draft.projectRoot);
    return draft;
  };
  channels.handle('templates:download', draftsBy('download', 'published'));
  channels.handle('templates:open-online', draftsBy('openOnline', 'published'));
  channels.handle('templates:download-review', draftsBy('download', 'review'));
  channels.handle('templates:open-online-review', draftsBy('openOnline', 'review'));

  /** Checks the folder that the page names: both calls below write into it. */
  function writableRoot(from: DesktopWindow, request: { projectRoot?: unknown } | undefined, action: string) {
    ownerOf(from);
    if (typeof request?.projectRoot !== 'string') throw new Error(`${action}缺少 projectRoot`);
    return project.guard.assertWritableProjectPath(request.projectRoot, action);
  }
  channels.handle('templates:refresh-online', async (from, request) => {
    const root = await writableRoot(from, request, '刷新签名');
    return exclusive(from, 'published', (manager) => manager.refreshOnline(from.id, root, request));
  });
  channels.handle('templates:localize', async (from, request) => {
    const root = await writableRoot(from, request, '本地化');
    templateDownloadRequestId(request);
    return exclusive(from, 'published', (manager) => manager.localize(from.id, root, request, progressTo(from)));
  });
}

const isGone = (window: DesktopWindow) => window.isDestroyed || !window.hasPage;

const progressTo =
  (window: DesktopWindow): OnProgress =>
  (progress) => {
    if (!isGone(window)) window.send('templates:download-progress', progress);
  };

/** Makes a check that returns the calling window's id, or throws if its page isn't the studio's. */
function owners(pageOrigin: string, refusal: string, onGone: (owner: number) => void) {
  const watched = new WeakSet<DesktopWindow>();
  return (from: DesktopWindow): number => {
    if (isGone(from)) throw new Error(refusal);
    assertTemplateSenderUrl(from.address, pageOrigin);
    if (!watched.has(from)) {
      watched.add(from);
      from.on('closed', () => onGone(from.id));
      // The new page after a crash knows nothing of the old one's tasks, so these tasks end.
      from.on('page-gone', () => onGone(from.id));
    }
    return from.id;
  };
}

function assertTemplateSenderUrl(address: string, pageOrigin: string): void {
  if (!isStudioPage(address, pageOrigin)) throw new Error('模板桥仅允许 Studio 主页面调用');
}
