/*
 * Drives the shortcut settings in a browser, from key presses to the rows on screen and the
 * bindings sent to the server. Each test first calls open(), which replaces fetch and renders the
 * dialog, and then finds the rows by their Chinese labels.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { AuthContext, type AuthUser, useAuth } from '#studio/auth/session/context.ts';
import { DialogProvider } from '#studio/components/dialog/dialogs.tsx';
import { ShortcutProvider } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { ShortcutSettingsDialog } from './ShortcutSettingsDialog.tsx';

afterEach(() => localStorage.clear());

function Settings({ onCancel }: { onCancel: () => void }) {
  return (
    <AuthContext value={{ ...useAuth(), user: { userId: 'admin', isAdmin: true } as AuthUser }}>
      <DialogProvider>
        <ShortcutProvider>
          <ShortcutSettingsDialog open onCancel={onCancel} />
        </ShortcutProvider>
      </DialogProvider>
    </AuthContext>
  );
}

/**
 * The fake server answers each request with empty bindings and notes those of a request with a
 * body under its path. The returned saved object fills up later, as requests arrive, so tests have
 * to poll it.
 */
async function open() {
  const saved: Record<string, unknown> = {};
  vi.stubGlobal('fetch', async (path: string, { body }: RequestInit = {}) => {
    if (body) saved[path] = (JSON.parse(body as string) as { bindings: object }).bindings;
    return Response.json({ success: true, bindings: {} });
  });
  const onCancel = vi.fn<() => void>();
  await render(<Settings onCancel={onCancel} />);
  return { saved, onCancel };
}

/**
 * Exact, since a name would otherwise also match as part of a longer label.
 */
const row = (name: string) => page.getByRole('group', { name, exact: true });
const press = (label: string, name: string) => row(label).getByRole('button', { name }).first().click();
const capsOf = (name: string) => [...row(name).element().querySelectorAll('kbd')].map((cap) => cap.textContent);

test('a recorded chord is taken from its owner, and a clash after a reset is named on both sides', async () => {
  await open();
  await press('适应视图', '追加键位');
  await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}');
  // The status in the row names the action that has lost the chord.
  await expect.element(row('适应视图').getByRole('status')).toHaveTextContent('向上微调节点（细调）');
  expect(capsOf('适应视图')).toHaveLength(2);
  await expect.element(row('向上微调节点（细调）')).toHaveTextContent('未绑定');

  // The reset gives this action its chord back without taking it from the other one, so both hold
  // it now.
  await press('向上微调节点（细调）', '恢复默认');
  await expect.element(row('适应视图').getByTitle('与「向上微调节点（细调）」冲突')).toBeVisible();
  await expect.element(row('向上微调节点（细调）').getByTitle('与「适应视图」冲突')).toBeVisible();
});

test('a chord that an action of another scope has too is named, with the action that gets the key', async () => {
  await open();
  await press('查找节点', '修改');
  await userEvent.keyboard('{F1}');
  await expect.element(row('查找节点').getByRole('status')).toHaveTextContent('只执行「快捷键帮助」');
});

test('Escape and typing in the search end the wait without a change; site mode writes the site', async () => {
  const { saved, onCancel } = await open();
  await press('撤销', '修改');
  // Shift alone does not end the wait. Escape does, and must not reach the dialog, which would
  // close.
  await userEvent.keyboard('{Shift}{Escape}');
  await press('撤销', '修改');
  await page.getByRole('textbox').click();
  // The label is Chinese, so these letters find the row by its id, canvas.undo, in spite of their
  // case.
  await userEvent.keyboard('UNDO');
  await expect.poll(() => page.getByRole('group').elements()).toHaveLength(1);
  expect(onCancel).not.toHaveBeenCalled();

  await page.getByRole('checkbox').click();
  await press('撤销', '修改');
  await userEvent.keyboard('{F2}');
  // The whole object is compared, so a save under another path by the cancelled captures would
  // fail here.
  await expect.poll(() => saved).toEqual({ '/api/site-shortcuts': { 'canvas.undo': ['F2'] } });
});
