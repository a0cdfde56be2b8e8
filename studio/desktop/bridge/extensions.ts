// Records and file names of installed extensions and their packages, for pages and the main process.

export const EXTENSION_ID_RE = /^ext\.[a-z0-9-]+\.[a-z0-9-]+$/i;
export const MANIFEST_FILE = 'manifest.json';
export const README_FILE = 'README.md';

export interface ExtensionManifest {
  id: string;
  publisher: string;
  name: string;
  version: string;
  description: string;
  /** The entry's path in the extension's folder. */
  main: string;
  engines: { studio: string };
  /** A manifest with this key, whatever its value, belongs to a runtime extension, which runs in the player. */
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
  /** The address of the debug bench, with the token in its query. */
  url: string;
}

/** The open work as the debug bench gets it. */
export interface PublishedStory {
  revision: string;
  snapshot: unknown;
}
