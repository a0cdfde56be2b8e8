/** Saves the layers of an open editor in its layer document, and loads changes from the disk. */
import { notify } from '#studio/components/notice.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { persistImageBlob, readImageBlob } from '#studio/state/images/projectImages.ts';
import { reframed } from '../layers/reframe.ts';
import { patchLayer, type StickerLayer } from '../layers/records.ts';
import {
  contentOf,
  type DocumentContent,
  editOf,
  type ImageEditorDocument,
  isStableImageEditorAssetUrl,
} from './document.ts';
import type { DocumentFolder } from './documentFolder.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { editOnOpened, frameOf, hasUnsavedChanges, isCropped, openedFrameOf } from './state.ts';
import { editorText } from './texts.ts';

const QUIET_MS = 800;
const NO_DOCUMENT = 'null';

export class DocumentController {
  readonly #editor: ImageEditor;
  #folder: DocumentFolder;
  /** The folders of the picture's earlier paths, kept until the editor closes, since layers still use their files. */
  readonly #formerFolders: DocumentFolder[] = [];
  /** The revision that was last read or used for a write. */
  #known: Pick<ImageEditorDocument, 'revision' | 'changeId'>;
  /** The content last read or written, as text. Empty after a failed write, so that the next flush tries again. */
  #signature: string;
  /** Set after a conflict, or after a save over the picture. The document gets no further edits then. */
  #isStopped = false;
  #hasRemovedManifest = false;
  #timer: number | undefined;
  /** Uploads by layer id. Each layer is tried once. */
  readonly #uploads = new Map<string, Promise<void>>();

  constructor(editor: ImageEditor, folder: DocumentFolder, restored: ImageEditorDocument | null) {
    this.#editor = editor;
    this.#folder = folder;
    this.#known = restored ?? { revision: 0, changeId: '' };
    this.#signature = this.#currentSignature();

    let seen = editor.state.edit;
    editor.subscribe(() => {
      if (editor.state.edit === seen) return;
      seen = editor.state.edit;
      for (const layer of seen.stickerLayers) {
        if (!isStableImageEditorAssetUrl(layer.src) && !this.#uploads.has(layer.id))
          this.#uploads.set(layer.id, this.#upload(layer));
      }
      clearTimeout(this.#timer);
      this.#timer = window.setTimeout(() => void this.flush().catch(reportFailedWrite), QUIET_MS);
    });
  }

  /** The layers as placed on the picture's file, which isn't cropped or turned yet. */
  get #content(): DocumentContent | null {
    const { state } = this.#editor;
    // After a crop, the layers cover only part of the file's picture, so the background is stored as visible.
    return contentOf({ ...editOnOpened(state), bgHidden: state.edit.bgHidden && !isCropped(state) });
  }

  #currentSignature(): string {
    return JSON.stringify(this.#content);
  }

  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    const signature = this.#currentSignature();
    if (this.#isStopped || signature === this.#signature) return;
    const content = this.#content;
    this.#signature = signature;
    this.#hasRemovedManifest = !content;
    if (content) this.#known = { revision: this.#known.revision + 1, changeId: crypto.randomUUID() };
    try {
      if (content) await this.#folder.save({ ...content, ...this.#known, updatedAt: Date.now() });
      else await this.#folder.remove('manifest');
    } catch (error) {
      if (this.#signature === signature) this.#signature = '';
      throw error;
    }
  }

  /** Writes all changes, after waiting for layers that are still being copied into the project. */
  async settle(): Promise<void> {
    await Promise.all(this.#uploads.values());
    await this.flush();
  }

  /** Moves the document with its renamed picture. The old manifest is deleted only after the new one is written. */
  async moveTo(folder: DocumentFolder): Promise<void> {
    const former = this.#folder;
    this.#folder = folder;
    // Without a document there is nothing to move. An unreadable manifest stays where it is.
    if (this.#isStopped || this.#signature === NO_DOCUMENT) return;
    this.#signature = '';
    await this.flush();
    await former.remove('manifest');
    this.#formerFolders.push(former);
  }

  /** Runs `write`, which saves the merged picture with this `digest`, and then deletes the layer document. */
  async mergeInto(digest: string, write: () => Promise<void>): Promise<void> {
    clearTimeout(this.#timer);
    // After a conflict, the stored layers are somebody else's and stay.
    const isOurs = !this.#isStopped;
    if (isOurs) await this.#folder.noteMerge(digest);
    await write();
    this.#isStopped = true;
    this.#hasRemovedManifest = false;
    if (isOurs) await this.#folder.remove('folder').catch(reportFailedWrite);
  }

  /** Writes the last changes of a closing editor, and deletes files that aren't needed any more. */
  async close(): Promise<void> {
    const written = this.flush();
    await Promise.all([written, this.#hasRemovedManifest && this.#folder.removeLeftovers()])
      .then(() => Promise.all(this.#formerFolders.map((folder) => folder.removeLeftovers())))
      .catch(reportFailedWrite);
  }

  /** Loads changes that others made on the disk. If they conflict with the author's, warns and stops saving edits. */
  async reload(): Promise<void> {
    const [known, signature] = [this.#known, this.#signature];
    const incoming = await this.#folder.load();
    if (this.#isStopped || known !== this.#known || signature !== this.#signature || !signature) return;
    const isChanged = this.#currentSignature() !== signature;

    if (!incoming) {
      if (signature === NO_DOCUMENT) return;
      if (isChanged || hasUnsavedChanges(this.#editor.state)) {
        return this.#stop('layer_doc_deleted', '协作者已删除图层工程，请关闭并重新打开编辑器后继续');
      }
      const stickerLayers = this.#editor.state.edit.stickerLayers.filter(({ source }) => source !== 'ai-layer');
      this.#editor.change({ stickerLayers, bgHidden: false });
      this.#known = { revision: 0, changeId: '' };
      this.#signature = NO_DOCUMENT;
    } else if (incoming.revision > known.revision && !isChanged) {
      const { state } = this.#editor;
      const kept = editOf(incoming);
      const { stickerLayers } = reframed({ ...state.edit, ...kept }, openedFrameOf(state), frameOf(state));
      this.#editor.change({ ...kept, stickerLayers });
      this.#folder.hasUnreadLayers = false;
      this.#known = incoming;
      this.#signature = this.#currentSignature();
    } else if (incoming.revision >= known.revision && incoming.changeId !== known.changeId) {
      this.#stop('concurrent_layer_edit', '检测到并发图层编辑，请关闭并重新打开编辑器后继续');
    }
  }

  #stop(key: string, warning: string): void {
    this.#isStopped = true;
    notify('warning', editorText(key, warning));
  }

  /** Copies a layer's picture from the page's memory into the project. If that fails, the layer counts as unsaved. */
  async #upload({ id, src }: StickerLayer): Promise<void> {
    try {
      const { projectRoot } = this.#editor.file;
      const { displayUrl } = await persistImageBlob(await readImageBlob(src), { projectRoot, namePrefix: 'layer' });
      this.#editor.amend(({ stickerLayers }) => ({
        stickerLayers: patchLayer(stickerLayers, id, { src: displayUrl, source: 'upload' }),
      }));
    } catch (error) {
      console.warn('[imageEditor] 图层未能存入工程:', error);
    }
  }
}

export const reportFailedWrite = (error: unknown): void =>
  void notify('error', errorText(error) || editorText('document_unsaved', '图层文档保存失败'), {
    id: 'layer-document',
  });
