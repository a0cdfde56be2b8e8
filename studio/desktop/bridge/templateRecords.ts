// Records of the template channels. Media don't pass through pages: the main process transfers them itself.

export interface TemplateDownloadRequest {
  templateId: string;
  /** Each progress event has the same id. */
  requestId?: string;
}

export interface TemplateReviewDownloadRequest extends TemplateDownloadRequest {
  ticket64hex: string;
}

export interface TemplateDownloadProgress {
  templateId: string;
  requestId?: string;
  phase: 'manifest' | 'assets' | 'committing' | 'done';
  completedBytes: number;
  /** 0 until the manifest is known, and while a cloud draft is made. */
  totalBytes: number;
  /** This field and the next four are set only in events about one file. */
  assetPath?: string;
  assetCompletedBytes?: number;
  assetTotalBytes?: number;
  assetState?: 'downloading' | 'done' | 'error';
  assetError?: string;
}

export interface TemplateDraft {
  projectRoot: string;
  /** The draft's work; only if the template is under review and was downloaded. */
  snapshot?: unknown;
}

export const CLOUD_DRAFT_MARKER = 'vts-remote.json';

export interface CloudDraftAssetEntry {
  sha256: string;
  size: number;
  downloadUrl: string;
  /** The file lies in the project folder. */
  downloaded: boolean;
}

export interface CloudDraftManifest {
  version: 1;
  templateId: string;
  title: string;
  /** When the addresses were signed. */
  signedAt?: number;
  /** Opened from the review queue. */
  review: boolean;
  /** By the path with which story files refer to the asset. */
  assets: Record<string, CloudDraftAssetEntry>;
}

export interface LocalizeRequest {
  projectRoot: string;
  /** When absent, all files that are not yet downloaded. */
  onlyPaths?: string[];
  requestId?: string;
}

export interface LocalizeResult {
  assets: Record<string, Pick<CloudDraftAssetEntry, 'downloadUrl' | 'downloaded'>>;
  failures: { path: string; error: string }[];
}

export interface TemplatePrepareRequest {
  projectRoot: string;
  /** The story files' texts by path. */
  entries: Record<string, string>;
  relativePaths: string[];
  /** Converted files that are uploaded in place of the project's own, by their path in the template. */
  sources?: Record<string, string>;
}

export interface PreparedTemplateAsset {
  relativePath: string;
  sha256: string;
  size: number;
  contentType: string;
}

export interface PreparedTemplate {
  taskId: string;
  assets: PreparedTemplateAsset[];
}

export interface TemplateUploadRequest {
  taskId: string;
  sha256: string;
  uploadUrl: string;
}

export interface TemplateUploadProgress {
  taskId: string;
  sha256: string;
  attempt: number;
  completedBytes: number;
  totalBytes: number;
}
