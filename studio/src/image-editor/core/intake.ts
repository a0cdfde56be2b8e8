/** Adds pictures as layers: dropped files, chosen files and assets of the work. */
import { logicalAssetPath } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { type TextValues, translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { mediaUrl } from '#studio/state/export/mediaBindings.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { loadBlobImage } from '#studio/state/images/pictures.ts';
import { readImageBlob } from '#studio/state/images/projectImages.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { createSticker } from '../layers/records.ts';
import { importPsd, isPsdFile } from '../psd/importing.ts';
import { setActiveTab } from './commands.ts';
import { inPendingCrop } from './cropping.ts';
import { isStableImageEditorAssetUrl } from './document.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { appendStickerLayers } from './layerEdits.ts';
import { asRaster, isVectorPicture } from './render.ts';

const MIB = 1024 * 1024;
/**
 * Both limits apply to the bytes of the file, not to its pixels.
 */
const MAX_PSD_MIB = 100;
const MAX_IMAGE_MIB = 10;
const ERROR_SHOWN_MS = 4000;

const inMib = (bytes: number) => (bytes / MIB).toFixed(1);
const text = (key: string, fallback: string, values?: TextValues) =>
  translate(`canvas.image_node.sticker_panel.${key}`, fallback, values);

/**
 * Shows an error in the layers tab's state for a few seconds. The timer clears it only if the same
 * text is still there, so a different, newer error is not wiped early.
 */
function refuse(editor: ImageEditor, stickerError: string): void {
  setActiveTab(editor, 'layers');
  editor.set({ stickerError });
  setTimeout(() => editor.state.stickerError === stickerError && editor.set({ stickerError: '' }), ERROR_SHOWN_MS);
}

/** Checks a file's size, and shows an error if it is too large. */
function isTooLarge(editor: ImageEditor, size: number, mostMib: number): boolean {
  // A file of exactly the limit is accepted.
  if (size <= mostMib * MIB) return false;
  const values = { size: inMib(size), most: mostMib };
  refuse(editor, text('too_large', '文件过大（{size}MB），最大支持 {most}MB', values));
  return true;
}

/**
 * Takes a PSD apart into layers or adds any other picture as one layer. The PSD test comes first
 * because it decides the size limit, the type check and the wording of a failure.
 */
export async function handleStickerFile(editor: ImageEditor, file: File): Promise<void> {
  const isPsd = isPsdFile(file);
  if (isTooLarge(editor, file.size, isPsd ? MAX_PSD_MIB : MAX_IMAGE_MIB)) return;
  if (!isPsd && !file.type.startsWith('image/')) {
    return refuse(editor, text('unsupported', '不支持的文件类型，请上传 PNG / JPG / WebP / SVG / PSD'));
  }
  try {
    const busyText = text('parsing_psd', '正在解析 PSD（{size}MB）…', { size: inMib(file.size) });
    if (isPsd) await importPsd(editor, file, busyText);
    else await addPicture(editor, file);
  } catch (error) {
    const reason = errorText(error);
    refuse(
      editor,
      isPsd
        ? text('psd_not_parsed', 'PSD 解析失败：{reason}', { reason })
        : text('picture_not_loaded', '图片加载失败：{reason}', { reason }),
    );
  }
}

/** Adds a picture layer. `url` is given only for assets of the work. */
async function addPicture(editor: ImageEditor, blob: Blob, url?: string): Promise<void> {
  // The size is only needed for the aspect ratio: 1200 by 800 pixels gives 1.5.
  const { width, height } = await loadBlobImage(blob, text('not_a_picture', '无法识别的图片内容'));
  // An asset's own address can be stored in the layer. A file without one, and any vector picture,
  // is passed through `asRaster` and held by the editor instead.
  const isLasting = url !== undefined && !isVectorPicture(blob);
  const layer = createSticker(isLasting ? url : editor.hold(await asRaster(blob)), width / height);
  appendStickerLayers(editor, [inPendingCrop(editor.state, isLasting ? { ...layer, source: 'upload' } : layer)]);
}

/** Adds an asset of the work. `asset` is its path in the project. */
export async function handleAssetPicked(editor: ImageEditor, asset: string): Promise<void> {
  if (!asset) return;
  // The result may already be a stable address. Otherwise it is taken as a path and resolved
  // against the project of the edited picture.
  const resolved = mediaUrl(openDocument.current?.resources, 'images', logicalAssetPath(asset));
  const url = isStableImageEditorAssetUrl(resolved) ? resolved : projectAssetUrl(editor.file.projectRoot, resolved);
  try {
    await addPicture(editor, await readImageBlob(url), url);
  } catch (error) {
    // A failure appears as a notice and leaves `stickerError` as it is, unlike in
    // `handleStickerFile`.
    notify('error', text('asset_load_failed', '图片读取失败，无法作为图层添加'), { description: errorText(error) });
  }
}

/**
 * Picks a PSD through the desktop bridge, then hands it to `handleStickerFile`, so it takes the
 * same path as a dropped file.
 */
export async function handleImportPsd(editor: ImageEditor): Promise<void> {
  const bridge = globalThis.vantoroDesktop?.project;
  try {
    // Outside the desktop app there is no bridge. The message thrown here reaches the user through
    // the `catch` below.
    if (!bridge) throw new Error(text('psd_native_only', '请在 Studio 桌面端中导入 PSD'));
    const path = await bridge.pickSingleFile({ title: text('pick_psd', '导入 PSD 分层文件'), extensions: ['psd'] });
    if (!path) return;
    const response = await fetch(toProjectFileUrl('', path));
    // The size is checked before the content is read.
    if (isTooLarge(editor, Number(response.headers.get('content-length')), MAX_PSD_MIB)) {
      // Drops the unread body. The `await` keeps a failing cancel inside this `try`.
      return await response.body?.cancel();
    }
    const bytes = await response.blob();
    if (!response.ok || bytes.size === 0) throw new Error(text('psd_read_failed', 'PSD 文件读取失败'));
    // The size is checked a second time there, against the real bytes. This matters when the
    // response has no `content-length`: `Number(null)` is 0, which passes the first check.
    await handleStickerFile(editor, new File([bytes], fileNameOf(path), { type: 'image/psd' }));
  } catch (error) {
    // The general message is used only if the error has no text of its own.
    notify('error', errorText(error) || text('psd_import_failed', 'PSD 导入失败'));
  }
}
