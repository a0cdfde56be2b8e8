// What pages and the main process both know of installed extensions and their packages.

export const EXTENSION_ID_RE = /^ext\.[a-z0-9-]+\.[a-z0-9-]+$/i;
export const MANIFEST_FILE = 'manifest.json';
export const README_FILE = 'README.md';

export interface ExtensionManifest {
  id: string;
  publisher: string;
  name: string;
  version: string;
  description: string;
  /** The entry of an editor extension. */
  main: string;
  engines: { studio: string };
  /** With this key, whatever it holds, the extension is one for the player. */
  runtime?: unknown;
  [field: string]: unknown;
}

export interface InstalledExtension {
  manifest: ExtensionManifest;
  enabled: boolean;
  /** Smaller is activated earlier. */
  order: number;
}

export interface InstallOptions {
  allowUpgrade?: boolean;
  /** A package whose manifest names another id is refused. */
  expectedId?: string;
}

export interface InstalledSourceEntry {
  name: string;
  isDirectory: boolean;
  /** 0 for a folder. */
  size: number;
}

export interface PackageDigest {
  sha256: string;
  size: number;
}

export interface PackageUpload extends PackageDigest {
  zipPath: string;
  uploadUrl: string;
}

export interface DebugServerInfo {
  port: number;
  token: string;
  /** With the token in its query. */
  url: string;
}

/** The open work as the debug bench gets it. */
export interface PublishedStory {
  revision: string;
  snapshot: unknown;
}
