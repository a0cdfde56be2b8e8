// The channels of exports. The packagers themselves are loaded when one is first asked for.
import { isAbsolute, join, resolve } from 'node:path';
import type { PackagingProgressEvent } from '../bridge/records.ts';
import type { ProjectServices } from '../project/services.ts';
import type { DesktopRuntime, DesktopWindow } from '../runtime/index.ts';
import { exportBuildDistAssets } from './buildAssets.ts';
import { clearBuildCache, distFolder, getBuildCacheInfo } from './buildCache.ts';
import { cancelActiveExport } from './buildCancellation.ts';
import { type Notify, PackagingJobs } from './packagingJobs.ts';
import { prepareBuildMedia } from './prepareBuildMedia.ts';

interface Needs extends Pick<DesktopRuntime, 'app' | 'channels'>, Pick<ProjectServices, 'guard' | 'diskOps'> {
  jobs: PackagingJobs;
}

export function registerPackagingHandlers({ app, channels }: DesktopRuntime, { guard, diskOps }: ProjectServices) {
  const needs = { app, channels, guard, diskOps, jobs: new PackagingJobs() };
  registerJobHandlers(needs);
  registerBuildHandlers(needs);
  registerWebHandlers(needs);
  registerAndroidPackagingHandlers(needs);
  registerDesktopPackagingHandlers(needs);
}

function registerJobHandlers({ channels, jobs }: Needs): void {
  const watched = new WeakSet<DesktopWindow>();
  const begin = (from: DesktopWindow, jobId: string) => {
    if (!watched.has(from)) {
      watched.add(from);
      // A page that has gone, or was loaded anew, will never end its job.
      const drop = () => jobs.destroy(from.id);
      from.on('closed', drop);
      from.on('load-finished', drop);
      from.on('page-gone', drop);
    }
    return jobs.begin(from.id, jobId);
  };
  for (const target of ['android', 'desktop'] as const) {
    channels.handle(`project:begin-${target}-package`, begin);
    channels.handle(`project:cancel-${target}-package`, (from, jobId) => jobs.cancel(from.id, jobId));
    channels.handle(`project:end-${target}-package`, (from, jobId) => jobs.end(from.id, jobId));
  }
}

/** Runs `work` under the window's packaging job. Without a job, only closing the window cancels it. */
async function underJob<T>(
  jobs: PackagingJobs,
  from: DesktopWindow,
  jobId: string | undefined,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const own = new AbortController();
  const lease = jobId
    ? jobs.acquire(from.id, jobId)
    : { signal: own.signal, release: from.on('closed', () => own.abort()) };
  try {
    return await work(lease.signal);
  } finally {
    lease.release();
  }
}

function relay(
  from: DesktopWindow,
  channel: 'project:package-android-apk-progress' | 'project:package-desktop-app-progress',
  jobId: string | undefined,
): Notify {
  return (event: PackagingProgressEvent) => {
    if (!from.isDestroyed) from.send(channel, jobId ? { ...event, jobId } : event);
  };
}

function registerBuildHandlers({ channels, guard, diskOps, jobs }: Needs): void {
  const log = diskOps.logDiskOp;
  channels.handle('project:export-build-dist-assets', async (from, projectRoot, relativePaths, options = {}) => {
    const root = await guard.assertWritableProjectPath(projectRoot, '导出工程');
    await guard.assertWritableProjectPaths(
      relativePaths.map((path) => join(root, path)),
      '导出素材',
    );
    return exportBuildDistAssets(root, relativePaths, options, from, {
      log,
      acquirePackagingJob: (windowId, jobId) => jobs.acquire(windowId, jobId),
      prepare: prepareBuildMedia,
    });
  });
  channels.handle('project:cancel-export-build-dist', () => cancelActiveExport());
  channels.handle('project:get-build-cache-info', (_, projectRoot) => getBuildCacheInfo(resolve(projectRoot)));
  channels.handle('project:clear-build-cache', async (_, projectRoot) =>
    clearBuildCache(await guard.assertWritableProjectPath(projectRoot, '构建缓存'), log),
  );
}

function registerWebHandlers({ app, channels, guard, jobs }: Needs): void {
  channels.handle('project:install-web-player-shell', async (_, distDir, title, options) => {
    const folder = await guard.assertWritableProjectPath(distDir, '安装网页播放器外壳');
    return (await import('./web/shell.ts')).installWebPlayerShell(app, folder, title, options ?? undefined);
  });
  const checkOutput = async (chosen = '') => {
    const folder = chosen.trim();
    if (!folder) return undefined;
    try {
      if (!isAbsolute(folder)) throw new Error('No absolute path');
      return await guard.assertWritableProjectPath(folder, '导出保存目录');
    } catch (cause) {
      throw new Error(`导出保存目录 越出允许的作品目录，请用「更改…」选择: ${folder}`, { cause });
    }
  };
  channels.handle('project:check-web-zip', async (_, projectRoot, title, chosen) => {
    const root = await guard.assertWritableProjectPath(projectRoot, '打包网页工程');
    const output = await checkOutput(chosen);
    await (await import('./web/archive.ts')).assertWebZipDeliverable(root, title, output);
    await (await import('./web/shell.ts')).assertWebShellInstallable(app, await distFolder(root));
  });
  channels.handle('project:package-web-zip', (from, projectRoot, distDir, title, chosen, jobId) =>
    underJob(jobs, from, jobId, async (signal) => {
      const root = await guard.assertWritableProjectPath(projectRoot, '打包网页工程');
      const folder = await guard.assertWritableProjectPath(distDir, '打包网页产物目录');
      const output = await checkOutput(chosen);
      return (await import('./web/archive.ts')).packageProjectWebZip(root, folder, title, output, signal);
    }),
  );
}

function registerAndroidPackagingHandlers({ app, channels, guard, jobs }: Needs): void {
  channels.handle('project:prepare-android-apk', (from, projectRoot, config, jobId) =>
    underJob(jobs, from, jobId, async (signal) => {
      const root = await guard.assertWritableProjectPath(projectRoot, '打包 Android');
      const notify = relay(from, 'project:package-android-apk-progress', jobId);
      await (await import('./android/run.ts')).prepareAndroidPackaging(app, root, config, notify, signal);
    }),
  );
  channels.handle('project:package-android-apk', (from, projectRoot, distDir, config, jobId) =>
    underJob(jobs, from, jobId, async (signal) => {
      const root = await guard.assertWritableProjectPath(projectRoot, '打包 Android');
      const folder = await guard.assertWritableProjectPath(resolve(root, distDir), '打包 Android');
      const notify = relay(from, 'project:package-android-apk-progress', jobId);
      return (await import('./android/run.ts')).executeAndroidPackaging(app, root, folder, config, notify, signal);
    }),
  );
  channels.handle('project:get-android-base-status', async (_, variant) =>
    (await import('./android/base.ts')).inspectAndroidBase(app, variant),
  );
  channels.handle('project:generate-certificate', async (_, projectRoot, appName, validYears) => {
    const root = await guard.assertWritableProjectPath(projectRoot, '生成证书');
    return (await import('./android/certificate.ts')).generateProjectCertificateOnMain(root, appName, validYears);
  });
}

function registerDesktopPackagingHandlers({ app, channels, guard, jobs }: Needs): void {
  channels.handle('project:prepare-desktop-app', (from, projectRoot, config, jobId) =>
    underJob(jobs, from, jobId, async (signal) => {
      const root = await guard.assertWritableProjectPath(projectRoot, '打包桌面应用');
      const notify = relay(from, 'project:package-desktop-app-progress', jobId);
      await (await import('./desktop/run.ts')).prepareDesktopPackaging(app, root, config, notify, signal);
    }),
  );
  channels.handle('project:package-desktop-app', (from, projectRoot, distDir, config, jobId) =>
    underJob(jobs, from, jobId, async (signal) => {
      const root = await guard.assertWritableProjectPath(projectRoot, '打包桌面应用');
      const folder = await guard.assertWritableProjectPath(resolve(root, distDir), '打包桌面应用');
      const notify = relay(from, 'project:package-desktop-app-progress', jobId);
      return (await import('./desktop/run.ts')).executeDesktopPackaging(app, root, folder, config, notify, signal);
    }),
  );
  channels.handle('project:inspect-player-host', async (_, platform) =>
    (await import('./desktop/host.ts')).inspectPlayerHost(app, platform),
  );
  channels.handle('project:clear-player-host-cache', async () =>
    (await import('./desktop/host.ts')).clearPlayerHostCache(app),
  );
  channels.handle('project:generate-windows-signing-cert', async (_, projectRoot, commonName, fallback = '') => {
    const root = await guard.assertWritableProjectPath(projectRoot, '生成签名证书');
    return (await import('./desktop/signing.ts')).generateWindowsCertificate(root, commonName, fallback);
  });
}
