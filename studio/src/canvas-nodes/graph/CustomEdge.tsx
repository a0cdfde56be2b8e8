import { EdgeLabelRenderer, type EdgeProps, type EdgeTypes, getBezierPath } from '@xyflow/react';
import { memo } from 'react';
import { translate } from '#studio/i18n/language.tsx';
import type { StoryCanvasEdge } from './model.ts';

/** Draws a connection on the canvas. A selected one is highlighted and has a delete button. */
const CustomEdge = memo(function CustomEdge(edge: EdgeProps<StoryCanvasEdge>) {
  const { id, style, markerEnd, selected = false, data } = edge;
  const [path, labelX, labelY] = getBezierPath(edge);
  const onDelete = selected ? data?.onDelete : undefined;
  const dashes = data?.isOneOfMany ? dashEnds(edge) : undefined;
  return (
    <>
      <path d={path} fill="none" stroke="transparent" strokeWidth={10} pointerEvents="stroke" cursor="pointer" />
      <path
        id={id}
        d={path}
        fill="none"
        markerEnd={markerEnd}
        className="react-flow__edge-path"
        pathLength={dashes?.pathLength}
        style={{
          ...style,
          ...(dashes && { strokeDasharray: dashes.strokeDasharray }),
          // Lines are faint, so that dozens can be told apart. `opacity` would need a compositing layer for each.
          strokeOpacity: 0.45,
          ...(selected && SELECTED_STYLE),
        }}
      />
      {onDelete && (
        <EdgeLabelRenderer>
          <button
            type="button"
            title={translate('canvas.card.delete_line', '删除此连线')}
            className="nodrag nopan pointer-events-auto absolute z-1000 flex size-5 cursor-pointer items-center justify-center rounded-full bg-err text-2xs text-on-err"
            // The button scales like the titles, so that it is large enough to hit at a small zoom.
            style={{
              transform: `translate(-50%, -50%) translate(${labelX}px, ${labelY}px) scale(var(--sn-title-scale, 1))`,
            }}
            onClick={(event) => {
              event.stopPropagation();
              onDelete();
            }}
          >
            ✕
          </button>
        </EdgeLabelRenderer>
      )}
    </>
  );
});

/** In pixels. In a chapter with many lines, longer ones are dashed only at their ends. */
const DASHED_LENGTH = 1600;
const DASHES_AT_EACH_END = 80;

/** The dash pattern of a long line: dashes at its ends only, since thousands are slow to draw, even out of view. */
function dashEnds({ style, sourceX, sourceY, targetX, targetY }: EdgeProps<StoryCanvasEdge>) {
  const length = Math.hypot(targetX - sourceX, targetY - sourceY);
  if (!style?.strokeDasharray || length <= DASHED_LENGTH) return undefined;
  const [dash = 0, gap = 0] = String(style.strokeDasharray).split(' ').map(Number);
  const end = `${dash} ${gap} `.repeat(DASHES_AT_EACH_END);
  const middle = length - 2 * DASHES_AT_EACH_END * (dash + gap);
  return { pathLength: length, strokeDasharray: `${end}${middle} ${gap} ${end}` };
}

const SELECTED_STYLE = { strokeOpacity: 1, stroke: 'var(--color-accent)', strokeWidth: 2.5 };

export const edgeTypes: EdgeTypes = { default: CustomEdge };
