import { type Ref, shallowRef, watch } from 'vue';
import { silenceMs } from '../host/insist.ts';

const PATIENCE_MS = 15_000;

/** True once a viewer has had nothing to see or to press for so long, whatever it is that doesn't come. */
export function useStuck(isWaiting: () => boolean): Ref<boolean> {
  const isStuck = shallowRef(false);
  watch(
    // Who tries again waits anew.
    () => isWaiting() && !isStuck.value,
    (isPatient, _before, onCleanup) => {
      if (!isPatient) return;
      const look = () => {
        // What comes slowly comes all the same, and would begin anew with the page.
        const left = PATIENCE_MS - silenceMs();
        if (left > 0) timer = setTimeout(look, left);
        else isStuck.value = true;
      };
      let timer = setTimeout(look, PATIENCE_MS);
      onCleanup(() => clearTimeout(timer));
    },
    { immediate: true },
  );
  watch(isWaiting, (is) => is || (isStuck.value = false));
  return isStuck;
}
