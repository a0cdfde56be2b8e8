/** Tells a pointer's clicks from those that screen readers and voice controls send without a pointer. */

/** On a busy page, a click may come this long after its pointer was lifted. */
const MOST_DELAY_MS = 2000;

/** When the pointer was lifted; `-Infinity` while no click is awaited. */
let liftedAt = -Infinity;
let isOfPointer = false;

window.addEventListener('pointerup', ({ timeStamp }) => (liftedAt = timeStamp), true);
// The click comes right after `mouseup` or not at all, so the wait ends here.
window.addEventListener('mouseup', () => setTimeout(() => (liftedAt = -Infinity)), true);
window.addEventListener(
  'click',
  ({ timeStamp }) => {
    isOfPointer = timeStamp - liftedAt < MOST_DELAY_MS;
    liftedAt = -Infinity;
  },
  true,
);

/** Whether the current click ends a pointer's press. Call it only while a click event is handled. */
export const followsPointer = (): boolean => isOfPointer;
