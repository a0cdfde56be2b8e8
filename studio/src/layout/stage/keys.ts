import { useWindowKeys } from '#studio/components/keyboard.ts';
import { isKeyOfField, isKeyOfOthers } from '#studio/state/shortcuts/dispatch.ts';

/** Handles keys outside fields, dialogs and menus. `isFirst`: before the studio's shortcuts and the focused control. */
export function useStageKeys(
  actionOf: (event: KeyboardEvent) => (() => void) | undefined | false,
  isFirst = false,
): void {
  const press = (event: KeyboardEvent) => {
    if (event.defaultPrevented || isKeyOfOthers(event) || isKeyOfField(event)) return;
    const act = actionOf(event);
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  };
  useWindowKeys(press, window, isFirst);
}
