import { onMounted, onUnmounted, type ShallowRef } from 'vue';
import { boxOn } from '../../shell/orientation.ts';

const GAP = 12;
const LEAST_NOTE = 100;

type Band = Pick<DOMRect, 'top' | 'bottom'>;
type Span = Pick<DOMRect, 'left' | 'right'>;

/** How far a box has to rise to cover none of the others in its column. 0 if there is no room above them. */
export function liftOver(own: Band, others: readonly Band[]): number {
  const height = own.bottom - own.top;
  let { bottom } = own;
  for (const other of others.toSorted((a, b) => b.bottom - a.bottom)) {
    const isInTheWay = other.top < bottom + GAP && other.bottom > bottom - height - GAP;
    if (isInTheWay) bottom = other.top - GAP;
  }
  return bottom < height ? 0 : own.bottom - bottom;
}

/** How wide a note may be that stands above the row of controls, beside all options. Undefined if it has no room there. */
export function widthBeside(row: Span, options: readonly Span[]): number | undefined {
  const right = row.right - Math.max(...options.map((option) => option.right));
  const left = Math.min(...options.map((option) => option.left)) - row.left;
  const width = Math.max(left, right) - 2 * GAP;
  return options.length > 0 && width >= LEAST_NOTE ? width : undefined;
}

/** Moves the controls above the options in their way, since phones have no room beside them. */
export function useClearance(controls: Readonly<ShallowRef<HTMLElement | null>>): void {
  const place = () => {
    const root = controls.value;
    const row = root?.lastElementChild;
    const view = root?.closest('.play-view');
    if (!row || !view) return;
    root.style.translate = 'none';
    const options = [...view.querySelectorAll('.stage-entity.is-option')]
      .map((option) => boxOn(view, option))
      .filter(({ left, right }) => left < right);
    const liftOf = (part: Element | Range) => {
      const own = boxOn(view, part);
      const isInColumn = ({ left, right }: typeof own) => left < own.right + GAP && right > own.left - GAP;
      return liftOver(own, options.filter(isInColumn));
    };
    // Above the options, notes have the whole width.
    const most = liftOf(row) > 0 ? undefined : widthBeside(boxOn(view, row), options);
    root.style.setProperty('--most-note', most === undefined ? 'none' : `${most}px`);
    const rows = document.createRange();
    rows.selectNodeContents(root);
    // If there is no room for the notes above the row, at least the row covers no option.
    root.style.translate = `0 ${-(liftOf(rows) || liftOf(row))}px`;
  };
  const size = new ResizeObserver(place);
  const contents = new MutationObserver(place);
  onMounted(() => {
    const view = controls.value!.closest('.play-view');
    if (!view) return;
    size.observe(view);
    contents.observe(view, { childList: true, subtree: true });
  });
  onUnmounted(() => {
    size.disconnect();
    contents.disconnect();
  });
}
