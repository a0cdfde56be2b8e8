/** One step of undo and redo. The history knows nothing of what the operations change. */
export interface EditCommand {
  id: string;
  /** Shown beside "undo" and "redo". */
  label: string;
  /** Consecutive commands with the same key become one step. */
  mergeKey?: string | undefined;
  /** How long after the last of a series this command still joins it. */
  mergeWindowMs?: number | undefined;
  /** Shared with other records of the same operation, which may one day make this step void. */
  operationId?: string | undefined;
  /** Somebody else's edit, after which the author can still redo what he has undone. */
  isOthers?: boolean | undefined;
  /** Each gets what the other one has returned last: the state from which the step begins. */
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

/** The steps that can be undone and redone. They last as long as the page. */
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

  /** What the edits push becomes one step, named like the last of them. */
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

  /** Called by code that has pushed a step of its own: the next write adds none. */
  suppressNextPush(): void {
    this.#suppressNextPush = true;
  }

  /**
   * Whether a write must not add a step. Call it only for writes that otherwise would, since the answer uses up a
   * suppression.
   */
  shouldSuppressPush(): boolean {
    if (this.isApplying()) return true;
    const isSuppressed = this.#suppressNextPush;
    this.#suppressNextPush = false;
    return isSuppressed;
  }

  isApplying(): boolean {
    return this.#applyingDepth > 0;
  }

  /** The author has changed files since the last edit, which no step takes back. */
  noteFileChange(): void {
    this.#hasFileChange = true;
  }

  /** Whether the author's last change was one to files. True once for each. */
  takeFileChange(): boolean {
    const wasLast = this.#hasFileChange;
    this.#hasFileChange = false;
    return wasLast;
  }

  /** Whether the author, and not only somebody else, has edited since a time. */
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

  /** Gives the same object until something changes. */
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

  /** A step that fails stays where it was, to be tried again. */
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
  // The system's clock may have been set back.
  return mergeKey !== undefined && top.command.mergeKey === mergeKey && Math.abs(now - top.lastTs) <= mergeWindowMs;
}
