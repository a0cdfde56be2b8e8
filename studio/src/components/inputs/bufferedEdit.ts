import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';

export const DEFAULT_DEBOUNCE_MS = 300;

/** For this long after a key press, a value from outside doesn't replace what is being typed. */
const TYPE_GUARD_MS = 1000;

/**
 * Commits one value after a pause, or when the edit ends. With an endless pause only the end commits. A field that goes
 * away first still commits.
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
      // An endless timer would ring at once.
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
  /** Called once for each new value, with the owner that the field had when it was typed. */
  onCommit: (value: Value) => void;
  pauseMs: number;
  toDraft: (value: Value) => Draft;
  /** Undefined for a draft that gives no value. */
  fromDraft: (draft: Draft) => Value | undefined;
}

/**
 * What a field shows while it is edited. The owner hears of a change after a pause or when the edit ends, so that it
 * keeps one step of undo for each change and not for each key.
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
    // What the owner has made of the last commit, such as 356 of -4, waits until the field is left: the author may type on.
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
  // An owner that refuses or limits what was typed may pass the same value as before, which changes no prop.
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
    /** No pause commits the letters from which an input method is still composing a word. */
    edit: (next: Draft, isComposing = false) => {
      editedAt.current = performance.now();
      isEditing.current = true;
      setDraft(next);
      trailing.schedule(() => commit(next), isComposing);
    },
    /** Takes a value that was chosen, not typed. */
    set: (next: Draft) => {
      trailing.clear();
      setDraft(next);
      commit(next);
    },
    /** The edit has ended: commits it at once and shows the value that holds. */
    finish: () => {
      trailing.flush();
      isEditing.current = false;
      setDraft(toDraft(committed.current));
      setFinishedEdits(finishedEdits + 1);
    },
  };
}
