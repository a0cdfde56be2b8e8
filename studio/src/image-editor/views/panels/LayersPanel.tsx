/** The list of layers, the top one first. Each row subscribes to its own layer, so a drag renders only one row. */
import clsx from 'clsx';
import { Eye, EyeOff, FileUp, Paintbrush, Trash2, Type } from 'lucide-react';
import type { ReactNode } from 'react';
import { createEmptyPloqResources } from '#schema';
import { Banner } from '#studio/components/Banner.tsx';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { setActiveTab, toggleBackgroundVisibility } from '../../core/commands.ts';
import { handleAssetPicked, handleImportPsd } from '../../core/intake.ts';
import { deleteLayer, isLayerSelected, selectLayer, updateLayer, updateSticker } from '../../core/layerEdits.ts';
import { currentImage, type EditorState } from '../../core/state.ts';
import { hasDrawing } from '../../layers/drawing.ts';
import { layerAt } from '../../layers/flatten.ts';
import type { LayerKey } from '../../layers/order.ts';
import type { StickerLayer } from '../../layers/records.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { OrderButtons } from '../OrderButtons.tsx';
import { SafeImage } from '../SafeImage.tsx';
import { Field, Slider } from './controls.tsx';
import { countsOf } from './DrawPanel.tsx';

/**
 * Made once for the module, so that the asset picker gets the same object in every render.
 */
const EMPTY_IMAGE_ASSET_ROOT = createEmptyPloqResources().images;

/**
 * Stickers and texts count unless hidden, the drawing counts as one layer if there is any, and the
 * background as one unless hidden. With two stickers (one hidden), one text, a drawing and a
 * hidden background this gives 1 + 1 + 1 + 0 = 3. The result is a plain number, so it stays equal
 * while a layer is merely moved.
 */
const countVisible = ({ edit }: EditorState) =>
  [...edit.stickerLayers, ...edit.textLayers].filter(({ hidden }) => !hidden).length +
  Number(hasDrawing(edit)) +
  Number(!edit.bgHidden);

/**
 * The background has its own row below the list, because it has no key in `layerOrder` and so
 * can't be reordered or deleted like the others.
 */
export function LayersPanel() {
  const t = useTexts('image_node.layers_panel');
  // Runs from the lowest layer to the top one. The list shows it reversed through `toReversed`,
  // which copies; an in-place `reverse` would change the editor's state during a render.
  const order = useEditorState(({ edit }) => edit.layerOrder);
  // The added 1 is the background, which `layerOrder` doesn't contain: three keys give a total of
  // 4.
  const counts = { visible: useEditorState(countVisible), total: order.length + 1 };
  return (
    <>
      <AddingRow />
      <div className="flex justify-between gap-2 border-t border-line pt-2.5">
        <p className="image-hint">{t('order_hint', '所有图层 · 上层覆盖下层（顶部=最上层）')}</p>
        <p className="image-hint flex-none">{t('visible_count', '{visible} / {total} 可见', counts)}</p>
      </div>
      {order.length > 0 && (
        <ul className="flex flex-col gap-1">
          {order
            .toReversed()
            .map((key) => (key === 'draw' ? <DrawingRow key={key} /> : <LayerRow key={key} layerKey={key} />))}
        </ul>
      )}
      <BackgroundRow />
      {order.length === 0 && (
        <p className="image-hint">
          {t('empty_hint', '还没有任何叠加图层。在上方选择作品图片，或在「文字」标签页中添加。')}
        </p>
      )}
    </>
  );
}

/**
 * The picker's value is fixed to the empty string, since it adds an image rather than holding a
 * choice. What was picked goes straight to `handleAssetPicked`, and the new layer shows up through
 * the editor's state.
 */
function AddingRow() {
  const editor = useEditor();
  const t = useTexts('image_node.sticker_panel');
  // The empty string stands for no error, so closing the banner writes that back to the state.
  const error = useEditorState((state) => state.stickerError);
  return (
    <>
      {error && (
        <Banner
          tone="err"
          text={error}
          closeLabel={t('close_error', '关闭错误提示')}
          onClose={() => editor.set({ stickerError: '' })}
        />
      )}
      <Field label={t('add_image', '添加图片')}>
        <div className="flex gap-1.5">
          <VideoAssetPicker
            kind="images"
            root={EMPTY_IMAGE_ASSET_ROOT}
            value=""
            emptyLabel={t('pick_from_project', '— 从作品素材选择 —')}
            onChange={(asset) => void handleAssetPicked(editor, asset)}
          />
          <StudioButton
            className="px-2"
            title={t('import_psd_hint', '导入 PSD 分层文件（桌面原生读盘、本地解码，最大 100MB）')}
            onClick={() => handleImportPsd(editor)}
          >
            <FileUp />
            {t('import_psd', '导入 PSD')}
          </StudioButton>
        </div>
      </Field>
    </>
  );
}

interface RowLineProps {
  /**
   * Names the layer for both the order buttons and the delete button.
   */
  layerKey: LayerKey;
  sign: ReactNode;
  /**
   * Cut off when too long for the row; the button's title holds it in full.
   */
  name: string;
  deleteLabel: string;
  onOpen: () => void;
}

/**
 * The part that drawing rows and layer rows have in common. It returns a fragment, so the parent
 * must be the flex container and must carry the class `group`: the order buttons appear only while
 * that group is hovered or has visible keyboard focus. Focus on the name button is thus enough to
 * reveal them for the next Tab press. Deleting goes through `onFirstClick`, as another row can
 * move under the pointer once this one is gone.
 */
function RowLine({ layerKey, sign, name, deleteLabel, onOpen }: RowLineProps) {
  const editor = useEditor();
  return (
    <>
      <button
        type="button"
        className="flex h-7 min-w-0 flex-1 items-center gap-1.5 text-xs"
        title={name}
        onClick={onOpen}
      >
        {sign}
        <span className="truncate">{name}</span>
      </button>
      <span className="hidden *:w-5 group-hover:flex group-has-focus-visible:flex">
        <OrderButtons layerKey={layerKey} />
      </span>
      <IconButton label={deleteLabel} onClick={onFirstClick(() => deleteLayer(editor, layerKey))}>
        <Trash2 />
      </IconButton>
    </>
  );
}

/**
 * One row stands for all strokes, shapes and texts of the drawing. It has no eye button and no
 * selected state; opening it leads to the draw tab, where the drawing is edited.
 */
function DrawingRow() {
  const editor = useEditor();
  const t = useTexts('image_node.layers_panel');
  // The selector returns the finished text rather than the counts, so equal counts give an equal
  // value. Three strokes, one shape and no text fill the pattern as 3, 1 and 0.
  const summary = useEditorState(({ edit }) =>
    t('draw_summary_with_shapes', '画笔 · {paths} 条笔迹 / {shapes} 个形状 / {texts} 个文字', countsOf(edit)),
  );
  return (
    <li className="image-row group flex items-center bg-accent-soft pl-2.5">
      <RowLine
        layerKey="draw"
        sign={<Paintbrush size={14} className="flex-none text-accent" />}
        name={summary}
        deleteLabel={t('clear_draw', '清除画笔层')}
        onOpen={() => setActiveTab(editor, 'draw')}
      />
    </li>
  );
}

/**
 * Takes only the key and looks up the layer itself, so the parent list depends on the order alone
 * and not on what the layers contain.
 */
function LayerRow({ layerKey }: { layerKey: LayerKey }) {
  const editor = useEditor();
  const t = useTexts('image_node.layers_panel');
  const layer = useEditorState(({ edit }) => layerAt(edit, layerKey));
  const isSelected = useEditorState((state) => isLayerSelected(state, layerKey));
  // The number for a sticker without a name, counted from 1 in `stickerLayers`, not in stacking
  // order: the third sticker has index 2 and is shown as 3. Removing an earlier sticker renumbers
  // the later ones. For a text layer `findIndex` gives -1 and the result is 0, which isn't shown.
  const index = useEditorState(({ edit }) => edit.stickerLayers.findIndex(({ id }) => id === layer?.id) + 1);
  // The key may find no layer. This return has to stay below the hooks, since React needs the same
  // hooks to run in every render.
  if (!layer) return null;

  // Of the two kinds of layer only stickers have `src`. The check also narrows the type, so that
  // `content` can be read in the other branch.
  const isPicture = 'src' in layer;
  const open = () => {
    selectLayer(editor, layerKey);
    // A text is edited in its own tab. A picture needs no switch, because its sliders unfold below
    // this row once it is selected.
    if (!isPicture) setActiveTab(editor, 'text');
  };
  // The `|| undefined` matters: React would write a false `data-` attribute as the text "false",
  // and a selector that only tests for its presence would still match.
  return (
    <li className="image-row" aria-current={isSelected}>
      <div
        className={clsx('group flex items-center gap-0.5', layer.hidden && 'opacity-50')}
        data-shows-selected={isSelected || undefined}
      >
        <IconButton
          label={layer.hidden ? t('show', '显示') : t('hide', '隐藏')}
          onClick={() => updateLayer(editor, layerKey, { hidden: !layer.hidden })}
        >
          {layer.hidden ? <EyeOff /> : <Eye />}
        </IconButton>
        <RowLine
          layerKey={layerKey}
          sign={
            isPicture ? (
              <SafeImage className="image-thumb image-checkerboard" crossOrigin="anonymous" src={layer.src} />
            ) : (
              <Type className="image-thumb p-1.5 text-muted" />
            )
          }
          name={
            isPicture
              ? layer.name || t('sticker_name', '贴图 {index}', { index })
              : layer.content || t('empty_text', '空文字')
          }
          deleteLabel={t('delete', '删除')}
          onOpen={open}
        />
      </div>
      {isPicture && isSelected && <StickerSliders layer={layer} />}
    </li>
  );
}

/**
 * Keeps no state of its own: each slider shows the layer's value and writes one field back by the
 * sticker's id. Opacity is stored as a fraction and shown as a percentage, so 0.35 reads 35%. It
 * stops at 0.1, so a sticker can't be lost by fading it out; hiding is left to the eye button.
 * Size and rotation are rounded in the label only: a width of 12.5 reads 13%, while the slider
 * keeps 12.5.
 */
function StickerSliders({ layer: { id, widthPct, rotation, opacity } }: { layer: StickerLayer }) {
  const editor = useEditor();
  const t = useTexts('image_node.sticker_panel');
  return (
    <div className="flex flex-col gap-1.5 p-1.5">
      <Slider
        label={t('size', '尺寸 {value}%', { value: Math.round(widthPct) })}
        value={widthPct}
        range={[0.5, 200, 0.5]}
        onChange={(value) => updateSticker(editor, id, { widthPct: value })}
      />
      <Slider
        label={t('rotation', '旋转 {value}°', { value: Math.round(rotation) })}
        value={rotation}
        range={[-180, 180, 1]}
        onChange={(value) => updateSticker(editor, id, { rotation: value })}
      />
      <Slider
        label={t('opacity', '透明度 {value}%', { value: Math.round(opacity * 100) })}
        value={opacity}
        range={[0.1, 1, 0.05]}
        onChange={(value) => updateSticker(editor, id, { opacity: value })}
      />
    </div>
  );
}

function BackgroundRow() {
  const editor = useEditor();
  const t = useTexts('image_node.layers_panel');
  // Here `aria-current` marks the hidden, transparent state, whereas in the layer rows it marks
  // the selected layer.
  const isHidden = useEditorState(({ edit }) => edit.bgHidden);
  // Used for the thumbnail only while the background is visible; otherwise a bare checkerboard
  // stands in for it.
  const { url } = useEditorState(currentImage);
  return (
    <Field label={t('background', '背景')}>
      <div className="image-row flex items-center gap-0.5" aria-current={isHidden}>
        <IconButton
          label={isHidden ? t('show_background', '显示背景') : t('hide_background', '隐藏背景（透明底）')}
          onClick={() => toggleBackgroundVisibility(editor)}
        >
          {isHidden ? <EyeOff /> : <Eye />}
        </IconButton>
        {isHidden ? (
          <span className="image-thumb image-checkerboard" title={t('transparent', '透明')} />
        ) : (
          <SafeImage className="image-thumb object-cover" crossOrigin="anonymous" src={url} thumbnailWidth={64} />
        )}
        <span className="truncate pl-1 text-xs">
          {isHidden ? t('transparent_background', '透明背景（保存为 PNG）') : t('original_background', '原图（背景）')}
        </span>
      </div>
      {isHidden && (
        <p className="image-hint">
          {t('transparent_hint', '调色 / 滤镜 / 变换 / 裁剪在透明模式下不生效。可继续添加贴图、文字。')}
        </p>
      )}
    </Field>
  );
}
