/** Tells whether taking a task back would also drop edits that its conversation did not make. */
import type { PloqSnapshot } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';

let leftByAgent: WeakRef<PloqSnapshot> | null = null;
/** Conversation ids by task id. An entry is deleted once a change by anyone but its conversation is noticed. */
const undisturbed = new Map<string | undefined, string>();

function follow(before: PloqSnapshot | null, after: PloqSnapshot | null): void {
  if (before !== leftByAgent?.deref()) undisturbed.clear();
  leftByAgent = after && new WeakRef(after);
}

export function noteAgentWrite(sessionId: string, before: PloqSnapshot | null, after: PloqSnapshot | null): void {
  follow(before, after);
  for (const [taskId, owner] of undisturbed) if (owner !== sessionId) undisturbed.delete(taskId);
}

export function noteTaskStart(sessionId: string, taskId: string, snapshot: PloqSnapshot | null): void {
  follow(snapshot, snapshot);
  undisturbed.set(taskId, sessionId);
}

/** Whether only the task's conversation has changed the work since the task began. False when unknown. */
export const isWorkAsAgentLeftIt = (taskId: string | undefined): boolean =>
  openDocument.current === leftByAgent?.deref() && undisturbed.has(taskId);
