/*
 * Lays out the device at its own pixel size, scales it with CSS and puts the background, the
 * question and the stickers inside it. The selection frame, snap guides and label are siblings
 * outside the scaled element and convert device pixels themselves. Session state and the shown
 * stickers flow down into both groups, while presses come back through one shared hand, which
 * publishes the drag as signals. Panning, shortcuts and the context menu are connected here too.
 */
import clsx from 'clsx';
import { useEffect, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { resolveStageSurface } from '#core';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { Size } from '#studio/layout/simulator/device-shell/geometry.ts';
import { useStageEntityContextMenu } from '#studio/layout/stage-inspector/sticker-menu/useStickerMenu.tsx';
import { isAwayFromSelected } from '#studio/state/shortcuts/dispatch.ts';
import { type LayerEditor, StageMonitorEntityLayer } from '../entities/StageMonitorEntityLayer.tsx';
import { useStageKeys } from '../keys.ts';
import { useStageSession } from '../session/session.ts';
import { useStageSystemTexts, type VariableValues } from '../variables.ts';
import { StageMonitorVideoLayer } from './Background.tsx';
import { createHand } from './hand.ts';
import { SelectedStickerOverlays, SnapGuides, StickerLabel } from './Overlays.tsx';
import { StageMonitorQuestion } from './Question.tsx';
import { useShownStickers } from './shownStickers.ts';
import { usePan } from './usePan.ts';

interface StageMonitorViewportProps {
  /**
   * The space available to the monitor, in screen pixels. A new object centres the view again,
   * even with equal numbers, so keep it stable between renders.
   */
  room: Size;
  /** Screen pixels for each pixel of the device. */
  scale: number;
  variableValueMap: VariableValues;
  onTogglePlay: () => void;
}

/** Empty space around a device that is larger than the viewport, so that its edges can be reached. */
const MARGIN = 80;

/** The test device on which stickers are laid out by hand. */
export function StageMonitorViewport({ room, scale, variableValueMap, onTogglePlay }: StageMonitorViewportProps) {
  const { t } = useLanguage();
  const session = useStageSession();
  const {
    context,
    deviceW,
    deviceH,
    selectedEntityId,
    setSelectedEntityId,
    updateEntity,
    transportController: transport,
  } = session;
  // Must keep its identity between renders, since the shown stickers are worked out from it.
  const surface = useSurface();
  const { boxes } = surface;
  // Passing the function itself makes React call it for the first render alone, so one hand and
  // its signals last as long as the monitor is mounted.
  const [hand] = useState(createHand);
  // Subscribes to the id and not to the sticker, so the monitor renders when a drag begins or ends
  // but not for each step of the pointer.
  const draggedId = useSyncExternalStore(hand.dragged.subscribe, () => hand.dragged.get()?.id);
  const { stickers, time } = useShownStickers(surface, variableValueMap, draggedId);
  // Searched among the shown stickers, so it is undefined, and no frame is drawn, when the
  // selected one isn't among them.
  const selected = stickers.find(({ id }) => id === selectedEntityId);
  const { isPanning, isSpaceHeld, panHandlers } = usePan({
    onGroundClick: () => setSelectedEntityId(null),
    onSpace: onTogglePlay,
  });

  // Yields the action only if each condition holds, and a falsy value otherwise. The check of
  // `selectedEntity` comes before the id is used as non-null.
  useStageKeys(
    (event) =>
      (event.key === 'Delete' || event.key === 'Backspace') &&
      !!session.selectedEntity &&
      !isAwayFromSelected(event, true) &&
      (() => session.deleteEntity(selectedEntityId!)),
  );
  // A sticker that vanishes under the pointer may send no leave event, so the hover is cleared
  // when the stage or the selection changes.
  useEffect(() => hand.hoveredId.set(null), [hand, session.stageKey, selectedEntityId]);

  const { openMenu, menu } = useStageEntityContextMenu();
  // Memoized so that the sticker layer gets the same editor from render to render. A new scale has
  // to rebuild it, or a press would convert pointer movement with the old one.
  const editor = useMemo<LayerEditor>(
    () => ({
      transport,
      updateEntity,
      dragged: hand.dragged,
      onHoverEntity: hand.hoveredId.set,
      onSelectEntity: setSelectedEntityId,
      onPointerDownEntity: (event, sticker, box) => hand.grasp(event, sticker, box, 'move', scale),
      onContextMenuEntity: ({ clientX, clientY }, sticker) => openMenu(clientX, clientY, sticker),
    }),
    [transport, updateEntity, hand, setSelectedEntityId, scale, openMenu],
  );

  // A CSS transform doesn't change the space an element takes up, so the wrapper gets the scaled
  // size explicitly, in whole pixels: 1080 at 0.333 becomes 360.
  const screen = { width: Math.round(deviceW * scale), height: Math.round(deviceH * scale) };
  const overflows = screen.width > room.width || screen.height > room.height;
  const area = useRef<HTMLDivElement>(null);
  // Centres the view before the browser paints, which avoids a visible jump. With 1200 pixels of
  // content in 800 of viewport it scrolls to 200; without overflow the result is 0.
  useLayoutEffect(() => {
    const { scrollWidth, scrollHeight, clientWidth, clientHeight } = area.current!;
    area.current!.scrollTo((scrollWidth - clientWidth) / 2, (scrollHeight - clientHeight) / 2);
  }, [screen.width, screen.height, room]);
  const device = useRef<HTMLDivElement>(null);
  // Writes the time straight to the element, so a tick of the clock needs no render for this
  // attribute.
  useEffect(
    () =>
      transport.subscribeTime((seconds) => device.current?.setAttribute('data-stage-current-time', String(seconds))),
    [transport],
  );

  // A square device counts as portrait, which also decides its corner radius.
  const isPortrait = deviceH >= deviceW;
  const name = isPortrait
    ? t('stage.monitor.portrait_stage', '移动竖屏主监视器')
    : t('stage.monitor.landscape_stage', '影视宽屏主监视器');
  const overlay = { stickers, boxes, time, scale, hand };
  return (
    <div className="stage-monitor" data-shows-selected data-hint-anchor="stage-context-labels">
      <div
        ref={area}
        className={clsx(
          'stage-monitor-scroll',
          overflows && 'can-scroll',
          isSpaceHeld && 'can-pan',
          isPanning && 'is-panning',
        )}
        {...panHandlers}
      >
        <div className="stage-monitor-ground" data-stage-ground style={{ padding: overflows ? MARGIN / 2 : 0 }}>
          <div className="relative" style={screen} data-hint-anchor="stage-sticker-context-tools">
            <div
              ref={device}
              className="stage-device"
              style={{
                width: deviceW,
                height: deviceH,
                transform: `scale(${scale})`,
                borderRadius: isPortrait ? 16 : 4,
              }}
              data-stage-ground
              data-stage-pan-surface="true"
              data-stage-target-type={context?.targetType}
              data-stage-target-id={context?.targetId}
              data-stage-chapter-index={context?.chapterIndex}
              data-stage-ending-variant={context?.endingVariant}
              data-stage-device-width={deviceW}
              data-stage-device-height={deviceH}
              data-stage-scale={scale}
            >
              <StageMonitorVideoLayer contentBox={boxes.contentBox} scale={scale} />
              <StageMonitorQuestion />
              <StageMonitorEntityLayer
                key={session.stageKey}
                entities={stickers}
                currentTime={time}
                devBox={boxes.devBox}
                contentBox={boxes.contentBox}
                baseBoxes={surface.baseBoxes}
                resources={session.resources}
                systemTexts={useStageSystemTexts()}
                monitorScale={scale}
                {...{ variableValueMap, selectedEntityId, editor }}
              />
            </div>
            <SnapGuides hand={hand} scale={scale} />
            {selected && <SelectedStickerOverlays key={selected.id} selected={selected} {...overlay} />}
            <StickerLabel {...overlay} isSuppressed={isPanning || isSpaceHeld || draggedId !== undefined} />
          </div>
        </div>
      </div>
      <p className="stage-monitor-caption" data-stage-capture-helper="true">
        {session.isPresetEditing ? t('stage.monitor.preset_reference', '预制件位置参考画布（黑色）') : name}
        <span>{`${deviceW}×${deviceH} (${Math.round(scale * 100)}%)`}</span>
      </p>
      {menu}
    </div>
  );
}

/** Returns the same object while only stickers change, so that one edit doesn't redraw them all. */
function useSurface() {
  const { currentStage, deviceW, deviceH, bgNaturalRatio } = useStageSession();
  // Turned into text so that equal measures compare as equal, whatever object they arrive in. The
  // surface must therefore be plain data: JSON would drop a function and turn Infinity into null.
  const measures = JSON.stringify(resolveStageSurface(currentStage, deviceW, deviceH, bgNaturalRatio));
  return useMemo(() => JSON.parse(measures) as ReturnType<typeof resolveStageSurface>, [measures]);
}
