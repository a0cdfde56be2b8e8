import { isUnderDialog } from '#studio/components/dialog/layers.ts';
import { useWindowKeys } from '#studio/components/keyboard.ts';
import { isKeyOfField } from '#studio/state/shortcuts/dispatch.ts';

/** Space plays and pauses while the calling view is shown, also after a click on one of its buttons. Elsewhere they keep the key. */
export function usePlayKey(togglePlay: () => void): void {
  useWindowKeys((event) => {
    const { code, repeat, target, view } = event;
    if (code !== 'Space' || repeat || isUnderDialog(view) || isKeyOfField(event)) return;
    const focused = target instanceof Element ? target : null;
    if (focused?.closest('button, a, [role="menu"]') && !focused.closest('.viewer')) return;
    event.preventDefault();
    togglePlay();
  });
}
