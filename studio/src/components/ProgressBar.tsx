/*
 * Draws a thin horizontal bar, filled to a percentage and coloured by one of three tones.
 */
import clsx from 'clsx';

const TONES = { busy: 'bg-accent', ok: 'bg-ok', err: 'bg-err' };

export interface ProgressBarProps {
  /** Undefined while the total is unknown. */
  percent: number | undefined;
  tone?: keyof typeof TONES;
  /** Read out by screen readers, and so is `valueText`. */
  label?: string;
  valueText?: string;
}

export function ProgressBar({ percent, tone = 'busy', label, valueText }: ProgressBarProps) {
  // An unknown percent draws an empty bar, and known values are clamped, so 130 fills it to 100
  // and -5 leaves it at 0.
  const width = Math.min(100, Math.max(0, percent ?? 0));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent === undefined ? undefined : width}
      aria-valuetext={valueText}
      className="h-1 flex-none overflow-hidden rounded-full bg-hover"
    >
      <div className={clsx('h-full rounded-full transition-[width]', TONES[tone])} style={{ width: `${width}%` }} />
    </div>
  );
}
