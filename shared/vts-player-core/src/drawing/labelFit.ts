/** Below this part of the author's size, a label is no longer made smaller. */
const SMALLEST = 0.6;
const STEP = 0.05;

/**
 * A label that is too long for its button would be cut off in the middle of a line: it takes the room above and below it,
 * and then becomes smaller. Call it whenever the button has been drawn.
 */
export function fitButtonLabel(frame: Element): void {
  const text = frame.querySelector<HTMLElement>('.stage-entity-text')!;
  const button = text.parentElement!;
  const { room = '100%' } = text.dataset;
  if (text.style.maxHeight !== room) Object.assign(text.style, { maxHeight: room, fontSize: '' });
  // Small text is laid out larger than its room and shrunk as a whole.
  const scale = parseFloat(room) / 100;
  const isCutOff = (height: number) => text.offsetHeight >= Math.floor(height * scale);
  const { paddingTop, paddingBottom } = getComputedStyle(button);
  const height = button.clientHeight;
  if (text.style.fontSize) text.style.fontSize = '';
  if (!isCutOff(height - parseFloat(paddingTop) - parseFloat(paddingBottom))) return;
  text.style.maxHeight = `${height * scale}px`;
  for (let part = 1 - STEP; part >= SMALLEST && isCutOff(height); part -= STEP) text.style.fontSize = `${part}em`;
}
