/*
 * Puts a sticker into words for the editor: the name of its type, and a line that adds what it
 * does. The translations come from the caller's `t`, so nothing here is a hook.
 */
import type { StageEntity, StageEntityType, StageOutput } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { STICKER_TYPE_LABELS } from '#studio/state/stages/stickerTypeLabels.ts';

export const entityTypeLabel = (type: StageEntityType, t: TranslateFn): string =>
  t(`stage_labels.type_${type}`, STICKER_TYPE_LABELS[type]);

/** The sticker's kind and the first things that it does, in one line. */
export function entitySummary(entity: StageEntity, outputs: readonly StageOutput[], t: TranslateFn): string {
  const { draggable, emitters, receivers } = entity;
  const { mode, outputId, systemAction } = entity.triggerBinding;
  // A deleted or unnamed output shows its id, and a missing id shows a dash.
  const branch = outputs.find(({ id }) => id === outputId)?.name || outputId || '—';
  // The order sets the priority, because only the first two badges are spelled out. Inactive ones
  // are falsy and get filtered out.
  const badges = [
    draggable?.enabled &&
      (draggable.type === 'rotate' ? t('stage_labels.rotate', '旋转') : t('stage_labels.drag', '拖拽')),
    mode === 'output' && `${t('stage_labels.branch', '分支')}: ${branch}`,
    mode === 'system' && t(`stage_labels.${systemAction}`, t('stage_labels.system', '系统动作')),
    emitters.length > 0 && t('stage_labels.emit', '广播 {n}', { n: emitters.length }),
    receivers.length > 0 && t('stage_labels.receive', '监听 {n}', { n: receivers.length }),
    entity.isLocked && t('stage_labels.locked', '已锁定'),
    entity.ignoreEvents && t('stage_labels.decoration', '装饰穿透'),
  ].filter(Boolean);
  // Four badges give the first two and "+2".
  const more = badges.length > 2 ? [`+${badges.length - 2}`] : [];
  return [entityTypeLabel(entity.type, t), ...badges.slice(0, 2), ...more].join(' · ');
}
