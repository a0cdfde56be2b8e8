/*
 * Checks in a real browser that a double click stays with the element its first click hit, even
 * when a panel then pushes that element aside. Real clicks cover the moved element, and hand-made
 * events cover a second press that turns into a drag.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { page } from 'vitest/browser';
import { awaitDoubleClick } from './doubleClick.ts';

test('a double click is about what its first click hit, also when that has opened a panel under the pointer', async () => {
  const onDoubleClick = vi.fn<() => void>();
  const onPanelClick = vi.fn<() => void>();
  function Canvas() {
    const [isOpen, setOpen] = useState(false);
    return (
      <div style={{ display: 'flex' }}>
        {isOpen && (
          <button style={{ width: 200 }} onClick={onPanelClick}>
            属性
          </button>
        )}
        <button
          style={{ width: 200 }}
          onClick={({ currentTarget }) => {
            awaitDoubleClick(currentTarget, onDoubleClick);
            setOpen(true);
          }}
        >
          卡片
        </button>
      </div>
    );
  }
  await render(<Canvas />);
  // The first click inserts a panel 200 pixels wide before the card, so the second click lands on
  // the panel. It must count for the card and never reach the panel's handler.
  await page.getByRole('button', { name: '卡片' }).dblClick();
  expect(onDoubleClick).toHaveBeenCalledOnce();
  expect(onPanelClick).not.toHaveBeenCalled();
  // A press right after a click, held and moved away, is a drag.
  const card = page.getByRole('button', { name: '卡片' }).element();
  const at = (type: string, detail: number, screenX: number) =>
    card.dispatchEvent(new MouseEvent(type, { bubbles: true, detail, screenX }));
  // This first click starts a new watch. The "dblclick" then comes 80 pixels from the second
  // press, far over the limit of 5, so the count stays at one.
  at('mousedown', 1, 100);
  at('click', 1, 100);
  at('mousedown', 2, 100);
  at('dblclick', 2, 180);
  expect(onDoubleClick).toHaveBeenCalledOnce();
  // A fresh press has a `detail` of 1 and ends the watch, so the panel can be clicked again.
  await page.getByRole('button', { name: '属性' }).click();
  expect(onPanelClick).toHaveBeenCalledOnce();
});
