/*
 * Shows the stage's stickers as cards sorted by layer, with the selected one unfolded, and lets
 * the user reorder them by dragging. Selection and order live in the stage session; the state of a
 * running drag lives in the ordering hook. That hook turns the pointer's place into a gap between
 * rows, the list draws a line there, and a drop hands the gap to the session's stage update. Rows
 * and gaps are counted in the same sorted array, so both must come from it.
 */
import clsx from 'clsx';
import { CirclePlus, Eye, EyeOff, GripVertical, Lock, LockOpen } from 'lucide-react';
import { type DragEvent, memo, useEffect, useMemo, useRef, useState } from 'react';
import { givenStickerName, type StageEntity } from '#schema';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getStageSession, useStageSession } from '#studio/layout/stage/session/session.ts';
import { AddStickerMenu } from './AddStickerMenu.tsx';
import { StageEntityCardBody } from './card/StageEntityCardBody.tsx';
import { sortStageEntities } from './entities/entityOrder.ts';
import { StageEntityIcon } from './entities/StageEntityIcon.tsx';
import { reorderStageEntities, resolveInsertion } from './layerOrder.ts';
import { useStageEntityContextMenu } from './sticker-menu/useStickerMenu.tsx';

/** One card for each sticker, the topmost first. Dragging a card's header changes the sticker's layer. */
export function StickerList() {
  const entities = useStageSession((session) => session.entities);
  const selectedId = useStageSession((session) => session.selectedEntityId);
  // Sorted anew only when the entities change, not when the selection or a drag redraws the list.
  const sorted = useMemo(() => sortStageEntities(entities), [entities]);
  const { draggedId, insertionGap, dragHandlers } = useStageEntityOrdering(sorted);
  const { openMenu, menu } = useStageEntityContextMenu({ registerShortcuts: false });
  // Gap n lies above row n, so three rows have the gaps 0 to 3. Gap 1 is drawn at the top of row
  // 1. Gap 3 has no row beneath it and is drawn at the bottom of row 2.
  const lineOf = (row: number) => {
    if (insertionGap === row) return 'top';
    return insertionGap === sorted.length && row === sorted.length - 1 ? 'bottom' : undefined;
  };
  return (
    <>
      <div className="side-pane-body sticker-list" data-hint-anchor="stage-sticker-ai-chat" {...dragHandlers}>
        {sorted.map((entity, row) => (
          <StickerRow
            key={entity.id}
            entity={entity}
            isSelected={entity.id === selectedId}
            isDragged={entity.id === draggedId}
            line={lineOf(row)}
            onMenu={openMenu}
          />
        ))}
        <ListEnd isEmpty={sorted.length === 0} />
      </div>
      {menu}
    </>
  );
}

/** Handles the drags of all rows in the list itself, so that a drag redraws few rows. */
function useStageEntityOrdering(sorted: readonly StageEntity[]) {
  // Also tells whether a drag of a card is going on. While it is undefined, the handlers let other
  // drags pass, such as text dragged into a field.
  const [draggedId, setDraggedId] = useState<string>();
  const [insertionGap, setInsertionGap] = useState<number>();
  // The target may be an element deep inside a card. Over the end of the list there is no row, and
  // the result is null.
  const rowOf = ({ target }: DragEvent) => (target as Element).closest<HTMLElement>('[data-sticker-row]');
  // Finds the gap nearest to the pointer. For row 1 with its top at 100 and a height of 40, the
  // middle is 120: a pointer at 110 gives gap 1, and one at 120 or 130 gives gap 2. Away from the
  // rows the gap is the last one, below all cards.
  const gapAt = (event: DragEvent) => {
    const row = rowOf(event);
    if (!row) return sorted.length;
    const { top, height } = row.getBoundingClientRect();
    return sorted.findIndex(({ id }) => id === row.dataset.stickerRow) + (event.clientY < top + height / 2 ? 0 : 1);
  };
  // Runs after a drop and on `dragend`, so a drag that is cancelled or ends elsewhere clears the
  // line and the faded card too.
  const endDrag = () => {
    setDraggedId(undefined);
    setInsertionGap(undefined);
  };
  const dragHandlers = {
    onDragStart(event: DragEvent) {
      // Selected text in a field can be dragged too, which must not move the sticker.
      if (!(event.target instanceof Element) || !event.target.matches('.uc-header')) return;
      // A matched header lies inside a row, which carries the sticker's id.
      const id = rowOf(event)!.dataset.stickerRow!;
      // The browser hides this data from `dragover` handlers, so the id is kept in state as well,
      // and the handlers below use that one.
      event.dataTransfer.setData('text/plain', id);
      event.dataTransfer.effectAllowed = 'move';
      setDraggedId(id);
    },
    // Listens in the capture phase and stops the event there, so the fields inside the cards don't
    // take the dragged card as text.
    onDragOverCapture(event: DragEvent) {
      if (!draggedId) return;
      // Without this the browser refuses the drop, and no drop event arrives.
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = 'move';
      // Where `resolveInsertion` finds no place for the sticker, the gap becomes undefined and no
      // line is drawn.
      setInsertionGap(resolveInsertion(sorted, draggedId, gapAt(event))?.gap);
    },
    onDropCapture(event: DragEvent) {
      if (!draggedId) return;
      event.preventDefault();
      event.stopPropagation();
      // Worked out from the drop itself, since the stored gap may be undefined or belong to an
      // earlier pointer position.
      const gap = gapAt(event);
      getStageSession().updateCurrentStage((stage) => reorderStageEntities(stage, draggedId, gap));
      endDrag();
    },
    onDragEnd: endDrag,
  };
  return { draggedId, insertionGap, dragHandlers };
}

interface StickerRowProps {
  entity: StageEntity;
  isSelected: boolean;
  isDragged: boolean;
  /** The edge at which a dragged sticker would go in. */
  line: 'top' | 'bottom' | undefined;
  /**
   * Takes the pointer's place in the window's coordinates, as the mouse event gives it.
   */
  onMenu: (x: number, y: number, entity: StageEntity) => void;
}

/**
 * Memoized, so that moving the line redraws just the rows whose `line` changes. This holds only as
 * long as `onMenu` and the entity objects of untouched stickers keep their identity.
 */
const StickerRow = memo(function StickerRow({ entity, isSelected, isDragged, line, onMenu }: StickerRowProps) {
  const { t } = useLanguage();
  const { id, editorHidden, isLocked } = entity;
  const name = givenStickerName(entity) || t('stage.inspector.untitled_sticker', '未命名贴片');
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Runs when the row becomes selected, also when it is mounted as such. Later edits to the
    // sticker don't scroll the list.
    if (!isSelected) return;
    row.current?.scrollIntoView({ block: 'nearest' });
    // Of a card that is taller than the list, only the middle may be visible. So the header is scrolled into view too.
    row.current?.querySelector('.uc-header')?.scrollIntoView({ block: 'nearest' });
  }, [isSelected]);
  // Whether a card is folded isn't stored by itself: it follows the selection. Unfolding a card
  // selects its sticker and so folds the previous one, and folding the selected card clears the
  // selection.
  return (
    <div
      ref={row}
      className={clsx('sticker-row', isSelected && 'is-selected', isDragged && 'opacity-35')}
      data-sticker-row={id}
      data-line={line}
      onContextMenu={(event) => {
        // The sticker's menu belongs to the header. A right click in the card's body keeps the
        // browser's own menu, which fields need for copy and paste.
        if (!row.current?.querySelector('.uc-header')?.contains(event.target as Node)) return;
        event.preventDefault();
        onMenu(event.clientX, event.clientY, entity);
      }}
    >
      <UnityComponent
        draggable
        data-shows-selected={isSelected || undefined}
        collapsed={!isSelected}
        onToggleCollapsed={(isCollapsed) => getStageSession().setSelectedEntityId(isCollapsed ? null : id)}
        onRemove={() => getStageSession().deleteEntity(id)}
        title={
          <>
            <span className="sticker-grip" title={t('stage.inspector.drag_change_layer', '拖拽调整渲染层级 (Z-Index)')}>
              <GripVertical size={12} />
            </span>
            <span className="sticker-badge">
              <StageEntityIcon type={entity.type} size={11} />
            </span>
            <span className="flex-1 truncate" title={name}>
              {name}
            </span>
            <span className="sticker-layer">Z:{entity.zIndex}</span>
          </>
        }
        headerActions={
          <>
            <IconButton
              label={
                editorHidden
                  ? t('stage.inspector.hidden_editor', '已在编辑器隐藏 (点击显示)')
                  : t('stage.inspector.shown_editor', '在编辑器可见 (点击隐藏)')
              }
              className={clsx(editorHidden && 'text-warn')}
              onClick={() => getStageSession().updateEntity(id, { editorHidden: !editorHidden })}
            >
              {editorHidden ? <EyeOff /> : <Eye />}
            </IconButton>
            <IconButton
              label={
                isLocked
                  ? t('stage.inspector.locked_cant_picked', '已锁定 (无法在画布点选/移动)')
                  : t('stage.inspector.not_locked', '未锁定 (点击锁定)')
              }
              className={clsx(isLocked && 'text-warn')}
              onClick={() => getStageSession().updateEntity(id, { isLocked: !isLocked })}
            >
              {isLocked ? <Lock /> : <LockOpen />}
            </IconButton>
          </>
        }
      >
        <StageEntityCardBody entity={entity} />
      </UnityComponent>
    </div>
  );
});

/**
 * Takes a flag instead of the list, so it isn't redrawn by a drag or by edits that leave the list
 * filled.
 */
const ListEnd = memo(function ListEnd({ isEmpty }: { isEmpty: boolean }) {
  const { t } = useLanguage();
  // Both triggers open the same menu: an empty list gets a large invitation, a filled one a plain
  // button.
  const trigger = isEmpty ? (
    <button
      type="button"
      className="first-sticker"
      title={t('stage.inspector.add_component_stage', '点击添加画面贴片组件')}
    >
      <CirclePlus size={28} strokeWidth={1.25} />
      <strong className="font-medium text-text">{t('stage.inspector.add_first_component', '添加首个画面组件')}</strong>
      <span className="text-xs">
        {t('stage.inspector.buttons_polygon_hotspots', '支持按钮贴片、异形热区、图片道具、PAG/Lottie 动效与画布托盘')}
      </span>
    </button>
  ) : (
    <StudioButton
      className="w-full"
      title={t('stage.layers.add_component_btn_tooltip', '点击为当前画面挂载全新的交互或视效贴片组件')}
    >
      {t('stage.layers.add_component_btn', '添加组件 +')}
    </StudioButton>
  );
  return (
    <div className="flex-1 p-3" data-shows-selected>
      <AddStickerMenu trigger={trigger} />
    </div>
  );
});
