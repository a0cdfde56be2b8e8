import type { DocumentEditMeta } from '#studio/state/document/commitDocumentEdit.ts';
import type { OpenWork, WorkChange } from '#studio/state/document/openWork.ts';
import { openCheckpoints, type TaskCheckpoints } from './checkpoints.ts';
import { noteAgentWrite, noteTaskStart } from './handEdits.ts';

/** Writes a task's changes, with a checkpoint for each step. They form one undo step until somebody else edits. */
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

  /** Notes the state of the work to which a revert of the task returns. */
  begin(): void {
    this.checkpoints.anchor = this.#work.current;
    noteTaskStart(this.#sessionId, this.#undoStep.coalesceKey, this.#work.current);
  }

  /** Applies a change within the task's undo step, unless `meta` makes it lasting. False when it changed nothing. */
  write(toolCallId: string, change: WorkChange, meta?: DocumentEditMeta): boolean {
    const before = this.#work.current;
    if (!before || !this.#work.edit(change, meta?.undo === 'lasting' ? meta : this.#undoStep)) return false;
    if (!this.checkpoints.steps.has(toolCallId)) this.checkpoints.steps.set(toolCallId, before);
    noteAgentWrite(this.#sessionId, before, this.#work.current);
    return true;
  }
}
