/** The place in the side bar where the image editor draws its controls. The editor itself is in the viewport. */
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

const slot = createSignalStore<HTMLElement | null>(null);

const registerMediaEditPanelSlot = (element: HTMLElement | null): void => slot.set(element);

/** Null while the side bar shows something else. */
export const useMediaEditPanelSlot = (): HTMLElement | null => useSignalStore(slot);

export function MediaEditPanelHost() {
  return <div ref={registerMediaEditPanelSlot} className="media-edit-root side-pane overflow-hidden" />;
}
