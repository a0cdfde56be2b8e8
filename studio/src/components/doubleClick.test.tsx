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
  await page.getByRole('button', { name: '卡片' }).dblClick();
  expect(onDoubleClick).toHaveBeenCalledOnce();
  expect(onPanelClick).not.toHaveBeenCalled();
  await page.getByRole('button', { name: '属性' }).click();
  expect(onPanelClick).toHaveBeenCalledOnce();
});
