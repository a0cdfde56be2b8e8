import { onMounted, onUnmounted, type ShallowRef, shallowRef } from 'vue';

const GAP = 12;

interface Band {
  top: number;
  bottom: number;
}

/** How far something has to rise to cover none of what stands in its column. */
export function liftOver(own: Band, others: readonly Band[]): number {
  const height = own.bottom - own.top;
  let { bottom } = own;
  for (const other of others.toSorted((a, b) => b.bottom - a.bottom)) {
    const isInTheWay = other.top < bottom + GAP && other.bottom > bottom - height - GAP;
    if (isInTheWay) bottom = other.top - GAP;
  }
  return bottom < height ? 0 : own.bottom - bottom;
}

/** Keeps the last row of the controls off the stage's options, which phones have no room beside. */
export function useClearance(root: Readonly<ShallowRef<HTMLElement | null>>): Readonly<ShallowRef<number>> {
  const lift = shallowRef(0);
  const measure = () => {
    const row = root.value?.lastElementChild?.getBoundingClientRect();
    const options = root.value?.closest('.play-view')?.querySelectorAll('.stage-entity.is-option') ?? [];
    if (!row?.width) return;
    const inColumn = [...options]
      .map((option) => option.getBoundingClientRect())
      .filter(({ width, left, right }) => width > 0 && left < row.right + GAP && right > row.left - GAP);
    lift.value = liftOver({ top: row.top + lift.value, bottom: row.bottom + lift.value }, inColumn);
  };
  const size = new ResizeObserver(measure);
  const contents = new MutationObserver(measure);
  onMounted(() => {
    const view = root.value!.closest('.play-view');
    if (!view) return;
    size.observe(view);
    contents.observe(view, { childList: true, subtree: true });
  });
  onUnmounted(() => {
    size.disconnect();
    contents.disconnect();
  });
  return lift;
}
