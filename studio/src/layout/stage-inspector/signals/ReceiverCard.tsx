/*
 * Renders one receiver of a sticker as a card: what it listens to, the conditions on it and the
 * actions it runs. The card holds no state of its own, so each change leaves through `edit` and
 * comes back in the props. Choosing a source writes it together with the fields that source needs,
 * and the stored source then decides which controls appear below the picker. Conditions can sit in
 * two fields, one for a single condition and one for a group, and switching form fills one field
 * while clearing the other.
 */
import clsx from 'clsx';
import type { StageEntity, StageListenSourceType, StageSignalReceiver } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { StickersBySignal } from '#studio/state/stages/signals.ts';
import { createCondition, StageMultiConditionEditor, StageVariableConditionControl } from '../behaviour/conditions.tsx';
import { type Edit, editField, MAX_SECONDS } from '../card/edits.ts';
import { DeleteButton, Measure, Note, optionsOf, Select } from '../card/rows.tsx';
import { useCardSurroundings } from '../card/surroundings.ts';
import type { VariableCandidate } from '../card/variableCandidates.ts';
import { StageReceiverActionConfig } from './ActionRows.tsx';

/**
 * The keys are the values that end up in `listenSourceType`, so renaming one changes what is
 * saved, while the labels can change freely. The list is built on each render because the labels
 * depend on the current `t`.
 */
const sources = (t: TranslateFn) => [
  ...optionsOf(
    { signal: t('stage.signals.signal_another_sticker', '广播信号 (其他贴片发射)') },
    t('stage.signals.stickers', '贴片手势广播'),
  ),
  ...optionsOf(
    {
      countdown_start: t('stage.signals.countdown_starts', '倒计时开始'),
      countdown_tick: t('stage.signals.countdown_each_second', '倒计时每秒跳字'),
      countdown_progress: t('stage.signals.countdown_progress', '倒计时连续进度流'),
      countdown_end: t('stage.signals.countdown_ends', '倒计时归零 (接管自动跳转)'),
    },
    t('stage.signals.countdown', '系统倒计时'),
  ),
  ...optionsOf(
    {
      time_elapsed: t('stage.signals.time_stage', '停留时长到达 (增时间)'),
      time_video: t('stage.signals.time_video', '视频时间到达 (相对起点)'),
    },
    t('stage.signals.clock', '系统时钟'),
  ),
  ...optionsOf(
    {
      stage_enter: t('stage.signals.stage_opens', '画面挂载瞬间 (进场)'),
      variable: t('stage.signals.variable_condition_met', '变量条件达标 (条件判定)'),
    },
    t('stage.signals.stage_variables', '系统生命周期与变量'),
  ),
  ...optionsOf(
    {
      media_start: t('stage.signals.video_starts', '视频开始播放'),
      media_end: t('stage.signals.video_ends_loops', '视频完播或循环'),
    },
    t('stage.signals.video', '系统媒体'),
  ),
];

/**
 * Partial because `signal`, `variable` and the two time sources show controls of their own
 * instead. For those the lookup gives undefined and the card leaves the note out.
 */
const sourceNotes = (t: TranslateFn): Partial<Record<StageListenSourceType, string>> => ({
  countdown_start: t('stage.signals.when_countdown_begins', '(进入倒计时阶段时触发)'),
  countdown_tick: t('stage.signals.each_second_countdown', '(倒计时每秒跳字时触发，驱动计数)'),
  countdown_progress: t('stage.signals.progress_scrub_animations', '(倒计时 0.0~1.0 连续流，驱动动效擦帧)'),
  countdown_end: t('stage.signals.when_countdown_over', '(倒计时归零触发；接管自动跳转)'),
  stage_enter: t('stage.signals.soon_stage_appears', '(本页画面刚出现时立即触发)'),
  media_start: t('stage.signals.when_video_waiting', '(视频/待机循环起播时触发)'),
  media_end: t('stage.signals.when_video_ends', '(视频播放完毕或切片循环时触发)'),
});

interface ReceiverProps {
  receiver: StageSignalReceiver;
  /**
   * Takes a patch, or a function from the latest receiver to a patch. Use the function when the
   * new values depend on stored ones, as the rendered receiver may be older.
   */
  edit: Edit<StageSignalReceiver>;
}

/**
 * A stored condition wins. Without one, a new condition is made from the candidates, so callers
 * have something to show or edit before anything is saved.
 */
const conditionOf = (receiver: StageSignalReceiver, candidates: readonly VariableCandidate[]) =>
  receiver.variableCondition ?? createCondition(candidates);

export function StageReceiverRowItem({
  entity,
  receiver,
  senders,
  edit,
  onDelete,
}: ReceiverProps & { entity: StageEntity; senders: StickersBySignal; onDelete: () => void }) {
  const { t } = useLanguage();
  const { candidates } = useCardSurroundings();
  const source = receiver.listenSourceType;
  // Gives the fields that go with a new source. For `signal` that is the first name in map order:
  // with senders "a" and "b" the receiver listens to "a", and with none to the empty name. For
  // `variable` the condition is stored at once rather than just displayed. The time sources reset
  // the comparison but keep the threshold. Countdown and media sources clear the signal name,
  // while `stage_enter` leaves it as it was.
  const needsOf = (next: StageListenSourceType, latest: StageSignalReceiver): Partial<StageSignalReceiver> => {
    if (next === 'signal') return { listenSignal: senders.keys().next().value ?? '' };
    if (next === 'variable') return { variableCondition: conditionOf(latest, candidates) };
    if (next === 'time_elapsed' || next === 'time_video') return { timeOperator: '>=' };
    return next === 'stage_enter' ? {} : { listenSignal: '' };
  };
  return (
    <div className="sticker-box" role="group" aria-label={t('stage.signals.response_rule', '响应规则')}>
      <div className="sticker-line">
        <span className="unity-unit">{t('stage.signals.on', '监听:')}</span>
        <Select
          ariaLabel={t('stage.signals.what_listens', '监听来源')}
          value={source}
          options={sources(t)}
          onChange={(next) => edit((latest) => ({ listenSourceType: next, ...needsOf(next, latest) }))}
        />
        <DeleteButton label={t('stage.signals.delete_response', '删除此响应规则')} onClick={onDelete} />
      </div>
      {source === 'signal' && <SignalPicker receiver={receiver} edit={edit} senders={senders} />}
      {(source === 'time_elapsed' || source === 'time_video') && (
        <Measure
          before={t('stage.signals.after', '到达')}
          unit={t('stage.signals.s', '秒时触发')}
          placeholder="0.0"
          min={0}
          max={MAX_SECONDS}
          step={0.1}
          value={receiver.timeThreshold}
          onCommit={(timeThreshold) => edit({ timeThreshold })}
        />
      )}
      {sourceNotes(t)[source] && (
        <Note>
          <span className={clsx(source === 'countdown_end' && 'font-semibold text-text')}>
            {sourceNotes(t)[source]}
          </span>
        </Note>
      )}
      <Conditions receiver={receiver} edit={edit} />
      <StageReceiverActionConfig entity={entity} receiver={receiver} edit={edit} />
    </div>
  );
}

/**
 * With no senders at all this returns just a note. A signal name already stored then stays in the
 * receiver, though the card doesn't show it.
 */
function SignalPicker({ receiver, edit, senders }: ReceiverProps & { senders: StickersBySignal }) {
  const { t } = useLanguage();
  if (senders.size === 0)
    return <Note>{t('stage.signals.no_signals_yet', '(暂无发射信号，请在其他贴片的「广播信号」中添加)')}</Note>;
  // Compares without outer spaces, so a stored " go " still finds the sender of "go". The stored
  // text itself stays as it is until another option is picked.
  const signal = receiver.listenSignal.trim();
  const sentBy = senders.get(signal);
  // A name that no sticker sends gets an extra option, because the picker would otherwise have no
  // entry for the stored value. The empty name is left out, as the first option already stands for
  // it.
  const isUnsent = signal !== '' && !sentBy;
  return (
    <>
      <Select
        ariaLabel={t('stage.signals.signal_listen', '监听的信号')}
        className={clsx(!signal && 'text-muted')}
        value={signal}
        options={[
          { value: '', label: t('stage.signals.choose_signal', '— 选择要监听的广播信号 —') },
          ...[...senders].map(([value, names]) => ({
            value,
            label: t('stage.signals.from', '{value} (来自: {names})', { value, names: names.join(', ') }),
          })),
          ...(isUnsent
            ? [{ value: signal, label: t('stage.signals.nobody_sends', '{signal} (未找到发射源)', { signal }) }]
            : []),
        ]}
        onChange={(listenSignal) => edit({ listenSignal })}
      />
      {sentBy && (
        <Note tone="ok">
          {t('stage.signals.sent', '已绑定来自「{names}」的发射事件', { names: sentBy.join(', ') })}
        </Note>
      )}
      {isUnsent && (
        <Note tone="warning">
          {t('stage.signals.no_sticker_stage', '提示：当前画面中暂无贴片发射此信号，请检查信号名拼写')}
        </Note>
      )}
    </>
  );
}

/** Edits the conditions of a receiver. They are optional unless the receiver watches variables. */
function Conditions({ receiver, edit }: ReceiverProps) {
  const { t } = useLanguage();
  const { candidates } = useCardSurroundings();
  // Takes the receiver as an argument so that it works both on the rendered one and on the latest
  // one inside `edit`.
  const single = (latest: StageSignalReceiver) => conditionOf(latest, candidates);
  // A receiver without a group gets one that holds its single condition. With one entry, matching
  // all of them means the same as the condition alone, so changing form keeps the meaning.
  const groupOf = (latest: StageSignalReceiver) =>
    latest.variableConditions ?? { matchType: 'all' as const, conditions: [single(latest)] };
  const isWatcher = receiver.listenSourceType === 'variable';
  const stored = receiver.variableConditions;
  // As soon as a group names a variable, the player uses the group instead of the receiver's single condition.
  const group = !isWatcher || stored?.conditions.some(({ variableName }) => variableName.trim()) ? stored : undefined;
  // For other sources the presence of either field is what ticks the checkbox, so even a group
  // with an empty list counts as a condition.
  const hasCondition = isWatcher || Boolean(stored ?? receiver.variableCondition);
  // Going back to a single condition keeps the first of the group and drops the rest; an empty
  // group falls back to the single condition or a new one. Both directions clear the other field,
  // so that one form is stored at a time. For a variable watcher the button appears just while a
  // group is in use, so there it leads from group to single.
  const switchForm = () =>
    edit((latest) =>
      group
        ? { variableCondition: groupOf(latest).conditions[0] ?? single(latest), variableConditions: undefined }
        : { variableCondition: undefined, variableConditions: groupOf(latest) },
    );
  // Unticking the checkbox clears both fields, and ticking it again starts with a new condition,
  // not the former one. A watcher has no checkbox, as it can't work without a condition. If it has
  // no group either, the line is empty and `empty:hidden` removes it.
  return (
    <>
      <div className="sticker-line justify-between empty:hidden">
        {!isWatcher && (
          <Checkbox
            checked={hasCondition}
            onChange={(isOn) =>
              edit({ variableCondition: isOn ? createCondition(candidates) : undefined, variableConditions: undefined })
            }
          >
            {t('stage.signals.only_if', '附加前置条件 (If):')}
          </Checkbox>
        )}
        {(isWatcher ? group : hasCondition) && (
          <button type="button" className="rounded-sm text-xs text-accent hover:underline" onClick={switchForm}>
            {group
              ? t('stage.signals.single_condition', '切换为单条件')
              : t('stage.signals.several_conditions', '升级为多条件组')}
          </button>
        )}
      </div>
      {group && <StageMultiConditionEditor group={group} edit={editField(edit, 'variableConditions', groupOf)} />}
      {!group && hasCondition && (
        <StageVariableConditionControl
          condition={single(receiver)}
          edit={editField(edit, 'variableCondition', single)}
        />
      )}
    </>
  );
}
