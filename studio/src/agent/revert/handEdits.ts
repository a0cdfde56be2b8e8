/** Tells whether taking a task back would also drop edits that were not the agent's. */
import type { PloqSnapshot } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';

let leftByAgent: WeakRef<PloqSnapshot> | null = null;
/** The tasks since whose start only the agent has written. */
const undisturbed = new Set<string | undefined>();

export function noteAgentWrite(before: PloqSnapshot | null, after: PloqSnapshot | null): void {
  if (before !== leftByAgent?.deref()) undisturbed.clear();
  leftByAgent = after && new WeakRef(after);
}

export function noteTaskStart(taskId: string, snapshot: PloqSnapshot | null): void {
  noteAgentWrite(snapshot, snapshot);
  undisturbed.add(taskId);
}

/** False also when that can't be known, as after a restart. */
export const isWorkAsAgentLeftIt = (taskId: string | undefined): boolean =>
  openDocument.current === leftByAgent?.deref() && undisturbed.has(taskId);
