/*
 * Shows the filter presets as a grid of tiles, each previewing the current image under that
 * preset's CSS filter. The picture is loaded through the editor, shrunk and encoded to one blob,
 * which all tiles share; the browser then applies a different `filter` style to each. A click
 * stores only the preset's key in the edit, and the reset row puts back the key `none`.
 */
import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { FILTER_PRESETS } from '#studio/state/images/adjustments.ts';
import { encodeCanvas, shrinkPicture } from '#studio/state/images/pictures.ts';
import { currentImage } from '../../core/state.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { BlobImage } from '../SafeImage.tsx';
import { ResetRow, Tile } from './controls.tsx';

const TILE_SOURCE_SIDE = 256;

export function FilterPanel() {
  const editor = useEditor();
  const t = useTexts('imageNode.filterPanel');
  const name = useTexts('imageNode.editorConstants');
  const chosen = useEditorState(({ edit }) => edit.filterPreset);
  const sample = useSmallCopy(useEditorState(currentImage).url);
  return (
    <>
      <ResetRow
        hint={t('hint', '点击预设套用滤镜（可与调色叠加）')}
        label={t('reset', '复位')}
        isSet={chosen !== 'none'}
        onReset={() => editor.change({ filterPreset: 'none' })}
      />
      <div className="grid grid-cols-4 gap-1.5">
        {FILTER_PRESETS.map(({ key, label, css }) => (
          <Tile
            key={key}
            className={clsx('flex-col gap-0 overflow-hidden px-0', key !== chosen && 'opacity-80 hover:opacity-100')}
            isOn={key === chosen}
            onClick={() => editor.change({ filterPreset: key })}
          >
            <span className="image-checkerboard relative aspect-square w-full">
              {sample && (
                <BlobImage blob={sample} className="absolute size-full object-cover" style={{ filter: css }} />
              )}
            </span>
            <span className="max-w-full truncate py-1">{name(`filter_${key}`, label)}</span>
          </Tile>
        ))}
      </div>
    </>
  );
}

/** Makes a small copy of the picture, so that each filter tile needn't filter the full one. */
function useSmallCopy(url: string): Blob | undefined {
  const editor = useEditor();
  const [copy, setCopy] = useState<{ of: string; blob: Blob }>();
  // Runs again for each new url. A failure is only logged: the tiles then keep their bare
  // checkerboard, but can still be chosen.
  useEffect(() => {
    editor
      .loadPicture(url)
      .then(async (picture) => setCopy({ of: url, blob: await encodeCanvas(shrinkPicture(picture, TILE_SOURCE_SIDE)) }))
      .catch((error: unknown) => console.warn('[imageEditor] 滤镜缩略图生成失败:', error));
  }, [editor, url]);
  // The copy is kept together with the url it was made from. After the image changes, the tiles go
  // blank until the new copy is ready, instead of showing the previous picture.
  return copy?.of === url ? copy.blob : undefined;
}
