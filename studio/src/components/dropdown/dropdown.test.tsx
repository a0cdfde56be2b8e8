/*
 * Runs the dropdown menu in a real browser through its three uses: by keyboard, by pointer with
 * two menus side by side, and as a context menu controlled by its owner. Focus, the popups in the
 * document and the class on the body serve as evidence, along with the calls to the handlers.
 * Menus open, close and move the focus with some delay, so most of these checks poll.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { DropdownMenu } from './DropdownMenu.tsx';
import type { DropdownMenuItem } from './DropdownMenuList.tsx';
import { OPEN_CLASS } from './popupLayer.ts';

/**
 * The order matters to the keyboard test: a disabled item comes first, so 打开 is the first that can
 * take the focus, and 中文 is the last.
 */
const items: DropdownMenuItem[] = [
  { id: 'new', label: '新建', disabled: true },
  { id: 'open', label: '打开' },
  { id: 'recent', label: '最近', children: [{ id: 'rain', label: '雨夜' }] },
  { id: 'zh', label: '中文', checked: true },
];
/**
 * Finds the first open popup, whichever menu it belongs to, or null once all are closed.
 */
const menu = () => document.querySelector('.dropdown-menu');
const focusedText = () => document.activeElement?.textContent;

test('the whole menu works by keyboard', async () => {
  const onPick = vi.fn<(id: string) => void>();
  const screen = await render(<DropdownMenu trigger={<button>文件</button>} items={items} onPick={onPick} />);
  screen.getByRole('button', { name: '文件' }).element().focus();
  await userEvent.keyboard('{ArrowDown}');
  // 新建 is passed over, since a disabled item is rendered as a plain `div` that the menu doesn't
  // know as an item.
  await expect.poll(focusedText).toBe('打开');
  expect(document.body.classList.contains(OPEN_CLASS)).toBe(true);
  // Going up from the first enabled item wraps round to the last.
  await userEvent.keyboard('{ArrowUp}');
  await expect.poll(focusedText).toBe('中文');
  // Home returns to 打开, the next key moves to 最近, and the right arrow opens its submenu with the
  // focus on 雨夜.
  await userEvent.keyboard('{Home}{ArrowDown}{ArrowRight}');
  await expect.poll(focusedText).toBe('雨夜');
  // Escape closes just the submenu and leaves the focus on the row that opened it.
  await userEvent.keyboard('{Escape}');
  await expect.poll(focusedText).toBe('最近');
  await userEvent.keyboard('{ArrowRight}');
  await expect.poll(focusedText).toBe('雨夜');
  await userEvent.keyboard('{Enter}');

  // Only the leaf is reported. Opening 最近 twice is no pick.
  expect(onPick.mock.calls).toEqual([['rain']]);
  await expect.poll(menu).toBeNull();
  await expect.poll(focusedText).toBe('文件');
  expect(document.body.classList.contains(OPEN_CLASS)).toBe(false);
});

test('a press outside closes the menu, and on the trigger of another opens that one', async () => {
  await render(
    <div style={{ display: 'flex', gap: 300 }}>
      <DropdownMenu trigger={<button>文件</button>} items={[{ id: 'open', label: '打开' }]} />
      <DropdownMenu trigger={<button>帮助</button>} items={[{ id: 'about', label: '关于' }]} />
    </div>,
  );
  // Measured while no menu is open. The presses go by coordinates, since an open menu's shutter
  // covers the buttons, and `force` skips the check that would object to that.
  const [file, help] = [...document.querySelectorAll('button')].map((button) => button.getBoundingClientRect());
  const pressAt = (box: DOMRect | undefined) =>
    userEvent.click(document.body, { position: { x: box!.x + 10, y: box!.y + 8 }, force: true });
  await pressAt(file);
  await expect.element(page.getByRole('menuitem', { name: '打开' })).toBeVisible();
  // The shutter takes this press, closes the first menu and sends a `mousedown` to the button
  // below in the next animation frame.
  await pressAt(help);
  await expect.element(page.getByRole('menuitem', { name: '关于' })).toBeVisible();
  await expect.element(page.getByRole('menuitem', { name: '打开' })).not.toBeInTheDocument();
  // Here the button below belongs to the menu that is open, so the shutter doesn't pass the press
  // on. Otherwise the menu would open again at once.
  await pressAt(help);
  await expect.poll(menu).toBeNull();
  await pressAt(help);
  await expect.element(page.getByRole('menuitem', { name: '关于' })).toBeVisible();
  document.querySelector('.popup-shutter')?.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
  await expect.poll(menu).toBeNull();
});

test('a context menu opens at the pointer, stays open where asked to, and leaves its fields their keys', async () => {
  const onPick = vi.fn<(id: string) => void>();
  const onOpenChange = vi.fn<(open: boolean) => void>();
  await render(
    <DropdownMenu
      open
      onOpenChange={onOpenChange}
      anchorPoint={{ x: 120, y: 90 }}
      side="right"
      items={[{ id: 'tag', label: '标记' }]}
      onPick={onPick}
      closeOnPick={false}
    >
      {() => <input aria-label="搜索" />}
    </DropdownMenu>,
  );
  await expect.element(page.getByRole('menuitem', { name: '标记' })).toBeVisible();
  const box = menu()!.getBoundingClientRect();
  // Without a trigger the menu ignores `side="right"` and opens below its anchor with no offset,
  // so its corner lies exactly at the point.
  expect([Math.round(box.left), Math.round(box.top)]).toEqual([120, 90]);
  await page.getByRole('menuitem', { name: '标记' }).click();
  await page.getByRole('textbox', { name: '搜索' }).click();
  // Home has to move the caret in the field, which puts the final "a" in front and gives "a标b". If
  // the menu took the arrow, Home or letters, the focus would leave the field.
  await userEvent.keyboard('标b{ArrowDown}{Home}a');
  await expect.element(page.getByRole('textbox', { name: '搜索' })).toHaveValue('a标b');
  expect(onPick.mock.calls).toEqual([['tag']]);
  // Neither the pick nor the typing asked the owner to close the menu.
  expect(onOpenChange).not.toHaveBeenCalled();
});
