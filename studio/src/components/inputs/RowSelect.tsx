import clsx from 'clsx';
import { ChevronDown } from 'lucide-react';
import type { CSSProperties } from 'react';
import { DropdownMenu } from '../dropdown/DropdownMenu.tsx';

export interface RowSelectOption<Value> {
  value: Value;
  label: string;
  disabled?: boolean;
  title?: string;
  /** A heading, shown over each run of options that share it. */
  group?: string;
}

export interface RowSelectProps<Value> {
  value: Value;
  options: readonly RowSelectOption<Value>[];
  onChange: (value: Value) => void;
  ariaLabel?: string;
  disabled?: boolean;
  style?: CSSProperties;
  className?: string;
  title?: string;
  /** Shown when no option has the current value. */
  placeholder?: string;
  menuMinWidth?: number;
}

/** A button with a menu, from which the author chooses one of several values. */
export function RowSelect<Value>({
  value,
  options,
  onChange,
  ariaLabel,
  disabled = false,
  style,
  className,
  title,
  placeholder,
  menuMinWidth = 160,
}: RowSelectProps<Value>) {
  const chosen = options.find((option) => option.value === value);
  return (
    <DropdownMenu
      ariaLabel={ariaLabel}
      minWidth={menuMinWidth}
      trigger={
        <button
          type="button"
          className={clsx('row-select studio-input', className)}
          style={style}
          title={title ?? chosen?.label ?? placeholder}
          aria-label={ariaLabel}
          aria-haspopup="listbox"
          disabled={disabled}
        >
          <span>{chosen?.label ?? placeholder}</span>
          <ChevronDown />
        </button>
      }
      items={options.flatMap((option, index) => [
        ...(option.group && option.group !== options[index - 1]?.group
          ? [{ id: `group-${index}`, label: option.group, header: true }]
          : []),
        {
          // Values may repeat and have any type, so the index in the id tells which option was picked.
          id: `${String(option.value)}::${index}`,
          label: option.label,
          disabled: option.disabled,
          title: option.title,
          checked: option.value === value,
        },
      ])}
      onPick={(id) => {
        const option = options[Number(id.slice(id.lastIndexOf('::') + 2))];
        if (option && !option.disabled) onChange(option.value);
      }}
    />
  );
}
