/*
 * Renders an on-off switch that keeps no state: a click reports the opposite of `checked`, and the
 * switch changes only when the owner passes the new value back.
 */
import clsx from 'clsx';

export interface ToggleSwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** Accessible name and hover title. */
  label: string;
  disabled?: boolean;
  className?: string;
}

export function ToggleSwitch({ checked, onChange, label, disabled = false, className }: ToggleSwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      title={label}
      className={clsx('toggle-switch', className)}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    />
  );
}
