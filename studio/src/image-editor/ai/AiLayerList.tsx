/*
 * Lists the separated layers with the topmost first, and lets the user select, reorder, hide, fade
 * and shift them. The rows keep no copy of a layer: they draw what the separation record holds,
 * and each change is written back to the editor through the functions of separation.ts. The
 * selection lives in the same record, which is how the preview knows the layer to drag. Offsets
 * are worked out from the layer and the base picture each time a row is drawn.
 */
import { ChevronDown, ChevronUp, Eye, EyeOff } from 'lucide-react';
import { DebouncedNumberField, RangeTrack } from '#studio/components/inputs/DebouncedFields.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { moveEditorLayer } from '../layers/order.ts';
import { useEditor, useTexts } from '../views/context.ts';
import { Field } from '../views/panels/controls.tsx';
import { SafeImage } from '../views/SafeImage.tsx';
import type { AiLayerEntry, Separation } from './records.ts';
import { offsetOf, setOffset, setSeparation, updateAiLayer } from './separation.ts';

/**
 * The record holds the layers from bottom to top, so [a, b, c] is shown as c, b, a. `toReversed`
 * makes a copy; reversing in place would change the stacking order in the editor's state.
 */
export function AiLayerList({ separation }: { separation: Separation }) {
  const t = useTexts('image_node.ai_layers');
  const { layers } = separation;
  return (
    <Field label={t('layer_count', '共 {count} 个图层（顶层在上）', { count: layers.length })}>
      <ul className="flex max-h-[34vh] flex-col gap-1 overflow-y-auto">
        {layers.toReversed().map((layer) => (
          <AiLayerRow key={layer.id} layer={layer} separation={separation} />
        ))}
      </ul>
    </Field>
  );
}

/**
 * The base layer cannot be moved from its row: the order buttons are disabled and the position
 * fields are left out. It can still be hidden and faded. Opacity is stored as a fraction and shown
 * in whole percent, so 0.456 reads as 46, and choosing 46 stores 0.46.
 */
function AiLayerRow({ layer, separation }: { layer: AiLayerEntry; separation: Separation }) {
  const editor = useEditor();
  const t = useTexts('image_node.ai_layers');
  const { id, name, url, isBase, visible, opacity } = layer;
  // Compared by id, since an update may replace the layer object. A click on the selected row sets
  // selectedId to null, which also ends dragging in the preview.
  const isSelected = id === separation.selectedId;
  const offset = offsetOf(layer, separation.base);
  // Where the layer lay at first, worked out in the same way as the current offset so that the two
  // can be compared. The reset button appears only when they differ in x or y, and it writes this
  // value back.
  const origin = offsetOf(layer.origin, separation.base);
  const move = (to: 'up' | 'down') => setSeparation(editor, { layers: moveEditorLayer(separation.layers, layer, to) });
  // Builds the field for either axis. setOffset takes both values, so the other axis is passed on
  // unchanged. An emptied field counts as 0: clearing x at { x: 30, y: 12 } commits { x: 0, y: 12
  // }.
  const offsetField = (axis: 'x' | 'y', label: string) => (
    <DebouncedNumberField
      allowEmpty
      className="unity-input w-14"
      title={label}
      ariaLabel={label}
      step={10}
      value={offset[axis]}
      onCommit={(value) => setOffset(editor, id, { ...offset, [axis]: value ?? 0 })}
    />
  );

  return (
    <li className="image-row flex flex-col gap-1" aria-current={isSelected}>
      <div className="flex items-center">
        <button
          type="button"
          className="flex min-w-0 flex-1 items-center gap-1.5 text-xs"
          onClick={() => setSeparation(editor, { selectedId: isSelected ? null : id })}
        >
          <SafeImage className="image-thumb image-checkerboard" src={url} thumbnailWidth={80} thumbnailQuality={60} />
          <span className="truncate">{name}</span>
          {isBase && <span className="image-badge bg-hover text-muted">{t('base_badge', '背景')}</span>}
        </button>
        <IconButton label={t('move_up', '上移')} disabled={isBase} onClick={() => move('up')}>
          <ChevronUp />
        </IconButton>
        <IconButton label={t('move_down', '下移')} disabled={isBase} onClick={() => move('down')}>
          <ChevronDown />
        </IconButton>
        <IconButton
          label={visible ? t('hide', '隐藏') : t('show', '显示')}
          onClick={() => updateAiLayer(editor, id, { visible: !visible })}
        >
          {visible ? <Eye /> : <EyeOff />}
        </IconButton>
      </div>
      <RangeTrack
        className="mx-1 flex-none"
        ariaLabel={useTexts('image_node.sticker_panel')('opacity', '透明度 {value}%', {
          value: Math.round(opacity * 100),
        })}
        value={Math.round(opacity * 100)}
        onChange={(percent) => updateAiLayer(editor, id, { opacity: percent / 100 })}
      />
      {!isBase && (
        <div className="flex items-center gap-1.5 px-1 pb-0.5 text-xs text-muted">
          {t('position', '位置')}
          {offsetField('x', t('offset_x', '水平偏移'))}
          {offsetField('y', t('offset_y', '垂直偏移'))}
          {(offset.x !== origin.x || offset.y !== origin.y) && (
            <StudioButton variant="ghost" size="compact" onClick={() => setOffset(editor, id, origin)}>
              {t('reset_position', '归位')}
            </StudioButton>
          )}
        </div>
      )}
    </li>
  );
}
