/*
 * Draws a polygon sticker and, for the author, the handles that move its vertices. While a vertex
 * is dragged, its new place is held in local state and laid over the points computed for the
 * current time, so that outline, glow and handles follow the pointer without a change to the
 * entity. The release writes the points through the editor; a cancelled drag just drops the local
 * state. Without an editor there are no handles and no faint fill.
 */
import clsx from 'clsx';
import { type PointerEvent, useMemo, useRef, useState } from 'react';
import { clamp, drawPolygon, GLOW_STEP_SEC, isPainted, pointsToClipPath, polygonStateAt, roundTo } from '#core';
import { type StageEntity, StagePolygonConfigSchema, type StagePolygonPoint } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { usePlayheadTime } from '../session/usePlayhead.ts';
import { Drawn } from './Drawn.tsx';
import { MissingPicture } from './Placeholder.tsx';
import { StageFlowGlowOverlay } from './StageFlowGlowOverlay.tsx';
import type { StageEntityProps } from './stickerProps.ts';

/** A faint fill, so that the author sees a hot zone that may be invisible to viewers. */
const FAINT_FILL = 'rgba(255, 255, 255, 0.08)';

/**
 * Either lock, that of the sticker or that of its points, withholds the handles. A polygon without
 * a config counts as editable, and its first stored move creates the config.
 */
export const hasEditablePoints = ({ type, isLocked, polygonConfig }: StageEntity): boolean =>
  type === 'polygon' && !isLocked && !polygonConfig?.lockPoints;

/**
 * Keeps the order of the points, since that order is the outline. With null, the points come back
 * unchanged in a new array.
 */
const withPoint = (points: readonly StagePolygonPoint[], moved: StagePolygonPoint | null) =>
  points.map((point) => (point.id === moved?.id ? moved : point));

export function StagePolygonEntity(props: StageEntityProps) {
  const { entity, geometry, editor, mediaUrl } = props;
  const { keyframes, glowEffect, activePointId } = entity.polygonConfig ?? {};
  const time = usePlayheadTime(keyframes?.length ? editor?.transport : null);
  const [dragged, setDragged] = useState<StagePolygonPoint | null>(null);

  const state = polygonStateAt(entity, time);
  const points = withPoint(state.points, dragged);
  // Rounded down to a whole step, so that the memo below returns the same array for every frame
  // within a step and the glow gets new points once per step. If the step were 0.1 s, 0.52 and
  // 0.58 would both give 0.5.
  const glowTime = Math.floor(time / GLOW_STEP_SEC) * GLOW_STEP_SEC;
  const glowPoints = useMemo(
    () => withPoint(polygonStateAt(entity, glowTime).points, dragged),
    [entity, glowTime, dragged],
  );

  // The points as they stand at the current time, with the moved one swapped in, replace those of
  // the config. A missing config is first filled with the schema's defaults.
  const store = (point: StagePolygonPoint) =>
    editor?.updateEntity(entity.id, ({ polygonConfig = StagePolygonConfigSchema.parse({}) }) => ({
      polygonConfig: { ...polygonConfig, points: withPoint(state.points, point), activePointId: point.id },
    }));

  // Only the medium and the background colour count here: a polygon with nothing but a glow still
  // gets the faint fill.
  const isBare = editor && !mediaUrl && !isPainted(entity.visual.backgroundColor);
  return (
    <Drawn drawing={drawPolygon(props, { ...state, points })}>
      {isBare && (
        <div
          className="absolute inset-0"
          data-stage-capture-helper="true"
          style={{ clipPath: pointsToClipPath(points), background: FAINT_FILL }}
        />
      )}
      {glowEffect && (
        <StageFlowGlowOverlay
          entityId={entity.id}
          points={glowPoints}
          glowConfig={glowEffect}
          width={geometry.pixelW}
          height={geometry.pixelH}
          playing={state.opacity > 0}
        />
      )}
      {mediaUrl && <MissingPicture of={props} />}
      {editor && props.isSelected && hasEditablePoints(entity) && (
        <VertexHandles
          of={props}
          points={points}
          activeId={dragged?.id ?? activePointId}
          onMove={setDragged}
          onDrop={store}
        />
      )}
    </Drawn>
  );
}

interface VertexHandlesProps {
  of: StageEntityProps;
  points: readonly StagePolygonPoint[];
  activeId: string | undefined;
  /**
   * Null ends the move, so that the stored points show again.
   */
  onMove: (point: StagePolygonPoint | null) => void;
  onDrop: (point: StagePolygonPoint) => void;
}

function VertexHandles({ of, points, activeId, onMove, onDrop }: VertexHandlesProps) {
  const { t } = useLanguage();
  const { entity, geometry, monitorScale } = of;
  // Set from press to release; while it is null, a pointer that merely hovers moves nothing. It
  // holds the point as it was at the press, so each move is computed from there and rounding
  // errors do not add up.
  const press = useRef<{ x: number; y: number; point: StagePolygonPoint } | null>(null);

  /** The pressed vertex, moved with the pointer. The movement is rotated back, since the sticker may be rotated. */
  function pointUnder({ clientX, clientY }: PointerEvent): StagePolygonPoint {
    const { x, y, point } = press.current!;
    // With a sticker rotated by 90°, a pointer that goes 50 pixels down has moved 50 to the right
    // along the sticker's own axes.
    const moved = new DOMMatrix().rotate(-entity.transform.rotation).transformPoint({ x: clientX - x, y: clientY - y });
    // Points are fractions of the box. At a monitor scale of 0.5, 50 screen pixels are 100 device
    // pixels; on a side of 400 that is 0.25, so a start of 0.25 becomes 0.5. The clamp keeps a
    // vertex inside the box.
    const along = (start: number, pixels: number, side: number) =>
      clamp(roundTo(start + pixels / monitorScale / side, 3), 0, 1);
    return { ...point, x: along(point.x, moved.x, geometry.pixelW), y: along(point.y, moved.y, geometry.pixelH) };
  }
  function begin(event: PointerEvent, point: StagePolygonPoint): void {
    if (event.button !== 0) return;
    // Keeps the press from the elements around the handle, which would otherwise get it too. The
    // capture then keeps a fast pointer from losing the small handle.
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    press.current = { x: event.clientX, y: event.clientY, point };
    // Reports the unmoved point, so that the handle is marked active before the first move.
    onMove(point);
  }
  function end(event: PointerEvent): void {
    // Must come before the press is cleared, since `pointUnder` reads it. A cancelled pointer
    // stores nothing.
    if (press.current && event.type === 'pointerup') onDrop(pointUnder(event));
    press.current = null;
    onMove(null);
  }

  return (
    <div className="stage-polygon-handles-overlay" data-stage-capture-helper="true">
      {points.map((point, index) => (
        <div
          key={point.id}
          className={clsx('stage-vertex', point.id === activeId && 'is-active')}
          style={{ left: `${point.x * 100}%`, top: `${point.y * 100}%`, scale: 1 / monitorScale }}
          title={`${point.name || t('stage.kinds.point', '点 {n}', { n: index + 1 })} (X: ${Math.round(point.x * 100)}%, Y: ${Math.round(point.y * 100)}%)`}
          onPointerDown={(event) => begin(event, point)}
          onPointerMove={(event) => press.current && onMove(pointUnder(event))}
          onPointerUp={end}
          onPointerCancel={end}
        >
          <span>{point.name || `P${index + 1}`}</span>
        </div>
      ))}
    </div>
  );
}
