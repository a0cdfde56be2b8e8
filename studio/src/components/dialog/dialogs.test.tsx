import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { findSections, type SettingsSection } from '../settings-frame/SettingsLayout.tsx';
import { ConfirmDialog } from './ConfirmDialog.tsx';
import { DialogHost, DialogProvider, useDialog } from './dialogs.tsx';

test('a dialog closes by its own buttons, once its opener has heard', async () => {
  const onConfirm = vi.fn<() => void>();
  function Openers() {
    const { push } = useDialog();
    const open = () => {
      push(ConfirmDialog, { message: '保存？', onConfirm }, { id: 'save' });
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
  await page.getByRole('button', { name: '确认' }).click();
  await expect.element(page.getByText('保存？')).not.toBeInTheDocument();
  expect(onConfirm).toHaveBeenCalledOnce();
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
  expect([found(' gpu '), found('mcp'), found('  '), found('字体')]).toEqual([
    ['performance'],
    ['mcp'],
    ['performance', 'mcp'],
    [],
  ]);
});
