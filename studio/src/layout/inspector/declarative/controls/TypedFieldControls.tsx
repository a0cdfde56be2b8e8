/*
 * Draws the rows for text, number, slider and color values. Each control spreads rowOf into a
 * PropertyRow, and converts the unknown stored value to the type its input takes or replaces it
 * with a fallback. None of them keeps state: the value comes in through the props and edits leave
 * through onChange.
 */
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { resolvePropertyHelp } from '#studio/components/inspector/context.ts';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { asText, type FieldControlProps, firstNumber, textOrDefault } from './fieldControl.ts';

/** Label, tooltip and help of a control's row. */
const rowOf = ({ schema, value, context }: FieldControlProps) => ({
  label: schema.label,
  tooltip: schema.tooltip,
  help: resolvePropertyHelp(schema, value, context),
});

/**
 * An object is shown as its JSON, and null or undefined as an empty text. The schema's default
 * isn't read here, unlike in the controls below.
 */
export function TextFieldControl(props: FieldControlProps) {
  const { schema, value, disabled, onChange } = props;
  const isLong = schema.type === 'textarea';
  return (
    <PropertyRow {...rowOf(props)}>
      <DebouncedTextField
        value={asText(value)}
        onCommit={onChange}
        textarea={isLong}
        rows={isLong ? 3 : undefined}
        placeholder={schema.placeholder}
        ariaLabel={schema.label}
        disabled={disabled}
      />
    </PropertyRow>
  );
}

/** Commits the number when the field is left; else typing "15" would store "1" on the way. */
export function NumberFieldControl(props: FieldControlProps) {
  // Only real numbers count: a stored text "5" is passed over for the default, or for 0 if the
  // default isn't a number either.
  const { schema, value, disabled, onChange } = props;
  return (
    <PropertyRow {...rowOf(props)}>
      <DebouncedNumberField
        value={firstNumber(value, schema.defaultValue, 0)}
        onCommit={onChange}
        debounceMs={Infinity}
        min={schema.min}
        max={schema.max}
        step={schema.step}
        ariaLabel={schema.label}
        disabled={disabled}
      />
      {schema.unit && <span className="unity-unit">{schema.unit}</span>}
    </PropertyRow>
  );
}

/**
 * Without a number in the value or the default, the slider starts at its minimum, so with min 20
 * it shows 20 and not a 0 outside its range.
 */
export function SliderFieldControl(props: FieldControlProps) {
  const { schema, value, disabled, onChange } = props;
  return (
    <PropertyRow {...rowOf(props)}>
      <SliderInput
        value={firstNumber(value, schema.defaultValue, schema.min ?? 0)}
        onChange={onChange}
        min={schema.min}
        max={schema.max}
        step={schema.step}
        unit={schema.unit}
        showInput={schema.showInput}
        title={schema.label}
        disabled={disabled}
      />
    </PropertyRow>
  );
}

export function ColorFieldControl(props: FieldControlProps) {
  const { schema, value, disabled, onChange } = props;
  // An empty text is still a text, so a color stored as '' doesn't bring the default back.
  const color = textOrDefault(value, schema.defaultValue);
  return (
    <PropertyRow {...rowOf(props)}>
      <ColorPickerInput value={color} onChange={onChange} disabled={disabled} />
      <span className="prop-caption">{color}</span>
    </PropertyRow>
  );
}
