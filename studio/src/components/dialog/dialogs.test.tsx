/*
 * Opens dialogs through the provider's stack, as the studio's own code does, and checks how they
 * close, where their focus begins and what asking twice for the same id does. A component inside
 * the provider calls `push`, and `DialogHost` beside it draws the result. The last test stands
 * apart and covers only the search in the settings.
 */
import { useEffect } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { findSections, type SettingsSection } from '../settings-frame/SettingsLayout.tsx';
import { ConfirmDialog } from './ConfirmDialog.tsx';
import { DetachedWindowPortal } from '../detached-window/DetachedWindowPortal.tsx';
import { closeAllDetachedWindows, getDetachedWindows } from '../detached-window/windows.ts';
import { DialogHost, DialogProvider, useDialog } from './dialogs.tsx';
import { useDialogLayer } from './layers.ts';

test('a dialog closes by its own buttons, once its opener has heard', async () => {
  const onConfirm = vi.fn<() => void>();
  function Openers() {
    const { push } = useDialog();
    const open = () => {
      push(ConfirmDialog, { message: '保存？', onConfirm }, { id: 'save' });
      // The id is already open, so this adds no dialog and its message is dropped. The stack holds
      // two dialogs, not three.
      push(ConfirmDialog, { message: '再次保存？' }, { id: 'save' });
      push(ConfirmDialog, { message: '删除？' });
    };
    return <button onClick={open}>open</button>;
  }
  const screen = await render(
    <DialogProvider>
      <Openers />
      <DialogHost />
    </DialogProvider>,
  );
  await screen.getByRole('button', { name: 'open' }).click();
  await expect.element(page.getByText('删除？')).toBeVisible();
  await page.getByRole('button', { name: '取消' }).last().click();
  await expect.element(page.getByText('删除？')).not.toBeInTheDocument();
  // Finds exactly one button only because the second `save` opened nothing and the other dialog is
  // gone.
  await page.getByRole('button', { name: '确认' }).click();
  await expect.element(page.getByText('保存？')).not.toBeInTheDocument();
  expect(onConfirm).toHaveBeenCalledOnce();
});

test('a dialog begins on its button if a click or key has opened it, and else typing answers nothing', async () => {
  const answer = vi.fn<() => void>();
  // A message arrives as a task of its own, outside any click or key press, and so stands for a
  // dialog that comes by itself.
  const { port1, port2 } = new MessageChannel();
  function Openers() {
    const { push } = useDialog();
    // The button calls this from a resolved promise, which still runs while the click is being
    // handled, so the dialog counts as asked for.
    const ask = () => void push(ConfirmDialog, { message: '保存？', onConfirm: answer, onCancel: answer });
    // Runs after each render, so the port calls the latest `ask`. Setting `onmessage` also starts
    // the port.
    useEffect(() => void (port2.onmessage = ask));
    return (
      <>
        <button onClick={() => void Promise.resolve().then(ask)}>关闭</button>
        <textarea />
      </>
    );
  }
  const screen = await render(
    <DialogProvider>
      <Openers />
      <DialogHost />
    </DialogProvider>,
  );
  await screen.getByRole('button', { name: '关闭' }).click();
  await expect.element(page.getByRole('button', { name: '确认' })).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  expect(answer).toHaveBeenCalledOnce();

  await screen.getByRole('textbox').click();
  await userEvent.keyboard('go');
  port1.postMessage('');
  await expect.element(page.getByRole('dialog')).toHaveFocus();
  await userEvent.keyboard(' home{Enter}');
  // Still the one answer from before: the space and the Enter went to the dialog itself and
  // pressed no button.
  expect(answer).toHaveBeenCalledOnce();
});

/**
 * Draws nothing, but takes a place in the stack from inside the separate window. That hook is what
 * brings the window forward.
 */
function Layer() {
  useDialogLayer();
  return null;
}

test('asked for again, a dialog in a window of its own comes to the front', async () => {
  const Settings = ({ onCancel }: { onCancel: () => void }) => (
    <DetachedWindowPortal windowId="settings" title="设置" detached onRequestClose={onCancel}>
      <Layer />
    </DetachedWindowPortal>
  );
  function Opener() {
    const { push } = useDialog();
    return <button onClick={() => push(Settings, {}, { id: 'settings' })}>设置</button>;
  }
  const screen = await render(
    <DialogProvider>
      <Opener />
      <DialogHost />
    </DialogProvider>,
  );
  const open = () => screen.getByRole('button', { name: '设置' }).click();
  await open();
  const [win] = getDetachedWindows();
  // Watched only from here on, so a focus call during the first opening doesn't count.
  const focus = vi.spyOn(win!, 'focus');
  // Raises the dialog's `askedAgain` from 0 to 1, which makes its layer focus its own window in an
  // effect, hence the wait below.
  await open();
  await vi.waitFor(() => expect(focus).toHaveBeenCalledOnce());
  expect(getDetachedWindows()).toEqual([win]);
  // The window is separate from the page and would otherwise stay open after the test.
  closeAllDetachedWindows();
});

test('settings are found by their label or a further word', () => {
  const section = (id: string, label: string, keywords?: string[]): SettingsSection => ({
    id,
    label,
    icon: () => null,
    keywords,
  });
  const sections = [section('performance', '性能', ['GPU']), section('mcp', 'MCP 连接')];
  const found = (query: string) => findSections(sections, query).map(({ id }) => id);
  // Spaces around the query and upper or lower case don't matter, a blank query keeps all sections
  // in their order, and a word found nowhere gives an empty list.
  expect([found(' gpu '), found('mcp'), found('  '), found('字体')]).toEqual([
    ['performance'],
    ['mcp'],
    ['performance', 'mcp'],
    [],
  ]);
});
