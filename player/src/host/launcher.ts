import { type Ref, shallowRef, watch } from 'vue';

/**
 * Tells whether the launcher that serves an export on the viewer's own computer has ended. Its event stream in the page
 * breaks then.
 */
export function useLauncherLoss(onChange: (isLost: boolean) => void): Ref<boolean> {
  const isLost = shallowRef(false);
  const { hostSession } = window as { hostSession?: EventSource };
  hostSession?.addEventListener('error', () => (isLost.value = true));
  // The stream reconnects by itself when the launcher is started again.
  hostSession?.addEventListener('open', () => (isLost.value = false));
  watch(isLost, onChange);
  return isLost;
}
