/** Tells media, sources and other files apart. Also holds helpers for a work's asset pool. */
import { createEmptyPloqResources, type PloqAssetFolder, type PloqResources } from '#schema';

// The asset pool

export type PoolKind = 'images' | 'audios' | 'videos' | 'effects';

const POOL_SUFFIXES: Record<PoolKind, string[]> = {
  images: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif'],
  audios: ['mp3', 'wav', 'aac', 'ogg', 'flac', 'm4a'],
  videos: ['mp4', 'webm', 'mov', 'mkv', 'm4v'],
  effects: ['pag', 'lottie'],
};
const POOL_KINDS = Object.keys(POOL_SUFFIXES) as PoolKind[];
const MAX_STEM_LENGTH = 24;

/** Returns the suffix in lower case with its dot; empty if there is none. */
export function suffixOf(fileName: string): string {
  return /\.[^./]*$/.exec(fileName)?.[0].toLowerCase() ?? '';
}

const poolKindOf = (path: string) => POOL_KINDS.find((kind) => POOL_SUFFIXES[kind].includes(suffixOf(path).slice(1)));

export const isProjectAssetFile = (path: string): boolean => poolKindOf(path) !== undefined;

export const classifyProjectAssetKind = (fileName: string): PoolKind => poolKindOf(fileName) ?? 'effects';

/** Returns a short ASCII form of a file's name, without its suffix. */
export function stemOf(fileName: string): string {
  const name = fileName.slice(fileName.lastIndexOf('/') + 1);
  const stem = name.lastIndexOf('.') > 0 ? name.slice(0, name.lastIndexOf('.')) : name;
  return stem.replace(/[^A-Za-z0-9_-]/g, '').slice(0, MAX_STEM_LENGTH) || 'asset';
}

/** Returns the content hash and suffix from an asset's id; null if the asset isn't named after its content. */
export function projectAssetContentKey(assetId: string): string | null {
  return /^assets\/ext\/.+-([0-9a-f]{16}\.[a-z0-9]+)$/.exec(assetId)?.[1] ?? null;
}

/** Returns the pool's tree for a kind; adds it to the pool if missing. */
export function kindRoot(resources: PloqResources, kind: PoolKind): PloqAssetFolder {
  const root = resources[kind] ?? createEmptyPloqResources()[kind]!;
  resources[kind] = root;
  return root;
}

export async function digestHex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** Hashes a value's compact JSON text, so the order of its keys matters. */
export const jsonDigest = (value: unknown): Promise<string> =>
  digestHex(new TextEncoder().encode(JSON.stringify(value)));

// Source folders of runtime extensions

const RUNTIME_SOURCE_TEXT_RE = /\.(?:[cm]?[jt]sx?|vue|json|md|txt|css|scss|html|ya?ml|map)$/i;
/** Backups and temporary files of editors and merge tools. */
const EXTENSION_ENTRY_DEBRIS_RE = /(?:\.bak(?:[-_.][^\\/]*)?|\.orig|\.old|\.swp|\.tmp|\.rej|~)$/i;

export const isRuntimeSourceTextFile = (path: string): boolean => RUNTIME_SOURCE_TEXT_RE.test(path);

export const isIgnoredExtensionEntry = (name: string): boolean =>
  name.startsWith('.') || EXTENSION_ENTRY_DEBRIS_RE.test(name) || /^#.*#$/s.test(name);

/** Whether a path leads into the dependencies, which lie at the top of an extension's folder only. */
export const isRuntimeDependencyDir = (path: string): boolean => /^(?:node_modules|vendor)(?:\/|$)/.test(path);

/** Whether the extension runs in the player, and not only in the editor. */
export const hasRuntimeManifest = (manifest: object): boolean => 'runtime' in manifest;
