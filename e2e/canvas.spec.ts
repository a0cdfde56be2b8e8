/*
 * Builds a small branching story on the canvas with mouse and keyboard, and compares it with what
 * the studio has written to the disk. The test is one long chain: later stretches start from the
 * cards, lines and places that earlier ones have left, so a step cannot be moved or dropped alone.
 * Counts on the page tell when a change has arrived. The saved connections are turned into pairs
 * of card names, so the expected story needs no ids.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PloqChapter } from '#schema';
import { centreOf, drag, dropFiles, foldAgentPanel, makeClips } from './hand.ts';
import { expect, type StudioApp, test } from './studio-app.ts';

/** The story as it lies in the work's folder: who leads where, by the names on the cards. */
function readStory({ folder }: StudioApp): string[] {
  const project = join(folder, 'documents/Vantoro Projects/未命名作品');
  const { chapters } = JSON.parse(readFileSync(join(project, 'main.json'), 'utf8')) as { chapters: { path: string }[] };
  const chapter = JSON.parse(readFileSync(join(project, chapters[0]!.path), 'utf8')) as PloqChapter;
  // Scenes and interactions are stored apart, but a connection may join either kind. An id found
  // in neither list shows up as "undefined" in the result.
  const nodes = [...chapter.scenes, ...chapter.interactions];
  const nameOf = (nodeId: string) => nodes.find(({ id }) => id === nodeId)?.label;
  return chapter.connections.map(({ source, target }) => `${nameOf(source)} → ${nameOf(target)}`);
}

test('a story of three videos and a choice is built, changed, undone and found again', async ({ page, studio }) => {
  test.slow();
  await page.getByRole('button', { name: '开始创作' }).click();
  const cards = page.locator('.react-flow__node');
  const lines = page.locator('.react-flow__edge');
  const card = (name: string) => cards.filter({ hasText: name });
  const exitOf = (name: string, index = 0) => centreOf(card(name).locator('.react-flow__handle.source').nth(index));
  const choose = (name: string) => page.getByRole('menuitem', { name }).click();
  // The click needs exactly one match, so it also proves that a new work starts with a single
  // card.
  await cards.click();
  await page.keyboard.press('Delete');
  await page.getByRole('button', { name: '新建场景' }).click();
  await expect(cards.locator('.react-flow__handle.source')).toBeInViewport();
  await foldAgentPanel(page);

  await dropFiles(page, makeClips(studio.folder), 800, 720);
  await expect(cards).toHaveCount(4);
  // The three dropped films count as one step: a single undo takes 4 cards back to 1.
  await page.keyboard.press('Control+z');
  await expect(cards).toHaveCount(1);
  await page.keyboard.press('Control+Shift+z');
  await expect(cards).toHaveCount(4);
  await expect(card('海边')).toContainText('3s');

  // Letting go over an empty place opens a menu, and the choice there makes the fifth card and its
  // line.
  await drag(page, await exitOf('雨夜'), [1250, 250]);
  await choose('新建并自动连合交互');
  await expect(cards).toHaveCount(5);
  await page.getByRole('button', { name: '适应视图' }).click();
  await card('新交互分流').getByRole('button', { name: '添加分支' }).dblclick();
  await expect(card('新交互分流')).toContainText('分支 3');
  await drag(page, await exitOf('新交互分流', 0), await centreOf(card('车站')));
  await drag(page, await exitOf('新交互分流', 1), await centreOf(card('海边')));
  await expect(lines).toHaveCount(3);
  const story = ['雨夜 → 新交互分流 1.1', '新交互分流 1.1 → 车站', '新交互分流 1.1 → 海边'];
  await expect.poll(() => readStory(studio)).toEqual(story);

  const placeOf = (name: string) => card(name).evaluate(({ style }) => style.transform);
  const firstPlace = await placeOf('海边');
  const [x, y] = await centreOf(card('海边'));
  const exit = await exitOf('海边');
  // A key pressed while the mouse button is down must call the drag off. Afterwards the card
  // stands where it was, the 3 lines remain and no menu is open, so Control+z has not undone an
  // earlier step either.
  for (const [key, from] of [
    ['Escape', { x, y }],
    ['Control+z', { x, y }],
    ['Escape', { x: exit[0], y: exit[1] }],
  ] as const) {
    await page.mouse.move(from.x, from.y);
    await page.mouse.down();
    // Several moves on the way let the drag begin before the key is pressed.
    await page.mouse.move(1300, 700, { steps: 4 });
    await page.keyboard.press(key);
    await page.mouse.up();
  }
  expect(await placeOf('海边')).toBe(firstPlace);
  await expect(lines).toHaveCount(3);
  await expect(page.getByRole('menuitem')).toHaveCount(0);
  await drag(page, [x, y], [x + 60, y + 40]);
  await expect.poll(() => placeOf('海边')).not.toBe(firstPlace);
  await page.keyboard.press('ArrowRight');
  // One undo must lead back to the place before both the drag and the arrow key.
  await page.keyboard.press('Control+z');
  await expect.poll(() => placeOf('海边')).toBe(firstPlace);

  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  await page.getByRole('button', { name: '作品与资产' }).click();
  // The focus goes to a button outside the canvas, and the paste must work from there.
  await page.locator('.chapter-list button').click();
  await page.keyboard.press('Control+v');
  await expect(cards).toHaveCount(10);
  await expect(lines).toHaveCount(6);
  // The pasted cards are the selected ones, so Delete takes 10 back to 5 and leaves the first
  // five. Of the two undos below, the first reverses the deletion and the second the paste.
  await page.keyboard.press('Delete');
  await expect(cards).toHaveCount(5);
  await expect(lines).toHaveCount(3);
  await page.keyboard.press('Control+z');
  await expect(cards).toHaveCount(10);
  await expect(lines).toHaveCount(6);
  await page.keyboard.press('Control+z');
  await expect(cards).toHaveCount(5);

  await page.keyboard.press('Control+a');
  const [cardX, cardY] = await centreOf(card('海边'));
  await drag(page, [cardX, cardY], [cardX + 30, cardY + 60]);
  // A drag is stored in whole pixels, and the key moves the nodes from there.
  const heights = () =>
    cards.evaluateAll((nodes) => nodes.map(({ style }) => Math.round(new DOMMatrix(style.transform).f)));
  const dragged = await heights();
  await page.keyboard.press('ArrowUp');
  // The key moves the whole selection by 10 pixels, and upward means smaller: a card at 240 ends
  // at 230.
  await expect.poll(heights).toEqual(dragged.map((height) => height - 10));

  await page.keyboard.press('Control+f');
  await page.keyboard.type('车站');
  await expect(page.getByRole('search')).toContainText('1/1');
  await expect(card('车站')).toHaveClass(/selected/);
  await page.keyboard.press('Escape');

  await card('车站').click({ button: 'right' });
  await choose('设置节点分组');
  await page.getByPlaceholder('输入分组名称').fill('结局');
  await page.keyboard.press('Enter');
  await expect(card('车站')).toContainText('结局');

  // Sorted, because the cards may stand in another order in the page after the work is opened
  // again.
  const places = () => cards.evaluateAll((nodes) => nodes.map(({ style }) => style.transform).sort());
  const before = await places();
  await page.keyboard.press('Control+w');
  await page.getByRole('article').getByRole('button', { name: '未命名作品' }).first().click();
  // Reading the places does not wait for cards to appear, so their number is checked first.
  await expect(cards).toHaveCount(5);
  expect(await places()).toEqual(before);
  expect(readStory(studio)).toEqual(story);
});
