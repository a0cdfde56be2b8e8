/*
 * Offers the aspect ratios, the steps through the crop history and the button that applies a crop.
 * The work is done by the functions in `cropping.ts`, which get the editor; progress and errors
 * come back through its state. While the background is hidden, a notice takes the place of all
 * controls.
 */
import { Check, LoaderCircle, Redo2, Undo2 } from 'lucide-react';
import { Banner } from '#studio/components/Banner.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { applyCrop, canStepCrop, setAspectRatio, stepCrop } from '../../core/cropping.ts';
import { ASPECT_RATIO_PRESETS } from '../../layers/crop.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { Field, Tile } from './controls.tsx';

export function CropPanel() {
  const editor = useEditor();
  const t = useTexts('image_node.crop_panel');
  const free = useTexts('imageNode.editorConstants')('free', '自由');
  // `canStepCrop` needs the whole state, so this panel renders again on every state change.
  const state = useEditorState((all) => all);
  const { aspectRatio, cropHistory, cropHistoryIndex, isCropLoading, cropError } = state;
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (state.edit.bgHidden) {
    return (
      <p className="image-notice">
        {t('bg_hidden_hint', '背景已隐藏（透明模式），裁剪不可用。请先在「图层」中恢复背景显示。')}
      </p>
    );
  }
  // Builds the props shared by undo and redo. `as const` keeps values such as 'secondary' as
  // literal types instead of widening them to string.
  const stepButton = (step: 'undo' | 'redo', label: string) =>
    ({
      variant: 'secondary',
      size: 'default',
      label: t(step, label),
      disabled: !canStepCrop(state, step),
      onClick: () => stepCrop(editor, step),
    }) as const;

  // The counter beside the ratio label takes the first history entry as position 0: three entries
  // with the second one current show 1/2.
  return (
    <>
      <Field label={t('ratio', '比例')} value={`${cropHistoryIndex}/${cropHistory.length - 1}`}>
        <div role="group" aria-label={t('ratio_group_label', '裁剪比例')} className="grid grid-cols-4 gap-1.5">
          {ASPECT_RATIO_PRESETS.map((preset) => (
            <Tile key={preset} isOn={preset === aspectRatio} onClick={() => setAspectRatio(editor, preset)}>
              {preset === 'free' ? free : preset}
            </Tile>
          ))}
        </div>
      </Field>
      <div className="flex gap-1.5">
        <IconButton {...stepButton('undo', '撤销裁剪')}>
          <Undo2 />
        </IconButton>
        <IconButton {...stepButton('redo', '重做裁剪')}>
          <Redo2 />
        </IconButton>
        <StudioButton
          variant="primary"
          className="flex-1"
          title={t('apply_title', '应用裁剪（不退出，可继续操作）')}
          disabled={isCropLoading}
          onClick={() => applyCrop(editor)}
        >
          {isCropLoading ? <LoaderCircle className="animate-spin" /> : <Check />}
          {isCropLoading ? t('processing', '处理中') : t('apply', '应用裁剪')}
        </StudioButton>
      </div>
      {cropError && <Banner tone="err" text={cropError} onClose={() => editor.set({ cropError: '' })} />}
    </>
  );
}
