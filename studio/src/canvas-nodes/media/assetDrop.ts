/*
 * Turns drags over a card into a visible state and drops into edits of its node. A drop takes one
 * of three ways: a cloud asset is attached, files from the disk are imported into the project, and
 * an asset of the work is bound by its id. Each way asks bindMedia which fields the kind of media
 * sets on this kind of node, and null means that the card can't take it.
 */
import { type DragEvent, useEffect, useRef, useState } from 'react';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { joined, translate } from '#studio/i18n/language.tsx';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { useCanvasNodeUpdate } from '../canvas/nodeUpdate.ts';
import { notify } from '#studio/components/notice.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import type { NodeFields } from '#studio/state/edits/nodes.ts';
import { attachCloudAsset, readCloudAsset } from './cloudAsset.ts';
import { importFiles } from '#studio/state/files/importFile.ts';
import { bindMedia, classifyCloudMedia, type MediaKind } from './mediaKinds.ts';

const ASSET_ID_MIME = 'text/vts-asset-id';
const CLOUD_MIME = 'text/vts-cloud-asset';
/**
 * The kind travels as a type of its own, because during a drag the browser reveals the types but
 * not the data.
 */
const VIDEOS_MIME = 'text/vts-asset-kind-videos';
const AUDIOS_MIME = 'text/vts-asset-kind-audios';
const IMAGES_MIME = 'text/vts-asset-kind-images';

/** How long a card shows that it has refused a drop. */
const INVALID_FLASH_MS = 800;

export type AssetDragState = 'idle' | 'valid-videos' | 'valid-audios' | 'valid-images' | 'invalid';
type NodeKind = 'scene' | 'interaction';

/** Makes a card accept dropped media: those of the work, of a cloud library, and files from the disk. */
export function useAssetDropOnNode(nodeId: string, nodeKind: NodeKind = 'scene') {
  const projectRoot = useProjectRoot();
  const updateNode = useCanvasNodeUpdate();
  const [dragState, setDragState] = useState<AssetDragState>('idle');
  const flashTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Stops a pending flash from setting state after the card is gone.
  useEffect(() => () => clearTimeout(flashTimer.current), []);

  // Cancels a running flash first, or its timer would reset the newer state: after a refusal, a
  // drag that returns at 500 ms would lose its highlight at 800 ms.
  const show = (state: AssetDragState) => {
    clearTimeout(flashTimer.current);
    setDragState(state);
  };
  const refuse = () => {
    show('invalid');
    flashTimer.current = setTimeout(() => setDragState('idle'), INVALID_FLASH_MS);
  };
  // Does nothing where no update function is provided.
  const update = (fields: NodeFields) => updateNode?.(nodeId, fields);

  const dropCloudAsset = (data: DataTransfer) => {
    show('idle');
    if (!projectRoot) {
      notify('error', translate('canvas.card.cloud_needs_project', '云素材需要桌面端工程环境'));
      return;
    }
    const item = readCloudAsset(data.getData(CLOUD_MIME), projectRoot);
    if (!item) return;
    // The mark set by the drag source wins; the file name decides if there is none.
    const kind = markedKind(data.types) ?? classifyCloudMedia(item.baseName + item.ext);
    // The empty path merely asks whether this kind fits, before any work starts. The later call
    // with the real path relies on the answer depending on the kinds alone.
    if (!bindMedia(nodeKind, kind, '')) return refuse();
    void attachCloudAsset({ item, nodeId, apply: (path) => update(bindMedia(nodeKind, kind, path)!) });
  };

  const dropFiles = async (files: readonly File[], root: string) => {
    // Files without a path on the disk come back as empty strings and are left out.
    const paths = files.map(pathOnDisk).filter(Boolean);
    if (paths.length === 0) return refuse();
    show('idle');
    try {
      const { first, failed } = await importFiles(paths, root);
      // A partial failure is reported, yet a file that was imported can still be bound below.
      if (failed.length > 0) notifyImportFailure(joined(failed));
      const kind = classifyCloudMedia(paths[0]!);
      const fields = first && bindMedia(nodeKind, kind, first);
      // The import comes before this check, so a file that the card can't use is in the work
      // already, and the notice says so.
      if (first && !fields) {
        const text = translate('canvas.card.not_usable', '已放入作品，但这张卡片不能使用：{name}', {
          name: fileNameOf(first),
        });
        notify('warning', text, { description: adviseFormat(paths) });
      }
      if (!fields) return;
      update(fields);
      notify('success', `${importedText(kind)}${fileNameOf(paths[0]!)}`);
    } catch (error) {
      notifyImportFailure(errorText(error));
    }
  };

  // Also gets files dropped without a project or outside the desktop app. They carry no asset id,
  // so the card refuses them.
  const dropProjectAsset = (data: DataTransfer) => {
    const assetId = data.getData(ASSET_ID_MIME);
    const fields = assetId && bindMedia(nodeKind, markedKind(data.types) ?? 'other', assetId);
    if (!fields) return refuse();
    show('idle');
    update(fields);
  };

  const handlers = {
    onDragOver: (event: DragEvent) => {
      const kind = draggedKind(event.dataTransfer.types);
      if (!kind) return;
      // Without this the browser wouldn't allow a drop here. Drags of no known kind return earlier
      // and pass on to the canvas.
      event.preventDefault();
      event.stopPropagation();
      // A cloud asset without a mark is accepted for now, as its name can't be read until the
      // drop.
      const isAccepted = kind === 'unknown' || bindMedia(nodeKind, kind, '') !== null;
      event.dataTransfer.dropEffect = isAccepted ? 'copy' : 'none';
      show(isAccepted ? VALID_STATES[kind] : 'invalid');
    },
    onDragLeave: (event: DragEvent) => {
      event.stopPropagation();
      // Moving onto a child of the card fires this event too, so the state is reset only when the
      // pointer has left the card itself.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) show('idle');
    },
    onDrop: (event: DragEvent) => {
      // Several of the work's assets that are dragged together are left to the canvas.
      if (!draggedKind(event.dataTransfer.types)) return;
      event.preventDefault();
      event.stopPropagation();
      const { dataTransfer: data } = event;
      // Copied at once, since the browser empties the transfer after the event while the import is
      // still running.
      const files = [...data.files];
      if (data.types.includes(CLOUD_MIME)) dropCloudAsset(data);
      else if (files.length > 0 && projectRoot && isDesktopRuntime()) void dropFiles(files, projectRoot);
      else dropProjectAsset(data);
    },
  };
  return { dragState, handlers };
}

const VALID_STATES = {
  video: 'valid-videos',
  audio: 'valid-audios',
  image: 'valid-images',
  other: 'valid-images',
  unknown: 'valid-images',
} as const satisfies Record<MediaKind | 'unknown', AssetDragState>;

/**
 * If several marks are present, video wins over audio and audio over image.
 */
function markedKind(types: readonly string[]): MediaKind | null {
  if (types.includes(VIDEOS_MIME)) return 'video';
  if (types.includes(AUDIOS_MIME)) return 'audio';
  return types.includes(IMAGES_MIME) ? 'image' : null;
}

/** Guesses the kind of a dragged asset. Files can't be read before the drop, so they count as videos until then. */
function draggedKind(types: readonly string[]): MediaKind | 'unknown' | null {
  // Null means that the drag isn't for a card, which differs from a kind that the card refuses.
  if (types.includes('Files')) return 'video';
  if (types.includes(CLOUD_MIME)) return markedKind(types) ?? 'unknown';
  return types.includes(ASSET_ID_MIME) ? (markedKind(types) ?? 'other') : null;
}

/**
 * Gives an empty string if the bridge throws, so that one unreadable file doesn't stop the others.
 */
export function pathOnDisk(file: File): string {
  try {
    return getProjectBridge().getPathForFile(file);
  } catch {
    return '';
  }
}

function importedText(kind: MediaKind): string {
  if (kind === 'video') return translate('canvas.card.imported_video', '已导入并关联视频: ');
  if (kind === 'image') return translate('canvas.card.imported_cover', '已导入并绑定封面: ');
  return translate('canvas.card.imported_music', '已导入并关联背景音乐: ');
}

/** Pictures and films in formats that browsers don't show, or exports don't convert. */
const FOREIGN = /\.(?:hei[cf]|tiff?|bmp|avif|3gp|m?ts|m2ts|mpe?g|wmv|flv)$/i;

/** Says what to save files as whose format the canvas can't use. Empty if there are none. */
export const adviseFormat = (paths: readonly string[]): string =>
  paths.some((path) => FOREIGN.test(path))
    ? translate(
        'canvas.card.save_as',
        '这种格式不能使用，请先另存：HEIC、TIFF 等图片存为 JPEG，3GP、TS 等视频存为 MP4。',
      )
    : '';

/**
 * An empty reason is replaced by a general text, so the message doesn't end at its colon.
 */
export function notifyImportFailure(reason: string): void {
  notify(
    'error',
    translate('canvas.card.import_failed', '外部素材导入失败: {reason}', {
      reason: reason || translate('canvas.imageNode.usePsdImport.unknownError', '未知错误'),
    }),
  );
}
