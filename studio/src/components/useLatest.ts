import { type RefObject, useEffect, useRef } from 'react';

/** The value that a component was given last, for edits and calls that end long after they began. */
export function useLatest<Value>(value: Value): Readonly<RefObject<Value>> {
  const latest = useRef(value);
  useEffect(() => {
    latest.current = value;
  });
  return latest;
}
