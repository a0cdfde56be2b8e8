/*
 * Turns the picture in quarter steps and flips it. The buttons compute new settings from the
 * `transform` in the editor's state and pass them to `transformPicture`, from which the panel gets
 * its next values. Reset goes the same way, with the default settings.
 */
import { FlipHorizontal2, FlipVertical2, RotateCcw, RotateCw } from 'lucide-react';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import {
  DEFAULT_TRANSFORM,
  flipAsShown,
  isTransformed,
  type TransformSettings,
} from '#studio/state/images/adjustments.ts';
import { transformPicture } from '../../core/commands.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { Field, ResetRow, Tile } from './controls.tsx';

export function TransformPanel() {
  const editor = useEditor();
  const t = useTexts('imageNode.transformPanel');
  const transform = useEditorState(({ edit }) => edit.transform);
  // A left turn adds 270 instead of subtracting 90, since `%` in JavaScript keeps a negative sign.
  // From 0 it gives 270, and from 90 it gives 360 % 360 = 0.
  const { rotation } = transform;
  // Each is the name of a settings field, not a flag: it says which flip to toggle for the
  // direction as seen on screen.
  const [across, upDown] = [flipAsShown(transform, 'across'), flipAsShown(transform, 'upDown')];
  // `transformPicture` takes complete settings, so the patch is laid over the current ones.
  const change = (patch: Partial<TransformSettings>) => transformPicture(editor, { ...transform, ...patch });
  return (
    <>
      <Field label={t('rotate', '旋转')} value={`${t('currentRotation', '当前角度')} ${rotation}°`}>
        <div className="grid grid-cols-2 gap-1.5">
          <StudioButton onClick={() => change({ rotation: (rotation + 270) % 360 })}>
            <RotateCcw />
            {t('rotateLeft90', '左旋 90°')}
          </StudioButton>
          <StudioButton onClick={() => change({ rotation: (rotation + 90) % 360 })}>
            <RotateCw />
            {t('rotateRight90', '右旋 90°')}
          </StudioButton>
        </div>
      </Field>
      <Field label={t('flip', '翻转')}>
        <div className="grid grid-cols-2 gap-1.5">
          <Tile isOn={transform[across]} onClick={() => change({ [across]: !transform[across] })}>
            <FlipVertical2 />
            {t('flipHorizontal', '水平翻转')}
          </Tile>
          <Tile isOn={transform[upDown]} onClick={() => change({ [upDown]: !transform[upDown] })}>
            <FlipHorizontal2 />
            {t('flipVertical', '垂直翻转')}
          </Tile>
        </div>
      </Field>
      <ResetRow
        label={t('reset', '复位')}
        isSet={isTransformed(transform)}
        onReset={() => transformPicture(editor, DEFAULT_TRANSFORM)}
      />
    </>
  );
}
