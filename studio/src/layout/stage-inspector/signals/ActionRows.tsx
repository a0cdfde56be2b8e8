/*
 * Lists the actions that a receiver runs and lets the user add, remove and retype them. A receiver
 * may hold one action in its own fields or several in a list; `actionsOf` turns both into a list
 * for display, and each edit goes back through `withActions`, which keeps the two forms in step.
 * The type select offers the routes of the current kind of stage first, then a bound plugin action
 * if there is one, then what a sticker can do on any stage. The settings under each row come from
 * `ActionControls`.
 */
import { BOOT_PLUGIN_ID, type StageEntity, type StageReceiverActionItem, type StageSignalReceiver } from '#schema';
import type { RowSelectOption } from '#studio/components/inputs/RowSelect.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { type Edit, editList } from '../card/edits.ts';
import { DeleteButton, ListHead, optionsOf, Select } from '../card/rows.tsx';
import { type StageKind, useCardSurroundings } from '../card/surroundings.ts';
import { localCandidates } from '../card/variableCandidates.ts';
import { bootActionOptions } from '../entities/bootActions.ts';
import { ActionControls } from './ActionControls.tsx';
import {
  actionsOf,
  chooseActionType,
  createAction,
  effectiveActionType,
  pluginActionChoice,
  withActions,
} from './actionList.ts';

/**
 * What leaves or drives the stage depends on its kind. The Record type makes the compiler demand
 * an entry when a kind is added. Boot actions are all of type `plugin_action`, so their option
 * value packs plugin id and action id into one string, which `chooseActionType` has to take apart
 * again.
 */
const routes = (t: TranslateFn): Record<StageKind, RowSelectOption<string>[]> => ({
  story: optionsOf(
    { trigger_output: t('stage.signals.take_exit', '激活分支输出') },
    t('stage.signals.story', '流程与路由'),
  ),
  ending: optionsOf(
    {
      system_retry: t('stage.signals.rewind', '时光折返 (回溯)'),
      system_starmap: t('stage.signals.star_map', '故事线星图'),
      system_restart: t('stage.signals.restart', '回到起点 (回溯到指定章节开局)'),
    },
    t('stage.signals.story', '流程与路由'),
  ),
  loading: bootActionOptions(t).map(({ id, label }) => ({
    value: pluginActionChoice(BOOT_PLUGIN_ID, id),
    label,
    group: t('stage.inspector.start_screen', '开始画面'),
  })),
});

/**
 * Offered on each kind of stage. A type added here should also get an entry in `CONTROLS` of
 * `ActionControls` if it has anything to set.
 */
const stickerActions = (t: TranslateFn) => [
  ...optionsOf(
    { emit_signal: t('stage.signals.broadcast_signal', '广播信号 (发射事件)') },
    t('stage.signals.signals', '信号广播'),
  ),
  ...optionsOf(
    {
      switch_play_mode: t('stage.signals.change_how_plays', '切换播放模式 (结算/进场动效)'),
      takeover_animation: t('stage.signals.follow_motion', '跟随输入 (手势擦帧/运动接管)'),
      stream_opacity: t('stage.signals.follow_motion_opacity', '跟随输入 (透明度渐变流)'),
      stream_rotation: t('stage.signals.follow_motion_rotation', '跟随输入 (旋转角度流)'),
    },
    t('stage.signals.animation', '动效调度与结算'),
  ),
  ...optionsOf(
    {
      show_entity: t('stage.signals.show', '显现实体 (Show)'),
      hide_entity: t('stage.signals.hide', '隐藏实体 (Hide)'),
      toggle_visibility: t('stage.signals.show_hide', '切换显隐 (Toggle)'),
    },
    t('stage.signals.visibility', '离散状态控制'),
  ),
  ...optionsOf(
    { play_animation: t('stage.signals.play_preset_effect', '播放预设微动效') },
    t('stage.signals.effects', '过程动效预设'),
  ),
  ...optionsOf(
    {
      modify_variable: t('stage.signals.change_variable', '修改变量'),
      play_audio: t('stage.signals.play_sound', '播放单次音效'),
    },
    t('stage.signals.variables_sound', '变量与媒体'),
  ),
];

/** Types of actions that the agent can give a sticker, but that this inspector doesn't offer. */
const unofferedActions = (t: TranslateFn): Partial<Record<string, string>> => ({
  stream_audio_pulse: t('stage.signals.sound_pulse', '跟随输入 (音效脉冲)'),
  stream_audio_varispeed: t('stage.signals.sound_speed', '跟随输入 (音效变速)'),
  switch_glow_preset: t('stage.signals.glow_preset', '切换流光预设'),
  mutate_glow_style: t('stage.signals.glow_style', '修改流光样式'),
  trigger_glow_burst: t('stage.signals.glow_burst', '触发流光爆发'),
  animate_visual: t('stage.signals.animate_look', '外观渐变'),
  set_entity_state: t('stage.signals.set_state', '切换贴片状态'),
  reset_entity_state: t('stage.signals.reset_state', '恢复贴片状态'),
  play_motion: t('stage.signals.play_motion', '播放动作'),
  press_feedback: t('stage.signals.press_feedback', '按压手感'),
});

interface ActionConfigProps {
  entity: StageEntity;
  receiver: StageSignalReceiver;
  /**
   * Edits the whole receiver; the edits of single actions are derived from it below.
   */
  edit: Edit<StageSignalReceiver>;
}

export function StageReceiverActionConfig({ entity, receiver, edit }: ActionConfigProps) {
  const { t } = useLanguage();
  const { stageKind } = useCardSurroundings();
  // The stage kind is passed for reading here and for editing below. It must be the same in both,
  // or an index from the rendered list could point at another action.
  const actions = actionsOf(receiver, stageKind);
  // Turns an edit of the list into an edit of the receiver: list the latest receiver's actions,
  // change them, fold them back. The list is built anew from `latest`, so two quick edits don't
  // overwrite each other.
  const list = editList<StageReceiverActionItem>((change) =>
    edit((latest) => withActions(latest, change(actionsOf(latest, stageKind)))),
  );
  // The delete button appears from two actions on, because a receiver always keeps one. Rows are
  // keyed by the action's id, so field state stays with its action after a removal; the index is
  // the fallback for an action without an id.
  return (
    <>
      <ListHead
        addLabel={t('stage.signals.add_action', '添加执行')}
        addTitle={t('stage.signals.add_action_send', '添加一个执行动作 (如：广播信号、修改变量、播放音效等)')}
        onAdd={() => list.add(() => createAction('emit_signal'))}
      >
        <span className="font-normal text-muted">
          {t('stage.signals.actions', '执行动作列表')} ({actions.length}):
        </span>
      </ListHead>
      {actions.map((action, index) => (
        <div
          key={action.id ?? index}
          className="sticker-action"
          role="group"
          aria-label={t('stage.signals.action', '执行动作')}
        >
          <div className="sticker-line">
            <span className="unity-unit">
              {actions.length > 1
                ? t('stage.signals.action_2', '动作 {n}:', { n: index + 1 })
                : t('stage.signals.do', '执行:')}
            </span>
            <ActionTypeSelect action={action} edit={list.at(index)} />
            {actions.length > 1 && (
              <DeleteButton
                label={t('stage.signals.delete_action', '删除此执行动作')}
                onClick={() => list.remove(index)}
              />
            )}
          </div>
          <ActionControls entity={entity} action={action} edit={list.at(index)} />
        </div>
      ))}
    </>
  );
}

/**
 * Shows the type of one action, including types that can't be chosen here, and swaps the action
 * for another type.
 */
function ActionTypeSelect({ action, edit }: { action: StageReceiverActionItem; edit: Edit<StageReceiverActionItem> }) {
  const { t } = useLanguage();
  const { stageKind, outputs, candidates } = useCardSurroundings();
  const { actionType, pluginId, pluginActionId } = action;
  const isPlugin = actionType === 'plugin_action';
  // For a plugin action the type alone would not say which one it is, so the value is the packed
  // pair of ids, as in the options.
  const value = isPlugin ? pluginActionChoice(pluginId, pluginActionId) : effectiveActionType(actionType, stageKind);
  // True for a plugin action that the regular options lack. On a loading stage the boot plugin's
  // actions are among the routes already, and adding one again would list it twice.
  const isBound = isPlugin && pluginId && pluginActionId && !(stageKind === 'loading' && pluginId === BOOT_PLUGIN_ID);
  // Without this option the select would have no entry for its own value. Plugin `p` with action
  // `open` is labelled `[p] open`.
  const bound = isBound
    ? [
        {
          value,
          label: `[${pluginId}] ${pluginActionId}`,
          group: t('stage.signals.bound_plugin_action', '已绑定的插件动作'),
        },
      ]
    : [];
  // The routes of all kinds of stage, used to find a label for a type that this stage doesn't
  // offer. If they don't have it, the unoffered names are tried, and last the raw value is shown.
  const elsewhere = Object.values(routes(t)).flat();
  // Starting values for a newly chosen type, so that it needn't begin without a target. Both may
  // be undefined, when the stage has no outputs or no variables of its own.
  const firsts = { outputId: outputs[0]?.id, variableName: localCandidates(candidates)[0]?.name };
  return (
    <Select<string>
      ariaLabel={t('stage.signals.action_type', '动作类型')}
      value={value}
      placeholder={elsewhere.find((option) => option.value === value)?.label ?? unofferedActions(t)[value] ?? value}
      options={[...routes(t)[stageKind], ...bound, ...stickerActions(t)]}
      onChange={(choice) => edit((latest) => chooseActionType(latest, choice, firsts))}
    />
  );
}
