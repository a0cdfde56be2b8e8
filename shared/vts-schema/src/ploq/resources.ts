import { z } from 'zod';
import { isPlainObject } from '../normalizers/schemaSalvage.ts';

/** The kinds of assets. The pool may have a folder tree for each. */
export const PloqAssetKindSchema = z.enum(['images', 'videos', 'audios', 'effects', 'lottie', 'pag', 'animation']);
export type PloqAssetKind = z.infer<typeof PloqAssetKindSchema>;

const PloqAssetEntrySchema = z
  .object({
    /** The id by which other records refer to the asset; often a project-relative path. */
    id: z.string(),
    name: z.string(),
    ossKey: z.string().optional(),
    /** A full address, or a project-local reference. */
    url: z.string().optional(),
    note: z.string().optional(),
    createdAt: z.number().optional(),
  })
  .refine((entry) => Boolean(entry.ossKey?.trim() || entry.url?.trim()), {
    error: 'PloqAssetEntry 必须至少填 ossKey 或 url 中的一个',
  });
export type PloqAssetEntry = z.infer<typeof PloqAssetEntrySchema>;

const PloqAssetFolderSchema = z.object({
  id: z.string(),
  name: z.string(),
  get children(): z.ZodArray<typeof PloqAssetFolderSchema> {
    return z.array(PloqAssetFolderSchema);
  },
  assets: z.array(PloqAssetEntrySchema),
});
export type PloqAssetFolder = z.infer<typeof PloqAssetFolderSchema>;

/** The work's asset pool. Kinds that a newer version added are kept as they are. */
export const PloqResourcesSchema = z.looseObject({
  images: PloqAssetFolderSchema,
  videos: PloqAssetFolderSchema,
  audios: PloqAssetFolderSchema,
  effects: PloqAssetFolderSchema.optional(),
  lottie: PloqAssetFolderSchema.optional(),
  pag: PloqAssetFolderSchema.optional(),
  animation: PloqAssetFolderSchema.optional(),
});
export type PloqResources = z.infer<typeof PloqResourcesSchema>;

export function createEmptyPloqResources(): PloqResources {
  return {
    images: emptyRoot('Images'),
    videos: emptyRoot('Videos'),
    audios: emptyRoot('Audios'),
    effects: emptyRoot('Effects'),
  };
}

function emptyRoot(name: string): PloqAssetFolder {
  return { id: `folder-root-${name.toLowerCase()}`, name, children: [], assets: [] };
}

/** The prefix of references to files in the project folder. The file's path follows. */
export const GAME_ASSET_PREFIX = 'game-asset://local/';

/** Matches names of fields that hold an asset reference. */
export const ASSET_REFERENCE = /(?:assetid|optionbackgroundimage|optionborderimage|optionclicksound)$/i;

/** Turns a project-relative path into an address that the page can load, or into an empty text if it can't. */
export type LocalPathResolver = (relativePath: string) => string;

let localPathResolver: LocalPathResolver | undefined;

export function setLocalPathResolver(resolver?: LocalPathResolver): void {
  localPathResolver = resolver;
}

export function resolveLocalPath(relativePath: string): string {
  const path = relativePath.trim();
  return path && localPathResolver ? localPathResolver(path) : '';
}

export function logicalAssetPath(reference: string): string {
  return reference.startsWith(GAME_ASSET_PREFIX) ? reference.slice(GAME_ASSET_PREFIX.length) : reference;
}

/** The address of an asset in the pool. Without a resolver, project-local references are returned unchanged. */
export function poolEntryUrl(url: string, ossKey: string): string {
  if (localPathResolver && url.startsWith(GAME_ASSET_PREFIX)) return resolveLocalPath(logicalAssetPath(url));
  return url || ossKey;
}

/** Searches the folder's own assets first, then its subfolders, depth first. */
export function findAssetById(folder: PloqAssetFolder, assetId: string): PloqAssetEntry | undefined {
  const own = folder.assets.find((entry) => entry.id === assetId);
  if (own) return own;
  // Trees of kinds that only a newer version knows aren't validated, so `children` may be missing.
  for (const child of folder.children ?? []) {
    const found = findAssetById(child, assetId);
    if (found) return found;
  }
  return undefined;
}

export function findAssetInAnyTree(resources: PloqResources | undefined, assetId: string): PloqAssetEntry | undefined {
  if (!resources || !assetId) return undefined;
  for (const root of Object.values(resources)) {
    const found = isAssetTree(root) ? findAssetById(root, assetId) : undefined;
    if (found) return found;
  }
  return undefined;
}

function isAssetTree(value: unknown): value is PloqAssetFolder {
  return isPlainObject(value) && Array.isArray(value.assets);
}
