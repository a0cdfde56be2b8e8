import { isUnderDialog } from '#studio/components/dialog/layers.ts';
import { useWindowKeys } from '#studio/components/keyboard.ts';
import { isKeyOfField } from '#studio/state/shortcuts/dispatch.ts';

/**
 * Makes Space play and pause while the calling view is shown, also after a click on one of its buttons. A focused
 * button, link or menu outside of the viewer keeps the key.
 */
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
