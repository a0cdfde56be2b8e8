/** Chooses the file name and the folder below "assets" for the download of a cloud asset. */
import { sanitizeItemName } from '#studio/platform/desktopBridge.ts';
import type { CloudDownloadItem } from '#studio/state/downloads/store.ts';
import {
  canvasSource,
  type CloudAssetItem,
  cloudDownloadPath,
  type CloudFolder,
  type CloudLibraryCategory,
  type CloudSource,
  listCloudAssets,
  listCloudCanvases,
} from './client.ts';

const EXTENSION_OF_MIME: Readonly<Record<string, string>> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'audio/mpeg': '.mp3',
  'audio/wav': '.wav',
  'audio/mp4': '.m4a',
};
const PREVIEW_SYNTH_EXT = { image: '.png', video: '.mp4', audio: '.mp3', animation: '.lottie' };
const TYPE_FOLDERS: Readonly<Record<string, string>> = { image: '图片', video: '视频', audio: '音频' };

const extFor = ({ mimeType = '', fileExt, name }: CloudAssetItem): string =>
  EXTENSION_OF_MIME[mimeType] || fileExt || (/\.[a-z\d]{1,8}$/i.exec(name)?.[0].toLowerCase() ?? '');

/** The asset's name with an extension, by which the preview chooses its viewer. */
export function previewRelPathFor({ name, type }: CloudAssetItem): string {
  const base = name.replace(/\.[a-z\d]+$/i, '');
  return type !== 'video' && base !== name ? name : base + (PREVIEW_SYNTH_EXT[type] ?? '.png');
}

/** Makes a folder name safe: a leading dot would hide the folder, and a path with ".." is refused. */
const sanitizePathSegment = (name: string): string =>
  sanitizeItemName(name)
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+/, '') || '未命名';

const folderOf = (...names: string[]) => names.map(sanitizePathSegment).join('/');

/** `folderNames` are the folders from the key's top level down to the canvas. */
export const canvasItemDest = (keyName: string, folderNames: string[], canvasName: string, item: CloudAssetItem) =>
  folderOf(keyName, '画布素材', ...folderNames, canvasName, TYPE_FOLDERS[item.type] ?? '其他');

export function libraryDestFolder(
  keyName: string,
  libraryName: string,
  categories: readonly CloudLibraryCategory[],
  item: CloudAssetItem,
): string {
  const category = categories.find(({ id }) => id === item.categoryId);
  return folderOf(keyName, libraryName, ...(category ? [category.name] : []));
}

/** `label` is the asset's name, perhaps with a suffix that tells it from others of that name. */
export function buildDownloadItem(
  source: CloudSource,
  item: CloudAssetItem,
  { label = item.name, destFolder, projectRoot }: { label?: string; destFolder: string; projectRoot: string },
): CloudDownloadItem {
  const { id, name, ossKey } = item;
  const ext = extFor(item);
  const stem = ext && name.toLowerCase().endsWith(ext.toLowerCase()) ? name.slice(0, -ext.length) : name;
  const baseName = stem + label.slice(name.length);
  const downloadPath = cloudDownloadPath(source, id);
  return {
    keyId: source.keyId,
    downloadPath,
    baseName,
    destFolder,
    ext,
    label,
    projectRoot,
    ...(ossKey && { ossKey }),
  };
}

/** Collects all assets below a folder, breadth first, regardless of the tree's filter. */
export async function collectFolderDownloadItems(
  key: { id: string; name: string },
  folders: readonly CloudFolder[],
  start: { id: string; names: string[] },
  projectRoot: string,
): Promise<CloudDownloadItem[]> {
  const found: CloudDownloadItem[] = [];
  const walk = new Map([[start.id, start.names]]);
  for (const [folderId, names] of walk) {
    for (const { id, name, parentId } of folders) if (parentId === folderId) walk.set(id, [...names, name]);
    // Follows each cursor once, or the loop would never end if the service repeats one.
    const cursors = new Set<string | null>([null]);
    for (const cursor of cursors) {
      const { canvases, nextCursor } = await listCloudCanvases(key.id, folderId, cursor);
      cursors.add(nextCursor || null);
      for (const canvas of canvases) {
        const source = canvasSource(key.id, canvas.id);
        for (const item of (await listCloudAssets(source)).items) {
          const destFolder = canvasItemDest(key.name, names, canvas.name, item);
          found.push(buildDownloadItem(source, item, { destFolder, projectRoot }));
        }
      }
    }
  }
  return found;
}
