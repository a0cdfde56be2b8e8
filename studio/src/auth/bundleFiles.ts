/** What everybody shares who reads or writes the files of a work, in its folder or in a bundle. */
import { healVoiceLayerSnapshot } from '#core';
import {
  isPloqSnapshotRelPath,
  normalizePloqRelPath,
  type PloqChapter,
  type PloqLoadError,
  type PloqLoadWarning,
  type PloqSnapshot,
} from '#schema';
import { notify } from '../components/notice.tsx';
import type { VantoroDesktop } from '../desktopBridge.ts';

export { blobToBase64 } from './base64.ts';
export {
  MINIMAL_MARKDOWN_PATH as MARKDOWN_PATH,
  MINIMAL_RESOURCES_PATH as RESOURCES_PATH,
  MINIMAL_VARIABLES_PATH as VARIABLES_PATH,
  normalizePloqRelPath,
  PLOQ_LIVE_ROOT_FILES,
  sha256Hex as studioSha256Hex,
} from '#schema';

export type ProjectBridge = VantoroDesktop['project'];

export function isDesktopRuntime(): boolean {
  return Boolean(globalThis.vantoroDesktop?.apiRequest);
}

export function getProjectBridge(): ProjectBridge {
  const bridge = globalThis.vantoroDesktop?.project;
  if (!bridge) throw new Error('桌面端本地文件系统桥不可用（仅桌面端支持本地作品文件夹）');
  return bridge;
}

// Writing story files

export interface ExportEntry {
  json: string;
  checksum: string;
}

/**
 * Texts already written, by the part of the snapshot they came from. An edit replaces the parts that it changes, so a save
 * writes and hashes those alone.
 */
export const jsonExportCache = new WeakMap<object, ExportEntry>();
export const chapterExportCache = new WeakMap<PloqChapter, ExportEntry & { path: string }>();

const MAX_SLUG_LENGTH = 40;

export function buildChapterPath({ index, label }: { index?: number; label?: string }): string {
  const number = String((index ?? 0) + 1).padStart(2, '0');
  const fallback = `chapter-${number}`;
  const slug = (label || fallback)
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_SLUG_LENGTH);
  return `chapters/${number}-${slug || fallback}.json`;
}

export function downloadBlob(blob: Blob, fileName: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(blob);
  link.download = fileName;
  document.body.append(link);
  link.click();
  link.remove();
  URL.revokeObjectURL(link.href);
}

// Reading bundles

export function zipEntryName(name: string): string {
  return name.replace(/^\/+/, '').replaceAll('\\', '/');
}

/** The project's system folder never comes from a bundle. */
export function shouldSkipImportedSidecar(path: string): boolean {
  return pathOnDisk(path).split('/')[0] === '.hv';
}

/** Whether a bundle's media file would land on a story file of the project. */
export function wouldReplaceStoryFile(path: string): boolean {
  return isPloqSnapshotRelPath(pathOnDisk(path));
}

/** Some systems take "Main.json", "main.json." and "main.json::$DATA" for the same file. */
function pathOnDisk(path: string): string {
  const parts = normalizePloqRelPath(path).toLowerCase().split('/');
  return parts.map((part) => part.replace(/:.*$/, '').replace(/[. ]+$/, '') || '_').join('/');
}

export const notifyPloqLoadWarning = (warning: PloqLoadWarning): void =>
  void notify('warning', warning.message, { duration: 10_000 });

export const schemaErrorToDetails = (error: PloqLoadError) => error.toDetails();

export const healInteractionLayerBindings = (snapshot: PloqSnapshot): PloqSnapshot => healVoiceLayerSnapshot(snapshot);

// Bundles of the sibling canvas product

export const KESTRIN_KIND = 'kestrin-interactive-play-snapshot';
export const DEFAULT_SCENE_DURATION_SECONDS = 5;
export const STUDIO_BIBLE_CATEGORIES = ['character', 'world', 'setting', 'prop', 'relationship'] as const;
export type BibleCategory = (typeof STUDIO_BIBLE_CATEGORIES)[number];
const BIBLE_CATEGORY_ALIASES = new Map<string, BibleCategory>([
  ['location', 'setting'],
  ['faction', 'world'],
]);

export function isKestrinPloqBundle(texts: ReadonlyMap<string, string>): boolean {
  try {
    const main = JSON.parse(texts.get('main.json') ?? '') as { meta?: { kind?: unknown } } | null;
    return main?.meta?.kind === KESTRIN_KIND;
  } catch {
    return false;
  }
}

export function normalizeBibleCategory(category: unknown): BibleCategory {
  const name = typeof category === 'string' ? category.trim().toLowerCase() : '';
  return STUDIO_BIBLE_CATEGORIES.find((known) => known === name) ?? BIBLE_CATEGORY_ALIASES.get(name) ?? 'world';
}

// A bundle's media in a plain browser, where there is no folder to read them from

export const SIDECAR_CHANGED_EVENT = 'vantoro-browser-ploq-sidecars-changed';
/** Addresses that live as long as the page, by path in the bundle. */
export const sidecarUrls = new Map<string, string>();

export const sidecarKey = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

export const canCreateObjectUrl = (): boolean => typeof URL.createObjectURL === 'function';

export function resolveBrowserPloqSidecar(path: string): string {
  return sidecarUrls.get(sidecarKey(path.trim())) ?? '';
}

export function revokeAll(): void {
  for (const url of sidecarUrls.values()) URL.revokeObjectURL(url);
  sidecarUrls.clear();
}

export function clearBrowserPloqSidecars(): void {
  revokeAll();
  notifySidecarsChanged();
}

export function notifySidecarsChanged(): void {
  globalThis.window?.dispatchEvent(new Event(SIDECAR_CHANGED_EVENT));
}

export function subscribeBrowserPloqSidecars(listener: () => void): () => void {
  globalThis.window?.addEventListener(SIDECAR_CHANGED_EVENT, listener);
  return () => globalThis.window?.removeEventListener(SIDECAR_CHANGED_EVENT, listener);
}

// Addresses of local files

/** "#" and "?" are ordinary characters in a file name, but would end an address's path. */
export function encodeLocalUrlPath(path: string): string {
  return encodeURI(path).replaceAll('#', '%23').replaceAll('?', '%3F');
}

export const decodeLocalUrlPath = (path: string): string => decodeURIComponent(path);
