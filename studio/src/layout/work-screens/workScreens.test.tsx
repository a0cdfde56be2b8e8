/*
 * Runs the pane in a real browser against an open document. The first test covers typing texts,
 * the second the batch dialog, including a choice that became outdated while the dialog was open.
 * Both start from the same work and check the stored document as well as what is on screen.
 */
import { StrictMode } from 'react';
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { Notices } from '#studio/components/notice.tsx';
import { openDocument } from '#studio/state/document/openWork.ts';
import { focusWorkScreen } from '#studio/state/view/workScreens.ts';
import { endingPresentationOf } from './endingScreens.ts';
import { WorkScreensPane } from './WorkScreensPane.tsx';

// The open document is shared by the tests, so it has to be closed after each.
afterEach(() => openDocument.close());

async function showBadEndings() {
  // An empty object is enough to count as a stage of its own.
  const own = { endingStage: { failure: {} } };
  const scenes = [
    buildScene('start', { isEntry: true }),
    buildScene('storm', own),
    buildScene('wreck', own),
    buildScene('fog'),
  ];
  openDocument.open(ingestPloqEntries(buildWork({ chapters: [buildChapter({ scenes })] })), null);
  // Asked for before the pane is rendered, so this covers the request picked up on mount. The
  // later call for 'good' reaches a mounted pane.
  focusWorkScreen('bad');
  await render(
    <StrictMode>
      <WorkScreensPane />
      <Notices />
    </StrictMode>,
  );
}

const button = (name: string) => page.getByRole('button', { name });

test('texts typed one after the other are all kept, and show in the preview', async () => {
  await showBadEndings();
  await page.getByRole('textbox', { name: '标题' }).fill('灯灭了');
  await page.getByRole('textbox', { name: '查看章节' }).fill('看看');
  // Reads the document afresh at each poll, since typed texts are stored after a delay.
  const texts = () => endingPresentationOf(openDocument.current!.main, 'failure');
  await expect.poll(texts).toMatchObject({ headline: '灯灭了', buttons: ['', '看看'] });
  await expect.element(page.getByText('灯灭了')).toBeInTheDocument();
  await page.getByRole('textbox', { name: '查看章节' }).fill('');
  await expect.poll(() => texts().buttons).toEqual([]);

  focusWorkScreen('good');
  await expect.element(page.getByText('好结局场景 · 0')).toBeVisible();
});

test('chosen scenes follow the default again; a choice that no longer holds is refused aloud', async () => {
  await showBadEndings();
  await button('批量应用…').click();
  await page.getByRole('checkbox', { name: 'wreck' }).click();
  // The leading space and capitals check that the search ignores both. It matches "storm" alone,
  // so the next button replaces the tick on "wreck", which therefore keeps its stage.
  await page.getByRole('textbox', { name: '搜索场景或章节' }).fill(' STORM');
  await button('只选独立').click();
  await button('应用并跟随默认').click();
  expect(openDocument.current!.chapters[0]!.scenes.filter(({ endingStage }) => endingStage?.failure)).toMatchObject([
    { id: 'wreck' },
  ]);

  await button('批量应用…').click();
  await button('全选筛选结果').click();
  // Removes the last scene, "fog", behind the dialog's back. Its id stays among the ticks, so
  // applying must fail as a whole and leave the dialog open with the same count.
  openDocument.work.edit((work) => ({
    ...work,
    chapters: work.chapters.map((chapter) => ({ ...chapter, scenes: chapter.scenes.slice(0, 3) })),
  }));
  await button('应用并跟随默认').click();
  await expect.element(page.getByText('存在未找到的终局场景')).toBeVisible();
  await expect.element(page.getByText('已选 3 个场景')).toBeVisible();
});
