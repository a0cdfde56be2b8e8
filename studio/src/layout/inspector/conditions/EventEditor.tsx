/*
 * Edits the conditions or the effects of one branch, with an EventKind supplying the texts,
 * operators and number rule in which the two differ. EventEditor lists the events, EventRow finds
 * the variable or prop an event refers to, and EventValue picks the input that fits its type.
 * Nothing is changed in place: every edit goes through the edits object, addressed by option id
 * and position, and the new list comes back in as props. Only the debounced fields hold typed text
 * for a while.
 */
import { Plus, X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PloqCondition, PloqVariableEffect } from '#schema';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { revealStudioLocation } from '#studio/state/view/places.ts';
import { asText } from '../declarative/controls/fieldControl.ts';
import type { EventEdits } from './optionEvents.ts';
import { type BranchTargets, type EventTarget, findTarget } from './targets.ts';

/** Dictionary key and Chinese text. */
export type Text = readonly [key: string, text: string];

/** The texts and rules by which conditions and effects differ. */
export interface EventKind {
  /**
   * The texts for target, operator, value and remove are given the row number as n; the others are
   * used without parameters.
   */
  texts: Record<'title' | 'add' | 'none' | 'target' | 'operator' | 'value' | 'remove' | 'removeTitle', Text>;
  /** The operators to choose from. An empty list hides their menu. */
  operatorsFor: (target: EventTarget, operator: string) => readonly { value: string; label: string | Text }[];
  /** Names of true and false: here for props, below for variables. */
  itemStates: readonly [Text, Text];
  switchStates: readonly [Text, Text];
  placeholderFor: (operator: string | undefined) => Text;
  /**
   * Applied to each typed number before it is stored. An emptied field bypasses it and stores an
   * empty text.
   */
  readNumber: (typed: number) => number;
}

export interface EventListProps extends BranchTargets {
  /**
   * Names the branch in every edit, together with the row's index except when adding.
   */
  optionId: string;
  edits: EventEdits;
}

interface EventEditorProps extends EventListProps {
  kind: EventKind;
  /**
   * Both shapes fit one editor because the rows read only variableName, operator and value.
   */
  events: readonly (PloqCondition | PloqVariableEffect)[];
  badge?: ReactNode;
}

/** The conditions or the effects of one branch, a row for each. */
export function EventEditor({ kind, events, badge, ...list }: EventEditorProps) {
  const { t } = useLanguage();
  const { optionId, edits, variableOptions } = list;
  // An event must refer to something, so adding is blocked while there is no variable or prop. The
  // button's tooltip then gives the reason, and the note with a way to create one replaces the
  // usual empty text.
  const canAdd = variableOptions.length > 0;
  return (
    <div className="event-editor">
      <header>
        <strong>{t(...kind.texts.title)}</strong>
        {badge}
        <StudioButton
          variant="ghost"
          size="compact"
          disabled={!canAdd}
          title={
            canAdd
              ? undefined
              : t(
                  'inspector.interaction.add_disabled_no_var',
                  '无可引用的变量 / 道具，请先在左侧「数值与道具」面板新增',
                )
          }
          onClick={() => edits.add(optionId)}
        >
          <Plus />
          {t(...kind.texts.add)}
        </StudioButton>
      </header>
      {events.map((event, index) => (
        <EventRow key={index} kind={kind} event={event} index={index} count={events.length} {...list} />
      ))}
      {events.length === 0 && (canAdd ? <p>{t(...kind.texts.none)}</p> : <NothingToReferTo />)}
    </div>
  );
}

/**
 * Shown only when there are no events either. Existing events stay listed even if no variable is
 * left.
 */
function NothingToReferTo() {
  const { t } = useLanguage();
  return (
    <div className="prop-note">
      {t('inspector.interaction.no_vars_hint', '当前工程尚未创建任何剧情变量或道具线索。')}
      <StudioButton variant="ghost" size="compact" onClick={() => revealStudioLocation('数值与道具')}>
        {t('inspector.interaction.goto_vars_create', '+ 前往「数值与道具」创建')}
      </StudioButton>
    </div>
  );
}

interface EventRowProps extends EventListProps {
  kind: EventKind;
  event: PloqCondition | PloqVariableEffect;
  index: number;
  /**
   * Not displayed; it goes into the key of the value field, so that the field is rebuilt when the
   * number of events changes.
   */
  count: number;
}

/**
 * Rows are keyed by position, so after a removal the following events move into the rows before
 * them. With three events, removing the first turns the value key of row one from "3/…" into
 * "2/…", which discards the old field. Changing the operator leaves that key alone, while picking
 * another variable changes it.
 */
function EventRow({ kind, event, index, count, optionId, edits, ...targets }: EventRowProps) {
  const { t } = useLanguage();
  const { variableName, operator } = event;
  const target = findTarget(targets, variableName);
  // For labels only: the row at index 0 is announced as 1, while edits keep using the zero-based
  // index.
  const n = index + 1;
  // Depends on the target as well as the operator now in use. When the list is empty, the row has
  // no operator menu.
  const operators = kind.operatorsFor(target, operator);
  const name = { name: target.name };
  // Gives the menu an entry for a name that no longer resolves, so the row can still show what it
  // referred to. It is disabled, so it can be left but not picked again.
  const missing = {
    value: variableName,
    label: t('inspector.interaction.var_missing_label', '变量已失效：{name}', name),
    disabled: true,
  };
  return (
    <div className="event-row">
      <RowSelect
        className={target.isMissing ? 'event-target is-invalid' : 'event-target'}
        ariaLabel={t(...kind.texts.target, { n })}
        menuMinWidth={200}
        placeholder={t('inspector.interaction.var_placeholder', '-- 选择变量/道具 --')}
        title={
          target.isMissing
            ? t(
                'inspector.interaction.var_missing_hint',
                '变量已失效：提供该变量的扩展已卸载或禁用；重新挂载后自动恢复',
              )
            : undefined
        }
        value={variableName}
        options={[
          ...(target.isMissing ? [missing] : []),
          ...targets.variableOptions.map(({ key, label }) => ({ value: key, label })),
        ]}
        onChange={(key) => edits.change(optionId, index, 'variableName', key)}
      />
      {operators.length > 0 && (
        <RowSelect
          className="event-operator"
          ariaLabel={t(...kind.texts.operator, { n })}
          menuMinWidth={100}
          value={operator}
          options={operators.map(({ value, label }) => ({
            value,
            label: typeof label === 'string' ? label : t(...label),
          }))}
          onChange={(picked) => edits.change(optionId, index, 'operator', picked)}
        />
      )}
      <EventValue
        // Remounts the field when an event is removed, so its half-typed text never ends up in the next event.
        key={`${count}/${variableName}/${target.type}`}
        kind={kind}
        event={event}
        target={target}
        ariaLabel={t(...kind.texts.value, { n })}
        onChange={(value) => edits.change(optionId, index, 'value', value)}
      />
      <StudioButton
        variant="ghost"
        size="compact"
        className="is-icon"
        title={t(...kind.texts.removeTitle)}
        aria-label={t(...kind.texts.remove, { n })}
        onClick={onFirstClick(() => edits.remove(optionId, index))}
      >
        <X />
      </StudioButton>
    </div>
  );
}

interface EventValueProps extends Pick<EventRowProps, 'kind' | 'event'> {
  target: EventTarget;
  ariaLabel: string;
  /**
   * The true/false menu sends a boolean, choices and text fields send text, and the number field
   * sends a number or an empty text.
   */
  onChange: (value: boolean | number | string) => void;
}

/**
 * The order of the cases matters: boolean comes first, then a target with fixed choices, then free
 * text. Whatever is left is edited as a number.
 */
function EventValue({ kind, event: { operator, value }, target, ariaLabel, onChange }: EventValueProps) {
  const { t } = useLanguage();
  if (target.type === 'boolean') {
    // A prop and a variable can both be boolean, but they name their two states differently.
    const [whenTrue, whenFalse] = target.isProp ? kind.itemStates : kind.switchStates;
    // The menu works with text, so true is shown as 'true' and turned back into a boolean by the
    // comparison in onChange.
    return (
      <RowSelect
        className="event-value"
        ariaLabel={ariaLabel}
        menuMinWidth={100}
        value={String(value)}
        options={[
          { value: 'true', label: t(...whenTrue) },
          { value: 'false', label: t(...whenFalse) },
        ]}
        onChange={(picked) => onChange(picked === 'true')}
      />
    );
  }
  if (target.choices) {
    // An empty value means nothing has been chosen yet and is not reported as gone. A stored value
    // that none of the choices has gets a disabled entry at the top, so the menu can show that its
    // item no longer exists.
    const isGone = value && !target.choices.some((choice) => choice.value === value);
    const gone = { value: asText(value), label: t('inspector.interaction.item_gone', '道具已不存在'), disabled: true };
    return (
      <RowSelect
        className="event-value"
        ariaLabel={ariaLabel}
        menuMinWidth={140}
        value={asText(value)}
        options={isGone ? [gone, ...target.choices] : target.choices}
        onChange={onChange}
      />
    );
  }
  // Shared by the text and the number field; the placeholder follows the operator.
  const field = { className: 'event-value', ariaLabel, placeholder: t(...kind.placeholderFor(operator)) };
  if (target.type === 'string') return <DebouncedTextField {...field} value={asText(value)} onCommit={onChange} />;
  // Clearing the field commits null, which is stored as an empty text. toNumber reads that back as
  // null, so the field stays empty instead of showing 0.
  return (
    <DebouncedNumberField
      {...field}
      allowEmpty
      value={toNumber(value)}
      onCommit={(typed) => onChange(typed === null ? '' : kind.readNumber(typed))}
    />
  );
}

/** Reads a number, which some works store as text. */
function toNumber(value: unknown): number | null {
  // The check for blank text is needed because Number('') is 0. So '12' gives 12, while '', 'abc'
  // and true all give null.
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : null;
}
