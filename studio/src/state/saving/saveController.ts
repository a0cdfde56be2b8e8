/**
 * Saves the open work a few seconds after the last edit, or at once on `flush`. For each project only the newest
 * snapshot waits, and a failed save keeps it.
 */
import type { PloqSnapshot } from '#schema';
import { createQueues } from '#studio/platform/queue.ts';
import { openDocument } from '../document/openWork.ts';
import { keepDeletedChapters } from './deletedChapters.ts';
import { saveSnapshotToProjectFolder } from './projectFolder.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { registerSaveRetryHandler, setSaveStatus } from './saveStatus.ts';

const DEFAULT_SAVE_DELAY = 3000;
const SAVE_DELAY_MIN = 2000;
const SAVE_DELAY_MAX = 30_000;
/** Edits are written after this time even if the author never pauses. */
const LONGEST_WAIT_MS = 60_000;
/** The pauses before automatic retries. After the last one only a new edit, the author or a flush tries again. */
const AUTO_RETRY_BACKOFF_MS = [3000, 10_000, 30_000];

export interface ProjectSaveController {
  /** Schedules a save after an edit. */
  schedule: (projectRoot: string, snapshot: PloqSnapshot, mayReplaceOutsideChanges?: boolean) => void;
  /** Tells that the author is typing, which postpones the write. An IME composition holds it back until its end. */
  noteInput: (projectRoot: string, composing?: boolean) => void;
  /** Writes all waiting edits at once, of one project or of all; rejects with the first failure. */
  flush: (projectRoot?: string) => Promise<void>;
  /** Drops the waiting edits of a work that is closed or reloaded. */
  giveUp: (projectRoot: string) => void;
  setDelayMs: (ms: number) => void;
}

interface SaveSlot {
  readonly projectRoot: string;
  /** The newest snapshot that waits to be written. */
  dirty: PloqSnapshot | null;
  /** Whether the next save may replace changes from outside. Set by edits of the author or a tool. */
  mayReplaceOutsideChanges: boolean;
  isWriting: boolean;
  /** When the quiet period ends, by `performance.now()`, since the system clock may be changed. */
  dueAt: number;
  /** The time at which waiting edits are written even if others keep coming. */
  latestAt: number;
  composing: boolean;
  timer?: Timer;
  retryTimer?: Timer;
  retryCount: number;
}

type Timer = ReturnType<typeof setTimeout>;

export function clampSaveDelay(ms: number): number {
  if (!Number.isFinite(ms)) return DEFAULT_SAVE_DELAY;
  return Math.min(SAVE_DELAY_MAX, Math.max(SAVE_DELAY_MIN, Math.round(ms)));
}

export function createProjectSaveController({
  delayMs = DEFAULT_SAVE_DELAY,
  commit = saveSnapshotToProjectFolder,
} = {}): ProjectSaveController {
  const slots = new Map<string, SaveSlot>();
  const inProjectOrder = createQueues();
  let quietPeriod = delayMs;

  function slotOf(projectRoot: string): SaveSlot {
    const known = slots.get(projectRoot);
    if (known) return known;
    const slot: SaveSlot = {
      projectRoot,
      dirty: null,
      mayReplaceOutsideChanges: false,
      isWriting: false,
      dueAt: 0,
      latestAt: 0,
      composing: false,
      retryCount: 0,
    };
    slots.set(projectRoot, slot);
    return slot;
  }

  function letWait(slot: SaveSlot, snapshot: PloqSnapshot): void {
    if (!slot.dirty) slot.latestAt = performance.now() + LONGEST_WAIT_MS;
    slot.dirty = snapshot;
  }

  function postpone(slot: SaveSlot): void {
    slot.dueAt = Math.min(performance.now() + quietPeriod, slot.latestAt);
    arm(slot);
  }

  function arm(slot: SaveSlot): void {
    stopTimer(slot);
    if (!slot.dirty || slot.composing) return;
    slot.timer = setTimeout(
      () => {
        slot.timer = undefined;
        writeWhenDue(slot);
      },
      Math.max(0, slot.dueAt - performance.now()),
    );
  }

  /** A failure is shown by the save status. */
  const writeWhenDue = (slot: SaveSlot) => void requestPass(slot, false).catch(() => undefined);

  async function requestPass(slot: SaveSlot, force: boolean): Promise<void> {
    if (force) stopTimer(slot);
    await inProjectOrder(slot.projectRoot, () => runPass(slot, force));
  }

  /** A timed pass writes once; a forced one goes on until nothing waits, whatever the author is doing. */
  async function runPass(slot: SaveSlot, force: boolean): Promise<void> {
    while (slot.dirty) {
      // Typing or another edit has postponed the write, or the timer fired a little early.
      if (!force && (slot.composing || performance.now() < slot.dueAt)) return arm(slot);
      await write(slot, slot.dirty);
      if (!force) break;
    }
    if (!slot.dirty) stopTimer(slot);
    setSaveStatus(slot.dirty ? 'pending' : 'saved');
  }

  async function write(slot: SaveSlot, snapshot: PloqSnapshot): Promise<void> {
    const { mayReplaceOutsideChanges } = slot;
    Object.assign(slot, { dirty: null, mayReplaceOutsideChanges: false, isWriting: true });
    setSaveStatus('saving');
    try {
      await commit(slot.projectRoot, snapshot, mayReplaceOutsideChanges);
      stopRetrying(slot);
    } catch (error) {
      if (slot.isWriting) {
        slot.mayReplaceOutsideChanges ||= mayReplaceOutsideChanges;
        if (!slot.dirty) letWait(slot, snapshot);
        setSaveStatus('error', errorText(error));
        retryLater(slot);
      }
      throw error;
    } finally {
      slot.isWriting = false;
    }
  }

  function retryLater(slot: SaveSlot): void {
    const delay = AUTO_RETRY_BACKOFF_MS[slot.retryCount];
    if (slot.retryTimer || delay === undefined) return;
    slot.retryCount++;
    slot.retryTimer = setTimeout(() => {
      slot.retryTimer = undefined;
      slot.dueAt = 0;
      writeWhenDue(slot);
    }, delay);
  }

  return {
    schedule(projectRoot, snapshot, mayReplaceOutsideChanges = true) {
      const slot = slotOf(projectRoot);
      slot.mayReplaceOutsideChanges ||= mayReplaceOutsideChanges;
      stopRetrying(slot);
      letWait(slot, snapshot);
      if (!slot.isWriting) setSaveStatus('pending');
      postpone(slot);
    },
    noteInput(projectRoot, composing = false) {
      const slot = slotOf(projectRoot);
      slot.composing = composing;
      postpone(slot);
    },
    async flush(projectRoot) {
      const chosen = projectRoot === undefined ? [...slots.values()] : [slotOf(projectRoot)];
      for (const slot of chosen.filter(({ dirty, isWriting }) => dirty || isWriting)) {
        stopRetrying(slot);
        await requestPass(slot, true);
      }
    },
    giveUp(projectRoot) {
      const slot = slotOf(projectRoot);
      if (slot.dirty) setSaveStatus('idle');
      Object.assign(slot, { dirty: null, mayReplaceOutsideChanges: false });
      // A write under way goes on, but it isn't retried, and `flush` doesn't wait for it.
      slot.isWriting = false;
      stopTimer(slot);
      stopRetrying(slot);
    },
    setDelayMs(ms) {
      quietPeriod = clampSaveDelay(ms);
    },
  };
}

function stopTimer(slot: SaveSlot): void {
  clearTimeout(slot.timer);
  slot.timer = undefined;
}

function stopRetrying(slot: SaveSlot): void {
  clearTimeout(slot.retryTimer);
  slot.retryTimer = undefined;
  slot.retryCount = 0;
}

export const projectSaveController = createProjectSaveController();
openDocument.follow(keepDeletedChapters);
openDocument.follow(({ projectRoot }, snapshot, mayReplaceOutsideChanges) => {
  if (projectRoot) projectSaveController.schedule(projectRoot, snapshot, mayReplaceOutsideChanges);
});
registerSaveRetryHandler(() => projectSaveController.flush());
