// Registers most channels that answer pages.
//
// A new module with channels exports `register…Handlers(runtime: DesktopRuntime, …)`, which is called below. In it,
// `runtime.channels.handle('area:verb-noun', (from, …) => …)` answers one channel of the table in bridge/channels.ts.
// `from` is the window that asks: send events to its page with `from.send(event, payload)`, and end its tasks on
// `from.on('page-left', …)`. A handler that throws rejects the call.
import { registerAssetServiceHandlers } from './asset-service/index.ts';
import { handleApiRequest, isSignOut, resolveApiAddress } from './backend/apiProxy.ts';
import { getLaunchInfo } from './backend/launchArgs.ts';
import { toMegabytes } from './diagnostics/perfLog.ts';
import { registerAgreementHandlers } from './extensions/agreements.ts';
import { registerCodeTrackHandlers } from './extensions/checkpoints.ts';
import { registerSandboxExecHandlers } from './extensions/commands/runner.ts';
import { registerExtensionsFsHandlers } from './extensions/handlers.ts';
import { registerLocalLlmHandlers } from './local-model/relay.ts';
import { writeProjectConfig } from './mcp/clientFiles.ts';
import { isKeyRevocation } from './mcp/connectorKeys.ts';
import { setLanguage } from './language.ts';
import { PageJobs } from './pageJobs.ts';
import { prepareMediaEngine, registerMediaHandlers, registerPerformanceIpc } from './pipeline/mediaHandlers.ts';
import { registerPackagingHandlers } from './pipeline/packagingHandlers.ts';
import { registerDiskOpLogHandlers } from './project/diskOpLog.ts';
import { registerProjectFsHandlers } from './project/fileHandlers.ts';
import type { Studio } from './studio.ts';
import { registerSurfaceCaptureHandlers } from './surfaceCapture.ts';
import { registerTemplateDownloadHandlers, registerTemplateTransferHandlers } from './templates/handlers.ts';
import { takeDamagedSettings } from './userSettings.ts';

export function registerHandlers(studio: Studio): void {
  const toolJobs = new PageJobs();
  studio.runtime.channels.handle('project:stop-job', (_, jobId) => toolJobs.stop(jobId));
  registerBackendHandlers(studio);
  registerSignInHandlers(studio);
  registerApplicationHandlers(studio);
  registerPerformanceIpc(studio.runtime);
  registerUpdaterHandlers(studio);
  registerProjectFsHandlers(studio);
  registerMediaHandlers(studio.runtime, studio.project, toolJobs);
  registerTemplateTransferHandlers(studio.runtime, studio.project);
  registerTemplateDownloadHandlers(studio.runtime, studio.project, undefined, (addresses) =>
    studio.webGate.learnStorage(addresses),
  );
  registerSurfaceCaptureHandlers(studio.runtime);
  registerPackagingHandlers(studio.runtime, studio.project);
  registerDiskOpLogHandlers(studio.runtime, studio.project.diskOps);
  registerPerfLogHandlers(studio);
  registerAgreementHandlers(studio.runtime);
  registerCodeTrackHandlers(studio.runtime, studio.project.guard);
  registerSandboxExecHandlers(studio.runtime, toolJobs);
  registerLocalLlmHandlers(studio.runtime);
  registerAssetServiceHandlers(studio.runtime, studio.project.guard, studio.answered);
  registerExtensionsFsHandlers(studio.runtime, studio.project.guard);
  registerMcpHandlers(studio);
  studio.debugBench.registerHandlers();
  registerWindowHandlers(studio);
}

function registerBackendHandlers(studio: Studio): void {
  const { tokens, connectorKeys, apiStreams, allowedApiOrigins } = studio;
  const { channels } = studio.runtime;
  const token = () => tokens.ensureValidToken();
  channels.handle('vts:api-request', async (_, payload) => {
    const request = resolveApiAddress(payload, allowedApiOrigins);
    const answer = await handleApiRequest(request, isSignOut(request) ? () => tokens.takeToken() : token);
    // Even after a failed request: the backend may have revoked the key, and only its reply was lost.
    if (isKeyRevocation(request)) connectorKeys.forgetVerdicts();
    // Answers of models aren't trusted: a model may write any address.
    if (!/\/agent\/(?!audio-upload-url)/.test(request.url)) studio.answered.learn(answer.bodyText, request);
    return answer;
  });
  channels.handle('vts:api-stream', (from, payload) => {
    const { requestId } = payload;
    if (typeof requestId !== 'string' || !requestId) throw new Error('api-stream: payload.requestId required');
    const request = { ...resolveApiAddress(payload, allowedApiOrigins, 'api-stream'), requestId };
    return apiStreams.handleApiStreamRequest(request, token, from);
  });
  channels.handle('vts:api-stream-abort', (_, requestId) => apiStreams.abortApiStream(requestId));
}

function registerSignInHandlers(studio: Studio): void {
  const { tokens, answered, signIn, broadcastSignOut, oidc, wechat } = studio;
  const { channels } = studio.runtime;
  channels.handle('auth:get-current-token', () => {
    const token = tokens.getCurrentToken();
    answered.learn(token?.avatarUrl);
    return token;
  });
  channels.handle('auth:refresh-token', () => tokens.refreshCurrentToken());
  channels.handle('auth:set-token', async (_, token) => {
    await signIn(token);
    return true;
  });
  channels.handle('auth:clear-token', async (_, end) => {
    await tokens.clearCurrentToken();
    broadcastSignOut(end);
    return true;
  });
  channels.handle('auth:start-oidc-login', () => oidc.startOidcAuthorizationFlow());
  channels.handle('auth:wechat-authorize', (from, { authUrl, redirectUri }) =>
    wechat.openWechatAuthWindow(authUrl, redirectUri, from),
  );
}

function registerApplicationHandlers(studio: Studio): void {
  const { runtime, windows, hardware, crashes, extensionSdkDocsRoot } = studio;
  const { app, channels } = runtime;
  channels.handle('app:ready', (from) => {
    windows.pageIsReady(from);
    if (windows.lastFocusedWindow) studio.splash?.dismiss(windows.lastFocusedWindow);
    void prepareMediaEngine();
    return true;
  });
  channels.handle('app:get-launch-info', () => getLaunchInfo());
  channels.handle('app:get-version', () => app.version);
  channels.handle('app:get-hardware-profile', () => hardware.getHardwareProfile());
  channels.handle('app:report-crash', (_, report) => crashes.acceptPageReport(report));
  channels.listen('app:language', (_, language) => {
    setLanguage(language).catch((error: unknown) => console.warn('[main] the language could not be kept:', error));
  });
  channels.listen('app:crash-context', (_, context) => crashes.keepPageContext(context));
  channels.handle('app:relaunch', () => {
    app.relaunch();
    return true;
  });
  channels.handle('app:take-damaged-settings', () => takeDamagedSettings());
  channels.handle('app:get-extension-sdk-docs-root', () => extensionSdkDocsRoot);
  channels.handle('window:is-fullscreen', async (from) => (await from.state()).fullScreen);
}

function registerUpdaterHandlers({ runtime: { app, channels }, updater }: Studio): void {
  channels.handle('update:check', () => updater.checkLatestUpdate());
  channels.handle('update:get-status', () => updater.status);
  channels.handle('update:start', () => updater.startDownload());
  channels.handle('update:quit-and-install', () => updater.quitAndInstall());
  channels.handle('update:get-notice', () => updater.checkUpdateNotice());
  channels.handle('app:get-info', () => ({ version: app.version, isPackaged: app.isPackaged }));
}

function registerPerfLogHandlers({ runtime: { channels, system }, perfLog }: Studio): void {
  void perfLog.prepare();
  channels.handle('perf:log-dir', () => perfLog.folder);
  channels.handle('perf:log-open', (_, name) => perfLog.open(name));
  channels.handle('perf:log-append', (_, name, lines) => perfLog.append(name, lines));
  channels.handle('perf:log-reveal', async (_, name) => {
    await system.showInFileManager(perfLog.sessionFilePath(name));
    return true;
  });
  channels.handle('perf:memory', async (from) => {
    const memory = await from.memory();
    if (!memory) return null;
    const { pid, workingSetKb, peakWorkingSetKb } = memory;
    return { pid, workingSetMb: toMegabytes(workingSetKb), peakWorkingSetMb: toMegabytes(peakWorkingSetKb) };
  });
}

function registerMcpHandlers({ runtime: { channels }, mcpBridge, project }: Studio): void {
  const { workspaces } = mcpBridge;
  channels.handle('mcp:get-bridge-info', () => mcpBridge.getBridgeInfo());
  channels.handle('mcp:set-active-project', (from, root, title, workKey) =>
    workspaces.setProject(from, root, title ?? null, workKey ?? null),
  );
  channels.handle('mcp:write-project-config', (_, root) =>
    writeProjectConfig(root || workspaces.activeState().projectRoot, mcpBridge.buildStdioConfig(), project.guard),
  );
}

function registerWindowHandlers({ runtime: { channels }, windows }: Studio): void {
  channels.handle('window:new', async () => {
    await windows.createMainWindow({ skipAutoRecent: true });
  });
  channels.handle('window:raise', (from) => from.show());
}
