/*
 * Edits one broadcast rule of a sticker: the event that sets it off, the signal it sends, when it
 * is sent and, optionally, a variable that changes along with it. The card holds no state; it
 * shows `emitter`, hands changes to `edit` and leaves its removal to the parent. From `listeners`
 * it tells whether anyone hears the signal, and from the surroundings which variables of the stage
 * a mutation can use. The mutation's presence is its own switch: the checkbox is on while the
 * field is defined.
 */
import type { StageSignalEmitter } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { StickersBySignal } from '#studio/state/stages/signals.ts';
import { type Edit, editField } from '../card/edits.ts';
import { DeleteButton, Measure, Note, optionsOf, Select } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import { localCandidates } from '../card/variableCandidates.ts';
import { createMutation } from './actionList.ts';
import { DelayField, MutationFields } from './fields.tsx';

/**
 * The keys are stored as the emitter's `event`. `hold_stream` is compared by name in the card,
 * where it swaps the delay for an interval.
 */
const events = (t: TranslateFn) => [
  ...optionsOf(
    {
      click: t('stage.signals.click', '点击'),
      double_click: t('stage.signals.double_click', '双击'),
      hold: t('stage.signals.long_press', '长按'),
      press: t('stage.signals.press', '按下'),
      release: t('stage.signals.release', '抬手'),
      drag_reach_target: t('stage.signals.target_reached', '目标达成'),
      drag_release: t('stage.signals.let_go', '松手释放'),
    },
    t('stage.signals.gestures', '瞬态手势'),
  ),
  ...optionsOf(
    {
      anim_start: t('stage.signals.animation_starts', '动效开播'),
      anim_complete: t('stage.signals.animation_ends_loops', '播完/循环'),
    },
    t('stage.signals.animation_2', '动效生命周期'),
  ),
  ...optionsOf(
    {
      entity_enter: t('stage.signals.sticker_enters', '贴片创建入场'),
      entity_exit: t('stage.signals.sticker_leaves', '贴片销毁退场'),
    },
    t('stage.signals.sticker', '贴片生命周期'),
  ),
  ...optionsOf(
    { drag_move: t('stage.signals.motion', '运动流'), hold_stream: t('stage.signals.hold', '长按持续流') },
    t('stage.signals.streams', '连续流'),
  ),
];

interface EmitterCardProps {
  emitter: StageSignalEmitter;
  /**
   * Sticker names by signal, collected over the stage's stickers. The keys are trimmed signal
   * names.
   */
  listeners: StickersBySignal;
  edit: Edit<StageSignalEmitter>;
  onDelete: () => void;
}

export function EmitterCard({ emitter, listeners, edit, onDelete }: EmitterCardProps) {
  const { t } = useLanguage();
  const variables = localCandidates(useCardSurroundings().candidates);
  const { mutation } = emitter;
  // Trimmed for the lookup and the notes alone: ` 开 ` finds the listeners of 开, while the text
  // field goes on showing the name as stored.
  const signal = emitter.signalName.trim();
  // Undefined when no sticker listens. The warning below also requires a signal, so a rule that
  // has no name yet shows neither note.
  const heardBy = listeners.get(signal);
  // Gives the latest mutation, or a new one on the first variable. The checkbox and the mutation's
  // fields both use it, so switching on twice, or editing just after the mutation was cleared,
  // still ends in a complete mutation.
  const mutationOf = (latest: StageSignalEmitter) => latest.mutation ?? createMutation(variables[0]?.name);
  // A held stream repeats, so it has an interval from 10 to 60000 ms, rounded to whole
  // milliseconds (104.6 becomes 105), where the other events have a delay. Without variables the
  // checkbox is disabled only while there is no mutation: one whose variables were deleted can
  // still be switched off. Switching off drops the mutation, so switching on later starts with a
  // new one.
  return (
    <div className="sticker-box" role="group" aria-label={t('stage.signals.broadcast_rule', '发射规则')}>
      <div className="sticker-line">
        <Select
          ariaLabel={t('stage.signals.event', '触发事件')}
          value={emitter.event}
          options={events(t)}
          onChange={(event) => edit({ event })}
        />
        <DeleteButton label={t('stage.signals.delete_broadcast', '删除此发射规则')} onClick={onDelete} />
      </div>
      <div className="sticker-line">
        <span className="unity-unit">{t('stage.signals.send', '➜ 广播:')}</span>
        <DebouncedTextField
          ariaLabel={t('stage.signals.signal_name_2', '信号名称')}
          className="basis-16!"
          placeholder={t('stage.signals.signal', '信号名称 (如: 开启宝箱)')}
          value={emitter.signalName}
          onCommit={(signalName) => edit({ signalName })}
        />
        {emitter.event === 'hold_stream' ? (
          <Measure
            before={t('stage.signals.every', '间隔:')}
            unit="ms"
            title={t('stage.signals.time_between_signals', '长按持续发射的间隔时间（毫秒，默认 100ms）')}
            placeholder="100"
            min={10}
            max={60_000}
            step={10}
            value={emitter.intervalMs}
            onCommit={(interval) => edit({ intervalMs: Math.round(interval) })}
          />
        ) : (
          <DelayField
            seconds={emitter.delaySec}
            title={t('stage.signals.seconds_until_signal_sent', '触发后延时多少秒广播该信号 (0 为立即广播)')}
            edit={edit}
          />
        )}
      </div>
      {heardBy && (
        <Note tone="ok">
          {t('stage.signals.heard', '已连接 {n} 个监听贴片: 「{names}」', {
            n: heardBy.length,
            names: heardBy.join(', '),
          })}
        </Note>
      )}
      {signal && !heardBy && (
        <Note>{t('stage.signals.no_sticker_listens', '（当前暂无贴片监听此信号，可在其他贴片中添加响应）')}</Note>
      )}
      <Checkbox
        title={
          variables.length > 0
            ? t('stage.signals.change_variable_stage', '配置已存在的局部变量运算')
            : t('stage.signals.first_add_variable', '请先在底部本画面局部变量区添加变量')
        }
        checked={mutation !== undefined}
        disabled={!mutation && variables.length === 0}
        onChange={(isOn) => edit((latest) => ({ mutation: isOn ? mutationOf(latest) : undefined }))}
      >
        {t('stage.signals.also_change', '附加运算:')}
      </Checkbox>
      {mutation && variables.length === 0 && (
        <Note>{t('stage.signals.first_add_variable_below', '请先在底部「本画面局部变量」添加变量')}</Note>
      )}
      {mutation && variables.length > 0 && (
        <MutationFields mutation={mutation} variables={variables} edit={editField(edit, 'mutation', mutationOf)} />
      )}
    </div>
  );
}
