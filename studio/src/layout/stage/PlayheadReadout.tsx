import { type StageTransportController, usePlayheadTime } from './session/index.ts';

export function PlayheadReadout({ source, digits = 1 }: { source: StageTransportController; digits?: number }) {
  return <span className="tabular-nums">{usePlayheadTime(source).toFixed(digits)}s</span>;
}
