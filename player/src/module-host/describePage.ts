/**
 * Turns a page into plain data: role, text and rounded box of the elements that can be seen, in
 * document order.
 */
const MAX_ELEMENTS = 500;

/**
 * Leaves out the text of child elements, which get entries of their own. Otherwise each parent
 * would repeat it.
 */
const ownText = ({ childNodes }: Element): string =>
  [...childNodes]
    .map((node) => (node instanceof Text ? node.data : ''))
    .join('')
    .trim();

/** Lists the visible texts, buttons, pictures and films of the page, for tools that can't look at it. */
export function describePage(root: Element, module: string) {
  const elements = [...root.querySelectorAll('*')].flatMap((element) => {
    const role = element.getAttribute('role') ?? element.localName;
    const text = element.getAttribute('aria-label') ?? ownText(element);
    if (!text && !['button', 'img', 'video'].includes(role)) return [];
    const { x, y, width, height } = element.getBoundingClientRect();
    const isSeen = element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    if (width === 0 || height === 0 || !isSeen) return [];
    const box = { x: Math.round(x), y: Math.round(y), w: Math.round(width), h: Math.round(height) };
    return [{ role, text, ...(element.id && { id: element.id }), ...box }];
  });
  // The limit comes after the filter, so hidden elements don't use up places.
  return { module, width: root.clientWidth, height: root.clientHeight, elements: elements.slice(0, MAX_ELEMENTS) };
}
