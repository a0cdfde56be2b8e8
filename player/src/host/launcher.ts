import { type Ref, shallowRef, watch } from 'vue';

/** The launcher that serves an export on the viewer's own computer puts its liveness stream into the page. */
export function useLauncherLoss(onChange: (isLost: boolean) => void): Ref<boolean> {
  const isLost = shallowRef(false);
  const { hostSession } = window as { hostSession?: EventSource };
  hostSession?.addEventListener('error', () => (isLost.value = true));
  // The stream keeps trying, and finds a launcher that was started again.
  hostSession?.addEventListener('open', () => (isLost.value = false));
  watch(isLost, onChange);
  return isLost;
}
