/*
 * Draws the inspector rows for choosing: a dropdown, a segmented bar and an on/off switch. The
 * first two resolve the schema's options for the context and take the current choice from the
 * value, the schema's default or an empty text, in that order. The option found for it goes to
 * choiceRow, which may use its description as the row's help. The switch has no options to look
 * up.
 */
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { ToggleSwitch } from '#studio/components/inputs/ToggleSwitch.tsx';
import { resolveOptions, resolvePropertyHelp } from '#studio/components/inspector/context.ts';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type { SelectOptionItem } from '#studio/components/inspector/schema.ts';
import { asText, type FieldControlProps } from './fieldControl.ts';

/** The texts of a row. Its help explains the current choice, if the choice has a description. */
function choiceRow({ schema, context }: FieldControlProps, current: unknown, chosen: SelectOptionItem | undefined) {
  const { label, tooltip, help } = schema;
  // A help function wins, since it judges the value itself. A plain help text is used only if the
  // chosen option has no description, or if no option was found.
  const explained = typeof help === 'function' ? help(current, context) : (chosen?.description ?? help);
  return { label, tooltip, help: explained };
}

/** Options are matched by their value as text, so the number 5 also matches a stored text "5". */
export function SelectFieldControl(props: FieldControlProps) {
  const { schema, value, disabled, onChange, context } = props;
  const options = resolveOptions(schema, context);
  const current = value ?? schema.defaultValue ?? '';
  // With the options 5 and 10 and a stored "5", this finds the option 5, and the select gets the
  // number. Without a match it gets the raw value.
  const chosen = options.find((option) => asText(option.value) === asText(current));
  return (
    <PropertyRow {...choiceRow(props, current, chosen)}>
      <RowSelect
        value={chosen ? chosen.value : current}
        options={options}
        onChange={onChange}
        ariaLabel={schema.label}
        placeholder={asText(current)}
        menuMinWidth={180}
        disabled={disabled}
      />
    </PropertyRow>
  );
}

export function SegmentedFieldControl(props: FieldControlProps) {
  const { schema, value, disabled, onChange, context } = props;
  const options = resolveOptions(schema, context);
  const current = value ?? schema.defaultValue ?? '';
  // Compares strictly, so here a stored "5" doesn't find the option 5.
  const chosen = options.find((option) => option.value === current);
  return (
    <PropertyRow {...choiceRow(props, current, chosen)}>
      <SegmentedControl options={options} value={current} onChange={onChange} disabled={disabled} />
    </PropertyRow>
  );
}

export function ToggleFieldControl({ schema, value, disabled, onChange, context }: FieldControlProps) {
  const { label, tooltip } = schema;
  // Drawn as a caption next to the switch, and therefore not handed to PropertyRow as well.
  const help = resolvePropertyHelp(schema, value, context);
  return (
    <PropertyRow label={label} tooltip={tooltip}>
      <ToggleSwitch checked={Boolean(value)} onChange={onChange} label={tooltip ?? label ?? ''} disabled={disabled} />
      {help && (
        <span className="prop-caption" title={help}>
          {help}
        </span>
      )}
    </PropertyRow>
  );
}
