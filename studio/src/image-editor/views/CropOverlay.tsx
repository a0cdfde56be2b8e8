/*
 * Draws the crop box over the picture, with its size in pixels and a handle for each direction.
 * The box is kept in percent of the shown picture, which serves as CSS directly, and cropRegion
 * converts it to pixels of the turned picture. Presses on the box or a handle go to dragCrop, and
 * the changed state comes back through useEditorState.
 */
import clsx from 'clsx';
import { cropRegion } from '#studio/state/images/pictures.ts';
import { shownCropRect } from '../core/cropping.ts';
import { dragCrop } from '../core/gestures.ts';
import { currentImage } from '../core/state.ts';
import { CROP_HANDLES, type CropHandle } from '../layers/crop.ts';
import { turnedSize } from '../layers/reframe.ts';
import { useEditor, useEditorState, useTexts } from './context.ts';

/**
 * Reads the letters of the direction: "nw" gives 0% and 0%, while "n" has neither "w" nor "e" and
 * so lands at 50% and 0%.
 */
export const handlePlace = (handle: CropHandle) => ({
  left: handle.includes('w') ? '0%' : handle.includes('e') ? '100%' : '50%',
  top: handle.includes('n') ? '0%' : handle.includes('s') ? '100%' : '50%',
  cursor: `${handle}-resize`,
});

export function CropOverlay() {
  const editor = useEditor();
  const state = useEditorState((all) => all);
  const rect = shownCropRect(state);
  const pixels = cropRegion(turnedSize(currentImage(state), state.edit.transform), rect);
  const hint = useTexts('imageNode.cropOverlay')('dragToResize', '拖动调整裁剪框');
  const box = { left: `${rect.x}%`, top: `${rect.y}%`, width: `${rect.width}%`, height: `${rect.height}%` };
  // A box from 40% with a height of 55% ends at 95%, so its size label moves inside, where the
  // frame's edge can't crowd it.
  const isAtTheBottom = rect.y + rect.height > 92;
  return (
    <>
      <div className="image-crop" style={box} onPointerDown={(press) => dragCrop(editor, press)} />
      <div className="image-controls" style={box}>
        <span className={clsx('image-size left-1/2 -translate-x-1/2', isAtTheBottom ? 'bottom-4' : 'top-full mt-3')}>
          {pixels.width} × {pixels.height} px
        </span>
        {CROP_HANDLES.map((handle) => (
          <span
            key={handle}
            className="image-crop-handle"
            title={hint}
            style={handlePlace(handle)}
            onPointerDown={(press) => dragCrop(editor, press, handle)}
          />
        ))}
      </div>
    </>
  );
}
