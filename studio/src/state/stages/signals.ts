import type { StageEntity } from '#schema';

/** For each signal name, the names of the stickers in stage order. */
export type StickersBySignal = ReadonlyMap<string, readonly string[]>;

export interface SignalWiring {
  senders: StickersBySignal;
  listeners: StickersBySignal;
}

export function collectSignalWiring(entities: readonly StageEntity[]): SignalWiring {
  const senders = new Map<string, string[]>();
  const listeners = new Map<string, string[]>();
  for (const entity of entities) {
    for (const { signalName } of entity.emitters) note(senders, signalName, entity);
    for (const receiver of entity.receivers) {
      if (receiver.listenSourceType === 'signal') note(listeners, receiver.listenSignal, entity);
      for (const { actionType, signalName } of receiver.actions.length > 0 ? receiver.actions : [receiver]) {
        if (actionType === 'emit_signal') note(senders, signalName, entity);
      }
    }
  }
  return { senders, listeners };
}

function note(stickers: Map<string, string[]>, signalName: string, { id, name }: StageEntity): void {
  const signal = signalName.trim();
  if (!signal) return;
  const names = stickers.get(signal) ?? [];
  if (!names.includes(name || id)) names.push(name || id);
  stickers.set(signal, names);
}

/** Returns the name if it is free, else with the first free number from 2: "信号_1" becomes "信号_2". */
export function freeName(name: string, taken: ReadonlySet<string>): string {
  const stem = name.replace(/_\d+$/, '');
  let free = name;
  for (let number = 2; taken.has(free); number++) free = `${stem}_${number}`;
  return free;
}

/** Returns new names for those names that are taken. */
export function newNames(names: readonly string[], taken: readonly string[]): Map<string, string> {
  const known = new Set([...names, ...taken]);
  const renamed = new Map<string, string>();
  for (const name of new Set(names)) {
    if (!taken.includes(name)) continue;
    const newName = freeName(name, known);
    known.add(newName);
    renamed.set(name, newName);
  }
  return renamed;
}
