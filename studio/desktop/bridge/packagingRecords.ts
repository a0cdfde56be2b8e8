// Records of the exports: the website, the Android package and the desktop application.

export interface PackagingLogLine {
  text: string;
  kind: 'info' | 'success' | 'warn' | 'error';
}

export interface PackagingProgressEvent {
  stage: string;
  /** The progress, which is not always a whole number and may step back. */
  percent: number;
  title: string;
  /** When absent, the detail of the event before stays. */
  detail?: string | undefined;
  log?: PackagingLogLine | undefined;
  /** Set while the export gets its launcher. A first export may have to compile it, which takes long. */
  buildsLauncher?: boolean | undefined;
  jobId?: string;
}

// ---- Website

export interface WebShellOptions {
  /** Source folders of the official extensions that the work uses. The others are left out. */
  keepDirs: string[];
  /** Those of `keepDirs` that draw the work's first screen. The page loads them first. */
  entryDirs: string[];
  /** Without launchers and deployment files, for a package that serves the page itself. */
  playerOnly?: boolean | undefined;
}

export interface WebShellResult {
  success: true;
  installedFiles: string[];
  bundledExtensionDirs?: string[];
  removedExtensionFiles?: string[];
}

export interface WebArchive {
  success: true;
  zipPath: string;
  fileName: string;
  sizeBytes: number;
  /** Tells the author why the export has another name than usual, and which earlier files were renamed. */
  notes: string[];
  /** The unpacked website, ready to run. Only when the page names an output folder. */
  folder?: string;
}

// ---- Android

export type AndroidBaseVariant = 'standard' | 'diagnostic';

export type AndroidBaseStatus =
  | { available: true; path: string; sizeBytes: number; version: string }
  | { available: false };

export interface AndroidPackagingConfig {
  appName: string;
  packageName: string;
  versionName: string;
  versionCode: number;
  baseVariant?: AndroidBaseVariant;
  /** A picture's path in the project. */
  appIconAssetId?: string;
  signing?: { mode: string; fingerprint?: string | undefined };
  /** The content of the app's "app-config.json", which its player reads. */
  appConfig: object;
}

export interface AndroidPackagingResult {
  success: boolean;
  finalApkPath: string;
  apkSize: number;
  cancelled?: true;
  error?: string;
}

export interface ProjectCertificateInfo {
  keystorePath: string;
  keyAlias: string;
  /** Unused, since the certificate's files have no password. */
  keystorePassword: string;
  fingerprint: string;
  generatedAt: string;
  validYears: number;
}

// ---- Desktop

export type DesktopPlatform = 'win32' | 'darwin';

export interface DesktopPackagingConfig {
  platform: DesktopPlatform;
  title: string;
  appName: string;
  packageName: string;
  versionName: string;
  versionCode: number;
  iconPngPath?: string | undefined;
  signing?: { pkcs12Path: string; password: string } | undefined;
  makeInstaller: boolean;
  /** The work's media. Their total size tells early whether an installer may be too large. */
  mediaPaths?: string[];
}

export interface DesktopApplication {
  outputDir: string;
  executablePath: string;
  totalBytes: number;
  installerPath: string | null;
  /** Why there is no installer, though the author wants one. */
  installerProblem?: string | undefined;
}

export type DesktopPackagingResult =
  | (DesktopApplication & { success: true; applied: { icon: boolean; versionInfo: boolean; signed: boolean } })
  | { success: false; error: string; cancelled?: true };

export interface PlayerHostStatus {
  available: boolean;
  source: 'bundled' | 'cache' | 'none';
  version?: string;
  bytes: number;
}

export interface SigningCertificateInfo {
  thumbprintSha1: string;
  subject: string;
  notAfter: string;
  chainLength: number;
}
