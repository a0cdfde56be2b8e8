/*
 * Checks the title editor, the command palette and the whole top bar in a real browser page, with
 * spies in place of the callbacks that the shell passes in. The editor and the palette are
 * rendered alone with their own props. The import and menu tests go through `openBar`, which
 * relies on the built-in commands and menus that are registered once before the first test.
 * Dialogs opened from outside React reach the page through a push function lent during render, so
 * the registries and that function are taken back at the end.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot } from '#schema';
import { AuthContext, type AuthState } from '#studio/auth/session/context.ts';
import { DialogHost, DialogProvider, useDialog } from '#studio/components/dialog/dialogs.tsx';
import { CommandPalette } from '#studio/layout/frame/top-bar/CommandPalette.tsx';
import { ProjectTitleEditor } from '#studio/layout/frame/top-bar/ProjectTitleEditor.tsx';
import { TopBar, type TopBarProps } from '#studio/layout/frame/top-bar/TopBar.tsx';
import { setDialogPush } from '#studio/registries/dialogs.ts';
import { commandRegistry, menuRegistry } from '#studio/registries/registries.ts';
import { browserWorks } from '#studio/state/document/usePloqProject.ts';
import { ShortcutProvider } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { registerBuiltinMenuCommands } from './builtin-commands/topBar.ts';
import { registerBuiltinMenus } from './builtinMenus.ts';

beforeAll(() => {
  registerBuiltinMenuCommands(commandRegistry);
  registerBuiltinMenus(menuRegistry);
});
afterAll(() => {
  for (const registry of [commandRegistry, menuRegistry])
    registry.getAll().forEach(({ id }) => registry.unregister(id));
  setDialogPush(null);
});

/**
 * Browsers report keyCode 229 for a key that an input method is handling. `isComposing` stays
 * false here, so the code under test has to go by the key code. The event must bubble, since React
 * listens at its root.
 */
const composedEnter = (target: Element) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', keyCode: 229, bubbles: true, cancelable: true }));

// The spy never changes `value`, so after the first commit the button shows the untitled name
// again and each `open` can look for it.
test('a title is renamed by Enter, not while composing, and never put back over a newer one', async () => {
  const onCommit = vi.fn<(title: string) => void>();
  const screen = await render(<ProjectTitleEditor value="" onCommit={onCommit} />);
  const open = async (name: string) => {
    await page.getByRole('button', { name }).click();
    return page.getByRole('textbox', { name: '重命名作品' });
  };

  let field = await open('未命名作品');
  await userEvent.keyboard('雨夜');
  composedEnter(field.element());
  // The Enter that ends a composition must leave the field open with its text.
  await expect.element(field).toHaveValue('雨夜');
  await userEvent.keyboard('{Enter}');
  await expect.element(field).not.toBeInTheDocument();

  field = await open('未命名作品');
  await userEvent.keyboard('雪{Escape}');
  await expect.element(field).not.toBeInTheDocument();

  // Opened on an empty title, which then changes to 归途 underneath. Enter without typing must not
  // commit the old text, so 雨夜 stays the only call.
  field = await open('未命名作品');
  await screen.rerender(<ProjectTitleEditor value="归途" onCommit={onCommit} />);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: '归途' })).toBeVisible();
  expect(onCommit.mock.calls).toEqual([['雨夜']]);
});

// Both callbacks write to one list, so the order of closing and picking can be compared.
test('the palette finds commands by name or group, and has closed when one runs', async () => {
  const steps: string[] = [];
  await render(
    <CommandPalette
      open
      items={[
        { id: 'h1', header: true, label: '作品' },
        { id: 'import', label: '导入', disabled: true },
        { id: 'open', label: '打开' },
        { id: 's', separator: true },
        { id: 'h2', header: true, label: '视图' },
        { id: 'console', label: 'Console', hint: 'Ctrl+`' },
        { id: 'settings', label: '设置' },
      ]}
      onPick={(id) => steps.push(id)}
      onClose={() => steps.push('closed')}
    />,
  );
  const field = page.getByRole('combobox');
  const options = () =>
    page
      .getByRole('option')
      .elements()
      .map((option) => option.firstChild?.textContent);
  await expect.element(field).toHaveFocus();
  // Headers, separators and disabled items are no options.
  expect(options()).toEqual(['打开', 'Console', '设置']);

  // With no match, the arrow and Enter have nothing to act on. The empty `steps` further down
  // proves that nothing ran.
  await userEvent.keyboard('nothing{ArrowDown}{Enter}');
  await expect.poll(options).toEqual([]);
  // 视图 is only a header's label, so it brings up both items of its group. The spaces around it
  // don't count.
  await userEvent.fill(field, ' 视图 ');
  await expect.poll(options).toEqual(['Console', '设置']);
  // The selection stops at the ends. From Console, up stays at 0 and three downs give 1, 1, 1,
  // which is 设置. If it wrapped, it would go 1, 0, 1, 0 and end on Console.
  await userEvent.keyboard('{ArrowUp}{ArrowDown}{ArrowDown}{ArrowDown}{Tab}');
  await expect.element(page.getByRole('option', { name: '设置' })).toHaveAttribute('aria-selected', 'true');
  composedEnter(field.element());
  expect(steps).toEqual([]);
  // Goes to whatever has the focus, so Tab must not have taken it out of the palette.
  await userEvent.keyboard('{Enter}');
  expect(steps).toEqual(['closed', 'settings']);
});

/**
 * `useDialog` works only inside the provider, so this component hands its `push` to code that
 * isn't a component. It does so while rendering, ahead of the `TopBar` beside it.
 */
function LentDialogs() {
  setDialogPush(useDialog().push);
  return null;
}

const nothing = () => undefined;

/**
 * `props` is spread last and so replaces any default. The cast hides that members missing from
 * `account` are undefined, so a test must pass those its path calls.
 */
const openBar = (props: Partial<TopBarProps>, account: Partial<AuthState> = {}) =>
  render(
    <AuthContext value={account as AuthState}>
      <DialogProvider>
        <ShortcutProvider>
          <LentDialogs />
          <TopBar
            {...{
              projectName: '雨夜',
              snapshot: null,
              projectRoot: null,
              currentChapterUnitId: null,
              currentChapterLabel: '',
            }}
            {...{ hasProject: true, hasResult: true, loading: false, onToggleConsole: nothing, onPickPloq: nothing }}
            {...{
              onCloseProject: nothing,
              onOpenProjectFolder: nothing,
              onNewWindow: nothing,
              onDownloadPloq: nothing,
            }}
            {...{
              onExportBuildDist: nothing,
              onPackageAndroid: nothing,
              onClearProject: nothing,
              onOpenStoredWork: nothing,
            }}
            onRestoreRecycleBinEntry={() => false}
            {...props}
          />
          <DialogHost />
        </ShortcutProvider>
      </DialogProvider>
    </AuthContext>,
  );

test('an import asks before it takes the place of the open work, and can be repeated', async () => {
  const onPickPloq = vi.fn<(file: File) => void>();
  // Refuses the first call and accepts the later ones.
  const requireLogin = vi.fn<() => boolean>(() => true).mockReturnValueOnce(false);
  await openBar({ onPickPloq }, { requireLogin });
  const input = document.querySelector<HTMLInputElement>('.top-bar input[type=file]')!;
  // A real click would open the system's file chooser, which the test couldn't close.
  const asked = vi.spyOn(input, 'click').mockImplementation(nothing);

  const wish = () => userEvent.keyboard('{Control>}k{/Control}').then(() => userEvent.keyboard('导入{Enter}'));
  // Nobody is signed in.
  await wish();
  expect(requireLogin).toHaveBeenCalledOnce();
  for (const answer of ['取消', '继续选择文件']) {
    // Puts the focus outside the dialog, so that the check on 取消 shows the dialog has taken it.
    page.getByRole('button', { name: '导出' }).element().focus();
    await wish();
    await expect.element(page.getByRole('button', { name: '取消' })).toHaveFocus();
    await page.getByRole('button', { name: answer }).click();
  }
  // Three wishes lead to one click: the refused login and 取消 must not reach the file input.
  await expect.poll(() => asked.mock.calls.length).toBe(1);

  const bundle = new File(['x'], 'rain.ploq');
  // Choosing the same file again must count as a new import.
  for (let time = 0; time < 2; time++) await userEvent.upload(input, bundle);
  expect(onPickPloq.mock.calls.map(([file]) => file.name)).toEqual(['rain.ploq', 'rain.ploq']);
});

test('in a browser the menu leads to the other works, and the open one can be exported as a bundle alone', async () => {
  const onDownloadPloq = vi.fn<() => void>();
  const onOpenStoredWork = vi.fn<(bundleId: string) => void>();
  const snapshot = createMinimalPloqSnapshot({ bundleId: 'rain', title: '雨夜' });
  browserWorks.state.set((state) => ({ ...state, recentProjects: [{ bundleId: 'rain', snapshot, importedAt: 0 }] }));
  await openBar({ onDownloadPloq, onOpenStoredWork });
  await page.getByRole('button', { name: '菜单' }).click();
  await page.getByRole('menuitemradio', { name: '雨夜' }).click();
  expect(onOpenStoredWork).toHaveBeenCalledExactlyOnceWith('rain');
  await page.getByRole('button', { name: '导出' }).click();
  // Works in the list have the role `menuitemradio`, so they aren't counted here. Without a
  // project folder, one export is left.
  await expect.poll(() => page.getByRole('menuitem').elements().length).toBe(1);
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(onDownloadPloq).toHaveBeenCalledOnce();
});
