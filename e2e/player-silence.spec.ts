/*
 * Plays exported works in a browser while the line to their server is slowed or falls silent, and
 * checks that viewers get on by themselves or are offered a way. A test builds a folder, serves it
 * and then steers its line as the page runs: bytesPerSecond throttles it, and the pattern in
 * silent picks the requests that go without an answer until it is set to undefined. The order
 * matters, as a pattern set before the page loads hits the start itself, one set later hits what
 * is still to come. The folder is ended in a finally block, so also after a failed expectation.
 */
import { copyFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { exportCase } from './player-case.ts';
import { ExportedFolder } from './player-export.ts';

test.use({ launchOptions: { executablePath: findTestBrowser() } });

test('a film whose connection has died goes on where it stood, once the line is back', async ({ page }) => {
  // The scene and its film last 60 seconds, so neither can run out while the line is dead.
  const rain = buildScene('rain', { isEntry: true, videoAssetId: 'rain.mp4', totalDuration: 60, handles: [] });
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes: [rain] })] },
    { 'rain.mp4': { colour: 'green', seconds: 60, tone: 300, size: '1280x720' } },
  );
  const time = () =>
    page.locator('.film-screen video:not(.is-waiting)').evaluate((film: HTMLVideoElement) => film.currentTime);
  // Little more than the film plays away.
  work.line.bytesPerSecond = 40_000;
  try {
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).click();
    await expect.poll(time).toBeGreaterThan(1);
    work.line.silent = /./;
    await expect(page.locator('.play-spinner')).toBeVisible();
    // Read after the spinner is up, when the film has run out of data. Taken earlier, the place
    // would still be moving and the bounds below would be too tight.
    const stood = await time();
    // By now it has been asked for once more, in vain.
    await page.waitForTimeout(7000);
    work.line.silent = undefined;
    await expect.poll(time).toBeGreaterThan(stood + 1);
    // Proves that it did not leap ahead. A film that stood at 3 has to pass 4 and must still be
    // below 13.
    expect(await time()).toBeLessThan(stood + 10);
  } finally {
    work.end();
  }
});

test('who waits for a script in vain can go back, or load the page anew and be where they were', async ({ page }) => {
  const work = exportCase('landscape');
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // The characters have no keys of their own, so insertText puts them into the focused field,
  // which the button before has to open. Enter then sends the answer.
  const search = async () => {
    await press('打字');
    await page.keyboard.insertText('我想四处找找');
    await page.keyboard.press('Enter');
  };
  try {
    work.line.silent = /bundle\.json|official-(detective|starchart).*js/;
    await page.goto(await work.serve());
    await expect(page.getByText('作品没有加载完整')).toBeVisible();
    // Lets bundle.json through, so that the retry can reach the start button, while the two
    // official scripts stay silent for the steps that follow.
    work.line.silent = /official-(detective|starchart).*js/;
    await press('重试');
    await press('开始');
    await press('探索进度');
    await press('关闭');
    // Any key brings the controls back.
    await page.keyboard.press('Shift');
    await press('探索进度');
    await press('返回');
    await search();
    await press('返回');
    await search();
    await expect(page.getByRole('alert')).toBeVisible();
    work.line.silent = undefined;
    // The start button is needed again afterwards, so this retry loads the page anew. The
    // confrontation then appears without the answer being typed once more, which shows that the
    // place in the story was kept.
    await press('重试');
    await press('开始');
    await expect(page.getByText('案件对质')).toBeVisible();
  } finally {
    work.end();
  }
});

test('choices that are nothing but pictures or an animation come by themselves, once the line is back', async ({
  page,
}) => {
  const outputs = [{ id: 'door', name: 'door' }];
  // More than a browser has connections.
  const pictures = Array.from({ length: 7 }, (_, number) => `${number}.svg`);
  // With an empty text the picture is the whole of a choice. The entities share one output, which
  // leads nowhere, as none of them is pressed.
  const entities = pictures.map((id) => {
    const visual = { backgroundType: 'image', backgroundAssetId: id, text: '' };
    return { id, type: 'button', visual, triggerBinding: { mode: 'output', outputId: 'door' } };
  });
  const triggerBinding = { mode: 'output', outputId: 'door' };
  const animated = { id: 'wave', type: 'lottie', animated: { assetId: 'wave.json' }, triggerBinding };
  // So short that the choices appear while the animation's library, which fails at first, is still being loaded.
  const handles = [{ id: 'end', timestamp: 0.2, label: '' }];
  const scenes = [buildScene('hall', { isEntry: true, totalDuration: 0.2, handles })];
  const interactions = [
    buildInteraction('ask', { timeoutSeconds: -1, stage: { entities: [...entities, animated], outputs } }),
  ];
  const connections = [buildConnection('hall', 'end', 'ask')];
  const work = new ExportedFolder({ chapters: [buildChapter({ scenes, interactions, connections })] }, {});
  for (const name of pictures) copyFileSync(join(work.folder, 'static/splash.svg'), join(work.folder, 'assets', name));
  // A single solid layer in green, 200 by 100. Its 60 frames at 30 a second make an animation of
  // two seconds.
  const layers = [{ ty: 1, sc: '#00c060', sw: 200, sh: 100, ip: 0, op: 60, st: 0, ks: {} }];
  const wave = { v: '5.7.0', fr: 30, ip: 0, op: 60, w: 200, h: 100, layers };
  writeFileSync(join(work.folder, 'assets/wave.json'), JSON.stringify(wave));
  // Lists the files put into the folder by hand under the asset ids that the entities use, which
  // are simply their names.
  const index = [...pictures, 'wave.json'].map((name) => [name, { relativePath: name, fileName: name, size: 1 }]);
  work.write('index.json', Object.fromEntries(index));
  // Matches 0.svg to 6.svg and the animation's wasm, but neither wave.json nor splash.svg, which
  // has no digit before its dot.
  work.line.silent = /\d\.svg|\.wasm/;
  try {
    await page.route(/lottie-.*js/, (route) => route.abort(), { times: 2 });
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).click();
    // Has to be seen first: toBeHidden also holds for an alert that was not there at all. Nothing
    // is clicked from here on, so the recovery is the player's own.
    await expect(page.getByRole('alert')).toBeVisible();
    work.line.silent = undefined;
    await expect(page.getByRole('alert')).toBeHidden();
    await expect(page.locator('.play-spinner')).toBeHidden();
    await expect(page.locator('.stage-layer [aria-busy]')).toHaveCount(0);
    await expect(page.locator('.stage-entity-error')).toHaveCount(0);
  } finally {
    work.end();
  }
});

test('a question can be read and answered for as long as its film stands still', async ({ page }) => {
  const outputs = [{ id: 'door', name: 'door' }];
  const entities = [
    { id: 'door', type: 'button', visual: { text: '开门' }, triggerBinding: { mode: 'output', outputId: 'door' } },
  ];
  const handles = [{ id: 'end', timestamp: 1, label: '' }];
  const scenes = [buildScene('hall', { isEntry: true, totalDuration: 1, handles }), buildScene('lost')];
  const stage = { entities, outputs };
  // A countdown would take the question away during the long wait below; -1 sets none.
  const interactions = [buildInteraction('ask', { timeoutSeconds: -1, videoAssetId: 'rain.mp4', stage })];
  const connections = [buildConnection('hall', 'end', 'ask'), buildConnection('ask', 'door', 'lost')];
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes, interactions, connections })] },
    { 'rain.mp4': { colour: 'green', seconds: 60, tone: 300, size: '1280x720' } },
  );
  work.line.bytesPerSecond = 40_000;
  try {
    await page.goto(await work.serve());
    const press = (name: string) => page.locator('.stage-entity', { hasText: name }).click();
    await press('开始');
    await expect(page.getByText('开门')).toBeVisible();
    work.line.silent = /./;
    // It has come to a stop by then, and a viewer's patience to its end.
    await page.waitForTimeout(45_000);
    // The line is still silent here and stays so to the end, so the answer and the ending it leads
    // to have to do without a reply from the server.
    await press('开门');
    await expect(page.getByText('挑战失败')).toBeVisible();
  } finally {
    work.end();
  }
});
