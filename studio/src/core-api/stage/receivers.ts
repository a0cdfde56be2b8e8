/** Checks and stores the receivers of stickers. Variables and exits that they name must exist. */
import { z } from 'zod';
import {
  expandPressFeedback,
  FlowGlowConfigSchema,
  getSystemVariable,
  type PloqSnapshot,
  STAGE_ANIMATION_PRESETS,
  StageExitAnimationPresetSchema,
  type StageEntity,
  StageMotionLeafSpecSchema,
  StageMotionSpecSchema,
  StageMultiConditionSchema,
  type StageReceiverActionItem,
  StageReceiverActionItemSchema,
  StageSignalEmitterSchema,
  type StageSignalReceiver,
  StageSignalReceiverSchema,
  StageVariableConditionSchema,
  stageVariableScope,
  systemVariablesForContext,
  type UniversalStageData,
} from '#schema';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { copyRecord } from '#studio/state/edits/records.ts';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
import { freeId, patchOf, timeId, warningsOf, withCheckedMedia } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import { assertVariableReference, variablesNamedIn } from '../variables/references.ts';
import { editStage, interactionOf, invalidArgument, requireEntity, type Target, targetSchema } from './editStage.ts';
import { describeReceiver } from './stageData.ts';

/**
 * Works on the patch form, where an omitted operand is still undefined and can be reported to the
 * caller. A missing compareType counts as a comparison with a constant, so {variableName: "n"}
 * alone fails for want of compareValue.
 */
const conditionInputSchema = patchOf(StageVariableConditionSchema)
  .superRefine((condition, context) => {
    const field = condition.compareType === 'variable' ? 'compareVariable' : 'compareValue';
    // Only undefined counts as missing; 0, false and an empty text are legitimate values to
    // compare with.
    if (condition[field] !== undefined) return;
    const message = `必须明确提供 ${field}；比较常量使用 compareValue（允许 0），不支持 value 别名`;
    context.addIssue({ code: 'custom', path: [field], message });
  })
  .describe('与常量比较必须传 compareValue（value 不是它的别名）；compareType=variable 时必须传 compareVariable');

/**
 * Partial on purpose: callers send only what they need, and normalizeStageReceiver later parses
 * the result with the stored schema to complete it. The unwrap() under motionSpec removes the
 * wrapper around steps to reach the array's element, so it depends on steps staying wrapped in the
 * stored schema.
 */
export const stageReceiverInputSchema = patchOf(StageSignalReceiverSchema).extend({
  variableCondition: describedElsewhere(
    conditionInputSchema,
    '只有一个条件时的旧写法，字段同 variableConditions.conditions 的一项',
  ).optional(),
  variableConditions: patchOf(StageMultiConditionSchema)
    .extend({ conditions: z.array(conditionInputSchema).optional() })
    .optional(),
  motionSpec: StageMotionSpecSchema.extend({
    steps: z
      .array(
        StageMotionSpecSchema.shape.steps
          .unwrap()
          .element.extend({ spec: describedElsewhere(StageMotionLeafSpecSchema, '一个动作，字段同 motionSpec') }),
      )
      .optional(),
  })
    .optional()
    .describe('play_motion 的动作：tween 补间、spring 弹簧，timeline 按 steps 编排'),
  targetGlowEffect: describedElsewhere(
    FlowGlowConfigSchema,
    '字段见 stage_addEntity 的 polygonConfig.glowEffect',
  ).optional(),
  actions: z
    .array(
      describedElsewhere(
        StageReceiverActionItemSchema,
        '一个动作：actionType、delaySec 与该动作的参数，写法同监听器自己的这些字段；连续流的参数（motionMapping、takeoverEndBehavior、stream*、scrubTimeRange）只有监听器自己有',
      ),
    )
    .optional(),
});

/** Completes and checks a receiver. Warnings are added to `notes`. */
export function normalizeStageReceiver(
  input: z.output<typeof stageReceiverInputSchema>,
  work: PloqSnapshot,
  stage: UniversalStageData,
  target: Target,
  notes: string[],
): StageSignalReceiver {
  // Parsing builds new objects, so the in-place changes below don't reach the caller's input.
  const receiver = StageSignalReceiverSchema.parse(input);
  // Has to run before the steps that read actionType, because it may reset the top-level one.
  noteIgnoredFields(receiver, notes);
  noteUnknownPresets(receiver, notes);
  const variables = variablesInReach(work, stage, target);
  // These are the receiver's own condition objects, not copies. Assigning to them in the loop
  // below is what updates the receiver.
  const conditions = conditionsOf(receiver);
  const explicit = (name: string) => variables.makeExplicit(name, notes);
  for (const condition of conditions) {
    // The prefix is added before the lookup, so the reference that is checked is the one that gets
    // stored. If "score" is both local and global, "local:score" is looked up and kept.
    condition.variableName = variables.require(explicit(condition.variableName));
    // With a constant comparison, compareVariable has no effect and is left as it is.
    if (condition.compareType === 'variable') {
      condition.compareVariable = variables.require(explicit(condition.compareVariable));
    }
  }
  // Covers the top level too, as a receiver can act by itself without a list. The alias must be
  // replaced before checkAction runs, since that tests only for modify_variable and would let
  // mutate_variable pass unchecked.
  for (const action of [receiver, ...receiver.actions]) {
    if (action.actionType === 'mutate_variable') action.actionType = 'modify_variable';
    if (action.variableMutation) action.variableMutation.variableName = explicit(action.variableMutation.variableName);
  }
  // A receiver that listens to variables has nothing to react to without a condition; an empty
  // conditions array is refused just like a missing one.
  if (receiver.listenSourceType === 'variable' && conditions.length === 0) {
    throw invalidArgument('变量监听来源必须提供有效的 variableCondition 或非空 variableConditions');
  }
  const exits = exitsInReach(work, stage, target);
  // With a non-empty list only its actions run, so only they are checked. The top level is checked
  // when it is the sole action.
  for (const action of receiver.actions.length > 0 ? receiver.actions : [receiver]) {
    checkAction(action, exits, variables.require);
  }
  return receiver;
}

/**
 * Refuses a sticker that names a variable or an exit that the work lacks: it would show nothing, or lead nowhere.
 * Variables for pictures and videos aren't checked.
 */
export function assertTargets(
  given: { triggerBinding?: Partial<StageEntity['triggerBinding']> },
  work: PloqSnapshot,
  stage: UniversalStageData,
  target: Target,
): void {
  const localNames = stage.localVariables.map(({ name }) => name);
  // Receivers are left out: `normalizeStageReceiver` checks them more strictly.
  const named = variablesNamedIn({ ...given, receivers: [] });
  for (const name of named) assertVariableReference(name, work, localNames);
  // Without a binding, mode is undefined and no exit is required. Mode "output" without an
  // outputId is refused, because requireExit treats the missing id as an empty one.
  const { mode, outputId } = given.triggerBinding ?? {};
  if (mode === 'output') requireExit(outputId, exitsInReach(work, stage, target));
}

/**
 * Ordinary options of an interaction are valid destinations alongside the stage's outputs. Other
 * hosts contribute outputs only.
 */
const exitsInReach = (work: PloqSnapshot, stage: UniversalStageData, target: Target): string[] =>
  [...stage.outputs, ...(interactionOf(work, target)?.options ?? [])].map(({ id }) => id);

/**
 * Merges the single condition and the list into one array, the single one first. The elements must
 * stay the original objects, because normalizeStageReceiver writes corrected names into them.
 */
export const conditionsOf = ({ variableCondition, variableConditions }: StageSignalReceiver) => [
  ...(variableCondition ? [variableCondition] : []),
  ...(variableConditions?.conditions ?? []),
];

/** Notes unknown animation presets, for which players show "squash". */
function noteUnknownPresets(receiver: StageSignalReceiver, notes: string[]): void {
  // Exit presets are known only under their prefixed form: a preset listed as "x" is accepted as
  // "exit_x", not as "x".
  const known = new Set<string>([
    ...STAGE_ANIMATION_PRESETS,
    ...StageExitAnimationPresetSchema.options.map((name) => `exit_${name}`),
  ]);
  for (const { actionType, animationPreset } of receiver.actions.length > 0 ? receiver.actions : [receiver]) {
    // show_entity may play a preset as well, and "none" is its way of asking for no animation, so
    // that value gets no note there.
    const isShown = actionType === 'play_animation' || (actionType === 'show_entity' && animationPreset !== 'none');
    if (!isShown || !animationPreset || known.has(animationPreset)) continue;
    notes.push(
      `没有动画预设「${animationPreset}」，观众看到的是 squash；可用：${STAGE_ANIMATION_PRESETS.join('、')}，其他动作请用 play_motion`,
    );
  }
}

/**
 * Besides adding notes, this changes the receiver. Nothing here refuses the input: the fields are
 * valid but have no effect.
 */
function noteIgnoredFields(receiver: StageSignalReceiver, notes: string[]): void {
  // play_animation is the neutral value at the top level, so it raises no note next to a list.
  // With set_entity_state above two actions, the caller gets the note and the top level is reset.
  if (receiver.actions.length > 0 && receiver.actionType !== 'play_animation') {
    notes.push(
      `顶层动作 [${receiver.actionType}] 与 actions[] 共存：运行期只执行 actions[]，顶层已归一化忽略；如需该动作请放入 actions[]`,
    );
    // Must come after the message, which quotes the action the caller sent.
    receiver.actionType = 'play_animation';
  }
  const ignoresState = ({ entityState, actionType }: StageReceiverActionItem) =>
    entityState !== undefined && actionType !== 'set_entity_state';
  if (ignoresState(receiver)) {
    notes.push(
      `entityState 只对 set_entity_state 生效，当前 actionType=${receiver.actionType} 会忽略它；如要持久按压态请改 actionType:"set_entity_state"（松手用 reset_entity_state）`,
    );
  }
  for (const { actionType } of receiver.actions.filter(ignoresState)) {
    notes.push(
      `actions 内 entityState 只对 set_entity_state 生效（当前 ${actionType} 忽略它）；持久按压态请用 set_entity_state + reset_entity_state`,
    );
  }
}

/**
 * Collects the known names once and returns helpers that share them, so variables added to the
 * stage later aren't seen. Story variables count by name, props by id, and system variables depend
 * on the kind of host, with "stage" as the default.
 */
function variablesInReach({ variables }: PloqSnapshot, stage: UniversalStageData, target: Target) {
  const local = stage.localVariables.map(({ name }) => name);
  const global = [...variables.importantInfo.map(({ name }) => name), ...variables.props.map(({ id }) => id)];
  const ofHost = systemVariablesForContext(target.targetType ?? 'stage').map(({ name }) => name);
  const has = (reference: string): boolean => {
    const { name, scope } = stageVariableScope(reference);
    // A prefix narrows the search and a bare name searches everywhere. With local "step" and
    // global "gold", both "gold" and "global:gold" are found, but "local:gold" isn't.
    const known = [...(scope === 'global' ? [] : local), ...(scope === 'local' ? [] : [...global, ...ofHost])];
    return name.trim() !== '' && known.includes(name);
  };
  return {
    has,
    /** Adds "local:" to a name that the stage and the story share, which is how players read it. */
    makeExplicit: (name: string, notes: string[]): string => {
      // Only a bare name found in both lists is changed. One with a prefix is already clear, and
      // one in a single list can mean only one thing.
      if (stageVariableScope(name).scope || !local.includes(name) || !global.includes(name)) return name;
      notes.push(
        `变量「${name}」同名局部+全局：裸名已自动显式化为 local:${name}（与运行期解析一致）；如要引用全局请写 global:${name}`,
      );
      return `local:${name}`;
    },
    require: (reference: string): string => {
      if (!has(reference)) throw invalidArgument(`未找到变量 ${reference || '(空)'}`);
      return reference;
    },
  };
}

/**
 * The default turns a missing id into an empty text, so it goes through the same refusal and the
 * message can show that it was empty.
 */
function requireExit(id = '', exits: string[]): void {
  if (!exits.includes(id)) throw invalidArgument(`未找到舞台输出或普通选项 ${id || '(空)'}`);
}

/**
 * Two kinds of action can point at something that doesn't exist: an exit or a variable. The others
 * pass without a check.
 */
function checkAction(
  action: StageReceiverActionItem,
  exits: string[],
  requireVariable: (name: string) => string,
): void {
  const { actionType, targetOutputId, variableMutation } = action;
  if (actionType === 'trigger_output') requireExit(targetOutputId, exits);
  if (actionType !== 'modify_variable') return;
  if (!variableMutation) throw invalidArgument('变量修改动作必须提供 variableMutation');
  // Existence is checked first, so an unknown name and a read-only system variable give different
  // errors.
  const name = requireVariable(variableMutation.variableName);
  if (getSystemVariable(name)) throw invalidArgument(`系统变量 ${name} 为只读`);
}

const CREATE_IT_FIRST =
  '；请先 stage_addEntity 创建该贴片（entityId 用其返回值），或核对 stage_getStageData 的 entities[].id 后再 configureReceiver';

export const configureReceiver = defineStudioApi({
  id: 'stage.configureReceiver',
  category: 'stage',
  access: 'mutation',
  writeClass: 'workspace',
  title: '配置贴片响应式事件监听器',
  description:
    '把贴片的响应（动画、音效、跳转分支、修改变量）绑定到信号广播、倒计时、停留时间或变量阈值；id 相同的监听器会被原位替换。多个动作放进 actions，全部按顺序执行；actions 非空时顶层 actionType 被忽略（warnings 会提示），两者不要混用。delaySec 对所有动作类型有效：写在监听器上延迟整组，写在动作上只延迟该动作。',
  parameters: targetSchema.extend({
    entityId: z.string().describe('贴片 ID'),
    receiver: stageReceiverInputSchema.describe(
      '完整的监听器。支持 variableCondition、variableConditions 与 actions；mutate_variable 会归一化为 modify_variable；引用的变量与出口必须存在。手势不是监听来源：先用贴片的 emitters（stage_addEntity / stage_updateEntity）把它发成信号，再以 listenSourceType=signal 与 listenSignal 监听',
    ),
  }),
  // Normalization can throw, so it comes before anything is stored on the entity. Only then are
  // press feedback expanded and the receiver saved.
  execute: async ({ entityId, receiver: given, ...target }, context) =>
    editStage(target, context, `配置舞台贴片事件监听器: ${entityId}`, (stage, draft) => {
      const entity = requireEntity(stage, entityId, CREATE_IT_FIRST);
      // A given id replaces the receiver that has it; a generated one always adds. The id is
      // spread last into the input below, so it wins over an empty one.
      const id = given.id || freeId(`${timeId('rcv')}_${randomDigits(3)}`, entity.receivers);
      const notes: string[] = [];
      const normalized = normalizeStageReceiver({ ...withCheckedMedia(given), id }, draft, stage, target, notes);
      const receiver = withPressFeedback(entity, normalized);
      storeReceiver(entity, receiver);
      return { success: true, receiverId: id, receiver: copyRecord(receiver), ...warningsOf(notes) };
    }),
  toModel: ({ receiver, ...result }) => ({ ...result, receiver: describeReceiver(receiver) }),
});

/** Expands "press_feedback": stores the release receiver and returns the press receiver. */
function withPressFeedback(entity: StageEntity, receiver: StageSignalReceiver): StageSignalReceiver {
  // Other actions pass through untouched, and so does press_feedback without its settings, as
  // there is nothing to expand.
  if (receiver.actionType !== 'press_feedback' || !receiver.pressFeedback) return receiver;
  const { emitters, receivers } = expandPressFeedback(entity.id, receiver.pressFeedback, entity.visual);
  // Relies on the expansion returning the press receiver first and the release receiver second.
  const [press, release] = receivers.map((expanded) => StageSignalReceiverSchema.parse(expanded));
  // Drops the emitters of an earlier expansion first, recognised by their prefix, so configuring
  // the sticker again doesn't pile them up. For entity "b1" that is "em-pf-b1-". Emitters without
  // an id are kept.
  entity.emitters = [
    ...entity.emitters.filter(({ id }) => !id?.startsWith(`em-pf-${entity.id}-`)),
    ...emitters.map((emitter) => StageSignalEmitterSchema.parse(emitter)),
  ];
  storeReceiver(entity, release!);
  // The expanded fields override those given, but the caller's id is put back last. Otherwise the
  // receiverId returned by the operation would name no stored receiver.
  return { ...receiver, ...press, id: receiver.id };
}

/**
 * Replaces a receiver with the same id at its old position and appends a new one at the end. Both
 * ways assign a new array instead of changing the existing one.
 */
function storeReceiver(entity: StageEntity, receiver: StageSignalReceiver): void {
  const index = entity.receivers.findIndex(({ id }) => id === receiver.id);
  entity.receivers = index < 0 ? [...entity.receivers, receiver] : entity.receivers.with(index, receiver);
}
