import clsx from 'clsx';

const TONES = { busy: 'bg-accent', ok: 'bg-ok', err: 'bg-err' };

export function ProgressBar({ percent, tone = 'busy' }: { percent: number; tone?: keyof typeof TONES }) {
  const width = Math.min(100, Math.max(0, percent));
  return (
    <div role="progressbar" aria-valuenow={width} className="h-1 flex-none overflow-hidden rounded-full bg-hover">
      <div className={clsx('h-full rounded-full transition-[width]', TONES[tone])} style={{ width: `${width}%` }} />
    </div>
  );
}
