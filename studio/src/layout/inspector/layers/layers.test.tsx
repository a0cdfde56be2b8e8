/*
 * Drives the add menu and the layer cards in a browser page, finding controls by their Chinese
 * labels. Each test opens a new interaction with its own test extensions, mounts one from the
 * menu, and checks the page, the settings stored in `openDocument`, or both. That document is
 * shared state, so it is closed after each test.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqRuntimeExtension } from '#schema';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { inspectNewInteraction } from '../node-pane/testInspector.tsx';

beforeAll(() => page.viewport(340, 900));
afterAll(() => page.viewport(414, 896));

afterEach(() => openDocument.close());

async function openNewInteraction(...extensions: PloqRuntimeExtension[]): Promise<void> {
  await inspectNewInteraction({ ...createMinimalPloqSnapshot(), runtimeExtensions: extensions });
}

const openMenu = () => page.getByRole('button', { name: '添加组件 +' }).click();
/**
 * Collects the settings of the bindings of all extensions, so an empty list means that no
 * extension has a binding left. It needs an open document.
 */
const configs = () => openDocument.current!.runtimeExtensions!.flatMap(({ bindings }) => bindings.map((b) => b.config));
/**
 * The name includes the slot's tag, which the titles of the cards for new and pending mounts do
 * not have.
 */
const cardOf = (name: string) => page.getByRole('button', { name: `${name} 交互游戏层` });

test('a game layer is found, set up and undone; what it cannot take is said in its card', async () => {
  const dice = createTestExtension('dice', ['roll'], {
    name: '骰子',
    configSchema: {
      place: { type: 'vec2', label: '位置', default: { x: 1, y: 2 } },
      tint: { type: 'color', label: '颜色', default: '#ff8800' },
    },
  });
  // Together with `dice` these make six extensions, the number from which the menu has a search
  // field by default.
  const others = ['a', 'b', 'c', 'd', 'e'].map((id) => createTestExtension(id, ['view']));
  await openNewInteraction(...others, dice);
  const { chapters } = openDocument.current!;
  await openMenu();
  await page.getByRole('textbox', { name: '搜索扩展' }).fill('骰');
  await userEvent.keyboard('{Enter}');
  await expect.element(cardOf('骰子')).toBeVisible();
  // Compares the object itself: mounting a layer adds a binding to the extension and must leave
  // the chapters untouched.
  expect(openDocument.current!.chapters).toBe(chapters);

  await page.getByRole('spinbutton', { name: '位置 Y' }).fill('7');
  await userEvent.tab();
  // Only Y was typed, yet X is stored with its default, and so is the colour that nobody has
  // touched yet.
  expect(configs()).toEqual([{ place: { x: 1, y: 7 }, tint: '#ff8800' }]);

  const pickColor = async (color: string) => {
    await page.getByRole('group', { name: '颜色' }).getByRole('button').click();
    await page.getByPlaceholder('#000000 / rgba').fill(color);
    await page.getByRole('button', { name: '完成' }).click();
  };
  await pickColor('rgba(255, 0, 0, 0.5)');
  // The picker's `rgba()` has to arrive as hexadecimal digits, with 0.5 stored as `80`.
  expect(configs()).toMatchObject([{ tint: '#ff000080' }]);
  // A colour name is not converted on the way, so the change is refused and the card shows the
  // reason.
  await pickColor('tomato');
  await expect.element(page.getByRole('alert')).toHaveTextContent('必须是十六进制颜色');

  // The two settings are one step or two, by how quickly they followed each other.
  for (let step = 0; step < 3 && configs().length > 0; step++) editHistory.undo();
  // Undoing has to take the binding away together with its settings, and the chapters must equal
  // those from before the mount.
  expect([configs(), openDocument.current!.chapters]).toEqual([[], chapters]);
  await expect.element(cardOf('骰子')).not.toBeInTheDocument();
});

test('an extension with several views asks which one the node gets', async () => {
  await openNewInteraction(createTestExtension('cards', ['deal', 'bet'], { name: '翻牌' }));
  await openMenu();
  await page.getByRole('menuitem', { name: '翻牌' }).click();
  await page.getByRole('button', { name: '视图' }).click();
  // Picking the view mounts it; there is no further button to press.
  await page.getByRole('menuitemradio', { name: '交互游戏层 · bet' }).click();
  await expect.element(cardOf('翻牌')).toBeVisible();
  // The test extension was made without a settings schema, so its card shows the notice instead of
  // a form.
  await expect.element(page.getByText('该视图没有可配置项')).toBeVisible();
  // The choosing card has to go once the view is mounted.
  await expect.element(page.getByText('新挂载')).not.toBeInTheDocument();

  await page.getByRole('button', { name: '移除此组件' }).click();
  await expect.element(cardOf('翻牌')).not.toBeInTheDocument();
});

test('a table gets one row for each exit, and each row tells what its exit holds', async () => {
  const columns = [{ key: 'exit', label: '出口', type: 'option' } as const];
  const configSchema = { odds: { type: 'table', label: '赔率', columns } as const };
  await openNewInteraction(createTestExtension('dice', ['roll'], { name: '骰子', configSchema }));
  await openMenu();
  await page.getByRole('menuitem', { name: '骰子' }).click();
  await expect.element(page.getByText('还没有数据行')).toBeVisible();
  const generate = page.getByRole('button', { name: '按本节点出口生成行' });
  await generate.click();
  // One click creates the rows for the exits, after which the button must not offer to do so
  // again.
  await expect.element(generate).toBeDisabled();
  await expect.element(page.getByRole('group', { name: '赔率 1' }).getByTitle('分支 1 · 贴片 1')).toBeVisible();
});

test('while the assistant is at work, a setting that is changed twice has its last value', async () => {
  const configSchema = { isLoud: { type: 'boolean', label: '大声' } as const };
  await openNewInteraction(createTestExtension('dice', ['roll'], { name: '骰子', configSchema }));
  await openMenu();
  await page.getByRole('menuitem', { name: '骰子' }).click();
  const loud = page.getByRole('switch', { name: '大声' });
  await expect.element(loud).toBeVisible();
  openDocument.setAgentActive(true);
  try {
    // Goes back to the first value at the end, so an edit that was dropped or applied late would
    // show in one of the steps.
    for (const isLoud of [true, false, true]) {
      // Clicks the element directly and waits for a single frame, so each value must be in the
      // document by then.
      (loud.element() as HTMLElement).click();
      await new Promise(requestAnimationFrame);
      expect(configs()).toEqual([{ isLoud }]);
    }
  } finally {
    // Runs even if an expectation fails, so the flag does not outlast the test.
    openDocument.setAgentActive(false);
  }
});
