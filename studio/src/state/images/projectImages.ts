/** Stores pictures as files of the project. */
import { translate } from '#studio/i18n/language.tsx';
import { blobToBase64 } from '#studio/platform/base64.ts';
import { sanitizeItemName } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { digestHex } from '../files/assetFiles.ts';
import { createStudioFsBridge } from '../operations/projectFiles.ts';
import { toProjectFileUrl } from '../saving/projectFileUrl.ts';
import { uprightPicture } from './pictures.ts';

const EDITED_IMAGES = 'assets/images/edited';
const EXT_BY_MIME: Readonly<Record<string, string>> = { 'image/jpeg': '.jpg', 'image/webp': '.webp' };
const MAX_EQUAL_NAMES = 1000;

export interface PersistedImageAsset {
  relativePath: string;
  displayUrl: string;
}

/** Stores a picture under a name that is made from its content, so that the same picture gets the same file. */
export async function persistImageBlob(
  blob: Blob,
  { projectRoot, namePrefix = '' }: { projectRoot: string; namePrefix?: string | undefined },
): Promise<PersistedImageAsset> {
  const bytes = await bytesOf(blob);
  const prefix = namePrefix.replace(/[^\w-]/g, '').slice(0, 24) || 'edit';
  const stem = `${EDITED_IMAGES}/${prefix}-${(await digestHex(bytes)).slice(0, 16)}`;
  return assetAt(projectRoot, await storePicture(projectRoot, stem + extensionOf(blob), bytes));
}

/** Stores a picture and returns its path. Never replaces another picture, which the author may have edited. */
export async function storePicture(projectRoot: string, path: string, bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const files = createStudioFsBridge(projectRoot);
  for (let number = 1; ; number++) {
    const place = number > 1 ? path.replace(/\.\w+$/, `-${number}$&`) : path;
    const present = await files.readBinaryFileIfExists(place);
    if (present && !areEqual(present, bytes)) continue;
    if (!present) await files.writeBinaryFile(place, bytes);
    return place;
  }
}

const areEqual = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length === b.length && a.every((byte, index) => byte === b[index]);

export interface LayerPlace {
  projectRoot: string;
  /** File name of the picture that was separated. */
  sourceName: string;
  /** Uses an existing file if its bytes are the same, since an earlier run may have stored the layer. */
  reuseEqual?: boolean;
}

/** One queue per folder. Two layers at the same time would find the same name free. */
const inFolderOrder = createQueues();

/** Stores a layer in the folder of its picture's layers, under the picture's name and the next free number. */
export async function persistLayerImageBlob(blob: Blob, place: LayerPlace): Promise<PersistedImageAsset> {
  const { projectRoot, sourceName, reuseEqual } = place;
  const bytes = await bytesOf(blob);
  const files = createStudioFsBridge(projectRoot);
  const directory = aiLayerAssetDirectory(sourceName);
  const base = cleanAssetBaseName(sourceName) || '图层';
  return inFolderOrder(`${projectRoot}/${directory}`, async () => {
    const tree = await files.readTree(directory);
    // Names are compared in lower case, since some disks ignore letter case.
    const present = new Map(tree?.isDir ? tree.children.map((file) => [file.name.toLowerCase(), file]) : []);
    for (let attempt = 0; attempt < MAX_EQUAL_NAMES; attempt++) {
      const name = `${base}${attempt > 0 ? `-${attempt}` : ''}${extensionOf(blob)}`;
      const path = `${directory}/${name}`;
      const file = present.get(name.toLowerCase());
      if (!file) await files.writeBinaryFile(path, bytes);
      else if (!reuseEqual || file.isDir || file.size !== bytes.length) continue;
      else if (!areEqual((await files.readBinaryFileIfExists(path)) ?? new Uint8Array(), bytes)) continue;
      return assetAt(projectRoot, path);
    }
    throw new Error(translate('canvas.image_node.files.names_taken', '图层文件名冲突过多，无法自动编号'));
  });
}

export const aiLayerAssetDirectory = (sourceName: string): string =>
  `${EDITED_IMAGES}/${cleanAssetBaseName(sourceName) || '图层任务'}-分层`;

const cleanAssetBaseName = (name: string): string =>
  sanitizeItemName(name.replace(/\.[a-z0-9]+$/i, ''))
    // Paths in a project must not contain two dots in a row.
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+/, '')
    .slice(0, 40)
    // Shortening may cut an emoji in half, and such a half is no valid character.
    .replace(/[.\s\p{Surrogate}]+$/u, '');

async function bytesOf(blob: Blob): Promise<Uint8Array<ArrayBuffer>> {
  if (blob.size === 0) throw new Error(translate('canvas.image_node.files.empty', '图片内容为空，拒绝写入工程素材'));
  return new Uint8Array(await blob.arrayBuffer());
}

const extensionOf = ({ type }: Blob) => EXT_BY_MIME[type] ?? '.png';

const assetAt = (projectRoot: string, relativePath: string): PersistedImageAsset => ({
  relativePath,
  displayUrl: toProjectFileUrl(projectRoot, relativePath),
});

export async function readImageBlob(
  url: string,
  failure = (status: number) =>
    translate('canvas.image_node.files.not_read', '读取源图失败（HTTP {status}）', { status }),
  request: (url: string) => Promise<Response> = fetch,
): Promise<Blob> {
  const response = await request(url);
  if (!response.ok) throw new Error(failure(response.status));
  return response.blob();
}

export const isWebUrl = (url: string): boolean => /^https?:/i.test(url);

/** Reads an image as a data URL for the backend, which can't read this page's own addresses. */
export async function readImageAsDataUrl(url: string): Promise<string> {
  if (url.startsWith('data:')) return url;
  const blob = await uprightPicture(await readImageBlob(url));
  return `data:${blob.type};base64,${await blobToBase64(blob)}`;
}
