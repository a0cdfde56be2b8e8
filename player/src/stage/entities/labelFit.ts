import { onMounted, onUpdated, type ShallowRef } from 'vue';

/** Below this part of the author's size, a label is no longer made smaller. */
const SMALLEST = 0.6;
const STEP = 0.05;

/**
 * A label that is too long for its button would be cut off in the middle of a line: it takes the room above and below it,
 * and then becomes smaller.
 */
export function useLabelFit(label: Readonly<ShallowRef<HTMLElement | null>>, maxHeight: () => string): void {
  let isFitted = false;
  const fit = () => {
    const text = label.value!;
    const button = text.parentElement!;
    if (isFitted) Object.assign(text.style, { maxHeight: maxHeight(), fontSize: '' });
    // Small text is laid out larger than its room and shrunk as a whole.
    const scale = parseFloat(maxHeight()) / 100;
    const isCutOff = (room: number) => text.offsetHeight >= Math.floor(room * scale);
    const { paddingTop, paddingBottom } = getComputedStyle(button);
    const height = button.clientHeight;
    isFitted = isCutOff(height - parseFloat(paddingTop) - parseFloat(paddingBottom));
    if (!isFitted) return;
    text.style.maxHeight = `${height * scale}px`;
    for (let part = 1 - STEP; part >= SMALLEST && isCutOff(height); part -= STEP) text.style.fontSize = `${part}em`;
  };
  onMounted(fit);
  onUpdated(fit);
}
