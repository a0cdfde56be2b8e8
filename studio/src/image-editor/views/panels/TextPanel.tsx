/*
 * Adds, lists, selects and deletes text layers, and edits the style of the selected one. The
 * selection is an id in the editor's state; `TextPanel` looks up its layer and hands it to
 * `TextStyle`. Each control there sends a patch with the changed field through `updateText`, and
 * the new value comes back as a prop from the state. The panel also holds the button and the
 * results of text extraction, and a switch for the background.
 */
import clsx from 'clsx';
import { Eye, EyeOff, Plus, Type, X } from 'lucide-react';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { useComposedText } from '#studio/components/inputs/composedText.ts';
import { RangeTrack } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { ExtractButton, ExtractResults } from '../../ai/TextExtraction.tsx';
import { toggleBackgroundVisibility } from '../../core/commands.ts';
import { inPendingCrop } from '../../core/cropping.ts';
import { appendTextLayers, deleteLayer, selectLayer, updateText } from '../../core/layerEdits.ts';
import { createTextLayerKey } from '../../layers/order.ts';
import {
  createText,
  findLayer,
  firstFontOf,
  FONT_FAMILIES,
  MAX_IMAGE_EDITOR_TEXT_LENGTH,
  type TextLayer,
} from '../../layers/records.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { OrderButtons } from '../OrderButtons.tsx';
import { Field, Slider, Swatches, Tile } from './controls.tsx';

/**
 * `Swatches` marks the active colour by comparing strings exactly, so a preset must be written
 * just as the layer stores it: `#FFFFFF` wouldn't match `#ffffff`.
 */
const TEXT_COLOR_PRESETS = ['#ffffff', '#000000', '#ff3b30', '#ffcc00', '#34c759', '#0ea5e9', '#a855f7', '#ec4899'];

/**
 * The chips follow the order of `textLayers`, which needn't be the stacking order. A new text is
 * first passed through `inPendingCrop` with `editor.state` as it is at the click, not as it was at
 * the last render, so a crop still in progress is taken into account.
 */
export function TextPanel() {
  const editor = useEditor();
  const t = useTexts('image_node.text_panel');
  // The titles of the background button come from the layers panel's texts, so both panels word
  // the same action alike.
  const ofLayers = useTexts('image_node.layers_panel');
  const layers = useEditorState(({ edit }) => edit.textLayers);
  // The same flag that the background row of the layers panel toggles, so the two buttons can't
  // disagree.
  const bgHidden = useEditorState(({ edit }) => edit.bgHidden);
  // Nothing is found when no text is selected, for example while a sticker is. Then `selected?.id`
  // is undefined and equals no layer's id, so no chip is marked and the style fields are left out.
  const selected = useEditorState(({ edit, selectedTextId }) => findLayer(edit.textLayers, selectedTextId));
  return (
    <>
      <div className="flex flex-wrap gap-1.5 *:grow">
        <StudioButton
          variant="primary"
          data-shows-selected
          onClick={() => appendTextLayers(editor, [inPendingCrop(editor.state, createText())])}
        >
          <Plus />
          {t('add_text', '添加文字')}
        </StudioButton>
        <ExtractButton />
      </div>
      <div className="flex flex-wrap items-center justify-end gap-1">
        <p className="image-hint grow">{t('drag_hint', '在预览图上拖动文字调整位置')}</p>
        <span className="flex gap-1">
          <StudioButton
            size="compact"
            className={clsx(bgHidden && 'border-accent text-accent-strong')}
            title={
              bgHidden ? ofLayers('show_background', '显示背景') : ofLayers('hide_background', '隐藏背景（透明底）')
            }
            onClick={() => toggleBackgroundVisibility(editor)}
          >
            {bgHidden ? <EyeOff /> : <Eye />}
            {bgHidden ? t('show_original', '显示原图') : t('hide_original', '隐藏原图')}
          </StudioButton>
          <StudioButton size="compact" disabled={layers.length === 0} onClick={() => editor.change({ textLayers: [] })}>
            {t('clear', '清空')}
          </StudioButton>
        </span>
      </div>
      <ExtractResults />
      {layers.length === 0 ? (
        <p className="image-hint py-4 text-center">{t('empty_hint', '还没有文字图层，点击左上方"添加文字"开始')}</p>
      ) : (
        <div className="flex gap-1.5 overflow-x-auto">
          {layers.map(({ id, content }) => (
            <span
              key={id}
              className="image-row flex flex-none py-0 pr-0"
              aria-current={id === selected?.id}
              data-shows-selected={id === selected?.id || undefined}
            >
              <button
                type="button"
                className="flex items-center gap-1 text-xs"
                onClick={() => selectLayer(editor, createTextLayerKey(id))}
              >
                <Type size={12} className="text-muted" />
                <span className="max-w-20 truncate">{content || t('empty_text', '空文字')}</span>
              </button>
              <IconButton
                label={t('delete', '删除')}
                onClick={onFirstClick(() => deleteLayer(editor, createTextLayerKey(id)))}
              >
                <X />
              </IconButton>
            </span>
          ))}
        </div>
      )}
      {/* The `key` gives each layer its own fields: an uncommitted colour can't change the next selected layer. */}
      {selected && <TextStyle key={selected.id} layer={selected} />}
    </>
  );
}

/**
 * Shows the fields of one text layer. Values are read from the prop and not copied here, so undo
 * or a drag on the preview shows up in the controls as well. The font options carry the family
 * value that the layer stores; their `key` only selects the translated label.
 */
function TextStyle({ layer }: { layer: TextLayer }) {
  const editor = useEditor();
  const t = useTexts('image_node.text_panel');
  const name = useTexts('imageNode.editorConstants');
  // Counts every kind of layer, not just texts: one text and a drawing make 2, so the order
  // buttons appear. A lone layer has nothing to be moved past.
  const hasOthers = useEditorState(({ edit }) => edit.layerOrder.length > 1);
  // Sends only the fields that change. Sending the whole layer would also write back the other
  // fields as they were at the last render.
  const update = (patch: Partial<TextLayer>) => updateText(editor, layer.id, patch);
  // The hook supplies the props that are spread onto the content input, and calls back with the
  // text to store. The input's `maxLength` counts UTF-16 units, so an emoji can use up two or more
  // of them.
  const typing = useComposedText(layer.content, (content) => update({ content }));
  // The controls use different units. The font size is a percentage from 1 to 20 in steps of 0.1,
  // shown with one decimal; opacity is a fraction from 0.1 to 1, shown as a percentage. Rotation
  // runs from -180 to 180 degrees and is the only slider here with a neutral value, so a double
  // click on it restores 0.
  return (
    <>
      {hasOthers && (
        <div className="flex items-center">
          <span className="flex-1 text-xs text-muted">{t('layer_order', '图层层级')}</span>
          <OrderButtons layerKey={createTextLayerKey(layer.id)} withShortcuts />
        </div>
      )}
      <Field label={t('content', '文字内容')}>
        <input
          className="studio-input"
          aria-label={t('content', '文字内容')}
          maxLength={MAX_IMAGE_EDITOR_TEXT_LENGTH}
          {...typing}
        />
      </Field>
      <Field label={t('font_family', '字体')}>
        <RowSelect<string>
          ariaLabel={t('font_family', '字体')}
          value={layer.fontFamily}
          placeholder={firstFontOf(layer.fontFamily)}
          options={FONT_FAMILIES.map(({ key, label, value }) => ({ value, label: name(key, label) }))}
          onChange={(fontFamily) => update({ fontFamily })}
        />
      </Field>
      <Slider
        label={t('font_size', '字号 {value}%', { value: layer.fontSizePct.toFixed(1) })}
        value={layer.fontSizePct}
        range={[1, 20, 0.1]}
        onChange={(fontSizePct) => update({ fontSizePct })}
      />
      <Slider
        label={t('opacity', '透明度 {value}%', { value: Math.round(layer.opacity * 100) })}
        value={layer.opacity}
        range={[0.1, 1, 0.05]}
        onChange={(opacity) => update({ opacity })}
      />
      <Slider
        label={t('rotation', '旋转 {value}°', { value: layer.rotation })}
        title={t('reset_rotation_hint', '双击归零')}
        value={layer.rotation}
        range={[-180, 180, 1]}
        neutral={0}
        onChange={(rotation) => update({ rotation })}
      />
      <Field label={t('color', '文字颜色')}>
        <Swatches colors={TEXT_COLOR_PRESETS} value={layer.color} onPick={(color) => update({ color })}>
          <ColorPickerInput opaque value={layer.color} onChange={(color) => update({ color })} />
        </Swatches>
      </Field>
      <Field label={t('stroke', '描边')} value={layer.strokeWidth.toFixed(1)}>
        <div className="flex items-center gap-2">
          <ColorPickerInput
            opaque="or-none"
            value={layer.strokeColor}
            onChange={(strokeColor) => update({ strokeColor })}
          />
          <RangeTrack
            ariaLabel={t('stroke', '描边')}
            max={10}
            step={0.5}
            value={layer.strokeWidth}
            onChange={(strokeWidth) => update({ strokeWidth })}
          />
        </div>
      </Field>
      <div className="grid grid-cols-3 gap-1.5">
        <Tile className="font-bold" isOn={layer.bold} onClick={() => update({ bold: !layer.bold })}>
          B
        </Tile>
        <Tile className="italic" isOn={layer.italic} onClick={() => update({ italic: !layer.italic })}>
          I
        </Tile>
        <Tile isOn={layer.shadow} onClick={() => update({ shadow: !layer.shadow })}>
          {t('shadow', '阴影')}
        </Tile>
      </div>
    </>
  );
}
