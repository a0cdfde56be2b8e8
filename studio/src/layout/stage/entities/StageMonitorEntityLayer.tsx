/*
 * Draws the stickers that are visible at one moment and, if an editor is given, makes them respond
 * to the pointer. The layer filters the entities and bundles what they share into one memoized
 * setting; each memoized box then places its sticker, resolves its media and picks the renderer
 * for its type. During a drag the selected box reads the moving copy from the editor's store, so
 * the list of entities can stay as it is. Stable identities matter throughout, because a new
 * setting draws every sticker again.
 */
import {
  createElement,
  memo,
  type MouseEvent,
  type PointerEvent,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import {
  formatStageDataBinding,
  isEntityInTimeWindow,
  placeStageEntity,
  stackingOrderOf,
  type StageAnchorBoxes,
  type StageBox,
  stageEntityRatio,
  type StageSystemTexts,
  stickerShineCss,
} from '#core';
import type { PloqResources, StageEntity, StageVariableStore } from '#schema';
import { createSignalStore, type SignalStore } from '#studio/platform/signalStore.ts';
import { resolveStudioStageEntityMedia } from '#studio/state/export/loadingScreen.ts';
import { getStageEntityRenderer } from './renderers.tsx';
import { StageLayer } from './StageLayer.tsx';
import type { StickerEditor } from './stickerProps.ts';
import './stickers.css';

export interface StickerHandlers {
  onHoverEntity: (id: string | null) => void;
  onSelectEntity: (id: string) => void;
  onPointerDownEntity: (event: PointerEvent, entity: StageEntity, box: StageBox) => void;
  onContextMenuEntity: (event: MouseEvent, entity: StageEntity) => void;
}

/** Makes the layer editable. A new object redraws every sticker, so callers memoize it. */
export interface LayerEditor extends StickerEditor, StickerHandlers {
  /** The sticker that is being dragged, as it looks now. Other stickers aren't drawn again for each of its moves. */
  dragged: SignalStore<StageEntity | null>;
}

export interface StageMonitorEntityLayerProps extends StageAnchorBoxes {
  entities: readonly StageEntity[];
  currentTime: number;
  baseBoxes: StageAnchorBoxes;
  resources: PloqResources | undefined;
  variableValueMap: StageVariableStore;
  systemTexts?: StageSystemTexts | undefined;
  selectedEntityId?: string | null;
  /** Screen pixels for each pixel of the device. */
  monitorScale?: number;
  editor?: LayerEditor;
}

/** The stickers of a stage at one moment, in pixels of the device. */
export function StageMonitorEntityLayer(props: StageMonitorEntityLayerProps) {
  const { entities, currentTime, devBox, contentBox, baseBoxes, resources, variableValueMap, systemTexts, editor } =
    props;
  const { monitorScale = 1 } = props;
  // Canvases aren't drawn themselves but are needed to place the others. `filter` returns a new
  // array each time, which would renew the setting below on each render if the earlier list
  // weren't kept.
  const canvases = useSameList(entities.filter(({ type }) => type === 'canvas'));
  // `currentTime` is left out on purpose: as time advances, only stickers that enter or leave
  // their time window cause work, while the others keep their props and are skipped.
  const setting = useMemo(
    () => ({
      surface: { boxes: { devBox, contentBox }, baseBoxes },
      canvases,
      resources,
      variableValueMap,
      systemTexts,
      monitorScale,
      editor,
    }),
    [devBox, contentBox, baseBoxes, canvases, resources, variableValueMap, systemTexts, monitorScale, editor],
  );
  const drawn = entities.filter(
    (entity) => entity.type !== 'canvas' && !entity.editorHidden && isEntityInTimeWindow(entity, currentTime),
  );
  return (
    <StageLayer>
      {drawn.map((entity) => (
        <StickerBox
          key={entity.id}
          sticker={entity}
          isSelected={entity.id === props.selectedEntityId}
          setting={setting}
        />
      ))}
    </StageLayer>
  );
}

/** Returns the earlier list as long as the items are the same, so that no sticker is drawn again for a mere copy. */
function useSameList<Item>(list: Item[]): Item[] {
  // The list is kept in state and replaced during the render itself, so the new one is returned at
  // once, without a pass that still shows the old one. The comparison is by identity and order, so
  // an edited sticker must be a new object to be noticed.
  const [kept, keep] = useState(list);
  if (kept.length === list.length && kept.every((item, index) => item === list[index])) return kept;
  keep(list);
  return list;
}

interface Setting extends Pick<StageMonitorEntityLayerProps, 'resources' | 'variableValueMap' | 'systemTexts'> {
  surface: { boxes: StageAnchorBoxes; baseBoxes: StageAnchorBoxes };
  canvases: readonly StageEntity[];
  monitorScale: number;
  editor: LayerEditor | undefined;
}

/**
 * A store that stays null. Hooks can't be called conditionally, so boxes that can't be dragged
 * subscribe to this one and aren't woken by the moves of a drag.
 */
const NOTHING_DRAGGED = createSignalStore<StageEntity | null>(null);
/** The least size, in screen pixels, of the area by which a thin bar can be dragged. */
const GRIP = 14;

const StickerBox = memo(function StickerBox({
  sticker,
  isSelected,
  setting,
}: {
  sticker: StageEntity;
  isSelected: boolean;
  setting: Setting;
}) {
  const { surface, canvases, resources, variableValueMap: variables, systemTexts, monitorScale, editor } = setting;
  // Only the selected sticker can be dragged.
  const hand = isSelected && editor ? editor.dragged : NOTHING_DRAGGED;
  const dragged = useSyncExternalStore(hand.subscribe, hand.get);
  // The store may hold another sticker, so the ids are compared. From here on `entity` is what is
  // shown and `sticker` what is saved; they differ only during a drag.
  const entity = dragged?.id === sticker.id ? dragged : sticker;

  const { target, geometry } = placeStageEntity(entity, surface, canvases);
  const { pixelX, pixelY, pixelW, pixelH } = geometry;
  // Resolved from the saved sticker, not from the dragged copy, which would bring a new lookup for
  // each move.
  const media = useMemo(
    () => resolveStudioStageEntityMedia(sticker, resources, variables),
    [sticker, resources, variables],
  );
  const look = {
    entity,
    geometry,
    resources,
    paint: entity.visual,
    text: formatStageDataBinding(entity.dataBinding, variables, entity.visual.text, systemTexts),
    mediaUrl: media.source,
    posterUrl: media.poster,
    ratio: stageEntityRatio(entity, variables),
  };
  // Gives the inset that widens a bar to the least grip, as a negative length in device pixels. At
  // a scale of 0.5 the grip is 14 / 0.5 = 28, so a bar 4 high gets (28 - 4) / 2 = 12 more on both
  // sides, "-12px". A side of 28 or more gets none.
  const gripBeyond = (side: number) => `${-Math.max(0, (GRIP / monitorScale - side) / 2)}px`;

  return (
    <div
      className="stage-entity"
      data-stage-monitor-entity={entity.id}
      data-moving={entity === sticker ? undefined : ''}
      style={{
        width: pixelW,
        height: pixelH,
        transform: `translate(${pixelX}px, ${pixelY}px) rotate(${entity.transform.rotation}deg)`,
        zIndex: stackingOrderOf(entity),
        opacity: entity.visual.opacity,
        ...(editor && { pointerEvents: 'auto', cursor: entity.isLocked ? 'default' : 'move' }),
      }}
      {...(editor && pointerHandlers(editor, sticker, target))}
    >
      <div className="stage-entity-look" style={stickerShineCss(look)}>
        {createElement(getStageEntityRenderer(entity.type), {
          ...look,
          isSelected,
          isDragged: entity !== sticker,
          monitorScale,
          editor,
        })}
      </div>
      {editor && entity.type === 'progress' && (
        <div
          className="absolute"
          data-stage-progress-hitbox={entity.id}
          style={{ inset: `${gripBeyond(pixelH)} ${gripBeyond(pixelW)}` }}
        />
      )}
    </div>
  );
});

/**
 * The handlers receive the saved sticker and the box that it is placed against, so a drag starts
 * from stored values.
 */
function pointerHandlers(handlers: StickerHandlers, sticker: StageEntity, box: StageBox) {
  return {
    onPointerEnter: () => handlers.onHoverEntity(sticker.id),
    onPointerLeave: () => handlers.onHoverEntity(null),
    onPointerDown: (event: PointerEvent) => handlers.onPointerDownEntity(event, sticker, box),
    // Stopped here so that the click doesn't also reach handlers on the elements around the
    // sticker.
    onClick(event: MouseEvent) {
      event.stopPropagation();
      handlers.onSelectEntity(sticker.id);
    },
    // Suppresses the browser's own menu, and keeps the event from opening another one further up.
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
      event.stopPropagation();
      handlers.onContextMenuEntity(event, sticker);
    },
  };
}
