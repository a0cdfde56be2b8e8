import { useEffect, useEffectEvent } from 'react';

/** True while an input method is composing text: its Enter and Escape belong to the method, not to the field. */
export function isComposing(event: { keyCode: number; isComposing?: boolean; nativeEvent?: KeyboardEvent }): boolean {
  return event.keyCode === 229 || Boolean((event.nativeEvent ?? event).isComposing);
}

/** Converts full-width digits and points, as Chinese input methods type them, to normal ones: "２。５" to "2.5". */
export const toHalfWidth = (text: string): string => text.normalize('NFKC').replaceAll('。', '.');

/** Calls `hear` for keys pressed in the window; with `isFirst` before the focused control gets them. */
export function useWindowKeys(hear: (event: KeyboardEvent) => void, view: Window = window, isFirst = false): void {
  const latest = useEffectEvent(hear);
  useEffect(() => {
    const listener = (event: KeyboardEvent) => latest(event);
    view.addEventListener('keydown', listener, isFirst);
    return () => view.removeEventListener('keydown', listener, isFirst);
  }, [view, isFirst]);
}
