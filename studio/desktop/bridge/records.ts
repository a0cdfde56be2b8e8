// Records that travel between a page and the main process. Plain data only: they go as JSON.

export type * from './assetService.ts';
export type * from './packagingRecords.ts';
export type * from './templateRecords.ts';

export type Fields = Record<string, unknown>;

/** The web hosts from which the author lets a work load. */
export interface WorkHosts {
  /** The work's folder; empty for the start page. */
  folder: string;
  workId: string;
  hosts: string[];
}

export interface WantedHost {
  host: string;
  /** The first address that the work wants to load from this host. */
  address: string;
}

// ---- Projects

export interface PickFileOptions {
  title?: string;
  defaultPath?: string;
  extensions?: string[];
}

export interface ProjectMeta {
  bundleId?: string;
  title?: string;
  importedAt?: number;
  schemaVersion?: number;
  [field: string]: unknown;
}

/** A project's local state, which isn't part of the work. Each feature has its own key. */
export type LocalState = Fields;

export type TreeNode =
  | { name: string; path: string; relativePath: string; isDir: false; size: number; mtimeMs: number }
  | { name: string; path: string; relativePath: string; isDir: true; children: TreeNode[]; createdMs?: number };

export interface ImportFailure {
  path: string;
  error: string;
}

export interface ImportResult {
  paths: string[];
  failures: ImportFailure[];
  cancelled: boolean;
}

export interface ImportProgress {
  current: number;
  total: number;
  currentFile: string;
  phase: 'copying' | 'cancelled' | 'done' | 'error';
  percent: number;
  importedCount: number;
  failedCount: number;
  failures?: ImportFailure[];
}

export interface RecentProject {
  path: string;
  title: string;
  lastOpenedAt: number;
  /** The cover as a data URL, or its web address while it isn't downloaded. */
  coverUrl?: string;
  /** The folder can't be reached, for example because its network drive is offline. */
  isUnreachable?: boolean;
}

export interface TrashedProject extends RecentProject {
  deletedAt: number;
  expireAt: number;
  /** Absent if the work couldn't be read, or in older entries. */
  workId?: string;
}

/** Where an author's file was kept before it was overwritten, or when the system's trash refused it. */
export interface KeptFile {
  projectRoot: string;
  /** Relative to the project. */
  place: string;
  isDeleted?: boolean;
}

export interface BundleStory {
  /** The story files by their paths. */
  texts: Record<string, string>;
  /** Names of the bundle's entries that are left out, because they can't be read or lead out of the work's folder. */
  lost: string[];
  /** Media that get another name, so that every system can store them. */
  renamed: { oldRelPath: string; newRelPath: string; hadNamesake: boolean }[];
}

export interface NewWork {
  title: string;
  meta: ProjectMeta;
  /** The story files by their paths. */
  story: Record<string, string>;
}

export interface SavedSnapshot {
  /** Before a save replaces outside changes, it copies them into this folder in the work. Null if there were none. */
  originals: string | null;
  /** The story wasn't written, since the save wasn't allowed to replace outside changes. */
  isRefused?: boolean;
}

export interface SnapshotRecovery {
  action: 'none' | 'discard-incoming' | 'replay-install' | 'restore-last-good';
  /** The folder in the work that keeps story files which the recovery has replaced. */
  originals?: string;
}

export interface OpenedSnapshot extends SnapshotRecovery {
  /** Checksums of the story files in the work's folder, by path. */
  checksums: Record<string, string>;
}

/** Edits that couldn't be written into the work's folder. */
export interface UnwrittenStory {
  /** The story files' texts, by path. */
  files: Record<string, string>;
  /** Texts of other edited files, such as presets, by path. */
  others: Record<string, string>;
  keptAt: number;
  /** When the story in the work's folder was last written. */
  savedAt: number;
}

/** One change of a work's recycle bin: an entry to add, or the id of one to remove. */
export interface RecycleBinChange {
  added?: { id: string; chapterUnitId: string };
  removedId?: string;
}

/** How long a page warns that edits may be lost. Within this time, a second close works even if its save fails too. */
export const DISCARD_OFFER_MS = 30_000;

// ---- Media and builds

/** How an export converts its media. */
export interface BuildMediaOptions {
  preset?: string;
  videoResolution?: string;
  videoBitrate?: string;
  videoCq?: number;
  videoMaxFps?: number;
  videoLevel?: string;
  /** Seconds for which a film's last frame is held, by its path in the project. */
  videoTailPads?: Record<string, number>;
  imageQuality?: number;
  imageMaxDimension?: number;
  /** Paths of pictures that keep their size. */
  fullSizePictures?: string[];
  audioBitrate?: string;
  /** The packaging job whose cancellation ends this export too. */
  cancellationId?: string;
}

export interface BuildAssetsResult {
  entries: { relativePath: string; resourceId: string; fileName: string; size: number }[];
  failures: { relativePath: string; error: string }[];
  hardwareFallbacks: string[];
  cancelled: boolean;
}

export interface BuildAssetsProgress {
  current: number;
  total: number;
  currentFile?: string;
  phase?: string;
  detail?: string;
}

export interface Thumbnail {
  success: boolean;
  thumbnailRelativePath?: string;
  /** The source's length in seconds and its size in pixels, as far as they are known. */
  duration?: number;
  width?: number;
  height?: number;
  error?: string;
  isFfmpegMissing?: boolean;
  [field: string]: unknown;
}

/** The encoder and the decoder that suit this machine best. */
export interface HardwareProbeResult {
  recommendedEncoder: string;
  /** The decoder to use with the encoder: "none", "auto" or the name of an accelerator. */
  recommendedHwaccel: string;
  availableEncoders: string[];
  gpuDescription: string;
  hasGpuAcceleration: boolean;
}

/** A media file that was made from one of the project's own and saved in the project. */
export interface PublishedMedia {
  success: true;
  /** Relative to the project. */
  outputPath: string;
}

export interface VisionFrame {
  timeSec: number;
  dataUrl: string;
  bytes: number;
}

export interface VisionFrames {
  /** At least one frame was made. */
  success: boolean;
  quality: string;
  frames: VisionFrame[];
  failures: { timeSec: number; error: string }[];
  error?: string;
}

export interface TranscodeBatchItem {
  /** Absolute, or relative to the project. The same goes for `customTargetPath` and `targetDir`. */
  sourcePath: string;
  mediaKind: 'video' | 'image' | 'audio';
  videoOptions?: {
    preset?: string;
    resolution?: string;
    videoBitrate?: string;
    cq?: number;
    maxFps?: number;
    level?: string;
  };
  imageOptions?: { quality?: number; maxDimension?: number };
  audioOptions?: { format?: 'aac' | 'mp3'; bitrate?: string; sampleRate?: number; channels?: number };
  customTargetPath?: string;
}

export interface TranscodeBatchRequest {
  projectRoot: string;
  items: TranscodeBatchItem[];
  /** When absent, results without a `customTargetPath` go to "assets/generated". */
  outputMode?: 'sibling_copy' | 'target_dir';
  targetDir?: string;
}

export interface TranscodeBatchResult {
  /** No item failed. */
  success: boolean;
  results: {
    sourcePath: string;
    /** Absolute. */
    targetPath: string;
    /** Other files that had the usual name, and keep it. */
    keptPaths: string[];
    /** Those of them that are earlier conversions of the source. */
    earlierPaths: string[];
    originalSize: number;
    optimizedSize: number;
    /** Negative where the result is larger. */
    savedPercent: number;
    durationMs: number;
    usedEncoder: string;
    hitCache: boolean;
  }[];
  failures: { sourcePath: string; error: string }[];
  totalOriginalSize: number;
  totalOptimizedSize: number;
  totalSavedPercent: number;
  hardwareAccel: string;
}

export interface TranscodeProgress {
  current: number;
  total: number;
  currentFile: string;
  percent: number;
  stage: 'probing' | 'transcoding' | 'copying' | 'done' | 'error';
  fps?: number;
  speed?: string | number;
  detail?: string;
  hardwareEncoder?: string;
}

// ---- Captures for AI tools

export type CaptureSurface = 'stage' | 'preview' | 'simulator';

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Where a surface (stage, preview or simulator) is on its page, and what else it reports about itself. */
export interface SurfaceInspection extends Fields {
  pixelRatio: number;
  bounds: Bounds;
}

/** A refusal is returned, not thrown: an error thrown in a page would arrive with its stack trace in the message. */
export type SurfaceReport =
  | { inspection: SurfaceInspection; page: { width: number; height: number } }
  | { refusal: string };

export interface Capture extends SurfaceInspection {
  captureBounds: Bounds;
  captureCoordinateSpace: string;
  /** The window was minimised, and was woken to paint for this picture. */
  woken: boolean;
  dataUrl: string;
  width: number;
  height: number;
  mimeType: 'image/png';
}

// ---- Backend

export type ApiFormPart =
  | { kind: 'field'; name: string; value: string }
  | { kind: 'file'; name: string; fileName: string; type: string; dataBase64: string };

/** Only one body is sent: `body`, else `bodyBase64`, else `bodyFormData`. */
export interface ApiRequestPayload {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  bodyBase64?: string;
  bodyFormData?: ApiFormPart[];
  requestId?: string;
}

export interface ApiProxyResponse {
  status: number;
  statusText: string;
  headers: Record<string, string>;
  bodyText: string;
}

/** Without `bodyText` the body follows as events. */
export interface ApiStreamHead extends Omit<ApiProxyResponse, 'bodyText'> {
  requestId: string;
  bodyText?: string;
}

export type ApiStreamEvent =
  | { requestId: string; type: 'chunk'; chunkBase64: string }
  | { requestId: string; type: 'end' }
  | { requestId: string; type: 'error'; message: string };

export interface TaskEvent {
  seq?: number;
  topic: string;
  type: string;
  payload: unknown;
}

// ---- Account

export interface HeldToken {
  jwt: string;
  /** Unix seconds. */
  expiresAt: number;
  vtsUserId: string;
  nickname: string;
}

export interface DesktopToken extends HeldToken {
  avatarUrl?: string;
  isAdmin?: boolean;
}

/** Why a session has ended without a sign-out: another device has signed in, or the session was too old. */
export type SessionEnd = 'replaced' | 'expired';

export type WechatAnswer = { code: string; state: string } | null;

// ---- Application

export interface ParentUser {
  userId: string;
  username?: string;
  nickname?: string;
  avatarUrl?: string;
  phone?: string;
  email?: string;
  rawProfile?: Fields;
}

export interface LaunchInfo {
  parentAppId: string | null;
  parentVersion: string | null;
  launchedFromParentApp: boolean;
  parentUser: ParentUser | null;
  hasAuthCode: boolean;
}

export interface HardwareProfile {
  hasDedicatedGpu: boolean;
  gpuModel: string;
  vramMb: number;
  totalRamGb: number;
  cpuCores: number;
  tier: 'dedicated' | 'integrated';
  /** Pages are drawn without GPU compositing. */
  softwareRendering: boolean;
}

export interface PageCrashReport {
  kind: string;
  reason?: string;
  message?: string;
  stack?: string;
  occurredAt?: number;
  detail?: Fields;
}

export interface UpdateStatus {
  phase: 'idle' | 'checking' | 'available' | 'not-available' | 'downloading' | 'downloaded' | 'error';
  version?: string;
  percent?: number;
  message?: string;
}

export interface UpdateStart {
  started: boolean;
  error?: string;
}

/** The release notes that are shown once after an update. */
export type UpdateNotice = { shouldShow: false } | { shouldShow: true; version: string; releaseNotes: string };

export interface PageMemory {
  pid: number;
  workingSetMb: number;
  peakWorkingSetMb: number;
}

// ---- Requests of outside AI tools

export interface McpBridgeInfo {
  active: boolean;
  /** 0 while the bridge is not running. */
  port: number;
  token: string | null;
  projectRoot: string | null;
  serverScriptPath: string;
  launchCommand: string;
  launchEnv: Record<string, string>;
}

export interface McpConfigResult {
  success: boolean;
  filePath: string;
  files: string[];
  error?: string;
  /** Names the files that couldn't be written, if at least one could. */
  warning?: string;
}

/** The open work as a model last read it. Changes that were meant for another work are refused. */
export interface KnownWork {
  projectRoot: string | null;
  title: string | null;
  /** Identifies the work, since its folder may hold another one by now. */
  workKey: string | null;
  /** The chapters in the order in which the model has last read them. */
  chapterIds?: string[];
  /** The chapter that was on screen. A call that names no chapter means this one. */
  shownChapterId?: string | undefined;
  /** Identifies the newer story on the disk of which the model was last told. */
  newerStory?: string | null;
}

export interface McpApiCall {
  apiId: string;
  params: unknown;
  /** Null for a client that can't say which work it means. */
  knownWork: KnownWork | null;
  /** Set for plain programs, which get the whole result. A model gets it shortened. */
  isWhole?: boolean;
}

export interface McpApiAnswer {
  data: unknown;
  knownWork: KnownWork | null;
}

/** A call that the page answers with `sendMcpResponse` and the same `callId`. */
export interface McpCall {
  callId: string;
}

export interface AgentSender {
  type: string;
  name: string;
}

export interface AgentTaskRequest {
  prompt: string;
  mode?: string;
  sessionId?: string;
  sender?: AgentSender;
  wait?: boolean;
  timeoutSeconds?: number;
}

export interface AgentChatRequest {
  message: string;
  sessionId?: string;
  sender?: AgentSender;
  systemPersona?: string;
}

// Code checkpoints

export interface CodeCheckpoint {
  commit: string | null;
  /** Whether this call has created the repository. */
  initialized: boolean;
  error?: string;
}

export interface CodeRestore {
  ok: boolean;
  error?: string;
}

export type * from './localModel.ts';
export type * from './extensions.ts';
export type { CommandRequest, CommandResult } from './commandRules.ts';
