/*
 * Shows a menu for one sticker at a given point in the window. The rows become a list of tracks to
 * join, and the id of each item carries what a pick has to write. A pick changes the sticker's
 * `timelineTrackId` and nothing else.
 */
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useStageSession } from '../session/session.ts';
import { entityIdFromActionId, type TimelineRow, trackKeyFromRowId, trackKeyOfEntity } from './model.ts';

export interface TrackMenuRequest {
  x: number;
  y: number;
  entityId: string;
}

/**
 * Keeps track keys apart from the menu's own ids: a track with the key `split` becomes
 * `merge:split`. A pick cuts the prefix off by its length, so `merge:abc` gives `abc`.
 */
const MERGE = 'merge:';

/** Puts a sticker on the row of another, or back on its own. */
export function TimelineTrackMenu({
  x,
  y,
  entityId,
  rows,
  onClose,
}: TrackMenuRequest & { rows: readonly TimelineRow[]; onClose: () => void }) {
  const { t } = useLanguage();
  const { entities, updateEntity } = useStageSession();
  const stickerOf = (wanted: string | null) => entities.find(({ id }) => id === wanted);
  const sticker = stickerOf(entityId);
  // Leaves out rows without a track key and the track the sticker is already on. A row is labelled
  // with the name of its first sticker, or with its key if that name is empty, so a row with a key
  // must hold at least one block.
  const targets = rows.flatMap(({ id, actions }): DropdownMenuItem[] => {
    const key = trackKeyFromRowId(id);
    if (!key || (sticker && key === trackKeyOfEntity(sticker))) return [];
    return [
      {
        id: MERGE + key,
        label: t('stage.timeline.join', '并入：{name}', {
          name: stickerOf(entityIdFromActionId(actions[0]!.id))?.name || key,
        }),
      },
    ];
  });
  // The item for leaving a track appears only while a `timelineTrackId` is set. `onPick` treats
  // each id but `split` as a merge, so a new item that can be picked needs a case of its own
  // there.
  const items: DropdownMenuItem[] = [
    {
      id: '__title__',
      header: true,
      label: t('stage.timeline.sticker', '贴片：{name}', { name: sticker?.name || entityId }),
    },
    { id: '__merge_header__', header: true, label: t('stage.timeline.move_another_track', '并入其他轨道') },
    ...(targets.length > 0
      ? targets
      : [{ id: '__none__', disabled: true, label: t('stage.timeline.no_other_track', '暂无可合并轨道') }]),
    ...(sticker?.timelineTrackId
      ? [
          { id: '__sep__', separator: true },
          { id: 'split', danger: true, label: t('stage.timeline.give_track_own', '独立成行（移出当前轨道）') },
        ]
      : []),
  ];
  return (
    <DropdownMenu
      open
      anchorPoint={{ x, y }}
      minWidth={216}
      ariaLabel={t('stage.timeline.track_actions', '贴片轨道操作')}
      testId="timeline-track-menu"
      items={items}
      onPick={(id) => updateEntity(entityId, { timelineTrackId: id === 'split' ? null : id.slice(MERGE.length) })}
      onOpenChange={onClose}
    />
  );
}
