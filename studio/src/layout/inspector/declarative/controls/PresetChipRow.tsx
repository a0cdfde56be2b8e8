/*
 * Draws one button per preset value and keeps no state: the parent decides through isActive which
 * are pressed, and learns of a click through onSelect.
 */
import type { ReactNode } from 'react';

export interface PresetChipOption<Value> {
  label: ReactNode;
  value: Value;
  /**
   * React's key for the chip. Without it the id is used, then the position, which fits only
   * options that keep their order.
   */
  key?: string;
  id?: string;
}

export interface PresetChipRowProps<Value> {
  options: readonly PresetChipOption<Value>[];
  isActive: (value: Value) => boolean;
  onSelect: (value: Value) => void;
  disabled?: boolean;
}

/** The usual values of a setting, one click each. */
export function PresetChipRow<Value>({ options, isActive, onSelect, disabled = false }: PresetChipRowProps<Value>) {
  return (
    <div className="preset-chips">
      {options.map((option, index) => (
        <button
          key={option.key ?? option.id ?? index}
          type="button"
          className="preset-chip"
          aria-pressed={isActive(option.value)}
          disabled={disabled}
          onClick={() => onSelect(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
