import clsx from 'clsx';

const TONES = { busy: 'bg-accent', ok: 'bg-ok', err: 'bg-err' };

export interface ProgressBarProps {
  /** Undefined while it isn't known how much there is to do. */
  percent: number | undefined;
  tone?: keyof typeof TONES;
  /** These two are for screen readers. */
  label?: string;
  valueText?: string;
}

export function ProgressBar({ percent, tone = 'busy', label, valueText }: ProgressBarProps) {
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
