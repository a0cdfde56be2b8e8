// Starts the studio in a fixed order, and handles later launches.
import { resolve } from 'node:path';
import { hasLoginArg, parseProjectArg } from './backend/launchArgs.ts';
import { BACKEND_START_HINT, probeBackend, VTS_API_BASE } from './backend/reachability.ts';
import { registerHandlers } from './handlers.ts';
import { installMacApplicationMenu } from './menu.ts';
import { watchProcesses } from './processHooks.ts';
import { savesEnd } from './project/snapshotJournal.ts';
import type { DesktopRuntime, DesktopWindow, Launch } from './runtime/index.ts';
import { registerLocalAssetProtocol, registerPlayerProtocol, registerStudioPages } from './schemes.ts';
import type { SplashController } from './splash.ts';
import { createStudio, type Studio } from './studio.ts';

interface Beginning {
  appName: string;
  icon: string | undefined;
  /** The splash window, which is already opening. */
  splash: Promise<PromiseSettledResult<SplashController>>;
}

/** Opens the first window, and returns the function that takes later launches. Rejects when no window opens. */
export async function openStudio(runtime: DesktopRuntime, beginning: Beginning): Promise<(launch: Launch) => void> {
  const studio = createStudio(runtime, beginning.icon);
  studio.crashes.initCrashReporting(() => studio.flush.flushAllWindows(() => studio.windows.allWindows).then(savesEnd));
  watchProcesses(studio);
  runtime.app.on('activate', () => {
    if (studio.windows.allWindows.size === 0) studio.windows.createMainWindow().catch(warnNoWindow);
  });
  try {
    finishStart(studio, await openFirstWindow(studio, beginning)).catch(warnOfStart);
  } catch (error) {
    if (studio.windows.allWindows.size === 0) throw error;
    warnOfStart(error);
  }
  return (launch) => void takeSecondLaunch(studio, launch).catch(warnNoWindow);
}

function warnOfStart(error: unknown): void {
  console.error('[main] app.whenReady 失败:', error);
}

function warnNoWindow(error: unknown): void {
  console.error('[main] 打开窗口失败:', error);
}

async function openFirstWindow(studio: Studio, beginning: Beginning): Promise<DesktopWindow> {
  const { runtime, windows, flush, served } = studio;
  const { app } = runtime;
  // This process is idle while the browser starts. Done later, these registrations would hold up the first page.
  registerStudioPages(runtime);
  registerLocalAssetProtocol(runtime, served, windows);
  registerPlayerProtocol(runtime);
  if (!app.isPackaged) setImmediate(() => void warnIfDevBackendUnreachable());
  registerHandlers(studio);
  // The bridge stops on exit, and not when the studio is asked to quit: that can still be refused.
  process.once('exit', () => void studio.mcpBridge.stop());
  await studio.startMcpBridge();
  void studio.debugBench.start();
  flush.installAppQuitFlush(() => windows.allWindows);
  installMacApplicationMenu(app, {
    appName: beginning.appName,
    isPackaged: app.isPackaged,
    onNewWindow: () => void windows.createMainWindow({ skipAutoRecent: true }).catch(warnNoWindow),
  });

  const splash = await beginning.splash;
  if (splash.status === 'fulfilled') studio.splash = splash.value;
  const window = await windows.createMainWindow({ splashController: studio.splash });
  // Logs a failed splash only now: if the window fails too, its error alone should be shown.
  if (splash.status === 'rejected') console.warn('[main] 创建启动闪屏失败，直接进入主窗口:', splash.reason);
  return window;
}

async function finishStart(studio: Studio, window: DesktopWindow): Promise<void> {
  const { tokens, taskEvents } = studio;
  void studio.refreshGpuFeatures().then(({ gpu_compositing: status = 'unknown' }) => {
    if (studio.isGpuDisabled) console.log(`[main] 无显卡 debug 已生效：gpu_compositing=${status}`);
  });
  void openNamedProject(studio, window, { argv: process.argv, workingFolder: process.cwd() });
  try {
    const token = await tokens.bootstrapToken();
    if (token) studio.broadcastAuthUpdate(token);
  } catch (error) {
    console.error('[main] bootstrapToken 失败，桌面端将以未授权态进入：', error);
  }
  if (hasLoginArg()) requestLogin(studio, window);
  taskEvents.startTaskEventBus();
}

/** Does what a later launch asks for, since that process ends at once. */
async function takeSecondLaunch(studio: Studio, launch: Launch): Promise<void> {
  studio.tokens.refreshCurrentToken(launch.argv).then(
    (token) => token && studio.broadcastAuthUpdate(token),
    (error: unknown) => console.error('[main] second-instance 刷新 token 失败:', error),
  );
  const folder = namedProject(launch);
  const shown = folder ? await studio.project.open.findWindow(folder) : undefined;
  const window = await studio.windows.focusMainWindow(shown);
  if (hasLoginArg(launch.argv)) requestLogin(studio, window);
  await openNamedProject(studio, window, launch);
}

/** The folder that the launch names. A relative path starts from the launch's working folder. */
function namedProject({ argv, workingFolder }: Launch): string | null {
  const folder = parseProjectArg(argv);
  return folder && resolve(workingFolder, folder);
}

async function openNamedProject({ windows, project }: Studio, window: DesktopWindow, launch: Launch): Promise<void> {
  const folder = namedProject(launch);
  // Spells the path as the open work does, so that the same folder isn't opened again.
  const projectRoot = folder && (await project.open.pathOf(folder));
  if (projectRoot) windows.whenReady(window, () => window.send('vts:mcp-open-project', { projectRoot, title: '' }));
}

function requestLogin({ windows }: Studio, window: DesktopWindow): void {
  windows.whenReady(window, () => {
    window.send('auth:open-login');
    window.show().catch((error: unknown) => console.warn('[main] 连接器登录未完成:', error));
  });
}

async function warnIfDevBackendUnreachable(): Promise<void> {
  const probe = await probeBackend(VTS_API_BASE);
  if (probe.ok) return;
  console.warn(
    `[main] dev 后端 ${VTS_API_BASE} 不可达（${probe.detail}）。\n影响：登录、任务事件推送、AI 媒体能力会失败，本地编辑不受影响。\n${BACKEND_START_HINT}`,
  );
}
