/*
 * Drives real dialogs in a browser and checks what happens to focus, keys, clicks and stacking
 * order when they open, close and overlap. Small components hold the open state, so a dialog goes
 * away only when its owner reacts to `onClose` or a button of its own. Levels and open layers live
 * in module state shared by the tests, which is why checks compare levels with each other or with
 * `topDialogZIndex()` and not with fixed numbers. Closing and moving the focus take effect after a
 * render, so most such checks poll.
 */
import { useEffect, useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { DropdownMenu } from '../dropdown/DropdownMenu.tsx';
import { SearchField } from '../inputs/SearchField.tsx';
import { ConfirmDialog } from './ConfirmDialog.tsx';
import { DialogWindow } from './DialogWindow.tsx';
import { topDialogZIndex } from './layers.ts';
import { clampPos } from './position.ts';

// Dragged positions are kept in localStorage, so one left behind would move a dialog of a later
// test that uses the same storage key.
afterEach(() => localStorage.clear());

/** Two dialogs that know nothing of each other, as the dialog host shows them. */
function TwoDialogs({ modal }: { modal: boolean }) {
  // Both names are set by one click and rendered in array order, so `confirm` takes its level
  // after `settings` and starts on top.
  const [open, setOpen] = useState<string[]>([]);
  const close = (name: string) => setOpen((names) => names.filter((other) => other !== name));
  return (
    <>
      <button onClick={() => setOpen(['settings', 'confirm'])}>open</button>
      {open.map((name, index) => (
        <DialogWindow
          key={name}
          title={name}
          modal={modal}
          width={300}
          height={200 + index * 200}
          onClose={() => close(name)}
        >
          <button>{`first of ${name}`}</button>
          <DropdownMenu trigger={<button>{`menu of ${name}`}</button>} items={[{ id: 'copy', label: '复制' }]} />
        </DialogWindow>
      ))}
    </>
  );
}

/**
 * Lists titles in document order, which stays the same when a press raises a dialog. It tells
 * which dialogs are open, not which is on top.
 */
const shown = () => [...document.querySelectorAll('.hv-title')].map((title) => title.textContent);
/**
 * An element without text, such as a button with only an icon, gives an empty string.
 */
const focusedText = () => document.activeElement?.textContent;

test('Escape closes a menu, then the top dialog, then the next; the focus returns where it was', async () => {
  const screen = await render(<TwoDialogs modal />);
  await screen.getByRole('button', { name: 'open' }).click();
  await page.getByRole('button', { name: 'menu of confirm' }).click();
  await expect.element(page.getByRole('menuitem', { name: '复制' })).toBeVisible();
  const menuLevel = Number(document.querySelector('.dropdown-menu')?.parentElement?.style.zIndex);
  // Dialog levels are at least 10 apart, so a menu 2 above its dialog still lies below the next
  // dialog. With the top dialog at 100020, the menu is at 100022 and the next dialog gets 100030.
  expect(menuLevel).toBe(topDialogZIndex() + 2);

  // Each entry is what remains after one Escape: the first press takes only the menu, the second
  // `confirm`, the third `settings`. Waiting for each result keeps the next press from arriving
  // before the stack has changed.
  for (const left of [['settings', 'confirm'], ['settings'], []]) {
    await userEvent.keyboard('{Escape}');
    await expect.poll(shown).toEqual(left);
    await expect.poll(() => document.querySelector('.dropdown-menu')).toBeNull();
  }
  // Both dialogs were first rendered by the same click, so the opener each of them remembers is
  // this button.
  await expect.poll(focusedText).toBe('open');
});

// The field closes the dialog on keydown, while the browser has yet to carry out the key's default
// action. `endEnter` cancels that action, because the button could have the focus by then and
// would be clicked.
test('Enter in a field closes its dialog, and doesn’t press the button that opened it', async () => {
  function Naming() {
    const [isOpen, setIsOpen] = useState(false);
    return (
      <>
        <button onClick={() => setIsOpen(true)}>rename</button>
        {isOpen && (
          <DialogWindow title="name" width={300} height={200} onClose={() => setIsOpen(false)}>
            <input autoFocus onKeyDown={({ key }) => key === 'Enter' && setIsOpen(false)} />
          </DialogWindow>
        )}
      </>
    );
  }
  const screen = await render(<Naming />);
  await screen.getByRole('button', { name: 'rename' }).click();
  await expect.element(screen.getByRole('textbox')).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focusedText).toBe('rename');
  // Checked after the focus is back on the button: a click from the same Enter would have opened
  // the dialog again.
  expect(shown()).toEqual([]);
});

test('a dialog opened from a menu has the focus, which then returns to the menu button', async () => {
  function Opener() {
    const [open, setOpen] = useState(false);
    return (
      <>
        <DropdownMenu
          trigger={<button>文件</button>}
          items={[{ id: 'settings', label: '设置' }]}
          onPick={() => setOpen(true)}
        />
        {open && (
          <DialogWindow title="设置" width={300} onClose={() => setOpen(false)}>
            内容
          </DialogWindow>
        )}
      </>
    );
  }
  const screen = await render(<Opener />);
  await screen.getByRole('button', { name: '文件' }).click();
  await page.getByRole('menuitem', { name: '设置' }).click();
  await expect.poll(() => document.querySelector('.dropdown-menu')).toBeNull();
  // The exact class name shows that the focus is on the window itself and not on a control inside
  // it.
  await expect.poll(() => document.activeElement?.className).toBe('hv-window');
  await userEvent.keyboard('{Escape}');
  await expect.poll(focusedText).toBe('文件');
});

test('a menu over the page and its dialog give the focus back to nothing, not to the button used last', async () => {
  function Opener() {
    // Hides the outer `shown` within this component only; the checks below use the outer one.
    // Picking an item sets `dialog`, and the menu's own closing clears the state only while it is
    // still `menu`, so it can't wipe out the dialog in either order.
    const [shown, setShown] = useState('');
    return (
      <>
        <DropdownMenu trigger={<button>导出</button>} items={[{ id: 'web', label: '网页' }]} />
        <main onContextMenu={() => setShown('menu')}>画布</main>
        {shown === 'menu' && (
          <DropdownMenu
            open
            anchorPoint={{ x: 90, y: 90 }}
            items={[{ id: 'group', label: '分组' }]}
            onPick={() => setShown('dialog')}
            onOpenChange={() => setShown((now) => (now === 'menu' ? '' : now))}
          />
        )}
        {shown === 'dialog' && (
          <DialogWindow title="分组" width={300} onClose={() => setShown('')}>
            内容
          </DialogWindow>
        )}
      </>
    );
  }
  const screen = await render(<Opener />);
  // Opening and closing this menu makes its button the last one to have had the focus. The blur
  // then leaves the focus on the body, so a return to the button could only come from remembering
  // it.
  await screen.getByRole('button', { name: '导出' }).click();
  await userEvent.keyboard('{Escape}');
  await expect.poll(focusedText).toBe('导出');
  (document.activeElement as HTMLElement).blur();

  const open = () => screen.getByText('画布').click({ button: 'right' });
  await open();
  await expect.element(page.getByRole('menuitem', { name: '分组' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => document.querySelector('.dropdown-menu')).toBeNull();
  expect(document.activeElement).toBe(document.body);

  await open();
  await page.getByRole('menuitem', { name: '分组' }).click();
  await expect.poll(() => document.activeElement?.className).toBe('hv-window');
  await userEvent.keyboard('{Escape}');
  await expect.poll(shown).toEqual([]);
  expect(document.activeElement).toBe(document.body);
});

// Only the top dialog traps the focus. If the lower one did so too, the two would pull it back and
// forth.
test('Tab stays inside the top one of two modal dialogs', async () => {
  const screen = await render(<TwoDialogs modal />);
  await screen.getByRole('button', { name: 'open' }).click();
  await expect.poll(shown).toHaveLength(2);
  const visited = new Set<string | null | undefined>();
  // There are three stops in the dialog, so six presses go past the last one and show that Tab
  // wraps round instead of leaving.
  for (let step = 0; step < 6; step += 1) {
    await userEvent.keyboard('{Tab}');
    await expect.poll(() => document.activeElement?.closest('.hv-window')).toHaveAccessibleName('confirm');
    visited.add(focusedText());
  }
  // A Set keeps the order of first visits. The empty string is the close button in the title bar,
  // which has an icon but no text.
  expect([...visited]).toEqual(['', 'first of confirm', 'menu of confirm']);
});

test('a press brings a dialog to the front, and Escape closes that one', async () => {
  const screen = await render(<TwoDialogs modal={false} />);
  await screen.getByRole('button', { name: 'open' }).click();
  const [settings, confirm] = document.querySelectorAll<HTMLElement>('.hv-layer');
  // Sent straight to the element, so it doesn't matter whether the other dialog covers it. It has
  // to bubble, since the handler sits on the surrounding layer.
  settings?.querySelector('.hv-body')?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  // Raising hands out a new level above all earlier ones: with 100010 and 100020 open, `settings`
  // moves to 100030. Escape must wait for this, as it goes to whichever dialog is on top at that
  // moment.
  await expect.poll(() => Number(settings?.style.zIndex) > Number(confirm?.style.zIndex)).toBe(true);
  await userEvent.keyboard('{Escape}');
  await expect.poll(shown).toEqual(['confirm']);
});

test('closing: not while composing or once handled, not while locked, and by the backdrop only for a press on it', async () => {
  const onClose = vi.fn<() => void>();
  const dialog = (locked: boolean) => (
    <DialogWindow title="导出" width={400} height={200} maskClosable={!locked} escClosable={!locked} onClose={onClose}>
      正在导出
    </DialogWindow>
  );
  // The event is sent synchronously to the body. Cancelling it before it is sent makes it arrive
  // with `defaultPrevented` set, as if a menu or field had used the key.
  const press = (init: KeyboardEventInit, handled = false) => {
    const event = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true, ...init });
    if (handled) event.preventDefault();
    document.body.dispatchEvent(event);
  };
  const screen = await render(dialog(true));
  // The mask stays the same element when the dialog is rendered again, so this locator also serves
  // the unlocked part. The clicks aim at its corner, away from the window.
  const backdrop = page.elementLocator(document.querySelector('[data-dialog-mask]')!);
  press({});
  await backdrop.click({ position: { x: 5, y: 5 } });
  await expect.element(page.getByRole('button', { name: '关闭' })).toBeDisabled();

  await screen.rerender(dialog(false));
  // Input methods show in two ways that a key belongs to unfinished text: the `isComposing` flag
  // and the key code 229. Either must keep Escape from closing the dialog.
  press({ isComposing: true });
  press({ keyCode: 229 });
  press({}, true);
  // A press that starts in the dialog and ends on the mask, as when selecting text, gives no click
  // on the mask itself, because the browser sends the click to their common ancestor.
  await userEvent.dragAndDrop(page.getByText('正在导出'), backdrop, { targetPosition: { x: 5, y: 5 } });
  expect(onClose).not.toHaveBeenCalled();

  await backdrop.click({ position: { x: 5, y: 5 } });
  press({});
  // One call from the mask and one from Escape. The mock doesn't remove the dialog, so the same
  // one takes both.
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('Escape closes a dialog as soon as it shows that its work has ended', async () => {
  const onClose = vi.fn();
  let end!: () => void;
  // The promise runs its callback at once, so `end` is set before anything uses it.
  const work = new Promise<void>((resolve) => (end = resolve));
  function Upload() {
    const [isBusy, setBusy] = useState(true);
    useEffect(() => void work.then(() => setBusy(false)), []);
    return (
      <DialogWindow title="投稿" escClosable={!isBusy} onClose={onClose}>
        {isBusy || <p role="alert">上传失败</p>}
      </DialogWindow>
    );
  }
  await render(<Upload />);
  // The observer runs right after React has changed the page, so Escape arrives at the earliest
  // moment the message can be seen. A key handler that still held the old `escClosable` would
  // ignore it and leave the count at 0.
  const change = new MutationObserver(() =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })),
  );
  change.observe(document.querySelector('.hv-body')!, { childList: true });
  end();
  await expect.element(page.getByRole('alert')).toBeVisible();
  change.disconnect();
  expect(onClose).toHaveBeenCalledOnce();
});

// The first click removes what was pressed, so the second lands on the button that fills the page.
// That button counts both clicks and double clicks.
test('a double click that closes a menu or a dialog doesn’t reach what lies behind; a later click does', async () => {
  const clicked = vi.fn<() => void>();
  function Canvas() {
    const [open, setOpen] = useState('menu');
    return (
      <>
        <button style={{ position: 'fixed', inset: 0 }} onClick={clicked} onDoubleClick={clicked}>
          画布
        </button>
        {open === 'menu' && (
          <DropdownMenu
            open
            anchorPoint={{ x: 20, y: 20 }}
            items={[{ id: 'new', label: '新建' }]}
            onOpenChange={() => setOpen('')}
          />
        )}
        {open === 'dialog' && (
          <DialogWindow title="新建" width={300} height={200} onClose={() => setOpen('')}>
            <button onClick={() => setOpen('')}>创建</button>
          </DialogWindow>
        )}
        <button style={{ position: 'fixed', bottom: 0 }} onClick={() => setOpen('dialog')}>
          开
        </button>
      </>
    );
  }
  await render(<Canvas />);
  await page.getByRole('menuitem', { name: '新建' }).dblClick();
  // A single click right after the double click must still work, or the dialog would not open for
  // the second half.
  await page.getByRole('button', { name: '开' }).click();
  await page.getByRole('button', { name: '创建' }).dblClick();
  await expect.poll(shown).toEqual([]);
  expect(clicked).not.toHaveBeenCalled();
  await page.getByRole('button', { name: '画布' }).click();
  expect(clicked).toHaveBeenCalledOnce();
});

test('Escape empties a search, and only then closes its dialog', async () => {
  const onClose = vi.fn<() => void>();
  function Finder() {
    // Starts with text, so that the first Escape has something to clear. The dialog may take the
    // key only when the field has left it alone.
    const [query, setQuery] = useState('雨夜');
    return (
      <DialogWindow title="查找" onClose={onClose}>
        <SearchField autoFocus placeholder="搜索" value={query} onChange={setQuery} />
      </DialogWindow>
    );
  }
  await render(<Finder />);
  const search = page.getByPlaceholder('搜索');
  await search.click();
  await userEvent.keyboard('{Escape}');
  await expect.element(search).toHaveValue('');
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test('a dragged dialog stays within reach and opens there again', async () => {
  const dialog = (
    <DialogWindow title="设置" width={300} height={200} storageKey="settings" onClose={() => undefined}>
      内容
    </DialogWindow>
  );
  const first = await render(dialog);
  const drag = (type: string, target: EventTarget, clientX: number, clientY: number) =>
    target.dispatchEvent(new PointerEvent(type, { bubbles: true, button: 0, clientX, clientY }));
  const titleBar = document.querySelector('.hv-titlebar')!;
  const { left, top } = titleBar.getBoundingClientRect();
  drag('pointerdown', titleBar, left + 20, top + 10);
  // The title bar was grabbed 20 from its left and 10 from its top, so the dialog would go to x =
  // -520 and y = 80. The x is held at 0.
  drag('pointermove', window, -500, 90);
  drag('pointerup', window, -500, 90);
  // Comes after the release and must change nothing; a drag still running would save 280 and 290
  // instead.
  drag('pointermove', window, 300, 300);
  await first.unmount();
  expect(localStorage.getItem('hv-pos:settings')).toBe('{"x":0,"y":80}');

  await render(dialog);
  expect(document.querySelector<HTMLElement>('.hv-window')?.style).toMatchObject({ left: '0px', top: '80px' });
  // A dialog 300 wide doesn't fit a window of 200, so x falls to 0. The y of 900 is cut to 352,
  // which is 48 less than the window's height.
  expect(clampPos(900, 900, 300, { innerWidth: 200, innerHeight: 400 } as Window)).toEqual({ x: 0, y: 352 });
});

test('a dangerous confirmation begins on the way out', async () => {
  const choose = vi.fn<(choice: string) => void>();
  await render(
    <ConfirmDialog
      open
      danger
      message="删除场景？"
      alwaysAllowLabel="总是允许"
      onConfirm={() => choose('confirm')}
      onCancel={() => choose('cancel')}
    />,
  );
  await expect.poll(focusedText).toBe('取消');
  await userEvent.keyboard('{Enter}');
  // Comparing the whole list of calls also proves that Enter answered once and didn't confirm.
  expect(choose.mock.calls).toEqual([['cancel']]);
  await expect.element(page.getByText('总是允许')).not.toBeInTheDocument();
});

test('a question that comes by itself is not answered by what the author is typing', async () => {
  const answer = vi.fn();
  await render(<ConfirmDialog open isUnasked danger message="允许？" onConfirm={answer} onCancel={answer} />);
  await expect.poll(() => document.activeElement?.getAttribute('role')).toBe('dialog');
  // Both the space and the Enter would press a focused button, so the focus has to be on the
  // dialog itself.
  await userEvent.keyboard('a b{Enter}');
  expect(answer).not.toHaveBeenCalled();
});
