/*
 * Checks in a real layout that a drag makes a notice inert and that the next pointer move undoes
 * this.
 */
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { dismissNotice, Notices, notify } from './notice.tsx';

test('what is dragged over a notice reaches the drop zone below it', async () => {
  const screen = await render(<Notices />);
  const id = notify('success', '已保存');
  // `elementFromPoint` passes over inert elements, so this turns false once `makeWay` has run,
  // though the notice stays visible.
  const isCovered = () => {
    const notice = screen.getByText('已保存').query();
    const { x = 0, y = 0 } = notice?.getBoundingClientRect() ?? {};
    return notice?.contains(document.elementFromPoint(x + 2, y + 2));
  };
  await expect.poll(isCovered).toBe(true);
  screen
    .getByText('已保存')
    .element()
    .dispatchEvent(new DragEvent('dragenter', { bubbles: true }));
  expect(isCovered()).toBe(false);
  dispatchEvent(new PointerEvent('pointermove'));
  expect(isCovered()).toBe(true);
  dismissNotice(id);
});
