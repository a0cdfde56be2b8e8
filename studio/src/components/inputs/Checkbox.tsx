import type { ReactNode } from 'react';

export interface CheckboxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The text beside the box, which can be clicked too. */
  children?: ReactNode;
  /** The box's name for screen readers, and its tooltip if `title` is absent. */
  label?: string;
  /** Explains a box that has a text. */
  title?: string;
  disabled?: boolean;
}

export function Checkbox({ checked, onChange, children, label, title = label, disabled }: CheckboxProps) {
  return (
    <label className="studio-checkbox" title={title}>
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
