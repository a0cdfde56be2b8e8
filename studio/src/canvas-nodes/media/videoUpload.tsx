/*
 * Puts a button on a card that opens the file dialog, imports the chosen video into the project
 * and links it to the node. The button clicks a hidden file input, whose change event starts the
 * import. A file with the wrong extension, one without a path on disk and a failed import each end
 * in a notice and leave the node unchanged.
 */
import { type ChangeEvent, type SyntheticEvent, useRef } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { joined, translate, useLanguage } from '#studio/i18n/language.tsx';
import { useProjectRoot } from '#studio/state/files/projectRoot.tsx';
import { useCanvasNodeUpdate } from '../canvas/nodeUpdate.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { KIND_EXTENSIONS, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import { notifyImportFailure, pathOnDisk } from './assetDrop.ts';
import { importFiles } from '#studio/state/files/importFile.ts';

const NODE_VIDEO_ACCEPT = '.mp4,.m3u8,.webm,.mov,.avi,.mkv,video/*';

/**
 * `openPicker` clicks the hidden input by script, and that click would bubble up to the card like
 * one made by the user.
 */
const stopPropagation = (event: SyntheticEvent) => event.stopPropagation();

/** Lets the author pick a video from the disk for a node that has none. */
function useNodeVideoUpload(nodeId: string) {
  const projectRoot = useProjectRoot();
  const updateNode = useCanvasNodeUpdate();
  const inputRef = useRef<HTMLInputElement>(null);

  const onFileChange = async ({ currentTarget: input }: ChangeEvent<HTMLInputElement>) => {
    // The file has to be taken out first, since emptying the field also empties `input.files`.
    const file = input.files?.[0];
    // Empties the field, so that choosing the same file again is reported as a change.
    input.value = '';
    if (!file || !projectRoot || !updateNode) return;
    // The `accept` list only guides the file dialog, where the user may still pick other files, so
    // the extension is checked here as well.
    if (!matchesKindExtension(file.name, 'videos')) {
      const types = KIND_EXTENSIONS.videos!.join(', ');
      return notify(
        'error',
        translate('canvas.card.unsupported_video', '不支持「{name}」的格式，请选择 {types} 文件', {
          name: file.name,
          types,
        }),
      );
    }
    const path = pathOnDisk(file);
    if (!path) return notifyImportFailure(file.name);
    try {
      const { first, failed } = await importFiles([path], projectRoot);
      // Only one path was passed in, so `first` is the file to link. Without it, the notice names
      // what failed.
      if (first) updateNode(nodeId, { videoAssetId: first });
      else notifyImportFailure(joined(failed));
    } catch (error) {
      notifyImportFailure(errorText(error));
    }
  };
  return {
    canUpload: Boolean(nodeId && projectRoot && updateNode && isDesktopRuntime()),
    openPicker: () => inputRef.current?.click(),
    inputRef,
    onFileChange,
  };
}

export function NodeVideoUploadButton({ nodeId }: { nodeId: string }) {
  const { t } = useLanguage();
  const { canUpload, openPicker, inputRef, onFileChange } = useNodeVideoUpload(nodeId);
  // This return has to stay below the hooks, as React needs the same hooks to run in each render.
  if (!canUpload) return null;
  const label = t('canvas.select_video', '选取视频');
  return (
    <>
      <button
        type="button"
        className="sn-title-button is-upload nodrag nopan"
        title={label}
        onClick={(event) => {
          event.stopPropagation();
          openPicker();
        }}
      >
        <i className="sn-icon is-upload" />
        <span>{label}</span>
      </button>
      <input
        ref={inputRef}
        type="file"
        hidden
        accept={NODE_VIDEO_ACCEPT}
        onClick={stopPropagation}
        onChange={(event) => void onFileChange(event)}
      />
    </>
  );
}
