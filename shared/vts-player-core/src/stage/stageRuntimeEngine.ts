import type {
  StageEmitterEvent,
  StageEntity,
  StageEntityState,
  StageOutput,
  StageSignalReceiver,
  StageVariableCondition,
  StageVariableMutationOperator,
  UniversalStageData,
  VariableValue,
} from '#schema';
import { SystemClock, TimerScheduler } from '../clock/index.ts';
import {
  conditionsBegun,
  entityExitKey,
  executeStageReceiverAction,
  hasWayOn,
  runActionItem,
  type StageReceiverContext,
  watchUse,
} from './actions.ts';
import type { ReceiverRunner, RunnableReceiver } from './callbacks.ts';
import { evaluateStageCondition, evaluateStageMultiCondition, evaluateStageReceiverGuard } from './conditions.ts';
import { broadcastStageSignal, checkStageVariableWatchers, dispatchEntityGestureEmitters } from './dispatch.ts';
import type { StageExitInfo, StageLifecycle, StageRuntimeEngineOptions, StageTimeParams } from './engineOptions.ts';
import { StageRuntimeMediaCountdown } from './mediaCountdown.ts';
import {
  isStageOutputEnabled,
  mapSystemActionToStageActionType,
  triggerStageEnterReceivers,
} from './runtimeHelpers.ts';
import { dispatchStageMotionStream, type StageMotionPayload } from './streams.ts';
import {
  advanceStageTimeTick,
  evaluateEntityVisibility,
  evaluateTimeWatchers,
  isEntityInTimeWindow,
  leadsNowhere,
} from './time.ts';
import { TriggerChain } from './triggerChain.ts';
import { bindStageVariableScope, getStageVariableSnapshot, type StageVariableController } from './variables.ts';

const AUTO_TICKER_KEY = 'stage_auto_ticker';

/**
 * One run of a rule, which is a receiver for variables. It begins when the rule's conditions begin to hold, does
 * everything once, and lasts until they hold no more. The arrival of a lever is such a run, too.
 */
interface RuleRun {
  entity: StageEntity;
  receiver: RunnableReceiver;
  /** What the run repeats after each change of a variable, in the order in which it happened last. */
  repeatable: Map<unknown, () => void>;
  /** Notes a change while the rule acts, and answers which of the conditions that have begun it are used up. */
  noteUse?: (isOwn: boolean) => StageVariableCondition[];
}

/**
 * Plays one stage. The host feeds the engine gestures, drags, media and countdown events, times and story variables.
 * The engine decides what they lead to, and reports it through the callbacks.
 */
export class StageRuntimeEngine extends StageRuntimeMediaCountdown {
  protected stage: UniversalStageData;
  private readonly scheduler: TimerScheduler;
  private readonly variables: StageVariableController;
  private readonly chain = new TriggerChain({
    onCut: () => this.log('warn', '[Stage:触发链] 接收器连续互相触发过多（可能在反复触发自身），后续触发已忽略'),
    onChanged: () => {
      const repeat: ReceiverRunner = (_, rule) => this.repeat(this.runs.get(rule));
      if (!this.chain.hasLeft) checkStageVariableWatchers(this.entities, this.evaluateCondition, repeat);
      this.variables.settle();
    },
  });

  private lifecycle: StageLifecycle = 'idle';
  private transportPaused = false;
  private elapsedTime = 0;
  private videoRelativeTime = 0;
  /** The time by which time windows are judged. */
  private currentTime = 0;
  /** Counts changes of the time, so that a tick notices a seek or rewind that happened during it. */
  private timeMoves = 0;
  private readonly triggeredTimeReceivers = new Set<string>();
  /** The runs that last, by receiver. A lever stands in for its own. */
  private readonly runs = new Map<RunnableReceiver, RuleRun>();
  /** The run that has led to what happens now. */
  private rule?: RuleRun;
  /** Visibility that actions have set. It counts before everything but a running exit animation. */
  private readonly visibilityOverrides = new Map<string, boolean>();
  private readonly stateOverrides = new Map<string, StageEntityState>();
  private readonly exitingEntities = new Map<string, StageExitInfo>();
  private unsubscribeGameClock?: () => void;

  // These functions are handed on at frame rate, so they are made only once.
  readonly getVariableValue = (name: string): VariableValue | undefined => this.variables.get(name);
  readonly evaluateCondition = (condition: StageVariableCondition | undefined): boolean =>
    evaluateStageCondition(condition, this.getVariableValue);
  private readonly judgeGroup: StageReceiverContext['evaluateMultiCondition'] = (group, single) =>
    evaluateStageMultiCondition(group, single, this.getVariableValue);
  readonly applyMutation = (name: string, operator: StageVariableMutationOperator, operand: VariableValue): void =>
    this.variables.mutate(name, operator, operand);
  private readonly scheduleDelay = (key: string, delaySec: number, handler: () => void) => {
    if (this.isDisposed) return;
    const { rule } = this;
    const run = () => this.chain.run(() => this.runFor(rule, handler));
    this.scheduler.setTimeout(key, run, Math.round(delaySec * 1000), this.options.gameClock ? 'gameplay' : 'wall');
  };

  /** Lets a receiver that a rule's signal has reached too early act once its own conditions hold. */
  private readonly letWait = (entity: StageEntity, receiver: StageSignalReceiver, isAnswered: boolean) => {
    // Of two receivers, such as for a hit with and without a shield, only one acts. But no exit may be missed, and a
    // lever may find another case when it is touched again.
    if (isAnswered && this.rule?.receiver.listenSourceType && !hasWayOn(receiver)) return;
    this.rule?.repeatable.set(receiver, () => {
      if (this.isHolding(receiver) && !this.chain.hasLeft) this.executeReceiverAction(entity, receiver, true);
    });
  };

  constructor(protected readonly options: StageRuntimeEngineOptions) {
    super();
    this.stage = options.stage;
    this.scheduler = new TimerScheduler(options.clock ?? new SystemClock());
    this.unsubscribeGameClock = options.gameClock?.onTick(({ active }) => this.scheduler.setGameplaySuspended(!active));
    this.variables = bindStageVariableScope(options, new Map(), new Map(), () => this.stage.localVariables ?? [], {
      onChanged: () => {
        this.checkVariableWatchers();
        this.notifyStateChange();
      },
      onLog: options.onLog,
      onGlobalMutation: options.onVariableMutation,
    });
    this.init(options.globalVariables ?? {}, true);
    this.variables.setReadOnly(options.readOnlyGlobalVariables ?? []);
  }

  // Lifecycle

  get state(): StageLifecycle {
    return this.lifecycle;
  }

  get isPaused(): boolean {
    return this.lifecycle === 'paused';
  }

  get isDisposed(): boolean {
    return this.lifecycle === 'disposed';
  }

  get isRunning(): boolean {
    return this.lifecycle === 'running';
  }

  /** Freezes time but not input, as when playback is paused. */
  setTransportPaused(paused: boolean): void {
    const hasChanged = paused !== this.transportPaused;
    this.transportPaused = paused;
    if (paused || !this.isRunning) this.scheduler.pause();
    else this.scheduler.resume();
    if (hasChanged) this.notifyStateChange();
  }

  /** Whether what plays on the stage must hold still. */
  get isStandingStill(): boolean {
    return this.transportPaused || !this.isRunning;
  }

  /** The moment that time windows and moving shapes follow, in seconds. */
  get time(): number {
    return this.currentTime;
  }

  log(level: 'info' | 'warn', message: string): void {
    this.options.onLog?.(level, message);
  }

  notifyStateChange(): void {
    if (!this.isDisposed) this.options.onStateChange?.();
  }

  init(globalVariables: Readonly<Record<string, VariableValue>>, silent = false): void {
    this.reset(globalVariables, silent);
    if (silent) return;
    this.log('info', '[Stage] 舞台微交互运行时已初始化');
    this.checkVariableWatchers();
    this.notifyStateChange();
  }

  updateGlobalVariables(globalVariables: Readonly<Record<string, VariableValue>>): void {
    const { global } = this.variables;
    const changed = Object.entries(globalVariables).filter(([name, value]) => !Object.is(global.get(name), value));
    if (changed.length === 0) return;
    for (const [name, value] of changed) global.set(name, value);
    this.checkVariableWatchers();
    this.notifyStateChange();
  }

  /** Takes an edited stage without starting over: rules that have acted count as new only if they were edited. */
  updateStage(stage: UniversalStageData): void {
    this.stage = stage;
    // Copies of a sticker have equal receivers.
    const runs = new Map([...this.runs.values()].map((run) => [run.entity.id + JSON.stringify(run.receiver), run]));
    this.runs.clear();
    for (const entity of runs.size > 0 ? this.entities : []) {
      for (const receiver of [entity, ...(entity.receivers ?? [])]) {
        const run = runs.get(entity.id + JSON.stringify(receiver));
        if (run) this.runs.set(receiver, Object.assign(run, { entity, receiver }));
      }
    }
    this.variables.ensureLocals();
    this.variables.settle();
  }

  /** Begins the run; with an interval, the elapsed time then advances by itself. */
  start(autoTickIntervalMs = 0): void {
    this.lifecycle = 'running';
    this.log('info', '[Stage] 舞台微交互运行时已就绪');
    this.checkVariableWatchers();
    this.triggerStageEnterReceivers();
    // The first tick comes too late for time receivers at 0 s.
    this.checkTimeWatchers(this.elapsedTime, this.videoRelativeTime);
    this.notifyStateChange();
    if (autoTickIntervalMs <= 0) return;
    // The time is rounded to microseconds, or ten steps of 0.1 s would not quite reach 1 s.
    const next = () => Math.round(this.elapsedTime * 1e6 + autoTickIntervalMs * 1e3) / 1e6;
    const tick = () => this.onTimeTick({ elapsedSec: next() });
    this.scheduler.setInterval(AUTO_TICKER_KEY, tick, autoTickIntervalMs);
  }

  triggerStageEnterReceivers(): void {
    triggerStageEnterReceivers(this.stage.entities, this.executeReceiverAction);
  }

  pause(): void {
    if (!this.isRunning) return;
    this.lifecycle = 'paused';
    this.scheduler.pause();
    this.log('info', '[Stage] 舞台微交互已显性暂停（延迟信号与时钟挂起）');
    this.notifyStateChange();
  }

  resume(): void {
    if (!this.isPaused) return;
    this.lifecycle = 'running';
    if (!this.transportPaused) this.scheduler.resume();
    this.log('info', '[Stage] 舞台微交互已恢复运行');
    this.notifyStateChange();
  }

  clearDelayedSignals(): void {
    for (const prefix of ['emitter_delay_', 'action_delay_emit_', entityExitKey('')]) {
      this.scheduler.clearTimeouts(prefix);
    }
    this.log('info', '[Stage] 已清理所有未决的延迟信号');
  }

  clearAllSignals(): void {
    this.clearDelayedSignals();
    this.triggeredTimeReceivers.clear();
  }

  /** Rewinds the run. Without new story variables the present ones stay. */
  reset(globalVariables?: Readonly<Record<string, VariableValue>>, silent = false): void {
    this.lifecycle = 'running';
    this.scheduler.dispose();
    if (this.transportPaused) this.scheduler.pause();
    this.forgetRun();
    this.timeMoves++;
    this.elapsedTime = 0;
    this.videoRelativeTime = 0;
    this.currentTime = 0;
    if (globalVariables) {
      this.variables.global.clear();
      for (const [name, value] of Object.entries(globalVariables)) this.variables.global.set(name, value);
    }
    this.variables.resetLocals();
    this.variables.settle();
    if (silent) return;
    this.log('info', '[Stage] 舞台微交互状态已完全重置（回溯）');
    this.checkVariableWatchers();
    this.notifyStateChange();
  }

  /** Ends the engine; its variables stay readable. */
  dispose(): void {
    this.lifecycle = 'disposed';
    this.scheduler.dispose();
    this.unsubscribeGameClock?.();
    this.unsubscribeGameClock = undefined;
    this.forgetRun();
  }

  private forgetRun(): void {
    this.exitingEntities.clear();
    this.triggeredTimeReceivers.clear();
    this.runs.clear();
    this.visibilityOverrides.clear();
    this.stateOverrides.clear();
  }

  // Variables and outputs

  getAllVariables(): Record<string, VariableValue> {
    const { local, global, readOnlyNames } = this.variables;
    return getStageVariableSnapshot(local, global, readOnlyNames);
  }

  /** Sets one of the stage's own variables. */
  setVariable(name: string, value: VariableValue): void {
    this.variables.set(name, value);
  }

  setReadOnlyGlobalVariables(names: readonly string[]): void {
    this.variables.setReadOnly(names);
  }

  /** Begins the rules whose conditions have begun to hold. The chain's `onChanged` then lets the lasting ones repeat. */
  checkVariableWatchers(): void {
    this.rule?.noteUse?.(true);
    for (const receiver of this.runs.keys()) if (!this.isHolding(receiver)) this.runs.delete(receiver);
    this.chain.hasChanged = true;
    const begin: ReceiverRunner = (entity, rule) => this.runs.has(rule) || this.executeReceiverAction(entity, rule);
    this.chain.run(() => checkStageVariableWatchers(this.entities, this.evaluateCondition, begin));
    this.rule?.noteUse?.(false);
  }

  private repeat(run: RuleRun | undefined): void {
    this.runFor(run, () => [...(run?.repeatable.values() ?? [])].forEach((repeat) => repeat()));
  }

  isOutputEnabled(outputId: string): boolean {
    return isStageOutputEnabled(this.outputs, outputId, this, this.isRunning);
  }

  // Signals, gestures and streams

  emitSignal(signalName: string, senderEntityName?: string): void {
    const signal = signalName.trim();
    if (this.isDisposed || !signal) return;
    const sender = senderEntityName ? `贴片【${senderEntityName}】` : '';
    this.options.onLog?.('info', `[Stage:信号] ${sender}广播信号: [${signal}]`);
    const { entities, evaluateCondition, executeReceiverAction, judgeGroup, letWait } = this;
    this.chain.run(() =>
      broadcastStageSignal(entities, signal, evaluateCondition, executeReceiverAction, judgeGroup, letWait),
    );
  }

  readonly executeReceiverAction = (entity: StageEntity, receiver: RunnableReceiver, skipGuard?: boolean): void => {
    if (this.isDisposed || !this.chain.admitReceiver()) return;
    const act = () => executeStageReceiverAction(this.receiverContext(entity, receiver, skipGuard));
    this.rule?.repeatable.delete(receiver);
    // The signals of several rules may have reached it too early, but it acts once. Only exits are tried for each rule.
    for (const run of hasWayOn(receiver) ? [] : this.runs.values()) {
      if (run.receiver.listenSourceType) run.repeatable.delete(receiver);
    }
    if (receiver.listenSourceType !== 'variable') return this.chain.run(act);
    this.chain.run(() => this.runFor(this.begin(entity, receiver), act));
  };

  private begin(entity: StageEntity, receiver: RunnableReceiver): RuleRun {
    const run: RuleRun = { entity, receiver, repeatable: new Map() };
    this.runs.set(receiver, run);
    return run;
  }

  /** A rule that uses up what it waits for, such as 100 points for each level, acts again until too little is left. */
  private runFor(run: RuleRun | undefined, actions: () => void): void {
    if (!run) return actions();
    const { entity, receiver } = run;
    const ruleAround = this.rule;
    let begun = conditionsBegun(receiver, (name) => this.variables.getBefore(name));
    do {
      run.noteUse = watchUse(receiver, begun, this.getVariableValue);
      this.rule = run;
      try {
        actions();
      } finally {
        this.rule = ruleAround;
      }
      // A rule that has begun anew meanwhile, or was edited, goes on by itself.
      if (this.chain.hasLeft || this.runs.get(receiver) !== run || !this.isHolding(receiver)) return;
      begun = run.noteUse(false);
      if (begun.length === 0) return;
      run = this.begin(entity, receiver);
      actions = () => executeStageReceiverAction(this.receiverContext(entity, receiver, true));
    } while (this.chain.admitReceiver());
  }

  private isHolding(receiver: RunnableReceiver): boolean {
    return evaluateStageReceiverGuard(receiver, this.evaluateCondition, this.judgeGroup);
  }

  handleEntityGesture(entity: StageEntity, gesture: StageEmitterEvent): void {
    if (!this.isRunning || entity.ignoreEvents) return;
    dispatchEntityGestureEmitters({
      entity,
      gesture,
      allEntities: this.entities,
      onEmitSignal: (signal) => this.emitSignal(signal, entity.name),
      onMutation: this.applyMutation,
      onTakeoverAnimation: this.options.onTakeoverAnimation,
      onScheduleDelay: this.scheduleDelay,
      onLog: this.options.onLog,
    });
    if (gesture === 'click' || gesture === 'drag_reach_target') this.followTriggerBinding(entity);
  }

  private followTriggerBinding(entity: StageEntity): void {
    const { mode, outputId, systemAction } = entity.triggerBinding ?? {};
    if (mode === 'output' && outputId && outputId !== 'timeout') {
      this.executeReceiverAction(entity, { actionType: 'trigger_output', targetOutputId: outputId });
    } else if (mode === 'system' && systemAction) {
      this.executeReceiverAction(entity, { actionType: mapSystemActionToStageActionType(systemAction) });
    }
  }

  /** One sample of an entity's drag. */
  handleEntityMotionStream(entity: StageEntity, payload: StageMotionPayload): void {
    if (!this.isRunning || entity.ignoreEvents) return;
    this.options.onMotionStream?.(payload);
    dispatchStageMotionStream({
      entity,
      payload,
      allEntities: this.entities,
      onTakeoverAnimation: this.options.onTakeoverAnimation,
      onReachTarget: () => {
        // An arrival counts once. Touching a lever that can't be turned back only tries again what was locked.
        const first = payload.isAgain && this.runs.get(entity);
        if (first) return this.chain.run(() => this.repeat(first));
        this.runFor(this.begin(entity, entity), () => this.handleEntityGesture(entity, 'drag_reach_target'));
      },
      onRelease: () => this.handleEntityGesture(entity, 'drag_release'),
    });
  }

  // Time

  /** Moves the time on during playback, and runs the time receivers on the way. */
  onTimeTick(params: StageTimeParams): void {
    if (this.isPaused || this.isDisposed || this.transportPaused) return;
    this.applyTimeTick(params, true);
  }

  /** Jumps to another time. No time receiver fires, but receivers that lie ahead again can fire once more. */
  seekPosition(params: StageTimeParams): void {
    if (!this.isDisposed) this.applyTimeTick(params, false);
  }

  setTime(timeSec: number): void {
    this.seekPosition({ elapsedSec: timeSec, videoRelativeSec: timeSec });
  }

  /** Runs the time receivers between the given moment and now. */
  checkTimeWatchers(prevElapsed = 0, prevVideoRel = 0): void {
    evaluateTimeWatchers(
      this.entities,
      prevElapsed,
      this.elapsedTime,
      prevVideoRel,
      this.videoRelativeTime,
      this.triggeredTimeReceivers,
      this.executeReceiverAction,
    );
  }

  applyTimeTick({ elapsedSec, videoRelativeSec }: StageTimeParams, evaluateReceivers: boolean): void {
    const move = ++this.timeMoves;
    const result = advanceStageTimeTick({
      entities: this.entities,
      prevElapsed: this.elapsedTime,
      prevVideoRel: this.videoRelativeTime,
      nextElapsed: elapsedSec,
      nextVideoRel: videoRelativeSec,
      timeWindowClock: this.options.timeWindowClock,
      triggeredTimeReceivers: this.triggeredTimeReceivers,
      onTriggerReceiver: this.executeReceiverAction,
      evaluateReceivers,
    });
    // If a receiver has made the host rewind or seek meanwhile, the time that the host has set stays.
    if (move !== this.timeMoves) return;
    this.elapsedTime = result.elapsedTime;
    this.videoRelativeTime = result.videoRelativeTime;
    this.currentTime = result.currentTime;
    if (result.hasStateChanged) this.notifyStateChange();
  }

  // Entities

  isEntityInTimeWindow(entity: StageEntity, timeSec: number): boolean {
    return isEntityInTimeWindow(entity, timeSec);
  }

  isEntityVisible(entity: StageEntity): boolean {
    if (this.exitingEntities.has(entity.id)) return true;
    const override = this.visibilityOverrides.get(entity.id);
    return evaluateEntityVisibility(entity, this.currentTime, override, this.evaluateCondition, {
      hideDisabledOutputs: this.hidesDisabledOutputs,
      outputs: this.outputs,
    });
  }

  /** Whether an entity leads only to outputs that can't be taken now, where such entities aren't hidden. */
  isEntityDisabled(entity: StageEntity): boolean {
    return !this.hidesDisabledOutputs && leadsNowhere(entity, this.outputs, this.evaluateCondition);
  }

  private get hidesDisabledOutputs(): boolean {
    return this.options.hidesDisabledOutputs?.() ?? true;
  }

  isEntityExiting(entityId: string): boolean {
    return this.exitingEntities.has(entityId);
  }

  getEntityExitInfo(entityId: string): StageExitInfo | undefined {
    return this.exitingEntities.get(entityId);
  }

  /** Lays a state over an entity's own look until it is reset. */
  setEntityState(entityId: string, state: StageEntityState): void {
    this.stateOverrides.set(entityId, { ...this.stateOverrides.get(entityId), ...state });
    this.notifyStateChange();
  }

  resetEntityState(entityId: string): void {
    this.stateOverrides.delete(entityId);
    this.notifyStateChange();
  }

  getEntityStateOverride(entityId: string): StageEntityState | undefined {
    return this.stateOverrides.get(entityId);
  }

  private overrideVisibility(entityId: string, visible: boolean): void {
    this.visibilityOverrides.set(entityId, visible);
    if (!visible) return;
    // An entity that comes back during its exit must not vanish when the exit would have ended.
    this.scheduler.clearTimeout(entityExitKey(entityId));
    this.exitingEntities.delete(entityId);
  }

  private get entities(): readonly StageEntity[] {
    return this.stage.entities ?? [];
  }

  private get outputs(): readonly StageOutput[] {
    return this.stage.outputs ?? [];
  }

  private receiverContext(entity: StageEntity, rc: RunnableReceiver, skipGuard?: boolean): StageReceiverContext {
    const { options } = this;
    return {
      entity,
      rc,
      skipGuard,
      outputs: this.outputs,
      isEntityVisible: (candidate) => this.isEntityVisible(candidate),
      isEntityExiting: (id) => this.isEntityExiting(id),
      evaluateCondition: this.evaluateCondition,
      evaluateMultiCondition: this.judgeGroup,
      applyMutation: this.applyMutation,
      setVisibilityOverride: (id, visible) => this.overrideVisibility(id, visible),
      onEmitSignal: (signal) => this.emitSignal(signal, entity.name),
      onScheduleDelay: this.scheduleDelay,
      onEntityExitStart: (id, preset, durationSec) => this.exitingEntities.set(id, { preset, durationSec }),
      onEntityExitFinalize: (id) => this.exitingEntities.delete(id),
      onEntityEnter: (entered) => this.handleEntityGesture(entered, 'entity_enter'),
      onEntityExit: (exited) => this.handleEntityGesture(exited, 'entity_exit'),
      onSetEntityState: (id, state) => this.setEntityState(id, state),
      onResetEntityState: (id) => this.resetEntityState(id),
      onStateChange: () => this.notifyStateChange(),
      // The callbacks are named one by one, since spreading the options is slow.
      onLog: options.onLog,
      onAnimation: options.onAnimation,
      onVisualTransition: options.onVisualTransition,
      onMotion: options.onMotion,
      onPlayModeChange: options.onPlayModeChange,
      onRepeatable: (item) => {
        // Viewers need to hear only once that an exit is closed.
        const quiet = { onLog: undefined, onToast: undefined };
        this.rule?.repeatable.delete(item);
        this.rule?.repeatable.set(item, () => runActionItem(item, { ...this.receiverContext(entity, rc), ...quiet }));
      },
      onOutputTriggered: (...exit) => {
        this.chain.hasLeft = true;
        options.onOutputTriggered?.(...exit);
      },
      onSystemAction: options.onSystemAction,
      onPluginAction: options.onPluginAction,
      onToast: options.onToast,
      onPlayAudio: options.onPlayAudio,
    };
  }
}
