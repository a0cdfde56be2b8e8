// Creates the parts of the main process, and connects them.
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { AnsweredAddresses } from './answeredAddresses.ts';
import { buildAllowedApiOrigins } from './backend/apiProxy.ts';
import { ApiStreams } from './backend/apiStream.ts';
import { OidcSignIn } from './backend/oidc.ts';
import { VTS_API_BASE } from './backend/reachability.ts';
import { TaskEventBus } from './backend/taskEventBus.ts';
import { DesktopTokens } from './backend/token.ts';
import { Updater } from './backend/updates/updater.ts';
import { WechatWindow } from './backend/wechatWindow.ts';
import type { DesktopToken, SessionEnd, TaskEvent } from './bridge/records.ts';
import { CloseFlush } from './closeFlush.ts';
import { CrashReporting } from './diagnostics/crashReporting.ts';
import { HardwareInfo } from './diagnostics/hardwareInfo.ts';
import { PerfLog } from './diagnostics/perfLog.ts';
import { DebugBench } from './extensions/debug-server/bench.ts';
import { ConnectorKeys } from './mcp/connectorKeys.ts';
import { McpBridgeServerManager } from './mcp/server.ts';
import { createProjectServices } from './project/services.ts';
import { savesEnd } from './project/snapshotJournal.ts';
import type { DesktopRuntime } from './runtime/index.ts';
import { ServedFiles } from './servedFiles.ts';
import type { SplashController } from './splash.ts';
import { WebGate } from './webGate.ts';
import { StudioWindows } from './windows.ts';

export type Studio = ReturnType<typeof createStudio>;

export function createStudio(runtime: DesktopRuntime, icon: string | undefined) {
  const { app } = runtime;
  const isGpuDisabled = process.env.VANTORO_DISABLE_GPU === '1';
  const tokens = new DesktopTokens(app.userDataFolder, runtime.secrets, {
    onExpired: () => broadcastSignOut('expired'),
  });
  const hardware = new HardwareInfo(app);
  let gpuFeatures: Record<string, string> = {};
  const crashes = new CrashReporting({
    userDataFolder: app.userDataFolder,
    apiBase: VTS_API_BASE,
    appVersion: app.version,
    isPackaged: app.isPackaged,
    engineVersion: () => app.engineVersion,
    gpuFeatureStatus: () => gpuFeatures,
    heldToken: () => tokens.getCurrentToken(),
    hardware,
  });
  const flush = new CloseFlush(runtime, savesEnd);
  const answered = new AnsweredAddresses();
  const project = createProjectServices(runtime);
  const served = new ServedFiles(project.open);
  const windows = new StudioWindows({
    runtime,
    flush,
    served,
    icon,
    isGpuDisabled,
    reportCrash: (input) => void crashes.reportCrash(input),
    openProjectOf: ({ id }) => project.open.getOpenedProjectRoot(id),
  });
  const taskEvents = new TaskEventBus(VTS_API_BASE, tokens, (event) => {
    answered.learn(event);
    windows.broadcast('vts:task-event', event as TaskEvent);
  });
  const connectorKeys = new ConnectorKeys(tokens);
  const mcpBridge = new McpBridgeServerManager({
    runtime,
    windows,
    tokens,
    keys: connectorKeys,
    recent: project.recent,
    open: project.open,
    serverScriptPath: app.isPackaged
      ? join(app.resourcesFolder, 'mcp/vantoro-mcp.mjs')
      : fileURLToPath(new URL('../mcp/vantoro-mcp.mjs', import.meta.url)),
  });
  /** Starts the bridge for outside clients. A failure is only logged: the next sign-in tries again. */
  const startMcpBridge = () =>
    mcpBridge.start().catch((error: unknown) => console.error('[mcpBridge] 启动失败:', error));
  /** Tells the windows and services which account is signed in now. */
  const broadcastAuthUpdate = (token: DesktopToken | null = tokens.getCurrentToken()) => {
    taskEvents.resumeTaskEventBusForAuth(token !== null);
    answered.learn(token?.avatarUrl);
    windows.broadcast('auth:token-updated', token);
    if (token) void startMcpBridge();
  };
  /** Tells the windows that the session has ended. Without a `reason`, the author has signed out. */
  const broadcastSignOut = (reason?: SessionEnd) => {
    if (reason) windows.broadcast('auth:session-ended', reason);
    broadcastAuthUpdate(null);
  };
  const signIn = async (token: DesktopToken) => {
    await tokens.setCurrentToken(token);
    broadcastAuthUpdate(token);
  };

  return {
    runtime,
    windows,
    answered,
    webGate: new WebGate(runtime, windows, project.open, answered),
    flush,
    tokens,
    signIn,
    broadcastAuthUpdate,
    broadcastSignOut,
    oidc: new OidcSignIn({ openAddress: (address) => runtime.system.openAddress(address), adopt: signIn }),
    wechat: new WechatWindow(runtime.windows),
    updater: new Updater({ runtime, windows, flush, token: () => tokens.ensureValidToken() }),
    taskEvents,
    hardware,
    crashes,
    served,
    isGpuDisabled,
    project,
    connectorKeys,
    mcpBridge,
    startMcpBridge,
    debugBench: new DebugBench(runtime),
    perfLog: new PerfLog(app.userDataFolder),
    apiStreams: new ApiStreams(),
    allowedApiOrigins: buildAllowedApiOrigins(VTS_API_BASE),
    extensionSdkDocsRoot: app.isPackaged
      ? join(app.resourcesFolder, 'extension-sdk')
      : fileURLToPath(new URL('../../studio/docs/extension-sdk', import.meta.url)),
    splash: null as SplashController | null,

    /** Looks up the state of the graphics, and keeps it for crash reports, which can't wait for it. */
    refreshGpuFeatures: async () => {
      gpuFeatures = await app.gpuFeatures();
      return gpuFeatures;
    },
  };
}
