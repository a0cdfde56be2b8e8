import type { OpenWork, WorkChange } from '#studio/state/document/openWork.ts';
import { openCheckpoints, type TaskCheckpoints } from './checkpoints.ts';
import { noteAgentWrite, noteTaskStart } from './handEdits.ts';

/**
 * All that one task writes into the work: a checkpoint before each step that changed something, and one undo step. What the
 * author edits meanwhile divides that step, so that undo goes back in the order in which the work was changed.
 */
export class TaskTransaction {
  readonly checkpoints: TaskCheckpoints;
  readonly #work: OpenWork;
  readonly #sessionId: string;
  readonly #undoStep: { description: string; coalesceKey: string; coalesceWindowMs: number; undo: 'others' };

  constructor(work: OpenWork, sessionId: string, taskId: string, description: string) {
    this.#work = work;
    this.#sessionId = sessionId;
    this.#undoStep = { description, coalesceKey: taskId, coalesceWindowMs: Infinity, undo: 'others' };
    this.checkpoints = { anchor: null, steps: new Map() };
    openCheckpoints.set(taskId, this.checkpoints);
  }

  /** To take the task back leads to the work as it is now. */
  begin(): void {
    this.checkpoints.anchor = this.#work.current;
    noteTaskStart(this.#sessionId, this.#undoStep.coalesceKey, this.#work.current);
  }

  /** False when the work stayed as it was. */
  write(toolCallId: string, change: WorkChange): boolean {
    const before = this.#work.current;
    if (!before || !this.#work.edit(change, this.#undoStep)) return false;
    if (!this.checkpoints.steps.has(toolCallId)) this.checkpoints.steps.set(toolCallId, before);
    noteAgentWrite(this.#sessionId, before, this.#work.current);
    return true;
  }
}
