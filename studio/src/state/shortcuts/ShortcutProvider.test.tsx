/*
 * Renders the provider in a browser and checks which key presses reach a handler, and how chords
 * travel between the page, local storage and the account. `Page` supplies the user and the
 * dialogs; `Actions` registers the handlers and copies the context into `shortcuts`, so that a
 * test can call it from outside React. The stubbed `fetch` plays the backend on top of `account`
 * and `puts`, which are set anew before each test.
 */
import { useEffect } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { userEvent } from 'vitest/browser';
import { AuthContext, type AuthUser, useAuth } from '#studio/auth/session/context.ts';
import { acquireDetachedWindow, closeAllDetachedWindows } from '#studio/components/detached-window/windows.ts';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { DialogProvider } from '#studio/components/dialog/dialogs.tsx';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { ToggleSwitch } from '#studio/components/inputs/ToggleSwitch.tsx';
import { WindowDocumentContext } from '#studio/components/windowDocument.ts';
import {
  type ShortcutContextValue,
  ShortcutProvider,
  useShortcut,
  useShortcutContext,
  useShortcutReadOnly,
} from './ShortcutProvider.tsx';

/**
 * Set by an effect of `Actions`, so it holds the value of the last committed render. Read it again
 * after a change instead of keeping a copy.
 */
let shortcuts: ShortcutContextValue;
/** What the account holds; null while the backend can't be reached. */
let account: object | null;
/**
 * The bindings of each PUT that got through, oldest first.
 */
const puts: unknown[] = [];

beforeEach(() => {
  puts.length = 0;
  account = {};
  // Without an account each request gets a 504. A PUT replaces the account and is recorded. A path
  // other than '/api/shortcuts' answers with empty bindings, so the site has no chords of its own
  // in these tests.
  vi.stubGlobal('fetch', async (path: string, { method, body }: RequestInit = {}) => {
    if (!account) return new Response('', { status: 504 });
    if (method === 'PUT') puts.push((account = (JSON.parse(body as string) as { bindings: object }).bindings));
    return Response.json({ success: true, bindings: path === '/api/shortcuts' ? account : {} });
  });
});
// The provider caches chords in local storage, where they would carry over into the next test.
afterEach(() => localStorage.clear());

function Actions({ run, isReadOnly = false }: { run: (id: string) => void; isReadOnly?: boolean }) {
  const state = useShortcutContext();
  useEffect(() => void (shortcuts = state), [state]);
  useShortcutReadOnly(isReadOnly);
  useShortcut('canvas.findNode', () => run('find'));
  useShortcut('canvas.undo', () => run('undo'));
  useShortcut('canvas.nudgeDown', () => run('nudge'));
  useShortcut('canvas.deselect', () => run('deselect'));
  useShortcut('canvas.copy', () => run('copy'));
  useShortcut('canvas.deleteSelected', () => run('delete'));
  useShortcut('canvas.duplicate', () => run('duplicate'));
  useShortcut('canvas.redo', () => run('redo'), { enabled: false });
  return (
    <>
      <input aria-label="名称" />
      <input aria-label="音量" type="range" />
      <ToggleSwitch label="起点" checked onChange={() => undefined} />
      <button>倒计时</button>
      <div data-shows-selected>
        <button>画布</button>
      </div>
    </>
  );
}

function Page({ userId, ...actions }: { userId?: string } & Parameters<typeof Actions>[0]) {
  // The provider reads just `userId` and `isAdmin`, so this partial user is enough. Without an id
  // the page has no signed-in user.
  const user = userId ? ({ userId } as AuthUser) : null;
  return (
    <AuthContext value={{ ...useAuth(), user }}>
      <DialogProvider>
        <ShortcutProvider>
          <Actions {...actions} />
        </ShortcutProvider>
      </DialogProvider>
    </AuthContext>
  );
}

test('keys reach their action, never behind a dialog, in a field or without a work', async () => {
  const run = vi.fn<(id: string) => void>();
  const { rerender, getByLabelText } = await render(<Page run={run} />);
  const press = (keys: string) => userEvent.keyboard(`{Control>}${keys}{/Control}`);
  // Y is also pressed: Primary+Y belongs to redo, whose handler is registered with `enabled:
  // false`, so three of the four keys leave a trace.
  await press('fzyc');
  expect(run.mock.calls.flat()).toEqual(['find', 'undo', 'copy']);

  run.mockClear();
  await rerender(<Page run={run} isReadOnly />);
  // Undo is marked `writesProject`, so read-only mode holds it back.
  await press('z');
  // Find isn't marked `allowInInput`, so it must stay silent while this field has the focus.
  await getByLabelText('名称').click();
  await press('f');
  await rerender(
    <>
      <Page run={run} />
      <ConfirmDialog open message="删除？" onConfirm={() => undefined} onCancel={() => undefined} />
    </>,
  );
  await press('f');
  expect(run).not.toHaveBeenCalled();
});

test('a slider keeps its arrows; after a click on a setting no key removes the node, nor selects the texts of the interface', async () => {
  const run = vi.fn<(id: string) => void>();
  const { getByLabelText, getByText } = await render(<Page run={run} />);
  await getByLabelText('音量').click();
  // With the focus on the slider, ArrowDown must not nudge, Delete must not remove and D must not
  // duplicate; only Z gets through, as undo. A has no handler here, but must not select the page's
  // texts either.
  await userEvent.keyboard('{ArrowDown}{Delete}{Control>}zad{/Control}');
  // Delete is pressed after each of three clicks, yet runs once: only the last button lies inside
  // `data-shows-selected`.
  for (const place of [getByLabelText('起点'), getByText('倒计时'), getByText('画布')]) {
    await place.click();
    await userEvent.keyboard('{Delete}');
  }
  expect(run.mock.calls.flat()).toEqual(['undo', 'delete']);
  expect(getSelection()!.toString()).toBe('');
});

test('a menu keeps its keys, and a pop-out window shares those of the studio', async () => {
  const run = vi.fn<(id: string) => void>();
  const screen = await render(
    <>
      <DropdownMenu trigger={<button>文件</button>} items={[{ id: 'open', label: '打开' }]} />
      <Page run={run} />
    </>,
  );
  await screen.getByRole('button', { name: '文件' }).click();
  // The keys must not be sent before the menu has moved the focus to its item, or they would go
  // elsewhere.
  await expect.poll(() => document.activeElement?.textContent).toBe('打开');
  // Both keys are also chords of actions with a handler here, nudgeDown and deselect, which must
  // not run while the menu is open.
  await userEvent.keyboard('{ArrowDown}{Escape}');
  await expect.poll(() => document.querySelector('.dropdown-menu')).toBeNull();
  expect(run).not.toHaveBeenCalled();

  const child = acquireDetachedWindow('chat', { width: 300, height: 300 })!;
  const press = () => {
    // Undo has the global scope and nudgeDown the canvas scope. From the pop-out only undo is
    // expected to run, although both keys are sent to the same place.
    for (const [code, ctrlKey] of [
      ['KeyZ', true],
      ['ArrowDown', false],
    ] as const)
      child.document.body.dispatchEvent(new KeyboardEvent('keydown', { code, key: code, ctrlKey, bubbles: true }));
  };
  press();
  expect(run.mock.calls).toEqual([['undo']]);
  closeAllDetachedWindows();
  // The same document gets the keys once more after the window was closed; the count stays at 1
  // because nothing listens there now.
  press();
  expect(run).toHaveBeenCalledTimes(1);
});

test('a dialog in a window of its own has the keys of that window alone', async () => {
  const run = vi.fn<(id: string) => void>();
  const child = acquireDetachedWindow('settings', { width: 300, height: 300 })!;
  onTestFinished(closeAllDetachedWindows);
  await render(
    <>
      <WindowDocumentContext value={child}>
        <ConfirmDialog open message="清空？" onConfirm={() => undefined} onCancel={() => undefined} />
      </WindowDocumentContext>
      <Page run={run} />
    </>,
  );
  // A constructed event has no `view` unless one is given, while a real key press names its
  // window. Each dispatch below therefore sets it.
  const press = { code: 'KeyZ', key: 'z', ctrlKey: true, bubbles: true };
  child.document.body.dispatchEvent(new KeyboardEvent('keydown', { ...press, view: child.window }));
  // The open dialog blocks the keys of its own window. The same press in the main window still
  // runs undo, which the next lines check.
  expect(run).not.toHaveBeenCalled();
  document.body.dispatchEvent(new KeyboardEvent('keydown', { ...press, view: window }));
  expect(run).toHaveBeenCalledWith('undo');
});

test('while a panel beside the canvas has the focus, its keys leave the nodes alone', async () => {
  const run = vi.fn<(id: string) => void>();
  const { getByText } = await render(
    <>
      <div data-own-keys tabIndex={-1}>
        <p>素材</p>
        <button data-canvas-keys>第一章</button>
      </div>
      <Page run={run} />
    </>,
  );
  // The first place lies directly in the panel with `data-own-keys`, where find runs but copy and
  // delete don't. The second has `data-canvas-keys`, which lets copy through as well, but still
  // not delete. Hence find, then find and copy.
  for (const place of ['素材', '第一章']) {
    await getByText(place).click();
    await userEvent.keyboard('{Control>}fc{/Control}{Delete}');
  }
  expect(run.mock.calls.flat()).toEqual(['find', 'find', 'copy']);
});

test('selected text is copied, not the nodes', async () => {
  const run = vi.fn<(id: string) => void>();
  const { container } = await render(
    <>
      <p>对白</p>
      <Page run={run} />
    </>,
  );
  // With text selected, Primary+C has to be left to the browser, although copy has a handler.
  getSelection()!.selectAllChildren(container.querySelector('p')!);
  await userEvent.keyboard('{Control>}c{/Control}');
  // Cleared before the check, so that a failing test leaves no selection behind for the others.
  getSelection()!.removeAllRanges();
  expect(run).not.toHaveBeenCalled();
});

test('chords follow the account, and changes that did not reach it are sent at the next start', async () => {
  const run = () => undefined;
  account = { 'canvas.undo': ['Primary+U'] };
  const first = await render(<Page userId="u1" run={run} />);
  await vi.waitFor(() => expect(shortcuts.bindings['canvas.undo']).toEqual(['Primary+U']));

  // The backend goes away before the rebind, so the PUT gets a 504 and the account keeps
  // Primary+U. The new chord then exists on this device alone.
  const kept = account;
  account = null;
  shortcuts.rebind('canvas.undo', ['Alt+Z']);
  await vi.waitFor(() => expect(shortcuts.syncError).toBe('暂时连不上服务器，请稍后再试。'));
  await first.unmount();

  // The account returns with its old chord. The next start must send Alt+Z instead of taking over
  // Primary+U, and must send it just once.
  account = kept;
  await render(<Page userId="u1" run={run} />);
  await vi.waitFor(() => expect(puts).toEqual([{ 'canvas.undo': ['Alt+Z'] }]));
  expect(shortcuts.bindings['canvas.undo']).toEqual(['Alt+Z']);
});

test('chords that were changed without an account are there at the next start, also those of another window', async () => {
  account = null;
  const first = await render(<Page run={() => undefined} />);
  // The key under which chords are cached while nobody is signed in.
  const key = 'brimvale_u_local_vts-creator-shortcuts';
  localStorage.setItem(key, JSON.stringify({ 'canvas.redo': ['Alt+R'] }));
  // Browsers fire `storage` in the other windows of an origin, not in the one that wrote. The test
  // therefore dispatches the event itself to act as another window.
  window.dispatchEvent(new StorageEvent('storage', { key }));
  await vi.waitFor(() => expect(shortcuts.bindings['canvas.redo']).toEqual(['Alt+R']));
  shortcuts.rebind('canvas.undo', ['Alt+Z']);
  await first.unmount();
  await render(<Page run={() => undefined} />);
  await vi.waitFor(() => expect(shortcuts.bindings['canvas.undo']).toEqual(['Alt+Z']));
  // The rebind of undo must build on the chord that came from the other window. Had it started
  // from older overrides, Alt+R would have been overwritten.
  expect(shortcuts.bindings['canvas.redo']).toEqual(['Alt+R']);
});
