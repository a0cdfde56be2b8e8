/** One step of undo and redo. The history only runs its functions, and doesn't know what they change. */
export interface EditCommand {
  id: string;
  label: string;
  /** Consecutive commands with the same key become one step. */
  mergeKey?: string | undefined;
  /** The command joins the series only if it comes this soon after the last one. */
  mergeWindowMs?: number | undefined;
  /** Lets `invalidate` find the step, such as a deletion whose nodes return from the recycle bin. */
  operationId?: string | undefined;
  /** Set for edits that aren't the author's, such as the agent's. They don't clear the redo stack. */
  isOthers?: boolean | undefined;
  /** `start` is the state before the step, which the other function returned last. */
  undo: (start?: unknown) => unknown;
  redo: (start?: unknown) => unknown;
}

export type EditCommandInput = Omit<EditCommand, 'id'> & { id?: string | undefined };

interface EditHistoryEntry {
  command: EditCommand;
  start?: unknown;
  firstTs: number;
  lastTs: number;
}

export interface EditHistoryState {
  canUndo: boolean;
  canRedo: boolean;
  undoLabel: string | undefined;
  redoLabel: string | undefined;
}

const STACK_LIMIT = 100;
const DEFAULT_MERGE_WINDOW_MS = 800;

/** The undo and redo stacks of the open work. They aren't stored on the disk. */
export class EditHistoryManager {
  #undoStack: EditHistoryEntry[] = [];
  #redoStack: EditHistoryEntry[] = [];
  readonly #listeners = new Set<() => void>();
  #seq = 0;
  #state: EditHistoryState | undefined;
  #applyingDepth = 0;
  #suppressNextPush = false;
  #gathered: EditCommand[] | undefined;
  #hasFileChange = false;

  push(input: EditCommandInput): EditCommand {
    const command = { ...input, id: input.id ?? `edit-${++this.#seq}` };
    if (this.#gathered) {
      this.#gathered.push(command);
      return command;
    }
    const now = Date.now();
    const top = this.#undoStack.at(-1);
    if (top && continues(top, command, now)) {
      top.command = { ...top.command, redo: command.redo };
      top.lastTs = now;
    } else {
      this.#undoStack.push({ command, firstTs: now, lastTs: now });
      if (this.#undoStack.length > STACK_LIMIT) this.#undoStack.shift();
    }
    if (!command.isOthers) {
      this.#redoStack = [];
      this.#hasFileChange = false;
    }
    this.#emit();
    return command;
  }

  /** Joins all steps that `edits` pushes into one, with the label of the last. */
  inOneStep(edits: () => void): void {
    const commands: EditCommand[] = [];
    this.#gathered = commands;
    try {
      edits();
    } finally {
      this.#gathered = undefined;
      const last = commands.at(-1);
      const starts = new Map<EditCommand, unknown>();
      const undo = () => commands.toReversed().forEach((each) => starts.set(each, each.undo(starts.get(each))));
      const redo = () => commands.forEach((each) => starts.set(each, each.redo(starts.get(each))));
      if (last) this.push({ ...last, undo, redo });
    }
  }

  /** Makes the next edit add no step. */
  suppressNextPush(): void {
    this.#suppressNextPush = true;
  }

  /** Whether an edit must add no step. Call it only for edits that would add one: a call can use up a suppression. */
  shouldSuppressPush(): boolean {
    if (this.isApplying()) return true;
    const isSuppressed = this.#suppressNextPush;
    this.#suppressNextPush = false;
    return isSuppressed;
  }

  isApplying(): boolean {
    return this.#applyingDepth > 0;
  }

  /** Notes that the author has changed files, which undo can't take back. */
  noteFileChange(): void {
    this.#hasFileChange = true;
  }

  /** Whether the author's last change was to files. Returns true only once for each change. */
  takeFileChange(): boolean {
    const wasLast = this.#hasFileChange;
    this.#hasFileChange = false;
    return wasLast;
  }

  /** Whether the undo stack has an edit by the author since a time. */
  hasOwnStepSince(time: number): boolean {
    return this.#undoStack.some(({ command, lastTs }) => !command.isOthers && lastTs >= time);
  }

  undo(): EditCommand | undefined {
    return this.#apply('undo', this.#undoStack, this.#redoStack);
  }

  redo(): EditCommand | undefined {
    return this.#apply('redo', this.#redoStack, this.#undoStack);
  }

  invalidate(isVoid: (command: EditCommand) => boolean): void {
    this.#keep(({ command }) => !isVoid(command));
  }

  /** Removes the steps begun at or after a time. */
  invalidateSince(time: number): void {
    this.#keep(({ firstTs }) => firstTs < time);
  }

  clear(): void {
    this.#hasFileChange = false;
    this.#keep(() => false);
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Returns the same object until something changes. */
  getState = (): EditHistoryState => {
    const undoTop = this.#undoStack.at(-1)?.command;
    const redoTop = this.#redoStack.at(-1)?.command;
    this.#state ??= {
      canUndo: undoTop !== undefined,
      canRedo: redoTop !== undefined,
      undoLabel: undoTop?.label,
      redoLabel: redoTop?.label,
    };
    return this.#state;
  };

  /** Undoes or redoes one step. If the step fails, it stays where it was and can be tried again. */
  #apply(direction: 'undo' | 'redo', from: EditHistoryEntry[], to: EditHistoryEntry[]): EditCommand | undefined {
    const entry = from.pop();
    if (!entry) return undefined;
    this.#applyingDepth += 1;
    try {
      entry.start = entry.command[direction](entry.start);
      to.push(entry);
      return entry.command;
    } catch (error) {
      console.error(`[editHistory] ${direction} failed: ${entry.command.label}`, error);
      from.push(entry);
      return undefined;
    } finally {
      this.#applyingDepth -= 1;
      this.#emit();
    }
  }

  #keep(isKept: (entry: EditHistoryEntry) => boolean): void {
    const count = this.#undoStack.length + this.#redoStack.length;
    this.#undoStack = this.#undoStack.filter(isKept);
    this.#redoStack = this.#redoStack.filter(isKept);
    if (this.#undoStack.length + this.#redoStack.length !== count) this.#emit();
  }

  #emit(): void {
    this.#state = undefined;
    [...this.#listeners].forEach((listener) => listener());
  }
}

function continues(top: EditHistoryEntry, command: EditCommand, now: number): boolean {
  const { mergeKey, mergeWindowMs = DEFAULT_MERGE_WINDOW_MS } = command;
  // Compare the absolute difference, since the system clock may have been set back.
  return mergeKey !== undefined && top.command.mergeKey === mergeKey && Math.abs(now - top.lastTs) <= mergeWindowMs;
}
