/*
 * Renders the card in a browser page and checks what clicks, pointer moves and keys do to it. The
 * first test covers clicks in the header, the second the help bubble inside a dialog, where both
 * the close delay and the order in which Escape closes things matter.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { DialogWindow } from '../dialog/DialogWindow.tsx';
import { UnityComponent } from './UnityComponent.tsx';

test('a header click toggles the card, but not on what stands in the header', async () => {
  const onRemove = vi.fn<() => void>();
  const screen = await render(
    <UnityComponent title="选项" onRemove={onRemove} headerActions={<button>重置</button>}>
      内容
    </UnityComponent>,
  );
  await screen.getByRole('button', { name: '重置' }).click();
  await screen.getByRole('button', { name: '移除此组件' }).click();
  expect(onRemove).toHaveBeenCalledOnce();
  await expect.element(screen.getByText('内容')).toBeVisible();
  await screen.getByRole('button', { name: '选项' }).click();
  // Collapsing takes the body out of the page instead of hiding it, hence the check for absence.
  await expect.element(screen.getByText('内容')).not.toBeInTheDocument();
});

test('help shows while pointed at or pinned, and Escape closes it before the dialog', async () => {
  const onClose = vi.fn<() => void>();
  await render(
    <DialogWindow title="检查器" width={400} onClose={onClose}>
      <UnityComponent title="选项" help={'第一段\n\n第二段'}>
        内容
      </UnityComponent>
    </DialogWindow>,
  );
  const button = page.getByRole('button', { name: '选项帮助' });
  await button.hover();
  await expect.element(page.getByText('第一段')).toBeVisible();
  // Reaching the bubble has to cancel the 150 ms close timer started on leaving the button. Moving
  // on to the card's content lets the timer run out.
  await page.getByText('第二段').hover();
  await page.getByText('内容').hover();
  await expect.element(page.getByText('第一段')).not.toBeInTheDocument();

  await button.click();
  await page.getByText('内容').hover();
  // 250 ms outlasts the close delay of 150 ms, so a bubble that was merely hovered would be gone
  // by now.
  await new Promise((resolve) => setTimeout(resolve, 250));
  await expect.element(page.getByText('第一段')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('第一段')).not.toBeInTheDocument();
  await expect.element(page.getByText('内容')).toBeVisible();
  expect(onClose).not.toHaveBeenCalled();
});
