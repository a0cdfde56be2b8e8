import type { CommandOutcome, RuntimeExecutionIdentity } from 'vts-runtime-sdk';
import { type Player, Refusal } from './player.ts';

/** A command names the execution that it means, so that a late one changes nothing. */
export function expectExecution(player: Player, expected: RuntimeExecutionIdentity | undefined): void {
  const { sessionId, nodeExecutionId } = player.moment().execution;
  if (expected?.sessionId === sessionId && expected.nodeExecutionId === nodeExecutionId) return;
  throw new Refusal('STALE_INSTANCE', '故事已经不在命令所指的位置');
}

export const outcomeOf = ({ isHeld }: Player): CommandOutcome => (isHeld ? 'authorization-pending' : 'accepted');

export const isOfType = (value: unknown, type: string) =>
  typeof value === type && (type !== 'number' || Number.isFinite(value));
