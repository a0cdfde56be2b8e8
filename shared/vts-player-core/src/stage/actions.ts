import {
  BOOT_PLUGIN_ID,
  pressMotion,
  StageMotionSpecSchema,
  type StageActionType,
  type StageEntity,
  type StageEntityState,
  type StageOutput,
  type StageReceiverActionItem,
  type StageSystemActionType,
  type StageVariableCondition,
} from '#schema';
import type { DelayHandler, MutationHandler, RunnableReceiver, StageHostCallbacks } from './callbacks.ts';
import {
  areOutputConditionsMet,
  conditionsOf,
  evaluateStageCondition,
  evaluateStageReceiverGuard,
  type ConditionGroupJudge,
  type ConditionJudge,
  type VariableReader,
} from './conditions.ts';
import { cleanName } from './runtimeHelpers.ts';

/** The data and callbacks that the actions of a triggered receiver use. Absent callbacks are skipped. */
export interface StageActionContext extends StageHostCallbacks {
  /** The owner of the receiver. */
  entity: StageEntity;
  outputs: readonly StageOutput[];
  isEntityVisible: (entity: StageEntity) => boolean;
  isEntityExiting?: (entityId: string) => boolean;
  evaluateCondition: ConditionJudge;
  evaluateMultiCondition?: ConditionGroupJudge;
  applyMutation: MutationHandler;
  setVisibilityOverride: (entityId: string, visible: boolean) => void;
  onEmitSignal?: (signalName: string) => void;
  /** Without this callback, actions ignore their delays. */
  onScheduleDelay?: DelayHandler;
  onEntityExitStart?: (entityId: string, preset: string, durationSec: number) => void;
  onEntityExitFinalize?: (entityId: string) => void;
  onEntityEnter?: (entity: StageEntity) => void;
  onEntityExit?: (entity: StageEntity) => void;
  onSetEntityState?: (entityId: string, state: StageEntityState) => void;
  onResetEntityState?: (entityId: string) => void;
  /** An action runs that rules repeat. */
  onRepeatable?: (item: ActionItem) => void;
  /** Something that the host displays has changed. */
  onStateChange?: () => void;
}

export interface StageReceiverContext extends StageActionContext {
  rc: RunnableReceiver;
  /** The guard has been judged already. */
  skipGuard?: boolean;
}

type ActionItem = Partial<StageReceiverActionItem>;

/** Runs a triggered receiver. Its guard is judged now and never again, however long the actions are delayed. */
export function executeStageReceiverAction(context: StageReceiverContext): void {
  const { entity, rc } = context;
  if (
    !context.skipGuard &&
    !evaluateStageReceiverGuard(rc, context.evaluateCondition, context.evaluateMultiCondition)
  ) {
    context.onLog?.('info', `[Stage:守卫条件] 贴片【${entity.name}】收到触发事件，但未满足前置条件，动作被拦截`);
    return;
  }
  const what = `[Stage:接收器] 贴片【${entity.name}】接收器动作`;
  runAfter(rc.delaySec, what, `receiver_delay_${rc.id || 'rc'}`, context, () => runPipeline(context));
}

/** The conditions that have begun a rule: those on variables that didn't fit them before the present event. */
export function conditionsBegun(receiver: RunnableReceiver, readBefore: VariableReader): StageVariableCondition[] {
  const all = conditionsOf(receiver);
  const begun = all.filter((condition) => !evaluateStageCondition(condition, readBefore));
  // After a delay nothing is new, and all count: a countdown goes on for as long as it is switched on.
  if (begun.length === 0 || isExchange(receiver, begun)) return all;
  return all.filter(({ variableName }) => begun.some((condition) => condition.variableName === variableName));
}

/** Whether a rule gives something for what it takes, such as points for coins, and leaves on what has switched it on. */
function isExchange(receiver: RunnableReceiver, begun: StageVariableCondition[]): boolean {
  const changes = actionsOf(receiver).flatMap((item) =>
    item.actionType === 'modify_variable' && item.variableMutation ? item.variableMutation : [],
  );
  const changed = changes.map(({ variableName }) => cleanName(variableName));
  const gives = changes.some(({ operator, value }) => operator === 'add' && Number(value) > 0);
  return gives && !begun.some(({ variableName }) => changed.includes(cleanName(variableName)));
}

/**
 * Watches which of the conditions that have begun a rule it uses up while it acts, such as 100 points for each level.
 * What it only needs isn't among them, so a hit costs one of the lives that are left. The returned function notes each
 * change. The rule's own changes also count by themselves, since another rule may set them back at once.
 */
export function watchUse(
  receiver: RunnableReceiver,
  begun: StageVariableCondition[],
  read: VariableReader,
): (isOwn: boolean) => StageVariableCondition[] {
  const conditions = begun.filter(
    // An exit is paid for once, and a limit that the rule keeps isn't used up.
    ({ variableName }) => !actionsOf(receiver).some((item) => isWayOn(item) || sets(item, variableName)),
  );
  const distancesToEnd = () =>
    conditions.map(({ variableName, compareType, compareVariable, compareValue }) =>
      Math.abs(Number(read(variableName)) - Number(compareType === 'variable' ? read(compareVariable) : compareValue)),
    );
  const first = distancesToEnd();
  let last = first;
  let own = first.map(() => 0);
  return (isOwn) => {
    const before = last;
    last = distancesToEnd();
    if (isOwn) own = own.map((sum, index) => sum + last[index]! - before[index]!);
    return conditions.filter((_, index) => last[index]! < first[index]! || own[index]! < 0);
  };
}

const actionsOf = (receiver: RunnableReceiver): ActionItem[] =>
  receiver.actions?.length ? receiver.actions : [receiver];

const isWayOn = ({ actionType, pluginId }: ActionItem) =>
  actionType === 'trigger_output' || (actionType === 'plugin_action' && pluginId === BOOT_PLUGIN_ID);

export const hasWayOn = (receiver: RunnableReceiver): boolean => actionsOf(receiver).some(isWayOn);

const sets = ({ actionType, variableMutation: change }: ActionItem, name: string) =>
  actionType === 'modify_variable' && change?.operator === 'set' && cleanName(change.variableName) === cleanName(name);

/** Starts the actions one after the other without waiting. A receiver without a list is itself the only action. */
function runPipeline(context: StageReceiverContext): void {
  const { rc } = context;
  if (!rc.actions?.length) runActionItem(rc, context);
  else for (const item of rc.actions) executeSingleActionItem(item, context);
}

function executeSingleActionItem(item: ActionItem, context: StageReceiverContext): void {
  const what = `[Stage:动作] 贴片【${context.entity.name}】动作 [${item.actionType}] `;
  runAfter(item.delaySec, what, `action_delay_${item.actionType}`, context, () => runActionItem(item, context));
}

function runAfter(delaySec = 0, what: string, key: string, context: StageActionContext, run: () => void): void {
  const { entity, onLog, onScheduleDelay } = context;
  if (delaySec <= 0 || !onScheduleDelay) return run();
  onLog?.('info', `${what}将在 ${delaySec}s 后执行`);
  // Each timer has its own key, so that none replaces another.
  const unique = `${Date.now()}_${Math.random().toString(36).slice(2, 7)}`;
  onScheduleDelay(`${key}_${entity.id}_${unique}`, delaySec, run);
}

/** The key of the timer that ends an entity's exit animation. */
export function entityExitKey(entityId: string): string {
  return `entity_exit_${entityId}`;
}

type Action = (item: ActionItem, context: StageActionContext) => void;

/** Runs one action now. An unknown action type does nothing. */
export function runActionItem(item: ActionItem, context: StageReceiverContext): void {
  if (!item.actionType || !Object.hasOwn(ACTIONS, item.actionType)) return;
  if (isRepeatable(item, context.rc)) context.onRepeatable?.(item);
  ACTIONS[item.actionType](item, context);
}

/**
 * Whether a rule for a variable repeats an action after each change while its conditions go on holding: it tries the
 * ways on, which may have been locked before, and keeps its sticker's state and the limit of a variable that it watches.
 * All else would count, sound or move again.
 */
function isRepeatable(item: ActionItem, receiver: RunnableReceiver): boolean {
  if (isWayOn(item) || item.actionType?.endsWith('entity_state')) return true;
  // A switch that turns itself off later would go off too early the next time.
  const isAtOnce = receiver.listenSourceType === 'variable' && !receiver.delaySec && !item.delaySec;
  return isAtOnce && conditionsOf(receiver).some(({ variableName }) => sets(item, variableName));
}

// Stream actions only write to the log here. They do their work when samples of the stream arrive.
const followStream: Action = ({ actionType }, { entity, onLog }) =>
  onLog?.('info', `[Stage:连续流响应] 贴片【${entity.name}】动作 [${actionType}] 就绪接收数据流`);

const modifyVariable: Action = ({ variableMutation: mutation }, { applyMutation }) => {
  if (mutation) applyMutation(mutation.variableName, mutation.operator, mutation.value);
};

const nothing: Action = () => {};

const ACTIONS: Record<StageActionType, Action> = {
  play_animation(item, { entity, onLog, onAnimation }) {
    const preset = item.animationPreset || 'squash';
    const intensity = item.animationIntensity || 'normal';
    const duration = item.animationDuration ?? 0.5;
    onLog?.('info', `[Stage:动画] 贴片【${entity.name}】播放动效 [${preset}] (强度: ${intensity}, 时长: ${duration}s)`);
    const params = {
      axis: item.animationAxis,
      amplitudePx: item.animationAmplitudePx,
      iterations: item.animationIterations,
      easing: item.animationEasing,
    };
    const hasParams = Object.values(params).some((param) => param !== undefined);
    onAnimation?.(entity.id, preset, intensity, duration, ...(hasParams ? [params] : []));
  },

  animate_visual({ visualTransition }, { entity, onLog, onVisualTransition }) {
    if (!visualTransition) return;
    onLog?.('info', `[Stage:视觉过渡] 贴片【${entity.name}】过渡 ${JSON.stringify(visualTransition)}`);
    onVisualTransition?.(entity.id, visualTransition);
  },

  set_entity_state({ entityState }, { entity, onLog, onSetEntityState }) {
    if (!entityState) return;
    onLog?.('info', `[Stage:持久状态] 贴片【${entity.name}】覆写 ${JSON.stringify(entityState)}`);
    onSetEntityState?.(entity.id, entityState);
  },

  reset_entity_state(_, { entity, onLog, onResetEntityState }) {
    onLog?.('info', `[Stage:持久状态] 贴片【${entity.name}】还原基础状态`);
    onResetEntityState?.(entity.id);
  },

  play_motion({ motionSpec }, { entity, onLog, onMotion }) {
    if (!motionSpec) return;
    onLog?.('info', `[Stage:动作编排] 贴片【${entity.name}】播放 motion [${motionSpec.kind ?? 'tween'}]`);
    onMotion?.(entity.id, motionSpec);
  },

  press_feedback({ pressFeedback }, { entity, onLog, onMotion }) {
    if (!pressFeedback) return;
    onLog?.('info', `[Stage:按压手感] 贴片【${entity.name}】press_feedback 展开为 motion`);
    onMotion?.(entity.id, StageMotionSpecSchema.parse(pressMotion(pressFeedback)));
  },

  switch_play_mode(item, { entity, setVisibilityOverride, onLog, onPlayModeChange, onStateChange }) {
    const playMode = item.targetPlayMode || 'standard';
    setVisibilityOverride(entity.id, true);
    onLog?.('info', `[Stage:动效模式] 贴片【${entity.name}】切换动效播放模式: [${playMode}]`);
    onPlayModeChange?.({
      entityId: entity.id,
      playMode,
      speed: item.targetPlaySpeed ?? 1,
      endBehavior: item.targetEndBehavior || 'loop',
      freezeTimeSec: item.targetFreezeTimeSec ?? 0,
      segmentedConfig: item.targetSegmentedConfig,
    });
    onStateChange?.();
  },

  takeover_animation: followStream,
  stream_opacity: followStream,
  stream_rotation: followStream,
  stream_audio_pulse: followStream,
  stream_audio_varispeed: followStream,

  modify_variable: modifyVariable,
  mutate_variable: modifyVariable,

  play_audio({ audioAssetId }, { entity, onLog, onPlayAudio }) {
    onLog?.('info', `[Stage:音效] 贴片【${entity.name}】播放音效: ${audioAssetId || '默认'}`);
    if (audioAssetId) onPlayAudio?.(audioAssetId);
  },

  show_entity: showEntity,
  hide_entity: hideEntity,

  toggle_visibility(_, { entity, isEntityVisible, setVisibilityOverride, onLog, onStateChange }) {
    const visible = !isEntityVisible(entity);
    setVisibilityOverride(entity.id, visible);
    onLog?.('info', `[Stage:显隐] 贴片【${entity.name}】切换显隐 ──> ${visible ? '显现' : '隐藏'}`);
    onStateChange?.();
  },

  trigger_output: triggerOutput,
  system_retry: (_, context) => runSystemAction('retry', '时光折返 (回溯)', context),
  system_starmap: (_, context) => runSystemAction('starmap', '故事线星图', context),
  system_restart: (item, context) => runSystemAction('restart', '回到起点', context, item.targetChapterIndex ?? 0),

  plugin_action(item, { entity, onLog, onPluginAction }) {
    const pluginId = item.pluginId?.trim();
    const actionId = item.pluginActionId?.trim();
    if (!pluginId || !actionId) return;
    onLog?.('info', `[Stage:插件动作] 贴片【${entity.name}】触发插件动作 ──> [${pluginId} : ${actionId}]`);
    onPluginAction?.(pluginId, actionId, item.payload);
  },

  emit_signal({ signalName }, { entity, onLog, onEmitSignal }) {
    const signal = signalName?.trim();
    if (!signal) return;
    onLog?.('info', `[Stage:动作] 贴片【${entity.name}】广播信号: [${signal}]`);
    onEmitSignal?.(signal);
  },

  switch_glow_preset: nothing,
  mutate_glow_style: nothing,
  trigger_glow_burst: nothing,
};

function showEntity(item: ActionItem, context: StageActionContext): void {
  const { entity } = context;
  context.setVisibilityOverride(entity.id, true);
  context.onLog?.('info', `[Stage:显隐] 贴片【${entity.name}】显现 (已创建/就绪)`);
  const preset = item.animationPreset;
  if (preset && preset !== 'none') {
    context.onAnimation?.(entity.id, preset, item.animationIntensity || 'normal', item.animationDuration ?? 0.5);
  }
  context.onEmitSignal?.(`SYS:ENTITY_CREATED:${entity.id}`);
  context.onEmitSignal?.('SYS:ENTITY_CREATED');
  context.onEntityEnter?.(entity);
  context.onStateChange?.();
}

function hideEntity(item: ActionItem, context: StageActionContext): void {
  const { entity, isEntityVisible, isEntityExiting, setVisibilityOverride, onLog, onScheduleDelay } = context;
  // Several rules may hide the entity. Only the first one starts its exit and reports it.
  if (isEntityExiting?.(entity.id) || !isEntityVisible(entity)) return setVisibilityOverride(entity.id, false);
  const preset = item.exitAnimationPreset || 'fade_out';
  const duration = item.exitDurationSec ?? 0.3;
  const destroy = (message: string) => {
    setVisibilityOverride(entity.id, false);
    onLog?.('info', message);
    context.onEmitSignal?.(`SYS:ENTITY_DESTROYED:${entity.id}`);
    context.onEmitSignal?.('SYS:ENTITY_DESTROYED');
    context.onEntityExit?.(entity);
    context.onStateChange?.();
  };
  if (preset === 'none') {
    destroy(`[Stage:显隐] 贴片【${entity.name}】瞬时隐藏 (已销毁)`);
    return;
  }
  onLog?.('info', `[Stage:显隐] 贴片【${entity.name}】进入退场过渡 [${preset}] (时长: ${duration}s)`);
  context.onEntityExitStart?.(entity.id, preset, duration);
  context.onAnimation?.(entity.id, `exit_${preset}`, 'normal', duration);
  const finish = () => {
    context.onEntityExitFinalize?.(entity.id);
    destroy(`[Stage:显隐] 贴片【${entity.name}】退场动效完成，已物理卸载并销毁`);
  };
  if (onScheduleDelay) onScheduleDelay(entityExitKey(entity.id), duration, finish);
  else finish();
}

/** Takes a stage output if its conditions hold. The host then follows the output and applies its variable effects. */
function triggerOutput({ targetOutputId: outputId }: ActionItem, context: StageActionContext): void {
  const { entity, outputs, onLog, onToast } = context;
  const output = outputs.find(({ id }) => id === outputId);
  if (!output) return;
  const name = output.name || outputId || '未命名出口';
  if (!areOutputConditionsMet(output, context.evaluateCondition)) {
    onLog?.('warn', `[Stage:蓝图出口] 贴片【${entity.name}】尝试触发出口【${name}】，但未满足门槛条件`);
    onToast?.(`未满足出口【${name}】的前置条件`, 'info');
    return;
  }
  onLog?.('info', `[Stage:蓝图出口] 贴片【${entity.name}】激活蓝图出口 ──> 【${name}】 (ID: ${outputId})`);
  onToast?.(`已激活蓝图出口: 【${name}】`, 'branch');
  if (outputId) context.onOutputTriggered?.(outputId, name);
}

function runSystemAction(
  action: StageSystemActionType,
  label: string,
  { entity, onLog, onToast, onSystemAction }: StageActionContext,
  targetChapterIndex?: number,
): void {
  const chapter = targetChapterIndex === undefined ? '' : `(第 ${targetChapterIndex + 1} 章开局)`;
  onLog?.('info', `[Stage:系统动作] 贴片【${entity.name}】触发系统动作 ──> 【${label}】${chapter}`);
  onToast?.(`触发系统动作: 【${label}】`, 'ending');
  if (targetChapterIndex === undefined) onSystemAction?.(action);
  else onSystemAction?.(action, { targetChapterIndex });
}
