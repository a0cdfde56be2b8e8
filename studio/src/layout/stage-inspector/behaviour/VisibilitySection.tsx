/*
 * Renders the rules for when a sticker is shown: its default visibility, the variable condition
 * that may control it, and the time window in which it is active. The chosen visibility decides
 * which of the other controls appear. Visibility and condition are written in one patch, so a
 * condition is stored only along with `variable_match`. The time window is edited separately and
 * survives a change of visibility.
 */
import type { StageEntity } from '#schema';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { isUntimed } from '#studio/layout/stage/session/background.ts';
import { useStageSession } from '#studio/layout/stage/session/session.ts';
import { editField, type StickerSectionProps } from '../card/edits.ts';
import { Measure, Note, optionsOf, Section, SelectRow } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { createCondition, StageVariableConditionControl } from './conditions.tsx';

const visibilities = (t: TranslateFn) =>
  optionsOf({
    visible: t('stage.behaviour.always_visible', '常驻显示 (默认可见)'),
    hidden: t('stage.behaviour.hidden_first', '初始隐藏 (待信号/时钟唤醒)'),
    variable_match: t('stage.behaviour.visible_while_variable', '变量条件满足时显示'),
  });
/**
 * Short forms for the section header, looked up directly by the stored visibility, so a new
 * visibility value needs an entry here and in `visibilities`.
 */
const status = (t: TranslateFn) => ({
  visible: t('stage.behaviour.visible', '常驻显示'),
  hidden: t('stage.behaviour.hidden_first_2', '初始隐藏'),
  variable_match: t('stage.behaviour.condition', '变量条件'),
});

/**
 * Leaving `variable_match` sets the condition to undefined, so choosing it again later starts from
 * a new condition. The time window row is left out for a hidden sticker, but its stored window is
 * not cleared.
 */
export function StageInspectorVisibilitySection({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const { candidates } = useCardSurroundings();
  // Only selects the hint below; the controls are the same for a still background.
  const isStill = useStageSession(({ bgContext }) => isUntimed(bgContext));
  const visibility = entity.defaultVisibility;
  const isHidden = visibility === 'hidden';
  // Keeps an existing condition or starts one that compares the first candidate variable with
  // `true`. The visibility switch and the condition editor share it, so both begin from the same
  // default.
  const conditionOf = (sticker: StageEntity) => sticker.visibilityCondition ?? createCondition(candidates, true);
  const timingHint = isStill
    ? t('stage.behaviour.still_hint', '提示：定格帧为静态排版（时间轴无时序），贴片全程生效；显隐请用信号/变量条件控制')
    : t('stage.inspector.visible_hint', '提示：进出场时段可直接在底部时间轴拖拽调整');
  return (
    <Section
      title={t('stage.inspector.group_visibility', '显示规则')}
      status={status(t)[visibility]}
      isActive={isHidden}
      defaultCollapsed={!isHidden}
    >
      <SelectRow
        label={t('stage.inspector.default_visibility', '默认显示')}
        value={visibility}
        options={visibilities(t)}
        onChange={(defaultVisibility) =>
          update((latest) => ({
            defaultVisibility,
            visibilityCondition: defaultVisibility === 'variable_match' ? conditionOf(latest) : undefined,
          }))
        }
      />
      {visibility === 'variable_match' && entity.visibilityCondition && (
        <StageVariableConditionControl
          condition={entity.visibilityCondition}
          edit={editField<StageEntity, 'visibilityCondition'>(update, 'visibilityCondition', conditionOf)}
        />
      )}
      <Note>
        {isHidden
          ? t('stage.inspector.hidden_hint', '提示：贴片初始隐藏，可在下方【监听信号并响应】中配置信号/时钟触发显现')
          : timingHint}
      </Note>
      {!isHidden && <TimeWindowRow entity={entity} update={update} />}
    </Section>
  );
}

/**
 * Stored as `to` when the window has no fixed end. The number field shows it as empty, and an
 * emptied field is saved as this value.
 */
const TO_THE_END = -1;
/**
 * Without a stored window the sticker is active from 0 to the end.
 */
const windowOf = ({ timeWindow }: StageEntity) => timeWindow ?? { from: 0, to: TO_THE_END };

function TimeWindowRow({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const { from, to } = windowOf(entity);
  const edit = editField(update, 'timeWindow', windowOf);
  // Keeps the end from falling before the start: with `from` at 5, an end of 3 is saved as 5. The
  // open end has to skip the clamp, since `Math.max(-1, 5)` would turn it into a fixed end at 5.
  const setEnd = (end: number) => edit((latest) => ({ to: end === TO_THE_END ? end : Math.max(end, latest.from) }));
  return (
    <PropertyRow label={t('stage.behaviour.active', '活动范围')}>
      <Measure
        ariaLabel={t('stage.behaviour.active_2', '活动开始时间')}
        title={t('stage.behaviour.start', '开始时间（秒）')}
        min={0}
        step={0.1}
        value={from}
        onCommit={(start) => edit({ from: start })}
      />
      <span className="prop-measure">
        <span className="unity-unit">{t('stage.behaviour.to', '至')}</span>
        <DebouncedNumberField
          allowEmpty
          className="unity-input"
          ariaLabel={t('stage.behaviour.active_until', '活动结束时间')}
          title={t('stage.behaviour.end_empty_means', '结束时间（秒），留空表示持续到末尾')}
          placeholder={t('stage.behaviour.end', '末尾')}
          value={to === TO_THE_END ? null : to}
          onCommit={(end) => setEnd(end ?? TO_THE_END)}
        />
        <span className="unity-unit">{t('stage.behaviour.s', '秒')}</span>
      </span>
    </PropertyRow>
  );
}
