/** Edits the conditions and effects of a branch. */
import type { PloqCondition, PloqVariableEffect, StageOutput } from '#schema';
import type { DocumentEditMeta } from '#studio/state/document/commitDocumentEdit.ts';
import type { VariableOption } from './targets.ts';

type EventField = 'variableName' | 'operator' | 'value';
type OptionEvent = PloqCondition | PloqVariableEffect;

/** Conditions and effects have no ids, so they are addressed by their position in the list. */
export interface EventEdits {
  add: (optionId: string) => void;
  change: (optionId: string, index: number, field: EventField, value: unknown) => void;
  remove: (optionId: string, index: number) => void;
}

export interface OptionEvents {
  conditions: EventEdits;
  effects: EventEdits;
}

/** Changes the latest version of an option, which may be newer than the one on the screen. */
export type UpdateOption = (
  optionId: string,
  change: (option: StageOutput) => Partial<StageOutput> | null,
  meta?: DocumentEditMeta,
) => void;

export function createOptionEventMutations(
  options: readonly StageOutput[],
  variableOptions: readonly VariableOption[],
  onUpdateOption: UpdateOption,
): OptionEvents {
  return {
    conditions: createEdits<PloqCondition>('requiredConditions', defaultComparison),
    effects: createEdits<PloqVariableEffect>('variableEffects', defaultOperation),
  };

  function createEdits<Event extends OptionEvent>(
    list: 'requiredConditions' | 'variableEffects',
    startWith: (target: VariableOption | undefined) => Omit<Event, 'variableName'>,
  ): EventEdits {
    const read = (option: StageOutput | undefined) => (option?.[list] ?? []) as Event[];
    const aimAt = (variableName: string) => {
      const target = variableOptions.find(({ key }) => key === variableName);
      return { variableName, ...startWith(target) } as Event;
    };
    /** Replaces one event, unless it is gone: the list may have changed since it was drawn. */
    const replace = (optionId: string, index: number, edit: (event: Event) => Event[], meta?: DocumentEditMeta) => {
      const drawn = read(options.find(({ id }) => id === optionId));
      const change = (option: StageOutput) => {
        const events = read(option);
        const place = findAgain(events, drawn, index);
        return place < 0 ? null : { [list]: events.toSpliced(place, 1, ...edit(events[place]!)) };
      };
      onUpdateOption(optionId, change, meta);
    };
    return {
      add: (optionId) => {
        const event = aimAt(variableOptions[0]?.key ?? '');
        onUpdateOption(optionId, (option) => ({ [list]: [...read(option), event] }));
      },
      change: (optionId, index, field, value) => {
        const edit = (event: Event) => (field === 'variableName' ? aimAt(String(value)) : { ...event, [field]: value });
        replace(optionId, index, (event) => [edit(event)], { coalesceKey: `${optionId}/${list}/${index}/${field}` });
      },
      remove: (optionId, index) => replace(optionId, index, () => []),
    };
  }
}

/** Finds a drawn event in the latest list: as the same object, or by its position if the list has the same length. */
function findAgain<Event>(events: readonly Event[], drawn: readonly Event[], index: number): number {
  const place = events.indexOf(drawn[index]!);
  if (place >= 0) return place;
  return events.length === drawn.length && index < events.length ? index : -1;
}

function defaultComparison(target: VariableOption | undefined): Omit<PloqCondition, 'variableName'> {
  if (target?.type === 'number') return { operator: '>=', value: 0 };
  return { operator: '==', value: target?.type === 'boolean' ? true : '' };
}

function defaultOperation(target: VariableOption | undefined): Omit<PloqVariableEffect, 'variableName'> {
  if (target?.type === 'number') return { operator: '+', value: 1 };
  return { operator: '=', value: target?.type === 'boolean' ? true : '' };
}
