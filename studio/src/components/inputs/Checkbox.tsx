import type { ReactNode } from 'react';

export interface CheckboxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** Beside the box; a click on it counts too. */
  children?: ReactNode;
  /** Names a box that has no text, and shows while the pointer rests on it. */
  label?: string;
  disabled?: boolean;
}

export function Checkbox({ checked, onChange, children, label, disabled }: CheckboxProps) {
  return (
    <label className="studio-checkbox" title={label}>
      <input
        type="checkbox"
        aria-label={label}
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
      {children}
    </label>
  );
}
