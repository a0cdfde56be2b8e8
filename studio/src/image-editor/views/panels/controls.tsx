/** Controls for the editor's panels. Sliders need no debounce, since the undo history joins quick changes. */
import clsx from 'clsx';
import { RotateCcw } from 'lucide-react';
import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import { RangeTrack } from '#studio/components/inputs/DebouncedFields.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';

/** A label above a control, with a value on the right. */
export function Field({ label, value, children }: { label: ReactNode; value?: ReactNode; children: ReactNode }) {
  // The label is a plain span, not tied to the control, so an input inside needs its own
  // `aria-label`.
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center justify-between gap-2 text-xs text-muted">
        <span className="flex items-center gap-1.5">{label}</span>
        <span className="tabular-nums">{value}</span>
      </div>
      {children}
    </div>
  );
}

interface SliderProps {
  label: string;
  value: number;
  /**
   * For example `[0.1, 1, 0.05]` for an opacity.
   */
  range: readonly [min: number, max: number, step: number];
  onChange: (value: number) => void;
  /** The value as text, if the label doesn't contain it. */
  shown?: string;
  /** The value that a double click restores. */
  neutral?: number;
  title?: string;
}

/**
 * The label also names the track for screen readers. A value formatted into it is therefore part
 * of that name.
 */
export function Slider({ label, value, range: [min, max, step], onChange, shown, neutral, title }: SliderProps) {
  // Compared with undefined because 0 is a valid neutral value. With neutral 0 and value 15 the
  // label is highlighted and a double click calls `onChange(0)`; at 0, or without a neutral value,
  // a double click does nothing.
  const isSet = neutral !== undefined && value !== neutral;
  return (
    <div className="flex flex-col gap-0.5" title={title} onDoubleClick={() => isSet && onChange(neutral)}>
      <div className={clsx('flex justify-between gap-2 text-xs select-none', isSet ? 'text-text' : 'text-muted')}>
        <span>{label}</span>
        <span className="tabular-nums">{shown}</span>
      </div>
      <RangeTrack className="w-full flex-none" ariaLabel={label} {...{ value, min, max, step, onChange }} />
    </div>
  );
}

export function Tile({ isOn, className, ...rest }: { isOn: boolean } & ComponentProps<'button'>) {
  // The remaining props come last, so a caller can override `type` or `aria-pressed`. `className`
  // is taken out beforehand, so it adds to `image-tile` instead of replacing it.
  return <button type="button" className={clsx('image-tile', className)} aria-pressed={isOn} {...rest} />;
}

interface SwatchesProps {
  colors: readonly string[];
  value: string;
  onPick: (color: string) => void;
  /**
   * Gives the spoken name of a swatch; without it, the colour string is read out.
   */
  labelOf?: (color: string) => string;
  children?: ReactNode;
}

/**
 * The colours serve as React keys, so they must be distinct. A value that equals none of them
 * marks no swatch. The cast is needed because `CSSProperties` doesn't know custom properties such
 * as `--swatch`.
 */
export function Swatches({ colors, value, onPick, labelOf = String, children }: SwatchesProps) {
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {colors.map((color) => (
        <button
          key={color}
          type="button"
          className={clsx(
            'color-preset size-5 rounded-full',
            color === value && 'is-active outline-2 outline-offset-1',
          )}
          style={{ '--swatch': color } as CSSProperties}
          title={color}
          aria-label={labelOf(color)}
          aria-pressed={color === value}
          onClick={() => onPick(color)}
        />
      ))}
      {children}
    </div>
  );
}

/** A hint, and a button that resets all settings of the panel. */
export function ResetRow(props: { hint?: string; label: string; isSet: boolean; onReset: () => void }) {
  // The paragraph stays even without a hint: as the first of two items it keeps the button on the
  // right.
  return (
    <div className="flex items-center justify-between gap-2">
      <p className="image-hint">{props.hint}</p>
      <StudioButton size="compact" disabled={!props.isSet} onClick={props.onReset}>
        <RotateCcw />
        {props.label}
      </StudioButton>
    </div>
  );
}
