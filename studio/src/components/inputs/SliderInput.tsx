/*
 * Shows a number as a slider with a number field or a plain readout beside it. One buffer holds
 * the shown number for both: a drag changes its draft and commits after a rest or on release,
 * while the number field buffers its own text and hands the result to `slider.set`, which commits
 * at once.
 */
import clsx from 'clsx';
import type { CSSProperties } from 'react';
import { useBufferedEdit } from './bufferedEdit.ts';
import { DebouncedNumberField, RANGE_DEBOUNCE_MS, RangeTrack } from './DebouncedFields.tsx';

export interface SliderInputProps {
  value: number | undefined;
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  unit?: string;
  title?: string;
  /** The value is a share of 1, shown in percent. */
  isPercentage?: boolean;
  /** Shows a number field beside the slider. */
  showInput?: boolean;
  disabled?: boolean;
  accentColor?: string;
  className?: string;
  style?: CSSProperties;
}

export function SliderInput({
  value,
  onChange,
  min = 0,
  max = 100,
  step = 1,
  unit,
  title,
  isPercentage = false,
  showInput = true,
  disabled = false,
  accentColor,
  className,
  style,
}: SliderInputProps) {
  // With `isPercentage` the caller's `min`, `max` and `step` have no effect.
  const range = isPercentage ? { min: 0, max: 100, step: 1 } : { min, max, step };
  const shownUnit = isPercentage ? '%' : unit;
  // The buffer works on the shown scale. A share of 0.456 shows as 46, and leaving the control
  // untouched commits nothing, so the owner keeps 0.456 and not 0.46.
  const slider = useBufferedEdit<number, number>({
    value: isPercentage ? Math.round((value ?? 0) * 100) : (value ?? min),
    onCommit: (shown) => onChange(isPercentage ? shown / 100 : shown),
    pauseMs: RANGE_DEBOUNCE_MS,
    toDraft: (shown) => shown,
    fromDraft: (shown) => shown,
  });
  return (
    <div className={clsx('unity-slider-input', className)} style={style} title={title}>
      <RangeTrack
        {...range}
        className="unity-slider"
        value={slider.draft}
        onChange={slider.edit}
        onFinish={slider.finish}
        disabled={disabled}
        ariaLabel={title}
        accentColor={accentColor}
      />
      {showInput ? (
        <DebouncedNumberField
          {...range}
          className="unity-input"
          value={slider.draft}
          onCommit={slider.set}
          disabled={disabled}
          ariaLabel={title}
        />
      ) : (
        <output className="unity-unit">{slider.draft}</output>
      )}
      {shownUnit && <span className="unity-unit">{shownUnit}</span>}
    </div>
  );
}
