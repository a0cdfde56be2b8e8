/*
 * Wraps text, slider and number inputs so that the owner hears of an edit after a pause or when
 * the field is left, not at each key. The buffered fields hand their value to `useBufferedEdit`
 * and render the draft it returns: changes go into `edit`, and a blur calls `finish`, which
 * commits what is waiting and shows the committed value again. In the single-line text and number
 * fields Enter causes that blur, so both endings take one path. `RangeTrack` has no draft and
 * reports each movement directly, so any component can put its own buffer behind it.
 */
import clsx from 'clsx';
import { type CSSProperties, type InputEvent, type KeyboardEvent, type MouseEventHandler, useRef } from 'react';
import { isComposing, toHalfWidth } from '../keyboard.ts';
import { DEFAULT_DEBOUNCE_MS, useBufferedEdit } from './bufferedEdit.ts';
import { textInput } from './composedText.ts';

interface FieldProps {
  disabled?: boolean;
  title?: string;
  ariaLabel?: string;
  className?: string;
  style?: CSSProperties;
  debounceMs?: number;
}

/** Enter ends the edit by leaving the field. */
function leaveOnEnter(event: KeyboardEvent<HTMLElement>): void {
  // While an input method is composing, Enter accepts the word and must not end the edit.
  if (event.key === 'Enter' && !isComposing(event)) event.currentTarget.blur();
}

const same = <T,>(value: T) => value;

export interface DebouncedTextFieldProps extends FieldProps {
  value: string;
  onCommit: (text: string) => void;
  textarea?: boolean;
  rows?: number;
  placeholder?: string;
  id?: string;
  maxLength?: number;
  type?: string;
  onClick?: MouseEventHandler;
}

export function DebouncedTextField({
  value,
  onCommit,
  debounceMs = DEFAULT_DEBOUNCE_MS,
  textarea = false,
  rows,
  type = 'text',
  ariaLabel,
  className,
  ...rest
}: DebouncedTextFieldProps) {
  const field = useBufferedEdit({ value, onCommit, pauseMs: debounceMs, toDraft: same<string>, fromDraft: same });
  // `textInput` sends both the change and the end of a composition to `field.edit`. A word still
  // being composed updates the draft but starts no timer; the call at its end starts one.
  const shared = {
    ...rest,
    'aria-label': ariaLabel,
    className: clsx('studio-input', className),
    value: field.draft,
    ...textInput(field.edit),
    onBlur: field.finish,
  };
  // Enter has to stay a line break in a textarea, so only the single-line input gets
  // `leaveOnEnter`.
  return textarea ? <textarea {...shared} rows={rows} /> : <input {...shared} type={type} onKeyDown={leaveOnEnter} />;
}

export interface DebouncedRangeFieldProps extends FieldProps {
  value: number;
  onCommit: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
}

export const RANGE_DEBOUNCE_MS = 150;

export function DebouncedRangeField({
  value,
  onCommit,
  debounceMs = RANGE_DEBOUNCE_MS,
  ...rest
}: DebouncedRangeFieldProps) {
  const field = useBufferedEdit({ value, onCommit, pauseMs: debounceMs, toDraft: same<number>, fromDraft: same });
  return <RangeTrack {...rest} value={field.draft} onChange={field.edit} onFinish={field.finish} />;
}

interface RangeTrackProps extends Omit<DebouncedRangeFieldProps, 'onCommit' | 'debounceMs'> {
  onChange: (value: number) => void;
  /**
   * Runs on pointer release, key release and blur, so one edit can call it several times. It must
   * accept a call with nothing waiting, as `finish` does.
   */
  onFinish?: () => void;
  accentColor?: string;
}

/** A native slider whose track is filled up to its value. */
export function RangeTrack({
  value,
  min = 0,
  max = 100,
  onChange,
  onFinish,
  ariaLabel,
  accentColor,
  className,
  style,
  ...rest
}: RangeTrackProps) {
  // An empty range, such as min = max = 5, would divide by zero, so it counts as unfilled. With
  // min 20, max 60 and value 30 the fill is 10 / 40, or 25%.
  const fill = max > min ? ((value - min) / (max - min)) * 100 : 0;
  const colours = { '--range-fill': `${fill}%`, ...(accentColor && { '--range-accent': accentColor }) };
  return (
    <input
      {...rest}
      type="range"
      aria-label={ariaLabel}
      className={clsx('studio-range', className)}
      style={{ ...colours, ...style }}
      min={min}
      max={max}
      value={value}
      onChange={(event) => onChange(event.target.valueAsNumber)}
      onPointerUp={onFinish}
      onKeyUp={onFinish}
      onBlur={onFinish}
    />
  );
}

interface NumberFieldProps extends FieldProps {
  value: number | null | undefined;
  min?: number;
  max?: number;
  step?: number;
  placeholder?: string;
  onClick?: MouseEventHandler;
}

/** With `allowEmpty`, an emptied field commits null. */
export type DebouncedNumberFieldProps = NumberFieldProps &
  (
    | { allowEmpty: true; onCommit: (value: number | null) => void }
    | { allowEmpty?: false; onCommit: (value: number) => void }
  );

export function DebouncedNumberField({
  value,
  onCommit,
  allowEmpty,
  min = -Infinity,
  max = Infinity,
  step = 1,
  debounceMs = DEFAULT_DEBOUNCE_MS,
  ariaLabel,
  className,
  ...rest
}: DebouncedNumberFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  // The draft is text, so "12.0" isn't rewritten while it is typed. The cast of `onCommit` holds
  // because `fromDraft` gives null only with `allowEmpty`.
  const field = useBufferedEdit<number | null, string>({
    value: value ?? null,
    onCommit: onCommit as (value: number | null) => void,
    pauseMs: debounceMs,
    toDraft: (number) => (number === null ? '' : String(number)),
    fromDraft: (text) => {
      const number = Number.parseFloat(text);
      // With max 100, "500" commits 100, but the field goes on showing 500 until it is left.
      if (Number.isFinite(number)) return Math.min(max, Math.max(min, number));
      // A number field reports unreadable text as empty.
      return allowEmpty && !input.current?.validity.badInput ? null : undefined;
    },
  });
  return (
    <input
      {...rest}
      ref={input}
      type="number"
      aria-label={ariaLabel}
      className={clsx('studio-input', className)}
      min={Number.isFinite(min) ? min : undefined}
      max={Number.isFinite(max) ? max : undefined}
      step={step}
      value={field.draft}
      onBeforeInput={typeNumber}
      onChange={(event) => field.edit(event.target.value)}
      onBlur={field.finish}
      onKeyDown={leaveOnEnter}
    />
  );
}

/**
 * Filters what is typed into a number field. Without this, a typed letter would delete the selected number, and a wide
 * point, as in "3。5", would be lost.
 */
function typeNumber(event: InputEvent<HTMLInputElement>): void {
  const text = toHalfWidth(event.data);
  const hasWidePoint = event.data.includes('。');
  // One matching character is enough. Signs and "e" count, since a number may be written -4 or
  // 1e3.
  if (/[\p{Nd}.,+\-eE]/u.test(text) && !hasWidePoint) return;
  event.preventDefault();
  // Inserts at the caret in place of the selection and raises an input event, so `onChange` runs
  // as it does for typed text.
  if (hasWidePoint) event.currentTarget.ownerDocument.execCommand('insertText', false, text);
}
