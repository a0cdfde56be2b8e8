/** Stores a picture's layer document in a folder of `.HV/edits`: a manifest, and a file for each layer. */
import { isPlainObject, sha256DigestHex } from '#schema';
import { blobToBase64, decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { encodeLocalUrlPath } from '#studio/platform/localUrl.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { digestHex } from '#studio/state/files/assetFiles.ts';
import { moveToOriginals, tellOfKeptFiles } from '#studio/state/files/originals.ts';
import { joinProjectRelativePath } from '#studio/state/files/projectPaths.ts';
import { readImageBlob } from '#studio/state/images/projectImages.ts';
import { markProjectFileRewritten, toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import type { StickerLayer } from '../layers/records.ts';
import { type ImageEditorDocument, normalizeImageEditorDocument } from './document.ts';
import type { ImageFile } from './ImageEditor.ts';
import { editorText } from './texts.ts';

const EDIT_ROOT = '.HV/edits';
/** The only relative paths that a manifest may name, since it may come from somebody else. */
const LAYER_FILE = /^layers\/[\w-]+\.png$/;

/** Runs reads and writes in order, so a reopened editor loads what the last one wrote. */
export const inDocumentOrder = createQueues();

const editIdOf = (relativePath: string): string => relativePath.replace(/[^\w-]/g, '_').slice(0, 64) || 'edit';

const withDigest = (name: string, of: string) => `${name.slice(0, 55)}-${sha256DigestHex(of).slice(0, 8)}`;

export class DocumentFolder {
  /** The source that each layer file was written from, by the file's path in the project. */
  readonly #written = new Map<string, string>();
  /** The files of restored layers. They are never overwritten, since undo can bring these layers back. */
  readonly #restored = new Set<string>();
  /** The digest of the picture that the stored layers were made for. Older manifests have none. */
  #madeFor: unknown;
  #digest: Promise<string | undefined> | undefined;
  /** Set if the editor opened without the stored layers. They are moved to `.HV/originals` before a save. */
  hasUnreadLayers = false;

  constructor(readonly file: ImageFile) {}

  load(): Promise<ImageEditorDocument | null> {
    return this.#inFolder(async (folder, stored) => {
      if (!stored) return null;
      const manifest = parseManifest(stored);
      if (!Array.isArray(manifest?.layers))
        throw new Error(editorText('document_damaged', '图层文档 manifest.json 已损坏，无法解析'));
      if (manifest.mergedInto && manifest.mergedInto === (await this.#pictureDigest())) {
        await getProjectBridge().deletePath(this.#absolute(folder));
        return null;
      }
      this.#madeFor = manifest.pictureDigest;
      const layers = manifest.layers.map((layer: unknown) => {
        if (!isPlainObject(layer) || typeof layer.src !== 'string' || !LAYER_FILE.test(layer.src)) return layer;
        const path = `${folder}/${layer.src}`;
        const src = toProjectFileUrl(this.file.projectRoot, path);
        this.#restored.add(path);
        return { ...layer, src };
      });
      return normalizeImageEditorDocument({ ...manifest, layers });
    });
  }

  /** Whether the picture's file has changed since the layers were made for it. */
  async isPictureReplaced(): Promise<boolean> {
    const digest = this.#madeFor && (await this.#pictureDigest());
    return Boolean(digest) && digest !== this.#madeFor;
  }

  /** Moves the layers to `.HV/originals`, where no editor loads them. */
  setAside(): Promise<unknown> {
    return this.#inFolder((folder) => moveToOriginals(this.file.projectRoot, folder));
  }

  /** Writes the layer files before the manifest, so that it never names a missing file. */
  save(document: ImageEditorDocument): Promise<void> {
    return this.#inFolder(async (folder) => {
      await this.#keepUnread(folder);
      const layers: StickerLayer[] = [];
      for (const layer of document.layers)
        layers.push({ ...layer, src: await this.#storeLayer(folder, layer, layers) });
      const baseAssetUrl = toProjectFileUrl(this.file.projectRoot, this.file.relativePath);
      // If the digest can't be read, the editor won't notice later that the picture was replaced.
      const pictureDigest = await (this.#digest ??= this.#pictureDigest().catch(() => undefined));
      const manifest = JSON.stringify({ version: 1, baseAssetUrl, pictureDigest, ...document, layers });
      await getProjectBridge().writeTextFile(this.#absolute(`${folder}/manifest.json`), manifest);
    });
  }

  /** Notes the digest of the merged picture, so that the next load after a crash doesn't add its layers again. */
  noteMerge(digest: string): Promise<void> {
    return this.#inFolder(async (folder, stored) => {
      if (this.hasUnreadLayers) return this.#keepUnread(folder);
      const manifest = stored && parseManifest(stored);
      if (!manifest) return;
      const noted = JSON.stringify({ ...manifest, mergedInto: digest });
      await getProjectBridge().writeTextFile(this.#absolute(`${folder}/manifest.json`), noted);
    });
  }

  /** Deletes the folder or just its manifest: an open editor needs the layer files, since undo can restore layers. */
  remove(what: 'manifest' | 'folder'): Promise<void> {
    return this.#inFolder(async (folder) => {
      // Unread layers are still here if moving them to the originals has failed.
      if (this.hasUnreadLayers) return;
      await getProjectBridge().deletePath(this.#absolute(what === 'folder' ? folder : `${folder}/manifest.json`));
    });
  }

  /** Deletes the folder if it has no manifest, since its layer files are then unused. */
  removeLeftovers(): Promise<void> {
    return this.#inFolder(async (folder, manifest) => {
      if (!manifest) await getProjectBridge().deletePath(this.#absolute(folder));
    });
  }

  async #keepUnread(folder: string): Promise<void> {
    if (!this.hasUnreadLayers) return;
    const { projectRoot } = this.file;
    const kept = await moveToOriginals(projectRoot, folder);
    this.hasUnreadLayers = false;
    if (!kept) return;
    const text = editorText('unread_layers_kept', '无法读取的图层保留在作品文件夹的 {folder} 中。', { folder: kept });
    tellOfKeptFiles(text, projectRoot, kept);
  }

  /** Stores a layer's picture unless it is there. Returns its path in the folder. `stored` are the layers before it. */
  async #storeLayer(folder: string, layer: StickerLayer, stored: StickerLayer[]): Promise<string> {
    const { projectRoot } = this.file;
    const own = [...this.#restored].find((path) => toProjectFileUrl(projectRoot, path) === layer.src);
    if (own?.startsWith(`${folder}/`)) return own.slice(folder.length + 1);

    const id = layer.id.replace(/[^\w-]/g, '').slice(0, 64) || `layer-${stored.length + 1}`;
    const [plain, distinct] = [`layers/${id}.png`, `layers/${withDigest(id, layer.src)}.png`];
    const holding = [plain, distinct].find((name) => this.#written.get(`${folder}/${name}`) === layer.src);
    if (holding) return holding;
    const isTaken = this.#restored.has(`${folder}/${plain}`) || stored.some(({ src }) => src === plain);
    const name = isTaken ? distinct : plain;
    const path = `${folder}/${name}`;

    const blob = await readImageBlob(layer.src, (status) =>
      editorText('layer_not_read', '图层素材读取失败（HTTP {status}）', { status }),
    );
    if (blob.size === 0)
      throw new Error(editorText('layer_empty', '图层「{name}」内容为空，拒绝写入', { name: layer.name || layer.id }));
    await getProjectBridge().writeBinaryFile(this.#absolute(path), await blobToBase64(blob));
    markProjectFileRewritten(projectRoot, path);
    this.#written.set(path, layer.src);
    return name;
  }

  /** Runs `work` with the picture's folder and manifest. A folder name taken by another picture gets a digest. */
  #inFolder<Result>(work: (folder: string, manifest: string | null) => Promise<Result>): Promise<Result> {
    const { projectRoot, relativePath } = this.file;
    const id = editIdOf(relativePath);
    const [plain, distinct] = [`${EDIT_ROOT}/${id}`, `${EDIT_ROOT}/${withDigest(id, relativePath)}`];
    const read = (folder: string) => getProjectBridge().readTextFileIfExists(this.#absolute(`${folder}/manifest.json`));
    return inDocumentOrder(`${projectRoot}/${id}`, async () => {
      const own = await read(distinct);
      if (own) return work(distinct, own);
      const shared = await read(plain);
      return shared && isOfAnotherPicture(shared, relativePath) ? work(distinct, null) : work(plain, shared);
    });
  }

  async #pictureDigest(): Promise<string | undefined> {
    const { projectRoot, relativePath } = this.file;
    const content = await getProjectBridge().readBinaryFileIfExists(this.#absolute(relativePath), projectRoot);
    return content ? digestHex(decodeBase64ToBytes(content)) : undefined;
  }

  #absolute(path: string): string {
    return `${joinProjectRelativePath(this.file.projectRoot)}/${path}`;
  }
}

function parseManifest(text: string): Record<string, unknown> | undefined {
  const parsed = parseJson(text);
  return isPlainObject(parsed) ? parsed : undefined;
}

/** Whether a manifest is for another picture. Only the address's end counts, since the project may have moved. */
function isOfAnotherPicture(manifest: string, relativePath: string): boolean {
  const url = parseManifest(manifest)?.baseAssetUrl;
  return typeof url === 'string' && !url.split('?', 1)[0]!.endsWith(encodeLocalUrlPath(`/${relativePath}`));
}
