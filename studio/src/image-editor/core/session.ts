/** Opens, saves and closes an editor together with its files. */
import { notify } from '#studio/components/notice.tsx';
import { blobToBase64 } from '#studio/platform/base64.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { digestHex } from '#studio/state/files/assetFiles.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { isAnimatedPicture, loadCanvasImage } from '#studio/state/images/pictures.ts';
import { persistImageBlob } from '#studio/state/images/projectImages.ts';
import { clearProjectThumbnailMemory } from '#studio/state/media/thumbnails.ts';
import type { LeavingRequest } from '#studio/state/saving/lastWrites.ts';
import { markProjectFileRewritten } from '#studio/state/saving/projectFileUrl.ts';
import { DEFAULT_CROP_RECT } from '../layers/crop.ts';
import { askAuthor } from './commands.ts';
import { imageLoadError } from './cropping.ts';
import { editOf, type ImageEditorDocument } from './document.ts';
import { DocumentController } from './DocumentController.ts';
import { DocumentFolder } from './documentFolder.ts';
import { ImageEditor, type ImageFile } from './ImageEditor.ts';
import { keepPixelPreview } from './pixelPreview.ts';
import { isUnchanged, renderEdit } from './render.ts';
import { createEditorState, hasWorkToLose, isLocked, NOTHING_BEING_DRAWN, TAB_KEYS, UNTOUCHED } from './state.ts';
import { editorText } from './texts.ts';

const LAST_TAB_PREFIX = 'kestrion.image-editor.lastTab.';

export interface EditorSession {
  editor: ImageEditor;
  layerDocument: DocumentController;
  /** The digest of the picture's file when the editor opened. Undefined if the file couldn't be read. */
  openedDigest: Promise<string | undefined>;
  /** Asks the host to close this editor and preview the picture at `shownNext`, or else the one that was open. */
  onClose: (shownNext?: string) => void;
}

/** Opens an editor. Rejects if the picture can't be loaded. If only its layers can't be read, a notice says so. */
export async function openSession(file: ImageFile, onClose: EditorSession['onClose']): Promise<EditorSession> {
  const url = projectAssetUrl(file.projectRoot, file.relativePath);
  const folder = new DocumentFolder(file);
  const [{ width, height }, restored] = await Promise.all([
    loadCanvasImage(url, imageLoadError()),
    loadLayers(folder).catch((error: unknown) => {
      reportFailedLoad(error);
      folder.hasUnreadLayers = true;
      return null;
    }),
  ]);

  const tabKey = LAST_TAB_PREFIX + file.relativePath;
  let lastTab = TAB_KEYS.find((tab) => tab === readStoredText(tabKey)) ?? 'crop';
  const edit = restored ? { ...UNTOUCHED, ...editOf(restored) } : UNTOUCHED;
  const editor = new ImageEditor(
    file,
    createEditorState({ url, width, height, frame: DEFAULT_CROP_RECT }, edit, lastTab),
  );
  editor.subscribe(() => {
    if (editor.state.activeTab !== lastTab) storeText(tabKey, (lastTab = editor.state.activeTab));
  });
  keepPixelPreview(editor);
  // Caches the file now, since it may be deleted during the edit. An error is reported when the content is needed.
  const openedDigest = editor
    .fetchImageAsBlob(url)
    .then(digestOf)
    .catch(() => undefined);
  return { editor, layerDocument: new DocumentController(editor, folder, restored), openedDigest, onClose };
}

async function loadLayers(folder: DocumentFolder): Promise<ImageEditorDocument | null> {
  const layers = await folder.load();
  if (!layers || !(await folder.isPictureReplaced())) return layers;
  const question =
    '这里的图片已不是添加图层时的那一张。仍要把那些图层放上来吗？取消后图层会移到作品文件夹的 .HV/originals 中。';
  const isWanted = await askAuthor('layers_of_another', question);
  // Saving stores the digest of the present picture, so the question isn't asked again.
  await (isWanted ? folder.save(layers) : folder.setAside());
  return isWanted ? layers : null;
}

const digestOf = async (picture: Blob) => digestHex(new Uint8Array(await picture.arrayBuffer()));

export const reportFailedLoad = (error: unknown): undefined =>
  void notify('error', errorText(error) || editorText('document_unreadable', '图层文档读取失败'));

export function endSession({ editor, layerDocument }: EditorSession): Promise<void> {
  editor.dispose();
  return layerDocument.close();
}

/** Closes the editor, after a question if there are unsaved changes. Returns false if the editor stays open. */
export async function safeClose({ editor, onClose }: EditorSession, request?: LeavingRequest): Promise<boolean> {
  if (editor.state.isBaking) return false;
  const question = '有未保存的修改，确定要关闭吗？';
  if (hasWorkToLose(editor.state) && !(await askAuthor('unsaved_close_confirm', question, request))) return false;
  if (!editor.signal.aborted) onClose();
  return true;
}

/** Saves the edit over the picture's file. The layers are then part of the picture, so their document is deleted. */
export const overwriteImage = (session: EditorSession): Promise<void> =>
  save(session, ['save_failed', '保存失败，请重试'], async () => {
    const { editor, layerDocument } = session;
    if (isUnchanged(editor.state)) return editor.file.relativePath;
    if (!(await mayLoseAnimation(editor))) return undefined;
    const picture = await renderEdit(editor);
    const [content, digest] = [await blobToBase64(picture), await digestOf(picture)];
    const opened = await session.openedDigest;
    // The path is read only now, since the picture may have been renamed during the rendering.
    const { projectRoot, relativePath } = editor.file;
    // The path is joined here, since `joinProjectRelativePath` refuses a name such as "wait...png".
    await layerDocument.mergeInto(digest, () =>
      getProjectBridge().writeBinaryFile(`${projectRoot}/${relativePath}`, content, projectRoot, opened),
    );
    clearProjectThumbnailMemory(projectRoot);
    markProjectFileRewritten(projectRoot, relativePath);
    notify('success', editorText('overwritten', '已覆盖保存：{path}', { path: relativePath }));
    return relativePath;
  });

/** Asks before an animated picture is overwritten, since only its first frame is saved. */
async function mayLoseAnimation(editor: ImageEditor): Promise<boolean> {
  // If the file can't be read, there is no animation to lose.
  const isAnimated = await editor.fetchImageAsBlob(editor.state.opened.url).then(isAnimatedPicture, () => false);
  return !isAnimated || askAuthor('animation_overwrite_confirm', '这是一张动图，覆盖后只保留第一帧。是否继续？');
}

export const saveAsNewAsset = (session: EditorSession): Promise<void> =>
  save(session, ['create_node_failed', '保存为新素材失败，请重试'], async () => {
    const { projectRoot, relativePath } = session.editor.file;
    const namePrefix = fileNameOf(relativePath).replace(/\.[^.]+$/, '');
    const { relativePath: path } = await persistImageBlob(await renderEdit(session.editor), {
      projectRoot,
      namePrefix,
    });
    notify('success', editorText('saved_as_asset', '已另存为新素材：{path}', { path }));
    return path;
  });

/** Runs `write`, which returns the path of the saved picture, and closes the editor. Without a path it stays open. */
async function save(
  { editor, onClose }: EditorSession,
  [key, failure]: [string, string],
  write: () => Promise<string | undefined>,
) {
  if (isLocked(editor.state)) return;
  editor.set({ isBaking: true, ...NOTHING_BEING_DRAWN });
  try {
    const saved = await write();
    if (saved && !editor.signal.aborted) onClose(saved);
  } catch (error) {
    const reason = editor.signal.aborted ? '' : errorText(error);
    notify('error', reason || editorText(key, failure));
  } finally {
    editor.set({ isBaking: false });
  }
}
