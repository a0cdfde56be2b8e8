/** Some screen readers and voice controls press by a click alone, which no pointer comes before. */

/** A busy page may hold a click back for so long. */
const MOST_DELAY_MS = 2000;

/** When a pointer was lifted whose click is still to come. */
let liftedAt = -Infinity;
let isOfPointer = false;

window.addEventListener('pointerup', ({ timeStamp }) => (liftedAt = timeStamp), true);
// A click comes right after the mouse's own event, if at all: there is none when the press has taken its target away.
window.addEventListener('mouseup', () => setTimeout(() => (liftedAt = -Infinity)), true);
window.addEventListener(
  'click',
  ({ timeStamp }) => {
    isOfPointer = timeStamp - liftedAt < MOST_DELAY_MS;
    liftedAt = -Infinity;
  },
  true,
);

/** Whether the click that is being told about ends a pointer's press. To be asked while it is. */
export const followsPointer = (): boolean => isOfPointer;
