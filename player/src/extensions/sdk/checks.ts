import type { CommandOutcome, RuntimeExecutionIdentity } from 'vts-runtime-sdk';
import { type Player, Refusal } from './player.ts';

/** Throws unless the story is still in the execution that a command names, so that a late command changes nothing. */
export function expectExecution(player: Player, expected: RuntimeExecutionIdentity | undefined): void {
  const { sessionId, nodeExecutionId } = player.moment().execution;
  if (expected?.sessionId === sessionId && expected.nodeExecutionId === nodeExecutionId) return;
  throw new Refusal('STALE_INSTANCE', '故事已经不在命令所指的位置');
}

export const outcomeOf = ({ isHeld }: Player): CommandOutcome => (isHeld ? 'authorization-pending' : 'accepted');

export const isOfType = (value: unknown, type: string) =>
  typeof value === type && (type !== 'number' || Number.isFinite(value));
