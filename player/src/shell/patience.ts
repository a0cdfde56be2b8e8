import { type Ref, shallowRef, watch } from 'vue';

const PATIENCE_MS = 15_000;

/** True once a viewer has had nothing to see or to press for so long, whatever it is that doesn't come. */
export function useStuck(isWaiting: () => boolean): Ref<boolean> {
  const isStuck = shallowRef(false);
  watch(
    // Who tries again waits anew.
    () => isWaiting() && !isStuck.value,
    (isPatient, _before, onCleanup) => {
      if (!isPatient) return;
      const timer = setTimeout(() => (isStuck.value = true), PATIENCE_MS);
      onCleanup(() => clearTimeout(timer));
    },
    { immediate: true },
  );
  watch(isWaiting, (is) => is || (isStuck.value = false));
  return isStuck;
}
