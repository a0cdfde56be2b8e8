/*
 * Checks the viewport tabs, the console panel and the status bar by rendering them in a real
 * browser page and using them as a reader would. Elements are found by their Chinese labels, so a
 * change of wording breaks the tests as surely as a change of behavior. The log buffer and its
 * limit live outside the components, which is why they are reset after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { AuthContext, type AuthUser, useAuth } from '#studio/auth/session/context.ts';
import { clearLogs, DEFAULT_MAX_LOGS, pushLog, setMaxLogs } from '#studio/diagnostics/consoleLog.ts';
import type { ViewportTab } from '#studio/state/view/viewState.ts';
import { ConsolePanel } from './ConsolePanel.tsx';
import { StatusBar } from './StatusBar.tsx';
import { ViewportTabs } from './ViewportTabs.tsx';

const nothing = () => undefined;

// The console test leaves the limit at 5000, which would otherwise carry over into the next test.
afterEach(() => {
  clearLogs();
  setMaxLogs(DEFAULT_MAX_LOGS);
});

test('the canvas stays as it is behind other tabs; tabs come with what they show', async () => {
  const onTabChange = vi.fn<(tab: ViewportTab) => void>();
  const onForceTabConsumed = vi.fn<() => void>();
  // Only forceTab varies, so the rerender below changes that one prop and nothing else.
  const view = (forceTab: ViewportTab | null) => (
    <ViewportTabs
      canvasNode={<input aria-label="画布" />}
      sandboxNode={<input aria-label="模拟器" />}
      {...{ starmapNode: null, previewNode: null, stageNode: null }}
      {...{ forceTab, onForceTabConsumed, onTabChange }}
      {...{ focusMode: false, onToggleFocus: nothing, consoleVisible: false, onToggleConsole: nothing }}
    />
  );
  const { rerender } = await render(view(null));
  const tab = (name: string) => page.getByRole('button', { name });
  await page.getByLabelText('画布').fill('雨夜');
  await tab('试玩').click();
  await page.getByLabelText('模拟器').fill('第二幕');
  // A second click on the same tab is reported too, hence the two 'play' calls in a row in the
  // list below.
  await tab('试玩').click();
  await tab('蓝图').click();
  await expect.element(page.getByLabelText('画布')).toHaveValue('雨夜');
  await tab('试玩').click();
  // The canvas kept its text, while the simulator's field comes back empty: its content is not
  // preserved behind other tabs.
  await expect.element(page.getByLabelText('模拟器')).toHaveValue('');

  await expect.element(tab('素材编辑')).not.toBeInTheDocument();
  await rerender(view('media-edit'));
  await expect.element(tab('素材编辑')).toHaveAttribute('aria-pressed', 'true');
  // The forced tab is reported like a clicked one, as the last call.
  expect(onTabChange.mock.calls.flat()).toEqual(['play', 'play', 'blueprint', 'play', 'media-edit']);
  expect(onForceTabConsumed).toHaveBeenCalledOnce();
});

test('the console follows its newest line until the reader looks back, and keeps as many lines as asked', async () => {
  await render(
    <div style={{ display: 'flex', flexDirection: 'column', height: 200 }}>
      <ConsolePanel transpileError={null} />
    </div>,
  );
  const stream = document.querySelector('.console-stream')!;
  // Pixels left below the visible part. The check allows less than 2 rather than exactly 0,
  // because scroll positions can be fractional.
  const distance = () => stream.scrollHeight - stream.scrollTop - stream.clientHeight;
  for (let line = 1; line <= 40; line++) pushLog('info', `第 ${line} 行`);
  await expect.element(page.getByText('第 40 行')).toBeVisible();
  expect(distance()).toBeLessThan(2);
  stream.scrollTop = 50;
  await new Promise(requestAnimationFrame);
  pushLog('warn', '第 41 行');
  await expect.element(page.getByText('41 / 100')).toBeVisible();
  expect(stream.scrollTop).toBe(50);

  const maximum = page.getByRole('spinbutton');
  // Values are pulled into the range 10 to 5000, and an empty field returns to the last limit.
  for (const [typed, shown] of [
    ['3', 10],
    ['99999', 5000],
    ['', 5000],
  ] as const) {
    await maximum.fill(typed);
    await userEvent.keyboard('{Enter}');
    await expect.element(maximum).toHaveValue(shown);
  }
  // The limit of 10 cut the 41 lines down to 10, and raising it afterwards does not bring the
  // others back.
  await expect.element(page.getByText('10 / 5000')).toBeVisible();
  await page.getByRole('button', { name: '清空' }).click();
  await expect.element(page.getByText('（暂无输出）')).toBeVisible();
});

/**
 * Has to be a component because useAuth is a hook. It replaces only the user in the surrounding
 * context, and the cast lets that user carry just two fields.
 */
function SignedIn({ credits, onSelectChapter }: { credits: number; onSelectChapter: (index: number) => void }) {
  return (
    <AuthContext value={{ ...useAuth(), user: { userId: 'u1', credits } as AuthUser }}>
      <StatusBar
        {...{ nodeCount: 3, edgeCount: 2, formattedTotalDuration: '', formattedMaxPathDuration: '', projectName: '雨' }}
        {...{ chapters: [{ title: '雨夜' }, {}], currentChapterLabel: '雨夜', onSelectChapter }}
      />
    </AuthContext>
  );
}

test('the status bar switches chapters and warns of few credits', async () => {
  const onSelectChapter = vi.fn<(index: number) => void>();
  const { rerender } = await render(<SignedIn credits={99.999} onSelectChapter={onSelectChapter} />);
  // 99.999 is shown rounded as 100.00 yet still warns, so the comparison must use the unrounded
  // number.
  await expect.element(page.getByText('100.00')).toHaveClass('text-warn');
  await rerender(<SignedIn credits={100} onSelectChapter={onSelectChapter} />);
  await expect.element(page.getByText('100.00')).not.toHaveClass('text-warn');
  await page.getByRole('button', { name: '雨夜' }).click();
  // The second chapter has no title, so its number stands in for the name. The callback gets the
  // zero-based index 1.
  await page.getByRole('menuitem', { name: '第 2 章：第 2 章' }).click();
  expect(onSelectChapter.mock.calls).toEqual([[1]]);
});
