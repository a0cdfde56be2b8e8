/*
 * Shows a transport's time in seconds, so 2.34 reads "2.3s" with the default single digit.
 */
import type { StageTransportController } from './session/transport.ts';
import { usePlayheadTime } from './session/usePlayhead.ts';

/**
 * Reading the time here keeps the frequent updates within this small element instead of its
 * parent.
 */
export function PlayheadReadout({ source, digits = 1 }: { source: StageTransportController; digits?: number }) {
  return <span className="tabular-nums">{usePlayheadTime(source).toFixed(digits)}s</span>;
}
