/** A receiver runs its `actions`, or if there are none, the action in its own fields. Edits write both. */
import {
  BOOT_ACTIONS,
  BOOT_PLUGIN_ID,
  type StageActionType,
  type StageReceiverActionItem,
  StageReceiverActionItemSchema,
  type StageSignalReceiver,
  StageSignalReceiverSchema,
} from '#schema';
import type { StageKind } from '../card/surroundings.ts';

type Action = StageReceiverActionItem;

/** Reads a branch action as a retry in endings, which have no branches. */
export const effectiveActionType = (type: StageActionType, stageKind: StageKind): StageActionType =>
  stageKind === 'ending' && type === 'trigger_output' ? 'system_retry' : type;

export function actionsOf(receiver: StageSignalReceiver, stageKind: StageKind = 'story'): Action[] {
  if (receiver.actions.length > 0) return receiver.actions;
  const actionType = effectiveActionType(receiver.actionType, stageKind);
  return [StageReceiverActionItemSchema.parse({ ...receiver, id: 'act-default', actionType })];
}

const MIRRORED_FIELDS = StageReceiverActionItemSchema.omit({ id: true, delaySec: true }).keyof().options;

/** The fields that give a receiver this list of actions. An empty list gets a default action. */
export function withActions(receiver: StageSignalReceiver, list: Action[]): Partial<StageSignalReceiver> {
  const [first = createAction('play_animation'), ...others] = list;
  return {
    ...Object.fromEntries(MIRRORED_FIELDS.map((name) => [name, first[name]])),
    actions: [first, ...others],
    // The first action of a new list takes over the receiver's delay, which is then cleared.
    delaySec: receiver.actions.length > 0 ? receiver.delaySec : 0,
  };
}

export function createAction(actionType: StageActionType): Action {
  const id = `act-${Date.now()}-${Math.random().toString(36).slice(2, 6)}`;
  return StageReceiverActionItemSchema.parse({ id, actionType });
}

export function createReceiver(stageKind: StageKind, listenSignal = '', firstOutputId = ''): StageSignalReceiver {
  const action = {
    story: { actionType: 'trigger_output', targetOutputId: firstOutputId },
    ending: { actionType: 'system_retry' },
    loading: {
      actionType: 'plugin_action',
      pluginId: BOOT_PLUGIN_ID,
      pluginActionId: BOOT_ACTIONS.advance,
      targetOutputId: firstOutputId,
    },
  }[stageKind];
  return StageSignalReceiverSchema.parse({
    listenSignal,
    timeThreshold: 1.5,
    targetEndBehavior: 'freeze_last_frame',
    ...action,
  });
}

export const pluginActionChoice = (pluginId = '', actionId = ''): string => `plugin_action:${pluginId}:${actionId}`;

/** The edit that gives an action another type. Most settings stay, in case the author returns to the old type. */
export function chooseActionType(
  action: Action,
  choice: string,
  firsts: { outputId: string | undefined; variableName: string | undefined },
): Partial<Action> {
  // Compares the current choice as a whole, since the split below would break ids with colons.
  if (choice === pluginActionChoice(action.pluginId, action.pluginActionId)) return { actionType: 'plugin_action' };
  const [type, pluginId = '', pluginActionId = ''] = choice.split(':');
  const chosen: Partial<Action> = { actionType: type as StageActionType, pluginId, pluginActionId };
  if (type === 'modify_variable' && !action.variableMutation)
    chosen.variableMutation = createMutation(firsts.variableName);
  if (type === 'emit_signal' && !action.signalName) chosen.delaySec = 0;
  if (type === 'trigger_output' && !action.targetOutputId) chosen.targetOutputId = firsts.outputId ?? '';
  return chosen;
}

export type VariableMutation = NonNullable<Action['variableMutation']>;

export const createMutation = (variableName = ''): VariableMutation => ({ variableName, operator: 'add', value: 1 });
