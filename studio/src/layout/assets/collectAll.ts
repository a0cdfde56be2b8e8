import type { PloqAssetEntry, PloqAssetFolder } from '#schema';

export interface FolderEntry {
  asset: PloqAssetEntry;
  /** The names of the folders above the asset, joined by "/", without the root's. */
  folderPath: string;
}

export const collectAll = (folder: PloqAssetFolder, folderPath = ''): FolderEntry[] => [
  ...folder.assets.map((asset) => ({ asset, folderPath })),
  ...folder.children.flatMap((child) => collectAll(child, folderPath ? `${folderPath}/${child.name}` : child.name)),
];
