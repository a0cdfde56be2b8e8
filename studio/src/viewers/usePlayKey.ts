import { useEffect, useEffectEvent } from 'react';
import { topDialogZIndex } from '#studio/components/dialog/index.ts';
import { isEditableTarget } from '#studio/state/shortcuts/dispatch.ts';

/** Space plays and pauses while the calling view is shown, unless something else has a use for the key. */
export function usePlayKey(togglePlay: () => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { code, repeat, target } = event;
    if (code !== 'Space' || repeat || topDialogZIndex() > 0 || isEditableTarget(target)) return;
    if (target instanceof Element && target.closest('button, a, [role="menu"]')) return;
    event.preventDefault();
    togglePlay();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
