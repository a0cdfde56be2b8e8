import { DropdownMenu, type DropdownMenuItem } from '#studio/components/dropdown/index.ts';
import { useStageSession } from '../session/index.ts';
import { entityIdFromActionId, type TimelineRow, trackKeyFromRowId, trackKeyOfEntity } from './model.ts';

export interface TrackMenuRequest {
  x: number;
  y: number;
  entityId: string;
}

const MERGE = 'merge:';

/** Puts a sticker on the row of another, or back on its own. */
export function TimelineTrackMenu({
  x,
  y,
  entityId,
  rows,
  onClose,
}: TrackMenuRequest & { rows: readonly TimelineRow[]; onClose: () => void }) {
  const { entities, updateEntity } = useStageSession();
  const stickerOf = (wanted: string | null) => entities.find(({ id }) => id === wanted);
  const sticker = stickerOf(entityId);
  const targets = rows.flatMap(({ id, actions }): DropdownMenuItem[] => {
    const key = trackKeyFromRowId(id);
    if (!key || (sticker && key === trackKeyOfEntity(sticker))) return [];
    return [{ id: MERGE + key, label: `并入：${stickerOf(entityIdFromActionId(actions[0]!.id))?.name || key}` }];
  });
  const items: DropdownMenuItem[] = [
    { id: '__title__', header: true, label: `贴片：${sticker?.name || entityId}` },
    { id: '__merge_header__', header: true, label: '并入其他轨道' },
    ...(targets.length > 0 ? targets : [{ id: '__none__', disabled: true, label: '暂无可合并轨道' }]),
    ...(sticker?.timelineTrackId
      ? [
          { id: '__sep__', separator: true },
          { id: 'split', danger: true, label: '独立成行（移出当前轨道）' },
        ]
      : []),
  ];
  return (
    <DropdownMenu
      open
      anchorPoint={{ x, y }}
      minWidth={216}
      ariaLabel="贴片轨道操作"
      testId="timeline-track-menu"
      items={items}
      onPick={(id) => updateEntity(entityId, { timelineTrackId: id === 'split' ? null : id.slice(MERGE.length) })}
      onOpenChange={onClose}
    />
  );
}
