import { type RefObject, useEffect, useRef } from 'react';

/** What a component was given last, for what ends long after it began: an edit, a call. */
export function useLatest<Value>(value: Value): Readonly<RefObject<Value>> {
  const latest = useRef(value);
  useEffect(() => {
    latest.current = value;
  });
  return latest;
}
