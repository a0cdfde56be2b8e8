/** Wires a tap on the loading screen: the tap sends a signal, and the sticker's receiver runs the boot action. */
import {
  BOOT_PLUGIN_ID,
  type StageEntity,
  type StageReceiverActionItem,
  StageSignalEmitterSchema,
  type StageSignalReceiver,
  StageSignalReceiverSchema,
} from '#schema';
import type { StickerPatch } from '#studio/state/stages/stickers.ts';
import { applyChange } from '../card/edits.ts';
import { actionsOf, withActions } from '../signals/actionList.ts';

const isBootAction = ({ actionType, pluginId }: StageReceiverActionItem) =>
  actionType === 'plugin_action' && pluginId === BOOT_PLUGIN_ID;

/**
 * The first receiver with a boot action counts. Reading and rewiring both go through here, so they
 * agree on which one is meant.
 */
const bootReceiverOf = ({ receivers }: StageEntity) =>
  receivers.find((receiver) => actionsOf(receiver).some(isBootAction));

/** The sticker's boot action; empty if there is none. */
export function bootActionOf(entity: StageEntity): string {
  const receiver = bootReceiverOf(entity);
  return (receiver && actionsOf(receiver).find(isBootAction)?.pluginActionId) ?? '';
}

/** Sets the sticker's boot action; an empty one removes it. The receiver's other actions, such as a sound, stay. */
export function wireBootAction(entity: StageEntity, pluginActionId: string): StickerPatch {
  const old = bootReceiverOf(entity);
  // Reuses the signal already listened to, so existing emitters stay connected. A missing or empty
  // name becomes one built from the sticker's id: `a1` gives `BOOT:editor:a1`.
  const signalName = old?.listenSignal || `BOOT:editor:${entity.id}`;
  // `filter` also makes a copy, so the `push` calls below leave the entity's own array alone.
  const receivers = entity.receivers.filter((receiver) => receiver !== old);
  const listening = { listenSourceType: 'signal', listenSignal: signalName } as const;

  // A receiver with further actions loses or changes only its boot item. One with a single action
  // is rebuilt, or dropped when the id is empty because neither branch adds it back.
  if (old && old.actions.length > 1) {
    const kept = withBootItem(old, pluginActionId);
    receivers.push(pluginActionId ? { ...kept, ...listening } : kept);
  } else if (pluginActionId) {
    const action = { actionType: 'plugin_action', pluginId: BOOT_PLUGIN_ID, pluginActionId, actions: [] };
    receivers.push(StageSignalReceiverSchema.parse({ ...old, ...listening, ...action }));
  }

  const isTap = ({ event, signalName: sent }: StageEntity['emitters'][number]) =>
    event === 'click' && sent === signalName;
  // Taps are removed only when no remaining receiver listens for the signal; a kept sound may
  // still depend on it.
  const isHeard = receivers.some(({ listenSignal }) => listenSignal === signalName);
  const emitters = entity.emitters.filter((emitter) => isHeard || !isTap(emitter));
  if (pluginActionId && !emitters.some(isTap)) emitters.push(StageSignalEmitterSchema.parse({ signalName }));
  return { emitters, receivers, triggerBinding: { mode: 'none' } };
}

function withBootItem(receiver: StageSignalReceiver, pluginActionId: string): StageSignalReceiver {
  const index = receiver.actions.findIndex(isBootAction);
  // Copies the old item to preserve its other fields; an empty list makes `toSpliced` delete it.
  const replacement = pluginActionId ? [{ ...receiver.actions[index]!, pluginActionId }] : [];
  return applyChange(receiver, withActions(receiver, receiver.actions.toSpliced(index, 1, ...replacement)));
}
