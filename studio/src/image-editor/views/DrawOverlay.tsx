/*
 * Shows the drawing over the picture: finished strokes and shapes, the mark being drawn, text
 * labels, and the field for a new label. Everything is placed in percent of the frame, so it
 * follows the preview's size. Finished marks come from the edit record, while the current stroke,
 * shape and pending label are separate editor state. The current stroke bypasses React's rendering
 * and adds its points to the SVG element directly.
 */
import clsx from 'clsx';
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { confirmTextLabel } from '../core/gestures.ts';
import {
  type DrawPath,
  type DrawShape,
  LABEL_FONT,
  LABEL_SHADOW,
  LABEL_STEP_PX,
  lineThrough,
  outlineOf,
  type Point,
} from '../layers/drawing.ts';
import { MAX_IMAGE_EDITOR_TEXT_LENGTH } from '../layers/records.ts';
import { useEditor, useEditorState, useTexts } from './context.ts';

/**
 * Stretches a 100 × 100 coordinate system over the frame, so points in percent can be used as they
 * are. Without "none" the SVG would keep its square proportions and marks would shift on a picture
 * that isn't square.
 */
const IN_PERCENT = { viewBox: '0 0 100 100', preserveAspectRatio: 'none' };

const placeOf = ({ x, y }: Point) => ({ left: `${x}%`, top: `${y}%` });

export function DrawOverlay() {
  const paths = useEditorState(({ edit }) => edit.drawPaths);
  const shapes = useEditorState(({ edit }) => edit.drawShapes);
  const labels = useEditorState(({ edit }) => edit.drawTextLabels);
  const pendingText = useEditorState((state) => state.pendingText);
  // The first stroke is drawn on top of all layers, where the drawing's layer is then added.
  const zIndex = useEditorState(({ edit }) => edit.layerOrder.indexOf('draw') + 1 || edit.layerOrder.length + 1);
  // Without a drawing, `indexOf` gives -1, and -1 + 1 = 0 makes `||` take the second value. With
  // three layers that is 4, one above the top layer's 3.
  return (
    <>
      <div className="image-drawing" style={{ zIndex }}>
        <svg {...IN_PERCENT}>
          {[...paths, ...shapes].map((mark) => (
            <Mark key={mark.id} mark={mark} />
          ))}
        </svg>
        <MarkInProgress />
        {labels.map((label) => (
          <span
            key={label.id}
            style={{
              ...placeOf(label),
              color: label.color,
              fontFamily: LABEL_FONT,
              fontSize: label.fontSize * LABEL_STEP_PX,
              textShadow: `0 0 ${LABEL_SHADOW}em black`,
              rotate: `${label.rotation ?? 0}deg`,
            }}
          >
            {label.text}
          </span>
        ))}
      </div>
      {pendingText && <PendingLabel at={pendingText} />}
    </>
  );
}

/**
 * Finished marks are skipped when another is added, as long as their records stay the same
 * objects. An edit must therefore replace a mark's record, not change it in place.
 */
const Mark = memo(function Mark({ mark }: { mark: DrawPath | DrawShape }) {
  // Only freehand paths have points. Their list has a single entry, so `isFilled` is undefined and
  // they are never filled.
  const [outline, isFilled] = 'points' in mark ? [lineThrough(mark.points)] : [outlineOf(mark), mark.style === 'fill'];
  return <path d={outline} stroke={mark.color} strokeWidth={mark.size} fill={isFilled ? mark.color : 'none'} />;
});

/** Draws the current stroke or shape. Only new points are added to the line, so long strokes stay fast. */
function MarkInProgress() {
  const editor = useEditor();
  const stroke = useEditorState((state) => state.currentPath);
  const shape = useEditorState((state) => state.currentShape);
  const line = useRef<SVGPolylineElement>(null);
  const shown = useRef<readonly Point[]>(null);
  // Runs before the browser paints, so new points appear in the same frame. The effect depends on
  // the stroke object, so the stroke has to be a new object for added points to show, even if its
  // points array is the same one.
  useLayoutEffect(() => {
    if (!stroke || !line.current) return;
    const { points, ownerSVGElement } = line.current;
    // A different array means that the points already shown may not belong to this stroke, so the
    // line starts afresh. The same array is taken to have only grown.
    if (shown.current !== stroke.points) points.clear();
    shown.current = stroke.points;
    // The line's own length tells what is missing: with 120 points shown and 123 in the stroke,
    // only the last three are added.
    for (const point of stroke.points.slice(points.length)) {
      points.appendItem(Object.assign(ownerSVGElement!.createSVGPoint(), point));
    }
  }, [stroke]);
  return (
    <svg {...IN_PERCENT} className="will-change-transform">
      {shape && <Mark mark={shape} />}
      {stroke && (
        <polyline ref={line} fill="none" stroke={editor.state.brushColor} strokeWidth={editor.state.brushSize} />
      )}
    </svg>
  );
}

/** Focuses the field twice, since the press that placed the label takes the focus away again. */
const focusSoon = (field: HTMLInputElement) => {
  // This function stays the same between renders, so React calls it only when the field appears,
  // not on each key typed. The returned cleanup stops the timer if the label is closed within the
  // 50 ms.
  const timer = setTimeout(() => field.focus(), 50);
  field.focus();
  return () => clearTimeout(timer);
};

function PendingLabel({ at }: { at: Point }) {
  const editor = useEditor();
  const t = useTexts('imageNode.drawOverlay');
  const [text, setText] = useState('');
  // Clearing pendingText unmounts the form, and the text typed so far goes with its local state.
  const cancel = () => editor.set({ pendingText: null });
  return (
    <form
      className={clsx('image-float flex gap-1 p-1', at.x > 60 && '-translate-x-full', at.y > 90 && '-translate-y-full')}
      style={placeOf(at)}
      onPointerDown={(press) => press.stopPropagation()}
      onKeyDown={(event) => event.key === 'Escape' && !isComposing(event) && cancel()}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load a page.
        event.preventDefault();
        confirmTextLabel(editor, text);
      }}
    >
      <input
        ref={focusSoon}
        className="studio-input h-control-sm w-36"
        placeholder={t('textPlaceholder', '输入文字...')}
        maxLength={MAX_IMAGE_EDITOR_TEXT_LENGTH}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <StudioButton type="submit" variant="primary" size="compact">
        {t('confirm', '确认')}
      </StudioButton>
      <StudioButton size="compact" onClick={cancel}>
        {t('cancel', '取消')}
      </StudioButton>
    </form>
  );
}
