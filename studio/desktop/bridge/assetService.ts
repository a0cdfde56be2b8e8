// Records for the author's outside asset services: their keys, requests and downloads.

/** A stored key as pages see it, without its secret. */
export interface CanvasAssetKey {
  id: string;
  name: string;
  baseUrl: string;
  keyPrefix: string;
  createdAt: number;
  lastUsedAt: number | null;
}

export interface AssetServiceRequest {
  /** The id of the key. */
  id: string;
  path: string;
  method?: string;
  body?: unknown;
  requestId?: string;
}

export interface AssetServiceAnswer {
  status: number;
  bodyText: string;
}

export interface CloudDownloadRequest {
  keyId: string;
  /** The file's path on the service. */
  path: string;
  projectRoot: string;
  destDirRelative: string;
  baseName: string;
  ext?: string;
  requestId?: string;
  /** The asset's key in the cloud storage. It stays the same when `path` changes, so earlier downloads are found. */
  ossKey?: string;
  /** The download waits while the same window has this many running. */
  atOnce?: number;
}

export interface CloudDownloadResult {
  relativePath: string;
  absolutePath: string;
  bytes: number;
  /** The project had the file already. */
  skipped?: boolean;
}

export interface CloudDownloadProgress {
  requestId: string;
  phase: 'resolving' | 'downloading' | 'done' | 'cancelled' | 'error';
  fileName: string;
  totalBytes: number;
  completedBytes: number;
  percent: number;
  error?: string;
}
