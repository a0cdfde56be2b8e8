/*
 * Drives the stage editor in a running studio and checks both what the page shows and what is
 * saved. The fixture hands over a StageWork; a test calls its open, which starts the app, then
 * showStage, and goes on with mouse and keys. Results come from two sides: locators in the monitor
 * or in the trial's iframe, and work.chapter, which rereads the file on disk and is therefore
 * polled after an edit. The last two tests share one list of stickers, the first of them comparing
 * monitor and trial, the second laying broken files over the same places.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test as base, type Locator, type Page } from '@playwright/test';
import sharp from 'sharp';
import { buildInteraction } from '#schema/testing/work-builder.ts';
import { centreOf, clickInFrame, drag } from './hand.ts';
import { StageWork } from './stage-work.ts';
import { expect } from './studio-app.ts';

/**
 * A new work for each test; the app behind it starts when the test calls open, and is ended here
 * once the test is through.
 */
const test = base.extend<{ work: StageWork }>({
  work: async ({}, provide) => {
    const work = new StageWork();
    await provide(work);
    await work.studio.end();
  },
});

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });
const trialOf = (page: Page) => page.locator('iframe[title="本幕试用"]');

/**
 * The centre is measured anew at each call, so successive drags start from where the last one left
 * the element.
 */
async function dragBy(page: Page, element: Locator, dx: number, dy = 0): Promise<void> {
  const [x, y] = await centreOf(element);
  await drag(page, [x, y], [x + dx, y + dy]);
}

/**
 * The film's block spans the whole duration, so a time is a share of its width: second 2 of 6 lies
 * a third of the way along. The ruler is hit 16 pixels above the block's top edge.
 */
async function clickRuler(page: Page, seconds: number, duration: number): Promise<void> {
  const { x, y, width } = (await page.locator('.timeline-block.is-media').boundingBox())!;
  await page.mouse.click(x + (width * seconds) / duration, y - 16);
}

test('a button is placed, sized, timed, bound to a branch and tried out; the razor cuts the scene before', async ({
  work,
}) => {
  test.slow();
  const page = await work.open();
  const sticker = page.locator('[data-stage-monitor-entity]');
  // Reads the disk at each call, so polling it waits for the editor to save.
  const stored = () => work.chapter.interactions[0]!.stage?.entities[0];
  await work.showStage();
  await expect(page.getByText('暂无画面组件 · 点击左侧')).toBeVisible();

  // Space plays wherever the pointer is, though the story graph behind the tab pans by it.
  await page.mouse.move(0, 0);
  // The play button bears this name while the film rests, so its absence means playing and its
  // return means paused.
  await page.keyboard.press('Space');
  await expect(button(page, '播放 (Space)')).toHaveCount(0);
  await page.keyboard.press('Space');
  await expect(button(page, '播放 (Space)')).toBeVisible();

  // The hand's first press here is on an entry of a menu.
  await button(page, '添加组件 (Add Component)').press('Enter');
  await page.getByRole('menuitem', { name: '按钮贴片' }).click();
  // Escape comes while the mouse button is still down, so the drag of 90 pixels must be taken back
  // and the release must not apply it after all.
  const before = (await sticker.boundingBox())!;
  const [x, y] = await centreOf(sticker);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 90, y, { steps: 3 });
  await page.keyboard.press('Escape');
  await page.mouse.up();
  expect(await sticker.boundingBox()).toEqual(before);
  await dragBy(page, sticker, -150, -120);
  await dragBy(page, page.getByLabel('se 调整尺寸'), 60, 30);
  // The abandoned drag left nothing behind, so before still holds as the origin. Pulling the
  // south-east corner leaves the top left where the move put it, which is why x and y show the
  // move alone and width and height the resizing alone. A precision of -0.5 allows 10^0.5 / 2,
  // about 1.6 pixels, for rounding.
  const after = (await sticker.boundingBox())!;
  const change = [after.x - before.x, after.y - before.y, after.width - before.width, after.height - before.height];
  expect(change).toEqual([-150, -120, 60, 30].map((pixels) => expect.closeTo(pixels, -0.5)));

  // From 2 to 4 seconds: the start by the in point, the end by hand.
  await clickRuler(page, 2, 6);
  await page.keyboard.press('i');
  // Taken before the wheel turns. The block's width stands for 6 seconds, so a third of it is 2
  // seconds and brings the end from 6 to 4, provided that the scale hasn't changed during the
  // drag.
  const { width } = (await page.locator('.timeline-block.is-media').boundingBox())!;
  // The wheel rests under the hand, or the end would jump away from it.
  const [end, middle] = await centreOf(page.locator('.timeline-editor-action-right-stretch'));
  await page.mouse.move(end, middle);
  await page.mouse.down();
  await page.mouse.move(end - width / 4, middle, { steps: 4 });
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, -300);
  await page.keyboard.up('Control');
  await page.mouse.move(end - width / 3, middle, { steps: 4 });
  await page.mouse.up();
  await expect
    .poll(stored)
    .toMatchObject({ layoutMode: 'free', timeWindow: { from: expect.closeTo(2, 1), to: expect.closeTo(4, 1) } });
  // A quick pull past the timeline's side goes all the way.
  await dragBy(page, page.locator('.timeline-editor-action-left-stretch'), -width);
  await expect.poll(stored).toMatchObject({ timeWindow: { from: 0 } });
  // The window is now 0 to 4 seconds, so the sticker is gone from the monitor at 5 and back at 3,
  // where the next steps need it.
  await clickRuler(page, 5, 6);
  await expect(sticker).toHaveCount(0);
  await clickRuler(page, 3, 6);

  // Keys stay with a question that is open.
  await button(page, '画面操作').click();
  await page.getByRole('menuitem', { name: '清空画面' }).click();
  // Backspace must not reach the selected sticker behind the dialog, and Escape must close the
  // dialog without clearing the stage.
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(sticker).toHaveCount(1);

  await button(page, '全程').click();
  await button(page, '剧情分支').click();
  await button(page, '新建').click();
  // Typed without a click into a field, so the new branch has to take the focus by itself.
  await page.keyboard.type('开门');
  await page.keyboard.press('Enter');
  // Without the timeline, and so without its play button, a trial starts by itself.
  await button(page, '折叠时间轴').click();
  await button(page, '试用本幕').click();
  const tried = trialOf(page).contentFrame().locator('.stage-entity');
  // A dwell time of a second or more proves that the trial is running before the sticker is
  // clicked.
  await expect(page.getByText(/停留时长: [1-9]/)).toBeVisible();
  await clickInFrame(page, trialOf(page), tried);
  await expect(page.getByText('[试用] 已触发分支出口: 【开门】')).toBeVisible();
  // So does one that the assistant opens in its place, which is longer.
  const detail = { targetType: 'ending', targetId: 'dawn', endingVariant: 'victory' };
  // The question loops over 6 seconds and the dawn film lasts 8, so a clock at 7 or beyond can't
  // come from the trial that was open before.
  await page.evaluate((dawn) => dispatchEvent(new CustomEvent('open-stage-editor', { detail: dawn })), detail);
  await expect(page.getByText(/画面: [7-9]/)).toBeVisible();

  // The frame has the focus now.
  await page.keyboard.press('Escape');
  await work.showStage();
  // The loop starts half a second into the storm, so 2.5 on the ruler is second 3 of the film. The
  // cut makes 3 and 4 seconds out of its 7, and the dawn keeps its 8.
  await clickRuler(page, 2.5, 6);
  await page.keyboard.press('Control+b');
  await expect(page.getByText(/分镜已切分：前半段 \(0~(2\.9|3)/)).toBeVisible();
  await expect
    .poll(() => work.chapter.scenes.map(({ totalDuration, endingType }) => [Math.round(totalDuration), endingType]))
    .toEqual([
      [3, 'failure'],
      [4, 'failure'],
      [8, 'victory'],
    ]);
  // The question now hangs on the first half, so the film behind the stage must be the short one,
  // to within half a second.
  await expect
    .poll(() => page.locator('video.stage-background').evaluate((film: HTMLVideoElement) => film.duration))
    .toBeCloseTo(3, 0);
});

/**
 * A visible ground and border, shared by several kinds so that differences in drawing show up in
 * the pictures. The order of the list below matters: compare expects the two kinds with a canvas
 * last, and the test of broken files takes the places from index 4 to 9.
 */
const plate = { backgroundType: 'color', backgroundColor: '#304060', borderWidth: 2, borderRadius: 8, fontSize: 18 };
const KINDS = [
  {
    type: 'button',
    visual: { ...plate, text: '一句很长的话 with some words，要换两三次行才放得下', glowColor: '#ff0' },
  },
  { type: 'button', layoutMode: 'layout', styleInherit: true, anchorMode: 'device', visual: { text: '主题按钮' } },
  {
    type: 'image',
    visual: { backgroundAssetId: 'assets/images/cover.jpg', imageFit: 'cover', borderWidth: 3 },
    rotation: 20,
  },
  { type: 'video', video: { assetId: 'assets/films/lamp.mp4', autoplay: false } },
  { type: 'progress', visual: plate, progress: { input: { value: 30 } } },
  { type: 'counter', visual: { ...plate, text: '12' }, anchorMode: 'device' },
  { type: 'qte', visual: { text: '按' }, anchorMode: 'canvas', anchorCanvasId: 'tray' },
  {
    type: 'polygon',
    visual: plate,
    polygonConfig: {
      points: [
        { id: 'a', x: 0.5 },
        { id: 'b', x: 1, y: 1 },
        { id: 'c', y: 1 },
      ],
    },
  },
  { type: 'lottie', animated: { assetId: 'assets/oblong.json', autoplay: false }, rotation: 90 },
  { type: 'pag', animated: { format: 'pag', assetId: 'assets/square.pag', autoplay: false } },
];
/**
 * Four columns and three rows around the stage's centre. Index 9 is column 1 of row 2, so x is (1
 * - 1.5) / 4.2 = -0.12 and y is (2 - 1) / 3.2 = 0.31. The rotation is taken out of the kind
 * because it belongs in the transform.
 */
const stickers = KINDS.map(({ rotation, ...kind }, index) => ({
  id: `kind-${index}`,
  transform: { x: ((index % 4) - 1.5) / 4.2, y: (Math.floor(index / 4) - 1) / 3.2, w: 0.2, h: 0.2, rotation },
  ...kind,
}));

/** Boxes and laid-out texts in pixels of the device, and the dots of each canvas. */
const measure = (boxes: Locator) =>
  boxes.evaluateAll((all) =>
    all.map((box) => {
      // Scale and rotation are in a and b, the shift in e and f, while clientWidth and
      // clientHeight ignore the transform. The positions in the returned list count: compare reads
      // 4 as the box's width and 8 as the canvas's.
      const { a, b, e, f } = new DOMMatrix(getComputedStyle(box).transform);
      const text = box.querySelector<HTMLElement>('.stage-entity-text');
      const canvas = box.querySelector('canvas');
      return [
        a,
        b,
        e,
        f,
        box.clientWidth,
        box.clientHeight,
        text?.offsetHeight,
        text?.style.fontSize,
        canvas?.width,
        canvas?.height,
      ];
    }),
  );

test('the monitor shows what the player does, on any device; looking changes nothing', async ({ work }) => {
  test.slow();
  // The canvas that the qte sticker is anchored to by its id.
  const tray = { id: 'tray', type: 'canvas', canvasConfig: { aspectRatio: '1:1' } };
  const stage = { entities: [...stickers, tray], baseWidth: 1280, baseHeight: 720, devicePresetId: 'pc-hd' };
  const asked = buildInteraction('ask', {
    stage,
    choicePrompt: '往哪里走？',
    timeoutSeconds: -1,
    canvasPosition: { x: 400, y: 0 },
  });
  // The adapting function puts the prepared question in place of the one that open builds, since
  // the prompt is needed too.
  const page = await work.open(stage, (chapter) => ({ ...chapter, interactions: [asked] }));
  // Read before the stage is opened, to be compared with the file after saving.
  const unseen = work.chapter;
  const monitor = page.locator('[data-stage-monitor-entity]');
  const trial = trialOf(page).contentFrame().locator('.stage-entity');
  // Shrinking to 160 by 90 averages out the fine differences at edges, and fill gives both
  // pictures the same number of values, 160 × 90 × 3 = 43200, whatever their shape.
  const pixelsOf = async (element: Locator) =>
    sharp(await element.screenshot({ animations: 'disabled' }))
      .resize(160, 90, { fit: 'fill' })
      .removeAlpha()
      .raw()
      .toBuffer();
  // Measures the monitor first, then opens the trial and waits for the same numbers. A caller that
  // needs something from the monitor before the trial opens passes a function and calls showTrial
  // itself. The trial is left at the end, so calls can follow one another.
  async function compare(more?: (showTrial: () => Promise<void>) => Promise<void>): Promise<void> {
    // The lottie and pag canvases get their size late; measuring before they are twice as wide as
    // their boxes would record a passing state.
    await expect
      .poll(async () => (await measure(monitor)).slice(-2).map((box) => box[8] === 2 * Number(box[4])))
      .toEqual([true, true]);
    const drawn = await measure(monitor);
    const showTrial = async () => {
      await button(page, '试用本幕').click();
      await expect.poll(() => measure(trial)).toEqual(drawn);
    };
    await (more ? more(showTrial) : showTrial());
    await button(page, '退出试用').click();
  }

  await work.showStage();
  // Out of the way, so that no hover gets into the picture.
  await page.mouse.move(0, 0);
  await compare(async (showTrial) => {
    // Below readyState 2 a film has no current frame to show, and the picture would be taken too
    // early.
    const waitingFilms = () =>
      page
        .locator('.stage-device video')
        .evaluateAll((films: HTMLVideoElement[]) => films.filter((film) => film.readyState < 2).length);
    await expect.poll(waitingFilms).toBe(0);
    const drawn = await pixelsOf(page.locator('.stage-device'));
    await showTrial();
    // The share of colour values that are more than 48 of 255 apart. The limit of 0.005 lets 215
    // of the 43200 differ.
    const unlikeShare = async () =>
      (await pixelsOf(trialOf(page))).filter((value, index) => Math.abs(value - drawn[index]!) > 48).length /
      drawn.length;
    await expect.poll(unlikeShare).toBeLessThan(0.005);
  });
  // Undo answers with a notice here. Saving is then forced, so that a change made by looking, by
  // the trial or by this key would be in the file.
  await page.keyboard.press('Control+z');
  await expect(page.getByText('撤销和重做请回到蓝图进行')).toBeVisible();
  await page.keyboard.press('Control+Alt+s');
  await expect(page.getByText('已保存').first()).toBeVisible();
  expect(work.chapter).toEqual(unseen);

  // Both orientations of each device are compared by their measures, without pictures.
  for (const device of ['标配手机', '4:3 iPad', '21:9']) {
    await page.getByTitle('切换模拟设备预设').click();
    await page.getByRole('menuitemradio', { name: device }).click();
    await compare();
    await button(page, /^转[横竖]屏$/).click();
    await compare();
  }
});

test('a sticker whose file is missing or broken says so, and the rest works on', async ({ work }) => {
  // Kinds paired with a file that is absent, of another format or cut off. Each is laid over a
  // sticker from index 4 on, which lends its id and place; the name gets the entry's own index, by
  // which the messages are told apart.
  const broken = [
    { type: 'image', visual: { backgroundAssetId: 'assets/gone.png' } },
    { type: 'video', video: { assetId: 'assets/oblong.json' } },
    { type: 'video', video: { assetId: 'assets/films/table.mp4' } },
    { type: 'lottie', animated: { assetId: 'assets/square.pag' } },
    { type: 'lottie', animated: { assetId: 'assets/gone.json' } },
    { type: 'pag', animated: { assetId: 'assets/oblong.json' } },
  ].map((kind, index) => ({ ...stickers[index + 4]!, ...kind, name: `贴片${index}`, anchorMode: 'reference' }));
  const page = await work.open({ entities: broken });
  // As a copy that was broken off leaves it: the index, and no frame.
  const film = join(work.folder, 'assets/films/table.mp4');
  // By now open has copied the sample into the work, and the stage hasn't been shown yet, so the
  // film is cut in the copy and before the editor loads it. What stays ends with the word mdat,
  // just before the frames.
  const whole = readFileSync(film);
  writeFileSync(film, whole.subarray(0, whole.indexOf('mdat') + 4));
  await work.showStage();
  // A list asks for exactly as many alerts as there are stickers, in the same order.
  await expect(page.locator('.stage-device').getByRole('alert')).toHaveText(
    broken.map(({ name }) => new RegExp(`^${name}.*失败`)),
  );

  // On trial the console names the films.
  let said = '';
  // Listening starts before the trial does, as earlier lines would not be delivered again.
  page.on('console', (line) => (said += line.text()));
  await button(page, '试用本幕').click();
  await expect(trialOf(page)).toBeVisible();
  await button(page, '播放 (Space)').click();
  for (const name of ['贴片1', '贴片2']) await expect.poll(() => said).toContain(`【${name}】视频无法播放`);
  await button(page, '退出试用').click();

  // A bar is thinner than its handles, and is still moved by its middle.
  await button(page, '添加组件 (Add Component)').click();
  await page.getByRole('menuitem', { name: '进度条' }).click();
  // 100 pixels up come to about -0.2 on a stage some 500 pixels high. The height of 0.02 must
  // stay, or the drag has caught a handle instead of the bar.
  await dragBy(page, page.locator('[data-stage-monitor-entity]').last(), 0, -100);
  await expect
    .poll(() => work.chapter.interactions[0]!.stage?.entities.at(-1)?.transform)
    .toMatchObject({ y: expect.closeTo(-0.2, 1), h: 0.02 });

  // With more tracks than there is room for, that of the selected sticker is in sight.
  for (let copy = 0; copy < 4; copy++) await page.keyboard.press('Control+d');
  await expect(page.locator('[data-timeline-entity]', { hasText: '副本 4' })).toBeInViewport({ ratio: 0.9 });
});
