import { BOOT_PLUGIN_ID, type StageEntity, type StageReceiverActionItem, type StageSignalReceiver } from '#schema';
import type { RowSelectOption } from '#studio/components/inputs/index.ts';
import { type Edit, editList } from '../card/edits.ts';
import { DeleteButton, ListHead, optionsOf, Select } from '../card/rows.tsx';
import { type StageKind, useCardSurroundings } from '../card/surroundings.ts';
import { localCandidates } from '../card/variableCandidates.ts';
import { BOOT_ACTION_OPTIONS } from '../entities/bootActions.ts';
import { ActionControls } from './ActionControls.tsx';
import {
  actionsOf,
  chooseActionType,
  createAction,
  effectiveActionType,
  pluginActionChoice,
  withActions,
} from './actionList.ts';

const ROUTES: Record<StageKind, RowSelectOption<string>[]> = {
  story: optionsOf({ trigger_output: '激活分支输出' }, '流程与路由'),
  ending: optionsOf(
    { system_retry: '时光折返 (回溯)', system_starmap: '故事线星图', system_restart: '回到起点 (回溯到指定章节开局)' },
    '流程与路由',
  ),
  loading: BOOT_ACTION_OPTIONS.map(({ id, label }) => ({
    value: pluginActionChoice(BOOT_PLUGIN_ID, id),
    label,
    group: '开始画面',
  })),
};

const STICKER_ACTIONS = [
  ...optionsOf({ emit_signal: '广播信号 (发射事件)' }, '信号广播'),
  ...optionsOf(
    {
      switch_play_mode: '切换播放模式 (结算/进场动效)',
      takeover_animation: '跟随输入 (手势擦帧/运动接管)',
      stream_opacity: '跟随输入 (透明度渐变流)',
      stream_rotation: '跟随输入 (旋转角度流)',
    },
    '动效调度与结算',
  ),
  ...optionsOf(
    { show_entity: '显现实体 (Show)', hide_entity: '隐藏实体 (Hide)', toggle_visibility: '切换显隐 (Toggle)' },
    '离散状态控制',
  ),
  ...optionsOf({ play_animation: '播放预设微动效' }, '过程动效预设'),
  ...optionsOf({ modify_variable: '修改变量', play_audio: '播放单次音效' }, '变量与媒体'),
];

interface ActionConfigProps {
  entity: StageEntity;
  receiver: StageSignalReceiver;
  edit: Edit<StageSignalReceiver>;
}

export function StageReceiverActionConfig({ entity, receiver, edit }: ActionConfigProps) {
  const { stageKind } = useCardSurroundings();
  const actions = actionsOf(receiver, stageKind);
  const list = editList<StageReceiverActionItem>((change) =>
    edit((latest) => withActions(latest, change(actionsOf(latest, stageKind)))),
  );
  return (
    <>
      <ListHead
        addLabel="添加执行"
        addTitle="添加一个执行动作 (如：广播信号、修改变量、播放音效等)"
        onAdd={() => list.add(() => createAction('emit_signal'))}
      >
        <span className="font-normal text-muted">执行动作列表 ({actions.length}):</span>
      </ListHead>
      {actions.map((action, index) => (
        <div key={action.id ?? index} className="sticker-action" role="group" aria-label="执行动作">
          <div className="sticker-line">
            <span className="unity-unit">{actions.length > 1 ? `动作 ${index + 1}:` : '执行:'}</span>
            <ActionTypeSelect action={action} edit={list.at(index)} />
            {actions.length > 1 && <DeleteButton label="删除此执行动作" onClick={() => list.remove(index)} />}
          </div>
          <ActionControls entity={entity} action={action} edit={list.at(index)} />
        </div>
      ))}
    </>
  );
}

function ActionTypeSelect({ action, edit }: { action: StageReceiverActionItem; edit: Edit<StageReceiverActionItem> }) {
  const { stageKind, outputs, candidates } = useCardSurroundings();
  const { actionType, pluginId, pluginActionId } = action;
  const isPlugin = actionType === 'plugin_action';
  const value = isPlugin ? pluginActionChoice(pluginId, pluginActionId) : effectiveActionType(actionType, stageKind);
  const isBound = isPlugin && pluginId && pluginActionId && !(stageKind === 'loading' && pluginId === BOOT_PLUGIN_ID);
  const bound = isBound ? [{ value, label: `[${pluginId}] ${pluginActionId}`, group: '已绑定的插件动作' }] : [];
  const firsts = { outputId: outputs[0]?.id, variableName: localCandidates(candidates)[0]?.name };
  return (
    <Select<string>
      ariaLabel="动作类型"
      value={value}
      options={[...ROUTES[stageKind], ...bound, ...STICKER_ACTIONS]}
      onChange={(choice) => edit((latest) => chooseActionType(latest, choice, firsts))}
    />
  );
}
