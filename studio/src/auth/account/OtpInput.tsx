/*
 * Spreads a one-time code over a row of boxes, while the code itself stays a single string owned
 * by the parent. Box i shows `value[i]`; typing, pasting and erasing each build a new string, pass
 * it to `onChange` and then move the focus through the DOM. As the string has no gaps, the filled
 * boxes are always the first ones.
 */
import clsx from 'clsx';
import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef } from 'react';
import { toHalfWidth } from '#studio/components/keyboard.ts';
import { useLanguage } from '#studio/i18n/language.tsx';

export interface OtpInputProps {
  /** The digits so far, without gaps. */
  value: string;
  onChange: (value: string) => void;
  length?: number;
  disabled?: boolean;
  /** The first box gets the focus when this becomes true. */
  autoFocus?: boolean;
}

/**
 * Drops whatever isn't a digit, so '12 3-4' gives '1234'.
 */
export const digitsOf = (text: string) => toHalfWidth(text).replace(/[^0-9]/g, '');

/** An input for a one-time code, with one box for each digit. */
export function OtpInput({ value, onChange, length = 6, disabled = false, autoFocus = false }: OtpInputProps) {
  const { t } = useLanguage();
  const row = useRef<HTMLDivElement>(null);

  // Clamps the index to the row: with six boxes, 6 focuses the last one and -1 the first.
  // Selecting the content lets the next digit replace it.
  const focusBox = (index: number) => {
    const boxes = row.current?.querySelectorAll('input') ?? [];
    const box = boxes[Math.min(Math.max(index, 0), boxes.length - 1)];
    box?.focus();
    box?.select();
  };
  useEffect(() => {
    if (autoFocus) row.current?.querySelector('input')?.focus();
  }, [autoFocus]);

  // `typed` can hold several digits, as when a code is filled in automatically. With value '12',
  // typing '345' into box 2 gives '12345' and focuses box 5. In a box beyond the end, the digits
  // are appended to the value.
  const type = (index: number, typed: string) => {
    const digits = digitsOf(typed).slice(0, length - index);
    // Without a digit nothing is reported, and the controlled input keeps its old content.
    if (!digits) return;
    onChange((value.slice(0, index) + digits + value.slice(index + digits.length)).slice(0, length));
    focusBox(index + digits.length);
  };

  // Replaces the whole code, whichever box receives the paste. The default is prevented so that
  // the text doesn't also arrive through `type`.
  const paste = (event: ClipboardEvent) => {
    event.preventDefault();
    const digits = digitsOf(event.clipboardData.getData('text')).slice(0, length);
    if (!digits) return;
    onChange(digits);
    focusBox(digits.length);
  };

  // Erases this box's digit, or the previous one if the box is empty. With '1234', box 2 gives
  // '124' and keeps the focus, as later digits move left; the empty box 4 gives '123' and focuses
  // box 3. In an empty first box nothing happens.
  const erase = (index: number) => {
    const erased = value[index] === undefined ? index - 1 : index;
    if (erased < 0) return;
    if (value[erased] !== undefined) onChange(value.slice(0, erased) + value.slice(erased + 1));
    if (erased !== index) focusBox(erased);
  };

  // Keys not handled here return early and keep their default action, so digits still reach
  // `onChange`.
  const press = (event: KeyboardEvent, index: number) => {
    if (event.key === 'Backspace') erase(index);
    else if (event.key === 'ArrowLeft') focusBox(index - 1);
    else if (event.key === 'ArrowRight') focusBox(index + 1);
    else return;
    event.preventDefault();
  };

  return (
    <div ref={row} className="flex gap-2">
      {Array.from({ length }, (_, index) => (
        <input
          key={index}
          className={clsx(
            'studio-input h-9 flex-1 px-0 text-center text-lg tabular-nums',
            value[index] && 'border-accent',
          )}
          aria-label={t('auth.code_digit', '验证码第 {number} 位', { number: index + 1 })}
          inputMode="numeric"
          autoComplete={index === 0 ? 'one-time-code' : 'off'}
          maxLength={length}
          value={value[index] ?? ''}
          disabled={disabled}
          onFocus={(event) => event.target.select()}
          onChange={(event) => type(index, event.target.value)}
          onPaste={paste}
          onKeyDown={(event) => press(event, index)}
        />
      ))}
    </div>
  );
}
