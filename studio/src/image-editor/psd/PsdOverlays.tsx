/** The notice that covers the window while a PSD file is read or written, and the dialog to choose its layers. */
import clsx from 'clsx';
import { LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import { createPortal } from 'react-dom';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { useDialogLayer } from '#studio/components/dialog/layers.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { firstNames } from '#studio/i18n/language.tsx';
import { useEditor, useEditorState, useTexts } from '../views/context.ts';
import { BlobImage } from '../views/SafeImage.tsx';
import { importPsdLayers } from './importing.ts';
import type { PsdImportLayer, PsdLayers } from './records.ts';

/**
 * In UTF-16 units. A longer text is cut here and gets an ellipsis, while the tooltip keeps all of
 * it.
 */
const SHOWN_TEXT_LENGTH = 20;

/**
 * Shows at most one of the two. The busy notice comes first, so the dialog stays away while a file
 * is being read or written, even if `psdPicker` is set. With neither, `psd` is null and nothing is
 * rendered.
 */
export function PsdOverlays() {
  const busyText = useEditorState((state) => state.psdParsing);
  const psd = useEditorState((state) => state.psdPicker);
  if (busyText) return <BusyNotice text={busyText} />;
  return psd && <PsdLayerPickerModal psd={psd} />;
}

/** Counts as a dialog, so that neither the editor nor the studio handles keys meanwhile. */
function BusyNotice({ text }: { text: string }) {
  const { zIndex } = useDialogLayer();
  // The portal puts the notice directly into the body, so that no ancestor in the editor can clip
  // it or hold it in its own stacking context.
  return createPortal(
    <div className="image-busy" role="status" style={{ zIndex }}>
      <p>
        <LoaderCircle size={20} className="animate-spin text-accent" />
        {text}
      </p>
    </div>,
    document.body,
  );
}

/**
 * Keeps the choice in local state until the user confirms it. Only then does `importPsdLayers` get
 * the ticked layers, together with the whole `psd` record.
 */
function PsdLayerPickerModal({ psd }: { psd: PsdLayers }) {
  const { width, height, layers, leftOut } = psd;
  const editor = useEditor();
  const t = useTexts('imageNode.psdLayerPicker');
  // Starts with the layers that are visible in the file; the function runs only on mount. The
  // ticks are the layer objects themselves, so `includes` compares identity, and two layers with
  // the same name stay apart.
  const [ticked, setTicked] = useState(() => layers.filter(({ visible }) => visible));
  // Comparing the lengths is enough, because `ticked` is always a part of `layers` without
  // duplicates.
  const hasAll = ticked.length === layers.length;
  // Filters the full list instead of appending to `ticked`, so the ticked layers keep the order of
  // `layers` whatever the order of the clicks. The comparison inverts the tick of the clicked
  // layer and leaves the others: with the first and third ticked, a click on the second gives
  // first, second, third.
  const toggle = (layer: PsdImportLayer) =>
    setTicked(layers.filter((each) => ticked.includes(each) !== (each === layer)));
  // Clearing `psdPicker` makes `PsdOverlays` stop rendering this dialog, and the ticks go with it.
  // The cancel button and the window's own closing both end here.
  const cancel = () => editor.set({ psdPicker: null });
  return (
    <DialogWindow
      title={t('title', '选择要导入的 PSD 图层')}
      width={672}
      height="fit-content"
      className="max-h-[85vh]"
      onClose={cancel}
      footer={
        <>
          <StudioButton onClick={cancel}>{t('cancel', '取消')}</StudioButton>
          <StudioButton
            variant="primary"
            disabled={ticked.length === 0}
            onClick={() => importPsdLayers(editor, ticked, psd)}
          >
            {t('import_count', '导入 {count} 个图层', { count: ticked.length })}
          </StudioButton>
        </>
      }
    >
      <div className="flex items-center gap-3 text-xs text-muted">
        <span className="flex-1">
          {t('psd_info', '画布 {width} × {height} · 共 {count} 个图层', { width, height, count: layers.length })}
        </span>
        {t('selected_count', '已选 {selected} / {total}', { selected: ticked.length, total: layers.length })}
        <StudioButton size="compact" onClick={() => setTicked(hasAll ? [] : layers)}>
          {hasAll ? t('deselect_all', '取消全选') : t('select_all', '全选')}
        </StudioButton>
      </div>
      {leftOut.length > 0 && (
        <p className="image-notice mt-3">
          {t('left_out', '无法导入的调整图层和形状：{names}', { names: firstNames(leftOut, 10) })}
        </p>
      )}
      <div className="mt-3 grid gap-1.5 sm:grid-cols-2">
        {layers.map((layer, index) => (
          <PickerEntry key={index} layer={layer} isTicked={ticked.includes(layer)} onToggle={() => toggle(layer)} />
        ))}
      </div>
    </DialogWindow>
  );
}

/**
 * Has no state of its own: the tick comes from the dialog and goes back through `onToggle`. The
 * whole row is a `label`, so a click anywhere on it toggles the checkbox.
 */
function PickerEntry({
  layer,
  isTicked,
  onToggle,
}: {
  layer: PsdImportLayer;
  isTicked: boolean;
  onToggle: () => void;
}) {
  const t = useTexts('imageNode.psdLayerPicker');
  const { name, text, visible, isBlended, hasEffects, width, height, left, top, opacity } = layer;
  // Opacity runs from 0 to 1, so 0.5 is shown as 50%. A fully opaque layer gets no remark.
  const faded = opacity < 1 ? t('opacity_info', ' · 不透明度 {opacity}%', { opacity: Math.round(opacity * 100) }) : '';
  // A text layer is described by its beginning in quotes, any other by its size and its top left
  // corner, such as 300×200 · (10,20). The opacity appears only in the second form.
  const detail = text
    ? `"${text.content.slice(0, SHOWN_TEXT_LENGTH)}"${text.content.length > SHOWN_TEXT_LENGTH ? '…' : ''}`
    : `${width}×${height} · (${left},${top})${faded}`;
  // A layer that is hidden in the file is dimmed, but can still be ticked.
  return (
    <label
      className={clsx('image-row flex min-w-0 items-center gap-2 p-2', !visible && 'opacity-60')}
      aria-current={isTicked}
    >
      <input type="checkbox" className="accent-accent" checked={isTicked} onChange={onToggle} />
      <BlobImage
        blob={layer.thumbnail}
        className="image-thumb image-checkerboard size-14"
        loading="lazy"
        decoding="async"
      />
      <span className="flex min-w-0 flex-col gap-1">
        <span className="flex flex-wrap items-center gap-1">
          <span className="truncate">{name}</span>
          {text && <span className="image-badge bg-accent-soft text-accent-strong">{t('text_type', '文字')}</span>}
          {!visible && <span className="image-badge bg-hover text-muted">{t('hidden_type', '隐藏')}</span>}
          {isBlended && (
            <span className="image-badge bg-warn/15 text-warn">{t('blending_lost', '混合模式不保留')}</span>
          )}
          {hasEffects && (
            <span className="image-badge bg-warn/15 text-warn">{t('effects_lost', '图层效果不保留')}</span>
          )}
        </span>
        <span className="truncate text-xs text-muted" title={text?.content}>
          {detail}
        </span>
      </span>
    </label>
  );
}
