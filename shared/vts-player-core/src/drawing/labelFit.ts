/** A label is never made smaller than this fraction of the author's size. */
const SMALLEST = 0.6;
const STEP = 0.05;

/**
 * Fits a label into its button. A label that is too long first takes the padding above and below it, and then becomes
 * smaller. Call this whenever the button has been drawn.
 */
export function fitButtonLabel(frame: Element): void {
  const text = frame.querySelector<HTMLElement>('.stage-entity-text')!;
  const button = text.parentElement!;
  const { room = '100%' } = text.dataset;
  if (text.style.maxHeight !== room) Object.assign(text.style, { maxHeight: room, fontSize: '' });
  // Small text is laid out larger than its button and then scaled down: `room` says how much larger.
  const scale = parseFloat(room) / 100;
  const isCutOff = (height: number) => text.offsetHeight >= Math.floor(height * scale);
  const { paddingTop, paddingBottom } = getComputedStyle(button);
  const height = button.clientHeight;
  if (text.style.fontSize) text.style.fontSize = '';
  if (!isCutOff(height - parseFloat(paddingTop) - parseFloat(paddingBottom))) return;
  text.style.maxHeight = `${height * scale}px`;
  for (let part = 1 - STEP; part >= SMALLEST && isCutOff(height); part -= STEP) text.style.fontSize = `${part}em`;
}
