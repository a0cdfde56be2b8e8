/** The picture, fitted into the available area, with its layers over it. Layers are placed in percent of its frame. */
import clsx from 'clsx';
import { type CSSProperties, type PointerEvent, useCallback, useId } from 'react';
import { buildCssFilter, buildCssTransform, lengthUnitOf } from '#studio/state/images/adjustments.ts';
import { usePerfState } from '#studio/state/performance/knobs.ts';
import { cropRegion } from '#studio/state/images/pictures.ts';
import { fitPictureInto } from '../core/commands.ts';
import { clearPart } from '../core/cropping.ts';
import { FRAME_CLASS, handleDrawStart, isMainPress } from '../core/gestures.ts';
import { clearSelection } from '../core/layerEdits.ts';
import { currentImage, isReadOnly, shownScale, shownSize, showsEffects } from '../core/state.ts';
import { turnedSize } from '../layers/reframe.ts';
import { useEditor, useEditorState, useTexts } from './context.ts';
import { CropOverlay } from './CropOverlay.tsx';
import { DrawOverlay } from './DrawOverlay.tsx';
import { LayerOverlays } from './LayerOverlays.tsx';
import { SafeImage } from './SafeImage.tsx';

export function ImagePreview() {
  const editor = useEditor();
  // Width and height are selected as separate numbers, which compare by value, so a new size
  // object with the same numbers doesn't count as a change.
  const width = useEditorState((state) => shownSize(state).width);
  const height = useEditorState((state) => shownSize(state).height);
  const activeTab = useEditorState((state) => state.activeTab);
  const isTyping = useEditorState((state) => state.toolMode === 'text');
  const bgHidden = useEditorState(({ edit }) => edit.bgHidden);
  const readOnly = useEditorState(isReadOnly);
  // Gives the distances from the top, right, bottom and left edges, in the order of a CSS inset. A
  // part at x 10, y 20 with width 50 and height 60 becomes "20% 40% 20% 10%". It reaches the style
  // sheet as `--cut`.
  const cut = useEditorState((state) => {
    const { x, y, width, height } = clearPart(state);
    return `${y}% ${100 - x - width}% ${100 - y - height}% ${x}%`;
  });
  // Decides both the cursor and whether a press on the frame starts a mark, so the two can't
  // disagree.
  const isDrawing = activeTab === 'draw' && !readOnly;

  // Memoized because React detaches and reattaches a ref callback that changes, which would
  // replace the observer on every render. The observer also reports once when it starts, which
  // gives the first fit.
  const measure = useCallback(
    (area: HTMLDivElement) => {
      const observer = new ResizeObserver(([entry]) => {
        // Rounding down keeps the bounds within the area: 640.7 becomes 640.
        const bounds = { width: Math.floor(entry!.contentRect.width), height: Math.floor(entry!.contentRect.height) };
        // An area that isn't laid out reports 0 × 0. The former fit is then kept.
        if (bounds.width > 0 && bounds.height > 0) fitPictureInto(editor, bounds);
      });
      observer.observe(area);
      return () => observer.disconnect();
    },
    [editor],
  );
  // Gets the presses that bubble up to the area. Parts that must keep the selection, such as a
  // layer's toolbar, stop their presses before they arrive here.
  const deselect = (press: PointerEvent) => isMainPress(press) && clearSelection(editor);

  // leaveField is attached to the capture phase, so it runs before the handlers of the frame and
  // layers, and also for presses whose propagation they stop.
  return (
    <div
      ref={measure}
      className="image-area"
      data-shows-selected
      onPointerDown={deselect}
      onPointerDownCapture={(press) => leaveField(press, editor.state.pendingText !== null)}
    >
      <div
        className={clsx(
          FRAME_CLASS,
          'image-checkerboard',
          bgHidden && 'rounded-sm',
          readOnly && 'is-processing',
          isDrawing && (isTyping ? 'cursor-text' : 'cursor-crosshair'),
        )}
        style={{ width, height, '--cut': cut } as CSSProperties}
        onPointerDown={isDrawing ? (press) => handleDrawStart(editor, press) : undefined}
      >
        {!bgHidden && <BaseImage width={width} height={height} />}
        {activeTab === 'crop' && !bgHidden && !readOnly && <CropOverlay />}
        <LayerOverlays frame={{ width, height }} />
        <DrawOverlay />
      </div>
      <SizeBadge />
    </div>
  );
}

/** Lets keys act on the picture again after a press on it, unless a new label is being typed. */
function leaveField(press: PointerEvent, isLabelPending: boolean): void {
  const focused = document.activeElement;
  // A press inside the form of the focused field, such as on its confirm button, leaves the focus
  // alone.
  if (!(focused instanceof HTMLElement) || focused.closest('form')?.contains(press.target as Node)) return;
  if (isLabelPending) press.preventDefault();
  else focused.blur();
}

/** The base image. CSS shows most effects at once, and a rendered preview replaces it when it is ready. */
function BaseImage({ width, height }: { width: number; height: number }) {
  // Unique on the page, so the CSS filter can't pick up the SVG filter of another preview.
  const filterId = useId();
  // Without a graphics card this filter is too slow, so sharpening appears only in the rendered preview.
  const sharpenFilterId = usePerfState().dims?.gpuClass === 'software' ? undefined : filterId;
  const { url } = useEditorState(currentImage);
  const withEffects = useEditorState(showsEffects);
  const adjust = useEditorState(({ edit }) => edit.adjust);
  const filterPreset = useEditorState(({ edit }) => edit.filterPreset);
  const transform = useEditorState(({ edit }) => edit.transform);
  // Lengths in the CSS filter are multiplied by the scale of the preview, so that they change
  // along with its size on the screen.
  const lengthUnit = useEditorState((state) => lengthUnitOf(state.opened) * shownScale(state));
  const baked = useEditorState((state) => state.bakedPreview);
  const alt = useTexts('imageNode.imagePreview')('editPreview', '编辑预览');
  // The rendered preview is a DOM node that React doesn't manage, so it is put in place by hand. A
  // new preview makes a new callback, which React then calls with the same element, and the old
  // content is replaced.
  const showBaked = useCallback((place: HTMLElement | null) => place?.replaceChildren(baked ?? ''), [baked]);

  // The frame has the size after turning, but the image is laid out before its CSS transform. For
  // a quarter turn, a frame of 300 × 200 needs an image of 200 × 300, which the transform then
  // turns into the frame.
  const size = turnedSize({ width, height }, transform);
  const filter = withEffects ? buildCssFilter(adjust, filterPreset, lengthUnit, sharpenFilterId) : undefined;
  // The kernel's sum has to stay 1, or sharpening would change the brightness of even areas. At
  // 50, each side is -0.5 and the middle is 1 + 2 = 3, and 3 - 4 × 0.5 = 1.
  const side = -adjust.sharpen / 100;
  // Under a rendered preview the image is hidden but not removed, so it is there at once when the
  // preview is dropped.
  return (
    <>
      {adjust.sharpen > 0 && (
        <svg className="absolute size-0">
          <filter id={filterId} colorInterpolationFilters="sRGB">
            <feConvolveMatrix
              preserveAlpha="true"
              kernelMatrix={[0, side, 0, side, 1 - 4 * side, side, 0, side, 0].join(' ')}
            />
          </filter>
        </svg>
      )}
      <SafeImage
        className="image-base transition-[filter] duration-120"
        decoding="async"
        crossOrigin="anonymous"
        src={url}
        alt={alt}
        style={{ ...size, filter, transform: buildCssTransform(transform), ...(baked && { visibility: 'hidden' }) }}
      />
      {baked && <div ref={showBaked} className="image-base size-full *:size-full" role="img" aria-label={alt} />}
    </>
  );
}

/** Shows the size of the picture itself, not of its preview on the screen. */
function SizeBadge() {
  // Selects the finished text, so the badge changes only when the numbers do. Turning comes before
  // cropping, because the crop is in percent of the turned picture.
  const size = useEditorState((state) => {
    const { width, height } = cropRegion(turnedSize(currentImage(state), state.edit.transform), clearPart(state));
    return `${width} × ${height}`;
  });
  return <span className="image-size top-2 right-2">{size}</span>;
}
