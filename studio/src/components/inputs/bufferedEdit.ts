import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';

export const DEFAULT_DEBOUNCE_MS = 300;

/** For this long after a key press, no value from outside replaces what is being typed. */
const TYPE_GUARD_MS = 1000;

/**
 * Commits the latest value after a pause or when the edit ends. With a pause of Infinity only the end commits. A field
 * that is removed still commits.
 */
export function useTrailingCommit(pauseMs: number) {
  const waiting = useRef<{ timer: number; run: () => void }>(null);
  const commits = useMemo(() => {
    const clear = () => {
      window.clearTimeout(waiting.current?.timer);
      waiting.current = null;
    };
    const flush = () => {
      const run = waiting.current?.run;
      clear();
      run?.();
    };
    const schedule = (run: () => void, isComposing = false) => {
      clear();
      // `setTimeout` with Infinity would fire at once.
      const hasEnd = pauseMs !== Infinity && !isComposing;
      waiting.current = { run, timer: hasEnd ? window.setTimeout(flush, pauseMs) : 0 };
    };
    return { schedule, flush, clear, hasPending: () => waiting.current !== null };
  }, [pauseMs]);
  useEffect(() => commits.flush, [commits]);
  return commits;
}

interface BufferedEdit<Value, Draft> {
  value: Value;
  /** A late commit calls the function that was passed while typing, so it edits the record shown at that time. */
  onCommit: (value: Value) => void;
  pauseMs: number;
  toDraft: (value: Value) => Draft;
  /** Undefined for a draft that gives no value. */
  fromDraft: (draft: Draft) => Value | undefined;
}

/**
 * Holds what a field shows while it is edited. The owner gets a change only after a pause or when the edit ends, so
 * that undo has one step for each change and not for each key.
 */
export function useBufferedEdit<Value, Draft>({
  value,
  onCommit,
  pauseMs,
  toDraft,
  fromDraft,
}: BufferedEdit<Value, Draft>) {
  const [draft, setDraft] = useState(() => toDraft(value));
  const committed = useRef(value);
  const editedAt = useRef(-Infinity);
  const committedAt = useRef(-Infinity);
  const isEditing = useRef(false);
  const [finishedEdits, setFinishedEdits] = useState(0);
  const trailing = useTrailingCommit(pauseMs);

  const takeOver = useEffectEvent(() => {
    if (trailing.hasPending() || Object.is(value, committed.current)) return;
    committed.current = value;
    setDraft(toDraft(value));
  });
  useEffect(() => {
    // The owner may have corrected the committed value, such as -4 to 356. The author may still be typing, so the
    // correction shows only when the field is left.
    if (isEditing.current && performance.now() - committedAt.current < TYPE_GUARD_MS) return undefined;
    let timer: number | undefined;
    const follow = () => {
      const guardLeft = trailing.hasPending() ? TYPE_GUARD_MS : editedAt.current + TYPE_GUARD_MS - performance.now();
      if (guardLeft > 0) timer = window.setTimeout(follow, guardLeft);
      else takeOver();
    };
    follow();
    return () => window.clearTimeout(timer);
  }, [value, trailing]);
  // Shows the owner's value after the edit. If the owner refused the typed value, no prop has changed, so the effect
  // above doesn't run.
  useEffect(() => {
    if (finishedEdits === 0) return undefined;
    const timer = window.setTimeout(() => takeOver(), committedAt.current + TYPE_GUARD_MS - performance.now());
    return () => window.clearTimeout(timer);
  }, [finishedEdits]);

  const commit = (next: Draft) => {
    const nextValue = fromDraft(next);
    if (nextValue === undefined || Object.is(nextValue, committed.current)) return;
    committed.current = nextValue;
    committedAt.current = performance.now();
    onCommit(nextValue);
  };

  return {
    draft,
    /** Takes a typed or dragged value. While an input method is composing a word, a pause doesn't commit it. */
    edit: (next: Draft, isComposing = false) => {
      editedAt.current = performance.now();
      isEditing.current = true;
      setDraft(next);
      trailing.schedule(() => commit(next), isComposing);
    },
    /** Takes a finished value and commits it at once. */
    set: (next: Draft) => {
      trailing.clear();
      setDraft(next);
      commit(next);
    },
    /** Ends the edit: commits it at once and shows the committed value. */
    finish: () => {
      trailing.flush();
      isEditing.current = false;
      setDraft(toDraft(committed.current));
      setFinishedEdits(finishedEdits + 1);
    },
  };
}
