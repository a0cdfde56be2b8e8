/** The frames, handles and guides over the device. Screenshots omit them. */
import clsx from 'clsx';
import { LayoutTemplate } from 'lucide-react';
import { type PointerEvent, useState } from 'react';
import {
  centreOf,
  drawnGeometry,
  isEntityInTimeWindow,
  resolveEntityTargetBox,
  clamp,
  type StageAnchorBoxes,
  type StageBox,
} from '#core';
import type { StageEntity } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { StageMonitorEntityLabel } from '#studio/layout/stage-inspector/entities/StageMonitorEntityLabel.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { hasEditablePoints } from '../entities/StagePolygonEntity.tsx';
import { followPointer } from '../followPointer.ts';
import { getStageSession, useStageSession } from '../session/session.ts';
import { useTransportState } from '../session/usePlayhead.ts';
import { computeCorridorGizmoGeometry } from './corridor.ts';
import { type DragMode, editTargetZone, getTargetZone, type Handle, HANDLES, type TargetZone } from './drag.ts';
import type { Hand } from './hand.ts';

interface OverlayProps {
  /** The stickers as the monitor shows them. */
  stickers: readonly StageEntity[];
  /**
   * In device pixels. The overlays lie outside the scaled device, so they multiply by `scale` to
   * find their place on the screen.
   */
  boxes: StageAnchorBoxes;
  time: number;
  /** Screen pixels for each pixel of the device. */
  scale: number;
  /**
   * Holds the signals for the dragged sticker, the hovered sticker and the snap lines, so that
   * each overlay can subscribe to just the one it draws.
   */
  hand: Hand;
}

/**
 * Draws lines one screen pixel thick whatever the scale, because this layer isn't scaled itself: a
 * line at 500 device pixels is drawn at 250 with a scale of 0.5. Zero is a valid position, so the
 * tests compare with null.
 */
export function SnapGuides({ hand, scale }: Pick<OverlayProps, 'hand' | 'scale'>) {
  const { x, y } = useSignalStore(hand.snapLines);
  return (
    <div className="stage-overlay overflow-hidden" data-stage-capture-helper="true">
      {x !== null && <div className="absolute inset-y-0 w-px bg-accent" style={{ left: x * scale }} />}
      {y !== null && <div className="absolute inset-x-0 h-px bg-accent" style={{ top: y * scale }} />}
    </div>
  );
}

export function StickerLabel({
  stickers,
  boxes,
  time,
  scale,
  hand,
  isSuppressed,
}: OverlayProps & { isSuppressed: boolean }) {
  const { outputs, selectedEntityId, transportController } = useStageSession();
  // Labels are hidden during playback, in addition to whatever reason the monitor has for
  // suppressing them.
  const isPlaying = useTransportState(transportController) === 'playing';
  return (
    <StageMonitorEntityLabel
      {...{ outputs, selectedEntityId, scale }}
      devBox={boxes.devBox}
      contentBox={boxes.contentBox}
      entities={stickers}
      hoveredEntityId={useSignalStore(hand.hoveredId)}
      currentTime={time}
      suppressed={isSuppressed || isPlaying}
    />
  );
}

/**
 * Draws what belongs to the selection: the target zone, then the bounds of a canvas or the frame
 * with its handles. A sticker outside its time window loses its frame, but its target zone can
 * still show.
 */
export function SelectedStickerOverlays({
  selected,
  stickers,
  boxes,
  time,
  scale,
  hand,
}: OverlayProps & { selected: StageEntity }) {
  const { t } = useLanguage();
  // While the signal holds a sticker, it stands in for the selected one, so the frame and the zone
  // follow the pointer.
  const sticker = useSignalStore(hand.dragged) ?? selected;
  // The box has to be resolved from the sticker chosen above: a drag can switch its anchor between
  // picture and device, and its shares then refer to the other box.
  const box = resolveEntityTargetBox(sticker, boxes, stickers);
  const { pixelX, pixelY, pixelW, pixelH } = drawnGeometry(sticker, box);
  const rectangle = { left: pixelX * scale, top: pixelY * scale, width: pixelW * scale, height: pixelH * scale };
  const { enabled, type } = sticker.draggable ?? {};
  const isFramed = sticker.type !== 'canvas' && !sticker.editorHidden && isEntityInTimeWindow(sticker, time);
  // A sticker whose points can be edited gets a dashed frame without resize handles.
  const editsPoints = hasEditablePoints(sticker);
  return (
    <div className="stage-overlay" data-stage-capture-helper="true">
      {enabled && type !== 'rotate' && getTargetZone(sticker).enabled && (
        <TargetZoneOverlay {...{ sticker, box, scale }} />
      )}
      {sticker.type === 'canvas' && !sticker.editorHidden && <CanvasFrame canvas={sticker} rectangle={rectangle} />}
      {isFramed && (
        <div className={clsx('stage-selection', editsPoints && 'is-dashed')} style={rectangle}>
          {!sticker.isLocked && !editsPoints && (
            <Handles
              purpose={t('stage.monitor.resize', '调整尺寸')}
              onPress={(event, handle) => hand.grasp(event, sticker, box, handle, scale)}
            />
          )}
        </div>
      )}
    </div>
  );
}

/** The least distance between opposite handles, in screen pixels. */
const FREE_MIDDLE = 26;

/**
 * Places eight handles around the nearest positioned ancestor. On a sticker 10 pixels wide the
 * stand-off is 13 - 5 = 8, so the side handles sit at -8 and 18, which is 26 apart; from 26 pixels
 * on it is 0 and they sit on the edges.
 */
function Handles({ purpose, onPress }: { purpose: string; onPress: (event: PointerEvent, handle: Handle) => void }) {
  // On a thin sticker the handles keep a distance; else a press on its middle would resize it instead of moving it.
  const standOff = `max(0px, ${FREE_MIDDLE / 2}px - 50%)`;
  // Reads the side from the letters of the handle: `nw` contains `w` and goes to the left edge,
  // while `n` contains neither `w` nor `e` and is centred across.
  const along = (handle: Handle, near: string, far: string) =>
    handle.includes(near) ? `calc(-1 * ${standOff})` : handle.includes(far) ? `calc(100% + ${standOff})` : '50%';
  return HANDLES.map((handle) => (
    <div
      key={handle}
      className="stage-handle"
      aria-label={`${handle} ${purpose}`}
      style={{ left: along(handle, 'w', 'e'), top: along(handle, 'n', 's'), cursor: `${handle}-resize` }}
      onPointerDown={(event) => onPress(event, handle)}
    />
  ));
}

/** A canvas draws nothing, so its bounds show while it is selected. */
function CanvasFrame({ canvas, rectangle }: { canvas: StageEntity; rectangle: StageBox }) {
  const ratio = canvas.canvasConfig?.aspectRatio ?? '16:9';
  return (
    <div
      className="stage-canvas-frame"
      style={{ ...rectangle, fontSize: clamp(Math.round(rectangle.width / 12), 12, 24) }}
    >
      <span className="stage-canvas-badge">
        <LayoutTemplate size={11} />
        {canvas.name}
        <small>({ratio})</small>
      </span>
      {ratio}
    </div>
  );
}

/** The zone to which the viewer has to drag the sticker. */
function TargetZoneOverlay({ sticker, box, scale }: { sticker: StageEntity; box: StageBox; scale: number }) {
  const { t } = useLanguage();
  // Set only while the zone is being dragged. The stored zone, or the default one beside the
  // sticker, applies when this is null.
  const [edited, setEdited] = useState<TargetZone | null>(null);
  const zone = edited ?? getTargetZone(sticker);

  function grasp(press: PointerEvent, mode: DragMode): void {
    if (press.button !== 0) return;
    // The handles are inside the zone, so a press on one would otherwise bubble up and begin a
    // move as well as a resize.
    press.stopPropagation();
    const { updateEntity } = getStageSession();
    // Kept in a plain variable because `end` would see the `edited` state of the render in which
    // the press happened.
    let targetZone: TargetZone | undefined;
    followPointer(press, {
      move(dx, dy) {
        // `zone` is the one from the moment of the press, so the deltas must count from there and
        // not from the last move. Dividing by the scale gives device pixels: 30 on the screen are
        // 60 at a scale of 0.5.
        targetZone = editTargetZone(zone, box, dx / scale, dy / scale, mode);
        setEdited(targetZone);
      },
      // A press without movement leaves `targetZone` undefined and stores nothing, so a mere click
      // doesn't turn the default zone into a stored one. The update merges into the sticker's
      // current `draggable`, which keeps its other settings.
      end(isReleased) {
        if (isReleased && targetZone)
          updateEntity(sticker.id, ({ draggable }) => (draggable ? { draggable: { ...draggable, targetZone } } : {}));
        setEdited(null);
      },
      takeBack: () => setEdited(null),
    });
  }

  const centre = centreOf(zone, box);
  // The minimum of 30 × 20 device pixels applies to the drawing alone and leaves the stored shares
  // as they are. A zone 0.02 wide in a box of 1000 is 20 pixels, is drawn as 30, and takes 15 on
  // the screen at a scale of 0.5.
  const [width, height] = [Math.max(30, zone.w * box.width) * scale, Math.max(20, zone.h * box.height) * scale];
  return (
    <>
      <DampingCorridor {...{ sticker, zone, box, scale }} />
      {!sticker.editorHidden && (
        <div
          className="stage-target-zone"
          data-stage-target-zone={sticker.id}
          style={{ left: centre.x * scale - width / 2, top: centre.y * scale - height / 2, width, height }}
          onPointerDown={(event) => grasp(event, 'move')}
        >
          <span>
            {t('stage.monitor.target', '目标终点:')} {sticker.name}
          </span>
          <Handles purpose={t('stage.monitor.resize_target_zone', '调整目标区')} onPress={grasp} />
        </div>
      )}
    </>
  );
}

/**
 * Shows how far the sticker may stray on its way to the zone. It receives the zone being edited,
 * so the corridor bends along during a drag, and it remains visible when the editor hides the zone
 * itself.
 */
function DampingCorridor({
  sticker,
  zone,
  box,
  scale,
}: {
  sticker: StageEntity;
  zone: TargetZone;
  box: StageBox;
  scale: number;
}) {
  const { t } = useLanguage();
  const damping = sticker.draggable?.damping;
  if (!damping?.enabled) return null;
  const { sX, sY, tX, tY, pathComfort, pathLimit } = computeCorridorGizmoGeometry(
    sticker.transform,
    zone,
    damping,
    box,
  );
  // The paths start from the sticker's top left corner, where its centre is (sX, sY). For a
  // sticker of 100 × 40 centred on (500, 200) the shift is (450, 180). It comes after `scale` in
  // the transform, so it counts in device pixels.
  const centre = centreOf(sticker.transform, box);
  return (
    <svg className="stage-corridor" aria-label={t('stage.monitor.move_area', '移动区域')}>
      <g transform={`scale(${scale}) translate(${centre.x - sX} ${centre.y - sY})`}>
        <path d={pathLimit} fill="var(--warn-ring)" stroke="var(--warn)" strokeDasharray="6 4" opacity={0.55} />
        <path d={pathComfort} fill="var(--ok-ring)" stroke="var(--ok)" strokeDasharray="4 3" opacity={0.8} />
        <line x1={sX} y1={sY} x2={tX} y2={tY} stroke="var(--ok)" strokeWidth={1} strokeDasharray="3 3" />
      </g>
    </svg>
  );
}
