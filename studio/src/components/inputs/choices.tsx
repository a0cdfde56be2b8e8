/*
 * Offers choices as rows of buttons, once for numbers and once for values of any type. Neither
 * component keeps the choice: the owner passes `value`, the option equal to it by `===` is marked
 * as pressed, and a click calls `onChange` at once. The number variant adds a buffered field that
 * reports to the same `onChange`.
 */
import clsx from 'clsx';
import type { CSSProperties, ReactNode } from 'react';
import { StudioButton } from '../StudioButton.tsx';
import { DebouncedNumberField } from './DebouncedFields.tsx';

export interface NumericPresetInputProps {
  presets: readonly { label: string; value: number }[];
  value: number | undefined;
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  unit?: string;
  disabled?: boolean;
  title?: string;
  className?: string;
  style?: CSSProperties;
}

/** Buttons for the usual numbers, and a field for any other. */
export function NumericPresetInput({
  presets,
  value,
  onChange,
  min = 0,
  max = 100,
  step = 1,
  unit,
  disabled = false,
  title,
  className,
  style,
}: NumericPresetInputProps) {
  // The limits and the step apply to the field alone; a preset is passed on as given. Preset
  // values must differ, since they are the React keys.
  return (
    <div className={clsx('unity-numeric-preset', className)} style={style} title={title}>
      {presets.map((preset) => (
        <StudioButton
          key={preset.value}
          size="compact"
          aria-pressed={preset.value === value}
          disabled={disabled}
          onClick={() => onChange(preset.value)}
        >
          {preset.label}
        </StudioButton>
      ))}
      <span className="unity-preset-field">
        <DebouncedNumberField
          className="unity-input"
          {...{ value, min, max, step, disabled }}
          onCommit={onChange}
          ariaLabel={title}
        />
        {unit && <span className="unity-unit">{unit}</span>}
      </span>
    </div>
  );
}

export interface SegmentedControlProps<Value> {
  /**
   * Each value needs its own `String` form, which is the React key: 1 and "1" would clash, and so
   * would two plain objects.
   */
  options: readonly { value: Value; label: ReactNode; icon?: ReactNode; description?: string; disabled?: boolean }[];
  value: Value | undefined;
  onChange: (value: Value) => void;
  disabled?: boolean;
  trailing?: ReactNode;
  className?: string;
  style?: CSSProperties;
}

export function SegmentedControl<Value>({
  options,
  value,
  onChange,
  disabled = false,
  trailing,
  className,
  style,
}: SegmentedControlProps<Value>) {
  // A click on the active option reports its value again, so the owner must accept repeats.
  return (
    <div className={clsx('segmented-control-group', className)} style={style}>
      {options.map((option) => (
        <button
          key={String(option.value)}
          type="button"
          className={clsx('segmented-control-btn', option.value === value && 'is-active')}
          aria-pressed={option.value === value}
          title={option.description}
          disabled={disabled || option.disabled}
          onClick={() => onChange(option.value)}
        >
          {option.icon}
          {option.label}
        </button>
      ))}
      {trailing && <span className="segmented-control-trailing">{trailing}</span>}
    </div>
  );
}
