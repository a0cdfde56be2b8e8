import { type RefObject, useEffect, useRef } from 'react';

/** A reference to the value of the latest render, for edits and calls that end long after they began. */
export function useLatest<Value>(value: Value): Readonly<RefObject<Value>> {
  const latest = useRef(value);
  useEffect(() => {
    latest.current = value;
  });
  return latest;
}
