import type { PloqSnapshot } from '#schema';
import type { OpenWork, WorkChange } from '#studio/state/document/openWork.ts';
import { editHistory } from '#studio/state/history/index.ts';
import { newAgentId } from '../ids.ts';
import { openCheckpoints, type TaskCheckpoints } from './checkpoints.ts';
import { noteAgentWrite, noteTaskStart } from './handEdits.ts';

/** All that one task writes into the work: one undo step, and a checkpoint before each step that changed something. */
export class TaskTransaction {
  readonly checkpoints: TaskCheckpoints;
  readonly #work: OpenWork;
  readonly #description: string;

  constructor(work: OpenWork, taskId: string, description: string) {
    this.#work = work;
    this.#description = description;
    this.checkpoints = { anchor: work.current, steps: new Map() };
    openCheckpoints.set(taskId, this.checkpoints);
    noteTaskStart(taskId, work.current);
  }

  /** False when the work stayed as it was. */
  write(toolCallId: string, change: WorkChange): boolean {
    const before = this.#work.current;
    if (!before || !this.#work.edit(change, { skipHistory: true })) return false;
    if (!this.checkpoints.steps.has(toolCallId)) this.checkpoints.steps.set(toolCallId, before);
    noteAgentWrite(before, this.#work.current);
    return true;
  }

  /** Whatever the task's end: one that failed or was stopped keeps what it did. */
  commit(): void {
    const { anchor, steps } = this.checkpoints;
    const result = this.#work.current;
    if (!anchor || !result || steps.size === 0) return;
    const restore = (snapshot: PloqSnapshot) => () => void this.#work.edit(() => snapshot, { skipHistory: true });
    const id = newAgentId('op', 5);
    editHistory.push({ id, operationId: id, label: this.#description, undo: restore(anchor), redo: restore(result) });
  }
}
