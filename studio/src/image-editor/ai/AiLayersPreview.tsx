/** The preview of the separated layers. The selected layer can be dragged in it. */
import clsx from 'clsx';
import { type PointerEvent, useEffect, useState } from 'react';
import { followPointer } from '#studio/layout/stage/followPointer.ts';
import { isMainPress } from '../core/gestures.ts';
import { useEditor, useTexts } from '../views/context.ts';
import { BlobImage, SafeImage } from '../views/SafeImage.tsx';
import { reportClientErrorFromCatch } from './errorReports.ts';
import type { Separation } from './records.ts';
import { composeVisible, offsetOf, setOffset, updateAiLayer } from './separation.ts';

/**
 * How long the layers must stay unchanged before they are composed again. A drag changes them with
 * each move, and without the wait each of those moves would start a composition.
 */
const QUIET_MS = 250;
const PREVIEW_SIDE = 512;

type Composed = Awaited<ReturnType<typeof composeVisible>>;

/**
 * Composes the visible layers into one small picture and lets the selected layer be dragged over
 * it. A drag does not move the picture directly: it changes the layer's offset in the editor, the
 * new layers come back as props, and the effect composes them again.
 */
export function AiLayersPreview({ separation: { layers, base, selectedId } }: { separation: Separation }) {
  const editor = useEditor();
  const t = useTexts('image_node.ai_layers');
  // Undefined until the first composition ends. After that the last outcome stays until the next
  // one replaces it, so the old picture remains visible during a drag.
  const [preview, setPreview] = useState<Composed | 'failed'>();
  const selected = layers.find(({ id }) => id === selectedId);
  // Layers run from bottom to top, so the last visible one is the topmost. It stands in when
  // composing fails. When there is none, nothing is drawn, even if an earlier preview is still
  // held.
  const topmost = layers.findLast(({ visible }) => visible);

  useEffect(() => {
    if (!layers.some(({ visible }) => visible)) return undefined;
    // Clearing the timer stops a composition that has not begun. One that is already running
    // cannot be stopped, so this flag drops its result, which could otherwise replace a newer one.
    let isLatest = true;
    const compose = async () => {
      // Failure becomes a value here, so it passes through the same isLatest check as a picture,
      // and a later success replaces it.
      const composed = await composeVisible({ layers, base }, PREVIEW_SIDE).catch((error: unknown) => {
        reportClientErrorFromCatch(error, 'AI分层/preview');
        return 'failed' as const;
      });
      if (isLatest) setPreview(composed);
    };
    const timer = setTimeout(() => void compose(), QUIET_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [layers, base]);

  // Needs a composed picture, because its size gives the scale. Say it is 512 by 384 at scale
  // 0.25: the longer side stands for 2048 layer pixels. Shown 256 screen pixels wide, that makes 8
  // layer pixels for each screen pixel, so a move of 10 shifts the layer by 80.
  const drag = (press: PointerEvent) => {
    if (!selected || typeof preview !== 'object' || !isMainPress(press)) return;
    press.preventDefault();
    // Layer pixels per screen pixel. The preview's longer side fills the square.
    const scale = Math.max(preview.width, preview.height) / preview.scale / press.currentTarget.clientWidth;
    // The offset at the time of the press. Each move is added to this fixed start and not to the
    // last position, so rounding errors do not add up.
    const { x, y } = offsetOf(selected, base);
    followPointer(press, {
      move: (dx, dy) =>
        setOffset(editor, selected.id, { x: Math.round(x + dx * scale), y: Math.round(y + dy * scale) }),
      // Nothing is left to do, since each move has already been written to the editor.
      end: () => undefined,
      // Puts back the stored percentages from before the press, and not the offset in pixels, so
      // that no conversion or rounding can shift the layer.
      takeBack: () => updateAiLayer(editor, selected.id, { xPct: selected.xPct, yPct: selected.yPct }),
    });
  };

  const fitted = 'absolute size-full object-contain';
  return (
    <>
      <div
        className={clsx(
          'image-checkerboard relative grid aspect-square touch-none place-items-center rounded-md',
          selected && 'cursor-move',
        )}
        title={
          selected
            ? t('preview_drag_hint', '拖拽移动 {layerId}', { layerId: selected.name })
            : t('preview_select_hint', '先在下方点选一个图层，即可在此拖拽移动它')
        }
        onPointerDown={drag}
      >
        {topmost && !preview && <span className="image-hint">{t('preview_generating', '预览生成中…')}</span>}
        {topmost && preview === 'failed' && (
          <SafeImage
            className={fitted}
            src={topmost.url}
            thumbnailWidth={400}
            alt={t('layer_preview_alt', '图层预览')}
          />
        )}
        {topmost && typeof preview === 'object' && (
          <BlobImage className={fitted} blob={preview.blob} alt={t('preview_alt', '预览')} />
        )}
      </div>
      {topmost && preview === 'failed' && (
        <p className="image-notice">
          {t('preview_unavailable', '合成预览暂不可用，当前显示最上方可见图层。你仍可调整图层或尝试正式合成。')}
        </p>
      )}
    </>
  );
}
