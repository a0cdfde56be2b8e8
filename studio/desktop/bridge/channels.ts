// The one table of everything that a studio page can ask of the main process, and hear from it. The page's object
// `vantoroDesktop`, its types and those of the handlers all come from here. Records that travel are in records.ts.
import { call, constant, event, post, type } from './members.ts';
import type { Call, Event, Flat, PageObject, Post } from './members.ts';
import type * as R from './records.ts';

const project = {
  // Folders, drafts and pickers
  pickParentDirectory: call('project:pick-parent-directory', type<() => string | null>),
  pickExportDirectory: call('project:pick-export-directory', type<(defaultPath?: string) => string | null>),
  getDraftsDirectory: call('project:get-drafts-directory', type<() => string>),
  pickDraftsDirectory: call('project:pick-drafts-directory', type<() => string | null>),
  pickSingleFile: call('project:pick-single-file', type<(options?: R.PickFileOptions | null) => string | null>, {
    absent: { 0: {} },
  }),
  setDraftsDirectory: call('project:set-drafts-directory', type<(dir: string) => string>),
  createFolder: call('project:create-folder', type<(parentDir: string, title: string, meta: R.ProjectMeta) => string>),
  readBundle: call('project:read-bundle', type<(archive: string) => R.BundleStory>),
  /** Creates a work in the drafts folder, with the media of a bundle. */
  importBundle: call(
    'project:import-bundle',
    type<(archive: string, work: R.NewWork) => { projectRoot: string; lost: string[] }>,
  ),
  pickExistingFolder: call(
    'project:pick-existing-folder',
    type<() => { path: string; meta: R.ProjectMeta | null } | null>,
  ),

  // Meta and local state
  readMeta: call('project:read-meta', type<(projectRoot: string) => R.ProjectMeta | null>),
  writeMeta: call('project:write-meta', type<(projectRoot: string, meta: R.ProjectMeta) => void>),
  readLocalState: call('project:read-local-state', type<(projectRoot: string) => R.LocalState>),
  patchLocalState: call('project:patch-local-state', type<(projectRoot: string, patch: R.LocalState) => void>),

  // Files. With a project folder as `within`, a call fails when its path leads out of that folder, even through a link.
  // `createStudioFsBridge` gives pages calls that always pass `within`.
  readDirTree: call('project:read-dir-tree', type<(rootPath: string, leftOut?: string[]) => R.TreeNode>),
  readDirTreeIfExists: call(
    'project:read-dir-tree-if-exists',
    type<(rootPath: string, within?: string) => R.TreeNode | null>,
  ),
  readTextFile: call('project:read-text-file', type<(absPath: string, within?: string) => string>),
  readTextFileIfExists: call(
    'project:read-text-file-if-exists',
    type<(absPath: string, within?: string) => string | null>,
  ),
  readBinaryFileIfExists: call(
    'project:read-binary-file-if-exists',
    type<(absPath: string, within?: string) => string | null>,
  ),
  pathExists: call('project:path-exists', type<(absPath: string) => boolean>),
  /**
   * Writes a file. Outside the studio's own folders, a version that the writer hasn't seen is copied first. `madeFrom`
   * is the version from which the new content was made: the SHA-256 of the file, or null for no file.
   */
  writeTextFile: call(
    'project:write-text-file',
    type<(absPath: string, content: string, within?: string, madeFrom?: string | null) => void>,
  ),
  writeBinaryFile: call(
    'project:write-binary-file',
    type<(absPath: string, base64Content: string, within?: string, madeFrom?: string | null) => void>,
  ),
  /** Writes a text, or returns false if the file differs from `madeFrom`. */
  writeTextIfUnchanged: call(
    'project:write-text-if-unchanged',
    type<(absPath: string, content: string, madeFrom: string | null, within?: string) => boolean>,
  ),
  onFileKept: event('project:file-kept', type<R.KeptFile>),
  createSubfolder: call('project:create-subfolder', type<(parentDir: string, name: string) => string>),
  importPaths: call('project:import-paths', type<(paths: string[], targetDir: string) => R.ImportResult>),
  cancelImport: call('project:cancel-import', type<() => void>),
  onImportProgress: event('project:import-progress', type<R.ImportProgress>),
  deletePath: call('project:delete-path', type<(absPath: string, within?: string) => void>),
  renamePath: call('project:rename-path', type<(absPath: string, newName: string) => string>),
  copyPaths: call('project:copy-paths', type<(paths: string[], targetDir: string) => void>),
  movePaths: call('project:move-paths', type<(paths: string[], targetDir: string, within?: string) => string[]>),
  revealInFileManager: call('project:reveal-in-file-manager', type<(absPath: string) => void>),
  openPathInFileManager: call('project:open-path-in-file-manager', type<(absPath: string) => string>),
  logDiskOp: call('app:log-disk-op', type<(entry: R.Fields) => unknown>),
  getPathForFile: { kind: 'path-of-file' },

  // Watching the project folder
  watchDir: call('project:watch-dir', type<(projectRoot: string) => void>),
  unwatchDir: call('project:unwatch-dir', type<() => void>),
  onDirChanged: event('project:dir-changed'),
  onDevExtensionsDirChanged: event('extensions:dev-dir-changed'),

  // Recent and trashed projects
  getRecent: call('project:get-recent', type<() => R.RecentProject[]>),
  touchRecent: call('project:touch-recent', type<(projectPath: string, title: string) => unknown>),
  removeRecent: call('project:remove-recent', type<(projectPath: string) => unknown>),
  /** Other folders with a copy of this work; none once the author has accepted the copies. */
  findWorkCopies: call('project:find-work-copies', type<(projectRoot: string) => string[]>),
  acceptWorkCopies: call('project:accept-work-copies', type<(projectRoot: string) => void>),
  getTrashed: call('project:get-trashed', type<() => R.TrashedProject[]>),
  trashProject: call('project:trash', type<(projectPath: string) => R.TrashedProject | null>),
  restoreTrashedProject: call('project:restore-trashed', type<(projectPath: string) => R.RecentProject | null>),
  hardDeleteTrashedProject: call(
    'project:hard-delete-trashed',
    type<(projectPath: string, forGood?: boolean) => boolean>,
  ),
  clearAllTrashedProjects: call('project:clear-all-trashed', type<(shownPaths: string[]) => unknown>),

  // Crash-safe snapshot
  /** Saves the changed story files, all or none. */
  commitSnapshot: call(
    'project:commit-snapshot',
    type<
      (
        projectRoot: string,
        entries: Record<string, string>,
        manifestPaths?: string[],
        mayReplaceOutsideChanges?: boolean,
      ) => R.SavedSnapshot
    >,
  ),
  recoverSnapshot: call(
    'project:recover-snapshot',
    type<(projectRoot: string) => R.OpenedSnapshot & { projectRoot: string }>,
  ),
  /** Returns a fingerprint of what others have changed in the open story's files, or null without changes. */
  markOutsideChanges: call('project:mark-outside-changes', type<(projectRoot: string) => string | null>),
  /** Stores the open work's texts among the user's settings, for when its own folder can't be written. */
  keepUnwritten: call(
    'project:keep-unwritten',
    type<(projectRoot: string, edits: Pick<R.UnwrittenStory, 'files' | 'others'>) => void>,
  ),
  /** The edits that `keepUnwritten` has stored for the open work; null once its folder has them. */
  findUnwritten: call('project:find-unwritten', type<(projectRoot: string) => R.UnwrittenStory | null>),
  dropUnwritten: call('project:drop-unwritten', type<(projectRoot: string) => void>),
  changeRecycleBin: call(
    'project:change-recycle-bin',
    type<(projectRoot: string, changes: R.RecycleBinChange[]) => void>,
  ),

  // Flush before close
  onFlushBeforeClose: event('project:flush-before-close', type<{ id: number; timeoutMs: number }>),
  /** "saving", sent repeatedly, keeps the window open for up to a minute; "stays" cancels the close. */
  ackFlushBeforeClose: post('project:flush-ack', type<(id: number, ok?: boolean | 'saving' | 'stays') => void>, [
    'id',
    'ok',
  ]),
  onFlushTimeout: event('project:flush-timeout'),

  // Build output and web export
  exportBuildDistAssets: call(
    'project:export-build-dist-assets',
    type<(projectRoot: string, relativePaths: string[], options?: R.BuildMediaOptions) => R.BuildAssetsResult>,
  ),
  cancelExportBuildDist: call('project:cancel-export-build-dist', type<() => void>),
  onExportBuildDistProgress: event('project:export-build-dist-progress', type<R.BuildAssetsProgress>),
  installWebPlayerShell: call(
    'project:install-web-player-shell',
    type<(distDir: string, projectTitle: string, options?: R.WebShellOptions | null) => R.WebShellResult>,
  ),
  /** Checks what packaging needs before films are converted, as do the two `prepare…` functions below. */
  checkWebZip: call(
    'project:check-web-zip',
    type<(projectRoot: string, projectTitle: string, customOutputDir?: string) => void>,
  ),
  packageWebZip: call(
    'project:package-web-zip',
    type<
      (
        projectRoot: string,
        distDir: string,
        projectTitle: string,
        customOutputDir?: string,
        jobId?: string,
      ) => R.WebArchive
    >,
  ),

  // Media
  cancelTranscode: call('project:cancel-transcode', type<() => void>),
  probeHardware: call('project:probe-hardware', type<() => R.HardwareProbeResult>),
  getBuildCacheInfo: call('project:get-build-cache-info', type<(projectRoot: string) => unknown>),
  clearBuildCache: call('project:clear-build-cache', type<(projectRoot: string) => unknown>),
  extractVideoFrame: call(
    'project:extract-video-frame',
    type<
      (
        projectRoot: string,
        videoRelativePath: string,
        outputRelativePath: string,
        options?: R.Fields,
      ) => R.PublishedMedia
    >,
  ),
  sampleVisionFrames: call(
    'project:sample-vision-frames',
    type<(projectRoot: string, videoRelativePath: string, timestamps: number[], quality?: string) => R.VisionFrames>,
  ),
  sliceVideoSegment: call(
    'project:slice-video-segment',
    type<
      (
        projectRoot: string,
        videoRelativePath: string,
        outputRelativePath: string,
        options: R.Fields,
        jobId: string,
      ) => R.PublishedMedia
    >,
  ),
  getOrGenerateThumbnail: call(
    'project:get-or-generate-thumbnail',
    type<(projectRoot: string, relativeAssetPath: string, options?: R.Fields) => R.Thumbnail>,
  ),
  cancelThumbnails: call('project:cancel-thumbnails', type<(projectRoot?: string) => number>),
  clearThumbnailCache: call('project:clear-thumbnail-cache', type<(projectRoot: string) => boolean>),
  transcodeBatch: call('project:transcode-batch', type<(request: R.TranscodeBatchRequest) => R.TranscodeBatchResult>),
  onTranscodeProgress: event('project:transcode-progress', type<R.TranscodeProgress>),

  // Packaging
  generateCertificate: call(
    'project:generate-certificate',
    type<(projectRoot: string, appName: string, validYears: number) => R.ProjectCertificateInfo>,
  ),
  getAndroidBaseStatus: call(
    'project:get-android-base-status',
    type<(variant?: R.AndroidBaseVariant) => R.AndroidBaseStatus>,
  ),
  prepareAndroidApk: call(
    'project:prepare-android-apk',
    type<(projectRoot: string, config: Omit<R.AndroidPackagingConfig, 'appConfig'>, jobId: string) => void>,
  ),
  packageAndroidApk: call(
    'project:package-android-apk',
    type<
      (
        projectRoot: string,
        distDir: string,
        config: R.AndroidPackagingConfig,
        jobId?: string,
      ) => R.AndroidPackagingResult
    >,
  ),
  beginAndroidPackage: call('project:begin-android-package', type<(jobId: string) => boolean>),
  cancelAndroidPackage: call('project:cancel-android-package', type<(jobId: string) => boolean>),
  endAndroidPackage: call('project:end-android-package', type<(jobId: string) => boolean>),
  onAndroidPackageProgress: event('project:package-android-apk-progress', type<R.PackagingProgressEvent>),
  prepareDesktopApp: call(
    'project:prepare-desktop-app',
    type<(projectRoot: string, config: R.DesktopPackagingConfig, jobId: string) => void>,
  ),
  packageDesktopApp: call(
    'project:package-desktop-app',
    type<
      (
        projectRoot: string,
        distDir: string,
        config: R.DesktopPackagingConfig,
        jobId: string,
      ) => R.DesktopPackagingResult
    >,
  ),
  beginDesktopPackage: call('project:begin-desktop-package', type<(jobId: string) => boolean>),
  cancelDesktopPackage: call('project:cancel-desktop-package', type<(jobId: string) => boolean>),
  endDesktopPackage: call('project:end-desktop-package', type<(jobId: string) => boolean>),
  onDesktopPackageProgress: event('project:package-desktop-app-progress', type<R.PackagingProgressEvent>),
  inspectPlayerHost: call('project:inspect-player-host', type<(platform: R.DesktopPlatform) => R.PlayerHostStatus>),
  clearPlayerHostCache: call('project:clear-player-host-cache', type<() => void>),
  generateWindowsSigningCertificate: call(
    'project:generate-windows-signing-cert',
    type<
      (
        projectRoot: string,
        commonName: string,
        fallbackCommonName?: string,
      ) => R.SigningCertificateInfo & { path: string }
    >,
  ),

  // Code checkpoints and sandboxed commands
  createCodeCheckpoint: call(
    'project:create-code-checkpoint',
    type<(projectRoot: string, taskId: string) => R.CodeCheckpoint>,
  ),
  restoreCodeCheckpoint: call(
    'project:restore-code-checkpoint',
    type<(projectRoot: string, commit: string, folders?: string[]) => R.CodeRestore>,
  ),
  /** A digest of each extension's sources in the project's "extensions-dev", by folder name. */
  readSourceVersions: call('project:read-source-versions', type<(projectRoot: string) => Record<string, string>>),
  /** The user's decisions on which extension code may run. `keepAgreement` resolves once they are on the disk. */
  readAgreements: call('project:read-agreements', type<() => Record<string, string>>),
  keepAgreement: call('project:keep-agreement', type<(key: string, text: string) => void>),
  runSandboxCommand: call(
    'project:run-sandbox-command',
    type<(projectRoot: string, request: R.CommandRequest, jobId: string) => R.CommandResult>,
  ),
  stopJob: call('project:stop-job', type<(jobId: string) => void>),
} as const;

const templates = {
  download: call('templates:download', type<(request: R.TemplateDownloadRequest) => R.TemplateDraft>),
  openOnline: call('templates:open-online', type<(request: R.TemplateDownloadRequest) => R.TemplateDraft>),
  openOnlineReview: call(
    'templates:open-online-review',
    type<(request: R.TemplateReviewDownloadRequest) => R.TemplateDraft>,
  ),
  refreshOnline: call(
    'templates:refresh-online',
    type<(request: { projectRoot: string; ticket64hex?: string }) => string>,
  ),
  localize: call('templates:localize', type<(request: R.LocalizeRequest) => R.LocalizeResult>),
  downloadReview: call(
    'templates:download-review',
    type<(request: R.TemplateReviewDownloadRequest) => R.TemplateDraft>,
  ),
  onDownloadProgress: event('templates:download-progress', type<R.TemplateDownloadProgress>),
  prepare: call('templates:prepare', type<(request: R.TemplatePrepareRequest) => R.PreparedTemplate>),
  upload: call('templates:upload', type<(request: R.TemplateUploadRequest) => void>),
  onUploadProgress: event('templates:upload-progress', type<R.TemplateUploadProgress>),
  release: call('templates:release', type<(taskId: string) => void>),
} as const;

const extensions = {
  list: call('extensions:list', type<() => R.InstalledExtension[]>),
  pickZipFile: call('extensions:pick-zip-file', type<() => string | null>),
  installFromZip: call('extensions:install-from-zip', type<(zipPath: string) => R.InstalledExtension>),
  installFromUrl: call(
    'extensions:install-from-url',
    type<(url: string, sha256: string, options?: R.InstallOptions) => R.InstalledExtension>,
  ),
  uploadPackage: call('extensions:upload-package', type<(request: R.PackageUpload) => void>),
  uninstall: call('extensions:uninstall', type<(id: string) => void>),
  setEnabled: call('extensions:set-enabled', type<(id: string, enabled: boolean) => void>),
  setOrder: call('extensions:set-order', type<(id: string, order: number) => void>),
  readReadme: call('extensions:read-readme', type<(id: string) => string | null>),
  readMainSource: call('extensions:read-main-source', type<(id: string) => string | null>),
  readFile: call('extensions:read-file', type<(id: string, relativePath: string) => string | null>),
  readDir: call('extensions:read-dir', type<(id: string, relativePath?: string) => R.InstalledSourceEntry[]>, {
    absent: { 1: '' },
  }),
  readBinaryFile: call('extensions:read-binary-file', type<(id: string, relativePath: string) => string>),
  packageDevExtension: call(
    'extensions:package-dev-extension',
    type<(extensionDir: string, outputDir: string) => string>,
  ),
  packageInstalledExtension: call('extensions:package-installed', type<(id: string, outputDir?: string) => string>),
  packageDigest: call('extensions:package-digest', type<(zipPath: string) => R.PackageDigest>),
} as const;

const canvasAssetKeys = {
  list: call('canvasAssetKeys:list', type<() => R.CanvasAssetKey[]>),
  add: call('canvasAssetKeys:add', type<(input: { name: string; baseUrl: string; key: string }) => R.CanvasAssetKey>),
  change: call('canvasAssetKeys:change', type<(input: { id: string; key: string }) => R.CanvasAssetKey>),
  update: call(
    'canvasAssetKeys:update',
    type<(input: { id: string; name?: string; baseUrl?: string }) => R.CanvasAssetKey>,
  ),
  remove: call('canvasAssetKeys:remove', type<(id: string) => void>),
  copy: call('canvasAssetKeys:copy', type<(id: string) => void>),
  request: call('canvasAssetKeys:request', type<(input: R.AssetServiceRequest) => R.AssetServiceAnswer>),
  abort: call('canvasAssetKeys:abort', type<(requestId: string) => void>),
  download: call('canvasAssetKeys:download', type<(input: R.CloudDownloadRequest) => R.CloudDownloadResult>),
  abortDownload: call('canvasAssetKeys:abortDownload', type<(requestId: string) => void>),
  onDownloadProgress: event('canvasAssetKeys:downloadProgress', type<R.CloudDownloadProgress>),
} as const;

const llm = {
  getConfig: call('llm:get-local-config', type<() => R.LocalLlmPublicConfig>),
  saveConfig: call('llm:save-local-config', type<(input?: R.LocalLlmConfigInput) => R.LocalLlmPublicConfig>),
  clearKey: call('llm:clear-local-key', type<() => R.LocalLlmPublicConfig>),
  chat: call('llm:chat-local', type<(request: R.LocalLlmChatRequest) => R.LocalLlmChatResult>),
  abortChat: call('llm:abort-local', type<(requestId: string) => void>),
} as const;

const mcp = {
  setActiveProject: call(
    'mcp:set-active-project',
    type<(projectRoot: string | null, title?: string | null, workKey?: string | null) => void>,
  ),
  getBridgeInfo: call('mcp:get-bridge-info', type<() => R.McpBridgeInfo>),
  writeProjectConfig: call('mcp:write-project-config', type<(projectRoot: string) => R.McpConfigResult>),
  sendMcpResponse: post(
    'vts:mcp-response',
    type<(callId: string, success: boolean, data?: unknown, error?: string, code?: string) => void>,
    ['callId', 'success', 'data', 'error', 'code'],
  ),
  onCreateProject: event('vts:mcp-create-project', type<R.McpCall & { title: string }>),
  onOpenProject: event(
    'vts:mcp-open-project',
    type<{ callId?: string; projectRoot: string; title: string; isAfterCrash?: boolean }>,
  ),
  onCallApi: event('vts:mcp-call-api', type<R.McpCall & R.McpApiCall>),
  onAgentTask: event('vts:mcp-agent-task', type<R.McpCall & R.AgentTaskRequest>),
  onAgentChat: event('vts:mcp-agent-chat', type<R.McpCall & R.AgentChatRequest>),
  onAgentSteer: event('vts:mcp-agent-steer', type<R.McpCall & { taskId: string; instruction: string }>),
  onAgentTranscript: event('vts:mcp-agent-transcript', type<R.McpCall & { sessionId?: string }>),
  onProjectState: event('vts:mcp-project-state', type<R.McpCall>),
  onGetTools: event('vts:mcp-get-tools', type<R.McpCall>),
} as const;

export const BRIDGE = {
  // Captures for AI tools
  captureStageScreenshot: call('stage:capture-screenshot', type<() => R.Capture>),
  capturePreviewScreenshot: call(
    'preview:capture-screenshot',
    type<(options?: { window: 'auto' | 'require-visible' } | null) => R.Capture>,
    { dropFalsy: true },
  ),
  captureSimulatorScreenshot: call('simulator:capture-screenshot', type<() => R.Capture>),

  // Backend calls and task events
  apiRequest: call('vts:api-request', type<(payload: R.ApiRequestPayload) => R.ApiProxyResponse>),
  apiRequestStream: call(
    'vts:api-stream',
    type<(payload: R.ApiRequestPayload & { requestId: string }) => R.ApiStreamHead>,
  ),
  abortApiStream: call('vts:api-stream-abort', type<(requestId: string) => void>),
  onApiStreamEvent: event('vts:api-stream-event', type<R.ApiStreamEvent>),
  onTaskEvent: event('vts:task-event', type<R.TaskEvent>),

  // Sign-in token
  getCurrentToken: call('auth:get-current-token', type<() => R.HeldToken | null>),
  refreshToken: call('auth:refresh-token', type<() => R.HeldToken | null>),
  setToken: call('auth:set-token', type<(token: R.DesktopToken) => boolean>),
  clearToken: call('auth:clear-token', type<(end?: R.SessionEnd) => boolean>),
  startOidcLogin: call('auth:start-oidc-login', type<() => R.DesktopToken | null>),
  wechatAuthorize: call(
    'auth:wechat-authorize',
    type<(request: { authUrl: string; redirectUri: string }) => R.WechatAnswer>,
  ),
  onAuthTokenUpdated: event('auth:token-updated', type<R.DesktopToken | null>),
  /** Sent before the null token, except at a sign-out. */
  onSessionEnded: event('auth:session-ended', type<R.SessionEnd>),
  onOpenLogin: event('auth:open-login'),

  // Application
  getLaunchInfo: call('app:get-launch-info', type<() => R.LaunchInfo>),
  notifyAppReady: call('app:ready', type<() => boolean>),
  isPackaged: constant('isPackaged', type<boolean>),
  getAppInfo: call('app:get-info', type<() => { version: string; isPackaged: boolean }>),
  getAppVersion: call('app:get-version', type<() => string>),
  getHardwareProfile: call('app:get-hardware-profile', type<() => R.HardwareProfile>),
  reportCrash: call('app:report-crash', type<(report: R.PageCrashReport) => boolean>),
  /** Sets the language of the main process's own texts, such as the titles of file choosers. */
  tellLanguage: post('app:language', type<(language: 'zh' | 'en') => void>),
  updateCrashContext: post('app:crash-context', type<(context: R.Fields) => void>),
  onGpuCompositingDegraded: event('gpu:compositing-degraded'),
  /** An error in the main process that no page's call could report. */
  onFailure: event('app:failure', type<string>),
  relaunchApp: call('app:relaunch', type<() => boolean>),
  /** Paths of the copies that were made of damaged settings files since the last call. */
  takeDamagedSettings: call('app:take-damaged-settings', type<() => string[]>),
  getExtensionSdkDocsRoot: call('app:get-extension-sdk-docs-root', type<() => string>),
  getLogDir: call('app:get-log-dir', type<() => string>),

  // Updates
  startAppUpdate: call('update:start', type<() => R.UpdateStart>),
  checkForUpdate: call('update:check', type<() => R.UpdateStatus>),
  getUpdateStatus: call('update:get-status', type<() => R.UpdateStatus>),
  quitAndInstallUpdate: call('update:quit-and-install', type<() => boolean>),
  onUpdateStatus: event('update:status', type<R.UpdateStatus>),
  getUpdateNotice: call('update:get-notice', type<() => R.UpdateNotice>),

  // Web hosts
  /** The work wants to load from web hosts that the author hasn't allowed. It waits for `answerWebHosts`. */
  onWebHostsWanted: event('web:hosts-wanted', type<R.WantedHost[]>),
  /** `hosts` are those that the author allows; all others of the question are refused. */
  answerWebHosts: call('web:answer-hosts', type<(hosts: string[]) => void>),
  listWebHosts: call('web:list-hosts', type<() => R.WorkHosts[]>),
  forgetWebHost: call('web:forget-host', type<(folder: string, host: string) => void>),

  // Windows
  openNewWindow: call('window:new', type<() => void>),
  /** Brings the window to the front, above its pop-out windows too. */
  raiseWindow: call('window:raise', type<() => void>),
  isFullscreen: call('window:is-fullscreen', type<() => boolean>),
  onFullscreenChange: event('window:fullscreen', type<boolean>),

  performance: {
    apply: call(
      'performance:apply',
      type<(settings: { thumbnailConcurrency: number; transcodeThreads: number }) => { ok: true }>,
    ),
  },
  perfLog: {
    getDir: call('perf:log-dir', type<() => string>),
    openSession: call('perf:log-open', type<(name: string) => string>),
    append: call('perf:log-append', type<(name: string, lines: string[]) => boolean>),
    reveal: call('perf:log-reveal', type<(name: string) => boolean>),
    memory: call('perf:memory', type<() => R.PageMemory | null>),
  },
  project,
  templates,
  extensions,
  canvasAssetKeys,
  llm,
  mcp,
  extDebugServer: {
    getInfo: call('ext-debug:get-info', type<() => R.DebugServerInfo | null>),
    /** `revision` is null once the window's work is closed. */
    announceStory: post('ext-debug:story-revised', type<(revision: string | null) => void>),
    onStoryWanted: event('ext-debug:story-wanted'),
    publishStory: post('ext-debug:story-changed', type<(story: R.PublishedStory) => void>),
  },
} as const;

/** The page's global object `vantoroDesktop`. */
export type VantoroDesktop = PageObject<typeof BRIDGE>;

type AnyMember = Flat<typeof BRIDGE>;
/** Signatures of the request-and-reply channels, by channel. */
export type Calls = {
  [M in Extract<AnyMember, Call> as M['channel']]: NonNullable<M['signature']>;
};
/** Payloads of the events, by channel. */
export type Events = {
  [M in Extract<AnyMember, Event> as M['channel']]: M extends Event<string, infer Payload> ? Payload : never;
};
export type PostChannel = Extract<AnyMember, Post>['channel'];
