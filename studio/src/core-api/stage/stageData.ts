/** Reads a stage whole, or in forms small enough for a model to take in. */
import { z } from 'zod';
import { EMPTY_UNIVERSAL_STAGE } from '#core';
import {
  type StageEntity,
  StageEntitySchema,
  StageReceiverActionItemSchema,
  type StageSignalReceiver,
  StageSignalReceiverSchema,
  type UniversalStageData,
} from '#schema';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
import { noteStage } from '../readings.ts';
import { withoutDefaults } from '../withoutDefaults.ts';
import { targetSchema } from './editStage.ts';
import { resolveTargetStage } from './targets.ts';

/**
 * The answer is shaped in two steps: execute selects the data and keeps default values, and
 * toModel then shortens or reorders it for a model.
 */
export const getStageData = defineStudioApi({
  id: 'stage.getStageData',
  category: 'stage',
  access: 'query',
  title: '获取节点交互舞台数据',
  description:
    '读取交互节点、场景结局结算卡或开始画面的舞台数据。贴片上等于默认值的字段不列出；要看含默认值的完整贴片，传 entityIds。舞台较大时先读 view=summary（局部变量、输出与贴片索引），再按 entityIds 分批读取。场景没有播放期舞台，必须显式传 endingSlot；还没改过的结局页与开始画面返回观众看到的默认画面，首次修改从它开始。',
  parameters: targetSchema.extend({
    view: z
      .enum(['full', 'summary', 'receivers'])
      .optional()
      .describe(
        'full（默认）：全部贴片；summary：变量、输出与含几何、文字、可见性的贴片索引；receivers：监听器与动作的精简投影，不含组合条件 variableConditions，核对条件请用 entityIds 读完整贴片',
      ),
    entityIds: z.array(z.string()).optional().describe('只返回这些贴片，其余字段照常；非空时优先于 view'),
  }),
  execute: async ({ view, entityIds = [], ...target }, context) => {
    if (target.targetType === 'loading') noteStage('loading', context);
    const stage = resolveTargetStage(context.getSnapshot(), target) ?? EMPTY_UNIVERSAL_STAGE;
    // Ids win over the view. The stickers come in stage order, not in the order asked for, and an
    // id that matches nothing is left out without an error.
    if (entityIds.length > 0) return { ...stage, entities: stage.entities.filter(({ id }) => entityIds.includes(id)) };
    if (view === 'summary') return projectSummaryView(stage);
    return view === 'receivers' ? projectReceiversView(stage) : stage;
  },
  // The cast holds because execute returns the whole stage in exactly this case: view `full` or
  // absent, and no ids. Stickers asked for by id skip describeEntity and so keep their default
  // values.
  toModel: (stage, { view = 'full', entityIds = [] }) =>
    view === 'full' && entityIds.length === 0 ? describeStageInFull(stage as UniversalStageData) : exitsFirst(stage),
});

/** Moves exits and variables to the front, before the long list of stickers. */
const exitsFirst = <Stage extends Pick<UniversalStageData, 'outputs' | 'localVariables'>>(stage: Stage) => {
  // Object keys keep their insertion order, so taking these two out and putting them back first
  // decides what is read first.
  const { outputs, localVariables, ...rest } = stage;
  return { outputs, localVariables, ...rest };
};

export const describeStageInFull = (stage: UniversalStageData) =>
  exitsFirst({ ...stage, entities: stage.entities.map(describeEntity) });

/** Describes a sticker: its name, position and events, and the settings that differ from the defaults. */
export function describeEntity(entity: StageEntity) {
  // Transform is split off so that it is listed even when it equals the default; emitters and
  // receivers are split off so that they appear only when there are some.
  const { id, name, type, transform, emitters, receivers, ...settings } = entity;
  return {
    id,
    name,
    type,
    transform,
    ...withoutDefaults(StageEntitySchema, settings),
    ...(emitters.length > 0 && { emitters }),
    ...(receivers.length > 0 && { receivers: receivers.map(describeReceiver) }),
  };
}

/**
 * The two picked fields come after withoutDefaults and so are present even at their default value;
 * without them a reader could not tell what the receiver listens to or does. Actions get the same
 * treatment.
 */
export const describeReceiver = ({ actions, ...receiver }: StageSignalReceiver) => ({
  ...withoutDefaults(StageSignalReceiverSchema, receiver),
  ...pick(receiver, 'listenSourceType', 'actionType'),
  ...(actions.length > 0 && {
    actions: actions.map((action) => ({
      ...withoutDefaults(StageReceiverActionItemSchema, action),
      ...pick(action, 'actionType'),
    })),
  }),
});

/**
 * A field that is undefined in the record still gets a key here. The cast is needed because
 * Object.fromEntries forgets which names went in.
 */
function pick<From, Name extends keyof From>(record: From, ...names: Name[]): Pick<From, Name> {
  return Object.fromEntries(names.map((name) => [name, record[name]])) as Pick<From, Name>;
}

/**
 * Leaves out emitters, receivers and all of the visual except its text, which is lifted to the top
 * level of each index entry.
 */
function projectSummaryView(stage: UniversalStageData) {
  return {
    ...pick(stage, 'version', 'canvasMode', 'bgNaturalRatio', 'localVariables', 'outputs'),
    entityCount: stage.entities.length,
    entityIndex: stage.entities.map((entity) => ({
      ...pick(entity, 'id', 'type', 'name', 'layoutMode', 'anchorMode', 'zIndex', 'triggerBinding', 'transform'),
      text: entity.visual.text,
      ...pick(entity, 'defaultVisibility', 'visibilityCondition'),
    })),
  };
}

/**
 * Keeps the outputs and local variables beside the events, since the actions refer to them by id
 * and name.
 */
function projectReceiversView(stage: UniversalStageData) {
  return {
    ...pick(stage, 'version', 'localVariables', 'outputs'),
    entities: stage.entities.map((entity) => ({
      ...pick(entity, 'id', 'name', 'type'),
      emitters: entity.emitters.map((emitter) => pick(emitter, 'event', 'signalName', 'delaySec')),
      receivers: entity.receivers.map(projectReceiver),
    })),
  };
}

/**
 * Signal name and target output are listed only when they are non-empty, as an action of another
 * kind may have no use for them.
 */
const projectReceiver = (receiver: StageSignalReceiver) => ({
  ...pick(receiver, 'id', 'listenSourceType', 'listenSignal', 'delaySec', 'variableCondition', 'actionType'),
  actions: receiver.actions.map((action) => ({
    ...pick(action, 'id', 'actionType', 'delaySec', 'variableMutation', 'animationPreset'),
    ...(action.signalName && { signalName: action.signalName }),
    ...(action.targetOutputId && { targetOutputId: action.targetOutputId }),
  })),
});
