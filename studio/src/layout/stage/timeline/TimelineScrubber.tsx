/*
 * Connects the timeline's grid, transport panel, keys and track menu to the stage session. The
 * session's stickers become rows for the grid, and the grid reports presses and drags back, which
 * turn into a selection, a scrub of the transport or a new time window. During a drag the rows are
 * held still, and the drop writes the window and has them built again. Rendering subscribes
 * through `useStageSession`, while handlers call `getStageSession` to read the state of the
 * moment.
 */
import { type MouseEvent, type PointerEvent, useCallback, useMemo, useRef, useState } from 'react';
import { clamp } from '#core';
import { useLanguage } from '#studio/i18n/language.tsx';
import { followPointer } from '../followPointer.ts';
import { useStageKeys } from '../keys.ts';
import { isUntimed } from '../session/background.ts';
import { getStageSession, type StageSession, useStageSession } from '../session/session.ts';
import { draggedBlock, MediaBlock, PlaceholderBlock, StickerBlock } from './blocks.tsx';
import { Grid } from './Grid.tsx';
import {
  buildTimelineRows,
  entityIdFromActionId,
  FPS,
  snapTime,
  type TimedSticker,
  type TimelineBlock,
  type TimeWindow,
  WHOLE_SPAN,
  windowOfBlock,
  withInPoint,
  withOutPoint,
} from './model.ts';
import { TimelineTrackMenu, type TrackMenuRequest } from './TrackMenu.tsx';
import { TimelineTransportPanel } from './TransportPanel.tsx';
import { type GridScroll, useTimelineWheelZoom } from './useZoom.ts';

export interface TransportActions {
  onTogglePlay: () => void;
  onReset: () => void;
}

/** The body of the timeline: transport, ruler and a row for each track. */
export function TimelineScrubber({ onTogglePlay, onReset }: TransportActions) {
  const { t } = useLanguage();
  const transport = useStageSession((session) => session.transportController);
  // The floor of 0.1 seconds keeps the duration above zero for rows, zoom and scrubbing. `trim`
  // doesn't use it and passes the session's own duration.
  const duration = useStageSession((session) => Math.max(0.1, session.duration));
  const isLocked = useStageSession(({ bgContext }) => isUntimed(bgContext));
  const canTrim = useStageSession(({ entities }) => entities.length > 0) && !isLocked;
  // Null means that there is no sticker to trim, an empty string that the sticker has no name. The
  // two must stay apart, hence `??`: with `||`, an unnamed sticker would count as none and its
  // trim buttons would be disabled.
  const trimmedName = useStageSession((session) => trimmedSticker(session)?.name ?? null);
  const { rows, dragBlock, dropBlock } = useRows(duration, isLocked);
  const selectedId = useStageSession(({ selectedEntity }) => selectedEntity?.id);
  // Stickers can share a row, so the row is found through its blocks and not by an id of its own.
  const selectedRow = rows.find(({ actions }) => actions.some(({ id }) => entityIdFromActionId(id) === selectedId));
  const container = useRef<HTMLDivElement>(null);
  const grid = useRef<GridScroll>(null);
  const zoom = useTimelineWheelZoom(container, grid, duration);

  const [menu, setMenu] = useState<TrackMenuRequest | null>(null);
  // Selects the sticker too, so that the selection matches the one the menu acts on. The empty
  // dependency list is enough, since the session is fetched inside.
  const openMenu = useCallback((event: MouseEvent, entityId: string) => {
    event.preventDefault();
    getStageSession().setSelectedEntityId(entityId);
    setMenu({ x: event.clientX, y: event.clientY, entityId });
  }, []);

  // While a sticker is selected, the steps are for its timing.
  const stepFrame = (direction: number) => transport.step(direction / FPS, !getStageSession().selectedEntityId);
  const trimming = {
    name: trimmedName === '' ? t('stage.timeline.selected_sticker', '当前贴片') : trimmedName,
    setInPoint: () => trim(withInPoint),
    setOutPoint: () => trim(withOutPoint),
    setSpanAll: () => trim(() => WHOLE_SPAN),
  };
  useStageKeys(({ code, ctrlKey, metaKey, altKey, repeat }) => {
    // A held key repeats. Space ignores the repeats, which would otherwise switch playback on and
    // off, while the arrows accept them and keep stepping.
    const always: Record<string, () => void> = {
      Space: () => repeat || onTogglePlay(),
      ArrowLeft: () => stepFrame(-1),
      ArrowRight: () => stepFrame(1),
    };
    const plain: typeof always = {
      KeyI: trimming.setInPoint,
      KeyO: trimming.setOutPoint,
      KeyK: transport.pause,
      // L only starts playback and does nothing while it runs, unlike Space, which toggles.
      KeyL: () => transport.isPlaying() || onTogglePlay(),
      KeyJ: () => {
        transport.pause();
        stepFrame(-1);
      },
    };
    const zooms: typeof always = {
      Equal: zoom.zoomIn,
      NumpadAdd: zoom.zoomIn,
      Minus: zoom.zoomOut,
      NumpadSubtract: zoom.zoomOut,
      Digit0: zoom.fitToWindow,
    };
    return always[code] ?? (ctrlKey || metaKey ? zooms[code] : !altKey && plain[code]);
  });

  function scrub(press: PointerEvent, timeAt: (clientX: number) => number): void {
    // Alt is read at each move, so snapping can be switched off and on within one drag. The
    // transport must move before `letGoOfSticker`, which asks it whether the playhead has left the
    // still.
    const moveTo = (clientX: number, isFree: boolean) => {
      const time = clamp(timeAt(clientX), 0, duration);
      transport.scrub(isFree ? time : snapTime(time, getStageSession().entities, duration, zoom.scaleWidth));
      letGoOfSticker();
    };
    // Scrubbing starts before the first move, and the press itself counts as that move, so a click
    // without a drag also places the playhead. `end` has to close what is opened here.
    transport.startScrubbing();
    moveTo(press.clientX, press.altKey);
    followPointer(press, {
      move: (_dx, _dy, { clientX, altKey }) => moveTo(clientX, altKey),
      end: () => transport.stopScrubbing(),
    });
  }

  // An id without a sticker belongs to the media clip or to a placeholder. Stickers get their
  // length from the block, but the media block spans the whole duration.
  function renderBlock({ id, start, end }: TimelineBlock) {
    const entityId = entityIdFromActionId(id);
    if (entityId) return <StickerBlock entityId={entityId} length={end - start} onMenu={openMenu} />;
    return id === 'media-clip' ? <MediaBlock span={duration} /> : <PlaceholderBlock />;
  }

  return (
    <div className="timeline-body">
      <TimelineTransportPanel
        {...{ onTogglePlay, onReset, stepFrame, zoom }}
        trimming={canTrim ? trimming : undefined}
      />
      <div ref={container} className="relative min-w-0 flex-1" data-shows-selected>
        <Grid
          ref={grid}
          {...{ rows, duration, transport, renderBlock }}
          selectedRowId={selectedRow?.id}
          scaleWidth={zoom.scaleWidth}
          room={zoom.room}
          onPressBlock={(entityId) => getStageSession().setSelectedEntityId(entityId)}
          onDragBlock={dragBlock}
          onDropBlock={dropBlock}
          onPressGround={scrub}
        />
      </div>
      {menu && <TimelineTrackMenu {...menu} rows={rows} onClose={() => setMenu(null)} />}
    </div>
  );
}

/**
 * Falls back to the only sticker on the stage. With two or more and none selected it gives
 * undefined, since the choice would be unclear.
 */
const trimmedSticker = ({ selectedEntity, entities }: StageSession) =>
  selectedEntity ?? (entities.length === 1 ? entities[0] : undefined);

/** Over a question's still the playhead only looks for a place to cut. Ending pages need it for the sticker's timing. */
function letGoOfSticker(): void {
  const { transportController, bgContext, setSelectedEntityId } = getStageSession();
  if (transportController.isOffStill() && isUntimed(bgContext)) setSelectedEntityId(null);
}

function trim(change: (window: TimeWindow, time: number, duration: number) => TimeWindow): void {
  const session = getStageSession();
  const sticker = trimmedSticker(session);
  if (!sticker || isUntimed(session.bgContext)) return;
  const time = session.transportController.getTime();
  session.updateEntity(sticker.id, ({ timeWindow = WHOLE_SPAN }) => ({
    timeWindow: change(timeWindow, time, session.duration),
  }));
}

/** Rebuilds the rows when a timing changes, and after each drop, since the grid writes into them. */
function useRows(duration: number, isLocked: boolean) {
  const stickers = useStageSession((session) => session.entities);
  // A string compares by value, so an edit that leaves these four fields alone, such as a new
  // name, gives the same text and keeps the rows. Parsing it later also yields fresh objects, so
  // the grid's writes don't reach the session's stickers.
  const timings = useMemo(
    () =>
      JSON.stringify(
        stickers.map(({ id, timeWindow, timelineTrackId, editorHidden }) => ({
          id,
          timeWindow,
          timelineTrackId,
          editorHidden,
        })),
      ),
    [stickers],
  );
  /** Keeps the rows as they are while a block is dragged, even if an agent edits the stage. */
  const [heldTimings, holdTimings] = useState<string | null>(null);
  const source = heldTimings ?? timings;
  // Counts drops just to force a rebuild. A block dropped where it began leaves `source`
  // unchanged, yet the grid may have written into the rows.
  const [drops, setDrops] = useState(0);
  const { rows } = useMemo(
    () => ({ drops, rows: buildTimelineRows(JSON.parse(source) as TimedSticker[], duration, isLocked) }),
    [source, duration, isLocked, drops],
  );

  return {
    rows,
    // Called at each step of a drag. From the second step on, `source` is already the held text,
    // so holding it again changes nothing. Only blocks of stickers may come here and to
    // `dropBlock`, as both rely on an entity id.
    dragBlock: ({ id }: TimelineBlock, start: number, end: number) => {
      holdTimings(source);
      draggedBlock.set({ entityId: entityIdFromActionId(id)!, length: end - start });
    },
    dropBlock: ({ id }: TimelineBlock, start: number, end: number) => {
      // Without a drag step before it, `draggedBlock` is still null and the timing is left alone.
      // Adding the two times tests both at once, since a NaN in either makes the sum NaN. The
      // cleanup below runs in each case, or the rows would stay held.
      const hasMoved = draggedBlock.get() !== null && Number.isFinite(start + end);
      if (hasMoved)
        getStageSession().updateEntity(entityIdFromActionId(id)!, { timeWindow: windowOfBlock(start, end, duration) });
      draggedBlock.set(null);
      holdTimings(null);
      setDrops(drops + 1);
    },
  };
}
