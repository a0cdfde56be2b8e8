/*
 * Compiles the studio's starter extensions once and then plays them in a real browser, inside
 * works exported for each test. `makeWork` builds a short story around the interaction `jump` and
 * mounts the views it is given. Some tests open the export itself; others open `studio.html`,
 * which frames the player, and talk to it through `say` and `heard`. Each test puts its folder in
 * `work`, and the hook after it takes the folder down. A change to `work.snapshot` reaches an
 * export only after `writeBundle`, while the framed player gets its story as a message.
 */
import { fileURLToPath } from 'node:url';
import { expect, type FrameLocator, type Page, test } from '@playwright/test';
import { runnerImport } from 'vite';
import {
  createDefaultLoadingScreen,
  createStageBranch,
  type PloqRuntimeExtension,
  UniversalStageDataSchema,
} from '#schema';
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import type * as Starters from '#studio/player-extensibility/saving/testStarter.ts';
import { startExtDebugServer } from '../studio/desktop/extensions/debug-server/server.ts';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { centreOf, drag } from './hand.ts';
import { ExportedFolder } from './player-export.ts';

// Some tests press at fixed pixels, so a change of the viewport can move what lies under them.
test.use({ launchOptions: { executablePath: findTestBrowser() }, viewport: { width: 844, height: 390 } });

type Raw = Record<string, unknown>;
/**
 * What the script in `studio.html` puts on its window. On a page opened from the export directly
 * neither exists, so `say` and `heard` would fail there.
 */
interface StudioWindow {
  heard: Raw[];
  say(message: Raw): void;
}

const NAMES = ['minigame', 'overlay', 'modal', 'starchart', 'chapters', 'entry'] as const;
let starters: typeof Starters;
let compiled: Record<(typeof NAMES)[number], PloqRuntimeExtension>;
let work: ExportedFolder;

test.beforeAll(async () => {
  // The starters are taken as text, which only the bundler can do.
  const path = new URL('../studio/src/player-extensibility/saving/testStarter.ts', import.meta.url);
  starters = (await runnerImport<typeof Starters>(fileURLToPath(path))).module;
  // The ids matter beyond this line: `escapeDialog` in `makeWork` and the module addresses in the
  // last test are spelled with `ext.dev.` and the name.
  const records = NAMES.map(async (name) => [
    name,
    await starters.compileStarter(`runtime-${name}`, `ext.dev.${name}`),
  ]);
  compiled = Object.fromEntries(await Promise.all(records)) as typeof compiled;
});
// A test has to set `work` before anything in it can fail, or this would take the folder of the
// test before, or nothing at all.
test.afterEach(() => work.end());

/** Mounts every view, the game on the one interaction. Gold covers most of its slow meter. */
function mounted(record: PloqRuntimeExtension): PloqRuntimeExtension {
  const config = { redWidth: 10, blueWidth: 10, goldWidth: 80, sweepSpeed: 10 };
  // Replaces whatever bindings the record had. A binding takes the id of its view, which lets a
  // test pick one out by `viewId`, and a view for the slot `interaction` is tied to the node
  // `jump`.
  const bindings = record.views.map(({ id, slot }) => ({
    id,
    viewId: id,
    enabled: true,
    ...(slot === 'interaction' ? { nodeId: 'jump', config } : { config: {} }),
  }));
  return { ...record, bindings };
}

/** A jump: with 30 points or more over the gap, else into it. */
function makeWork(records: PloqRuntimeExtension[]): ExportedFolder {
  // The id also names the film, so every scene needs an entry `<id>.mp4` in the films given to
  // `ExportedFolder` below.
  const scene = (id: string, label: string, more: Raw = {}) => {
    const handles = [{ id: 'end', timestamp: 1, label: '' }];
    return buildScene(id, { label, videoAssetId: `${id}.mp4`, totalDuration: 1, handles, ...more });
  };
  const outputs = [
    { id: 'far', name: '跳过去', requiredConditions: [{ variableName: 'score', operator: '>=', value: 30 }] },
    { id: 'short', name: '掉下去' },
  ];
  // Four nodes in all: three films and the jump. The percentages and counts that the tests expect
  // on the star chart rest on this number. No connection leaves `won` or `lost`, so the story ends
  // at either.
  const chapter = buildChapter({
    scenes: [
      scene('edge', '崖边', { isEntry: true }),
      scene('won', '对岸', { endingType: 'victory' }),
      scene('lost', '谷底'),
    ],
    interactions: [buildInteraction('jump', { label: '起跳', timeoutSeconds: -1, stage: { outputs } })],
    connections: [
      buildConnection('edge', 'end', 'jump'),
      buildConnection('jump', 'option-far', 'won'),
      buildConnection('jump', 'option-short', 'lost'),
    ],
  });
  return new ExportedFolder(
    {
      main: { escapeDialog: { extensionId: 'ext.dev.modal', viewId: 'confirm' } },
      meta: { screenOrientation: 'landscape' },
      variables: { importantInfo: [{ name: 'courage', displayName: '勇气', initialValue: 2 }], props: [] },
      chapters: [chapter],
      runtimeExtensions: records.map(mounted),
    },
    {
      'edge.mp4': { colour: 'steelblue', seconds: 1, tone: 300 },
      'won.mp4': { colour: 'green', seconds: 1, tone: 400 },
      'lost.mp4': { colour: 'brown', seconds: 1, tone: 500 },
    },
  );
}

/**
 * Takes the page or a frame in it, so the same lookups work inside `studio.html`. `exact` matters
 * for strings; Playwright ignores it for a regular expression.
 */
const buttonsOf = (root: Page | FrameLocator) => (name: string | RegExp) =>
  root.getByRole('button', { name, exact: true });
const say = (page: Page, message: Raw) =>
  page.evaluate((sent) => (window as unknown as StudioWindow).say(sent), message);
/**
 * The page keeps every message since it was loaded, so the counts grow over a test. A test that
 * wants the newest has to take the last one.
 */
const heard = (page: Page, type: string) =>
  page.evaluate((wanted) => (window as unknown as StudioWindow).heard.filter((one) => one.type === wanted), type);

test('the starters play in an export, where the game’s score picks the branch', async ({ page }) => {
  const { minigame, overlay, modal, starchart } = compiled;
  work = makeWork([minigame, overlay, modal, starchart]);
  // Compared at the very end, so an uncaught error on the page at any step fails the test.
  const errors: unknown[] = [];
  page.on('pageerror', (error) => errors.push(error));
  const button = buttonsOf(page);
  const onStage = (text: string) => page.locator('.stage-entity', { hasText: text });
  await page.goto(await work.serve());
  await expect(page.getByText('模板示例：主题开始页')).toBeVisible();
  await expect(page.locator('video')).toHaveCount(0);
  await button('开始游戏').click();
  await expect(button('按住蓄力')).toBeVisible();
  await button('崖边').click();
  await expect(page.getByText('勇气')).toBeVisible();
  await button('崖边').click();

  await button('商店').click();
  // The film `edge` and the interaction `jump` have been reached, two of the four nodes.
  await expect(page.getByText('已探索 2 / 4 个节点')).toBeVisible();
  await expect(page.getByText('关闭后自动续播')).toBeVisible();
  await expect(page.getByText('模板示例 HUD')).toBeHidden();
  await button('完成并返回').click();

  // A click lets go at once, long before the gold, so the game is lost and the story takes the
  // branch `short`.
  await button('按住蓄力').click();
  await expect(onStage('挑战失败')).toBeVisible();
  await onStage('查看章节').click();
  // `edge`, `jump` and `lost` make three of four nodes.
  await expect(page.getByText('探索 75%')).toBeVisible();
  // On a phone that is held across its work the page is turned. The chart follows the finger there too.
  const card = page.getByRole('dialog').getByText('起跳');
  // Toggles the class, so the second call turns the page back.
  const turnPage = () => page.evaluate(() => document.querySelector('.play-page')!.classList.toggle('is-turned'));
  await turnPage();
  // Measured after the turn, which moves the card. The finger goes 100 pixels down the screen and
  // the card has to end there too, within half a pixel; a chart that took the movement along its
  // own turned axes would send it sideways.
  const [x, y] = await centreOf(card);
  await drag(page, [x, y], [x, y + 100]);
  await expect.poll(() => centreOf(card)).toEqual([x, y + 100].map((pixels) => expect.closeTo(pixels, 0)));
  await turnPage();
  await card.click();

  // By the keyboard alone, into the gold.
  await expect(page.locator('[data-view$=":minigame"]')).toBeFocused();
  await expect(page.getByRole('dialog')).toBeHidden();
  // The view itself holds the focus after the jump back, so one Tab has to reach its button.
  await page.keyboard.press('Tab');
  await page.keyboard.down('Space');
  // Waits for a charge between 20 and 69 percent before letting go. The slow sweep and the wide
  // gold leave time for the key to come up.
  await expect(button(/^蓄力 [2-6]\d%$/)).toBeVisible();
  await page.keyboard.up('Space');
  await expect(onStage('恭喜通关')).toBeVisible();

  await page.keyboard.press('Escape');
  await expect(page.getByText('要离开这里吗？')).toBeVisible();
  await button('回到开始页').click();
  await expect(button('继续游戏')).toBeVisible();
  expect(errors).toEqual([]);
});

test('an export starts from the plain start page, and its chapter list is the author’s', async ({ page }) => {
  work = makeWork([compiled.entry, compiled.chapters]);
  const button = buttonsOf(page);
  await page.goto(await work.serve());
  await button('继续游戏').click();
  await button('探索进度').click();
  await page.locator('.chart-view header .look-button').click();
  await expect(page.getByText('当前章')).toBeVisible();
  await button('关闭').last().click();
  // Closing the chapter list has to take the chart beneath it along, so no dialog is left.
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('back at the start screen, its button in the corner stands where it stood', async ({ page }) => {
  work = makeWork([compiled.modal]);
  const loadingScreen = createDefaultLoadingScreen();
  const button = loadingScreen.stage.entities.find(({ id }) => id === 'boot-start')!;
  // Changes the entity in place, so `loadingScreen` carries the new position into the snapshot.
  Object.assign(button, { anchorMode: 'device', transform: { ...button.transform, x: 0.5, y: -0.5 } });
  work.snapshot.main.loadingScreen = loadingScreen;
  // The constructor has already written the bundle, so the changed snapshot has to be written
  // again before the page opens.
  work.writeBundle();
  await page.goto(await work.serve());
  const start = page.locator('.stage-entity', { hasText: '开始' });
  await start.waitFor();
  // Compared exactly with the place after the way back, so even a small shift fails.
  const place = await start.boundingBox();
  await start.click();
  await buttonsOf(page)('探索进度').waitFor();
  await page.keyboard.press('Escape');
  await buttonsOf(page)('回到开始页').click();
  await start.waitFor();
  expect(await start.boundingBox()).toEqual(place);
});

test('beside an open drawer a choice takes the first press, and one on the picture closes the drawer', async ({
  page,
}) => {
  const texts = starters.starterFiles('runtime-minigame', 'ext.dev.bag');
  // Edits the starter's source: its HUD button now opens `home`, and `home` becomes a drawer.
  // `replace` changes the first match and does nothing, without an error, if the starter no longer
  // has this wording.
  texts['index.ts'] = texts['index.ts']!.replace("slot: 'hudItem',", "slot: 'hudItem', opens: 'home',").replace(
    "slot: 'entry'",
    "slot: 'drawer'",
  );
  work = makeWork([await starters.compileFolder(texts)]);
  const record = work.snapshot.runtimeExtensions![0]!;
  // Leaves the HUD button alone mounted. Without a binding of the game to `jump`, the interaction
  // shows its own stage, which gets the entities below.
  record.bindings = record.bindings.filter(({ viewId }) => viewId === 'shop');
  const { stage } = work.snapshot.chapters[0]!.interactions[0]!;
  const { button } = createStageBranch({ outputId: 'short', name: '掉下去' });
  const { entities } = UniversalStageDataSchema.parse({
    entities: [{ id: 'curtain', transform: { x: -0.4, y: 0.25, w: 0.2, h: 0.5 } }],
  });
  stage!.entities = [...entities, button];
  work.writeBundle();
  const drawer = page.getByText('模板示例：主题开始页');
  await page.goto(await work.serve());
  await page.locator('.stage-entity', { hasText: '开始' }).click();
  const choice = page.locator('.stage-entity', { hasText: '掉下去' });
  await choice.waitFor();
  // Two presses at the same x but different heights, one after the other, each with the drawer
  // opened anew. Both have to close it.
  for (const y of [60, 300]) {
    await buttonsOf(page)('商店').click();
    await expect(drawer).toBeVisible();
    await page.mouse.click(130, y);
    await expect(drawer).toBeHidden();
    await page.mouse.move(140, y);
  }
  await buttonsOf(page)('商店').click();
  await expect(drawer).toBeVisible();
  const [x, y] = await centreOf(choice);
  // A press at bare coordinates lands on whatever is on top. A locator's click would wait until
  // nothing covered the choice and so hide the very fault this test looks for.
  await page.mouse.click(x, y);
  await expect(page.locator('.stage-entity', { hasText: '挑战失败' })).toBeVisible();
});

test('a file that gets lost is asked for again, and one that stays away is told with a button that loads it', async ({
  browser,
}) => {
  work = makeWork([compiled.minigame]);
  const address = await work.serve();
  // The route has to be in place before the page loads. With `times: 2` the first two requests
  // fail and the third gets through; without it every matching request fails until the routes are
  // taken away.
  const openWithout = async (file: RegExp, options = {}) => {
    const page = await browser.newPage();
    await page.route(file, (route) => route.abort('connectionreset'), options);
    await page.goto(address);
    return page;
  };
  const player = await openWithout(/livePlayer-/, { times: 2 });
  await buttonsOf(player)('开始游戏').click();
  await expect(buttonsOf(player)('按住蓄力')).toBeVisible();
  await player.close();

  for (const file of [/PlayPage-.*js/, /index-.*css/, /artifact-/]) {
    const page = await openWithout(file);
    const again = buttonsOf(page)(/Load again|重试/);
    await expect(again).toBeVisible();
    // The routes go before the press, so the button has to bring the file by itself.
    await page.unrouteAll();
    await again.click();
    await expect(buttonsOf(page)('开始游戏')).toBeVisible();
    await page.close();
  }
});

test('in the simulator no view that fails stops the story', async ({ page }) => {
  // Keeps the overlay starter's other files and swaps its entry file. `views` is source text, not
  // data.
  const failing = (id: string, views: string) =>
    starters.compileFolder({
      ...starters.starterFiles('runtime-overlay', id),
      'index.ts': `const fail = () => { throw new Error('坏了'); };
        export default { id: '${id}', activate() {}, views: [${views}] };`,
    });
  // What `setup` returns is Vue's render function, so the view mounts its setup without trouble
  // and throws when it is drawn.
  const view = (slot: string) => `{ id: '${slot}', slot: '${slot}', component: { setup: () => fail } }`;
  const broken = await failing('ext.dev.broken', ['entry', 'overlay', 'module:chapterList'].map(view).join());
  const { minigame, entry, chapters, starchart } = compiled;
  // The game is compiled without fault but is given no capabilities, so it too is expected not to
  // show.
  work = makeWork([broken, { ...minigame, capabilities: [] }]);
  await page.goto(`${await work.serve()}studio.html`);
  await expect.poll(() => heard(page, 'BRIDGE_READY')).toHaveLength(1);
  const player = page.frameLocator('iframe');
  const button = buttonsOf(player);
  // Needs the address that `serve` sets; before that the film addresses could not be built.
  const snapshot = work.withWebAddresses();
  const settings = { debugProgressBar: false, autoTour: false, preferredMicrophoneId: '', clearSaves: false };
  await say(page, { type: 'INIT_STORY', snapshot, ...settings });
  await player.locator('.stage-entity', { hasText: '开始' }).click();
  await button('按住蓄力').click();
  await expect(player.getByText('这段互动无法显示')).toBeVisible();
  await button('继续').click();
  await expect.poll(() => heard(page, 'ENDED')).toMatchObject([{ outcome: 'failure' }]);

  // An edit brings sound extensions in their place.
  await say(page, {
    type: 'INIT_STORY',
    snapshot: { ...snapshot, runtimeExtensions: [entry, chapters].map(mounted) },
    ...settings,
  });
  await expect(player.getByText('模板示例 HUD')).toBeHidden();
  // One style element for each of the two new extensions; those of the replaced ones have to be
  // gone.
  await expect(player.locator('style[data-extension]')).toHaveCount(2);
  await say(page, { type: 'TOGGLE_STAR_CHART' });
  await player.locator('.chart-view header .look-button').click();
  await expect(player.getByText('当前章')).toBeVisible();
  await button(/进入/).click();
  await expect(player.getByText('章节大纲')).toBeHidden();
  // `clearSaves` stands after the spread, so it overrides the `false` in `settings`.
  await say(page, {
    type: 'INIT_STORY',
    snapshot: { ...snapshot, runtimeExtensions: [entry, starchart].map(mounted) },
    ...settings,
    clearSaves: true,
  });
  await expect(button('开始游戏')).toBeEnabled();
  await button('开始游戏').click();
  // Messages of the earlier runs are still in the list, so the last one counts.
  await expect
    .poll(async () => (await heard(page, 'INTERACTION_CHANGE')).at(-1))
    .toMatchObject({ interactionId: 'jump' });
  await say(page, { type: 'TOGGLE_STAR_CHART' });
  await expect(player.getByText('探索 75%')).toBeVisible();
});

test('a view hears the time of its own scene’s film and draws the studio’s icons; a button without one shows its text', async ({
  page,
}) => {
  // The view notes the first film time it hears in each scene and leaves it on the global object
  // for the test to read. At the interaction it jumps to `won`, which is why the record below is
  // given `story.jump`.
  const record = await starters.compileFolder({
    ...starters.starterFiles('runtime-overlay', 'ext.dev.times'),
    'index.ts': `import { h } from 'vue';
      const view = {
        props: ['sdk', 'gameClock'],
        setup({ sdk, gameClock }) {
          const first = (globalThis.firstTimes = {});
          gameClock.onTick(({ videoTime }) => {
            const { execution, currentInteraction } = sdk.getSnapshot();
            if (currentInteraction) sdk.story.jump('won', execution);
            else first[execution.nodeId] ??= videoTime;
          });
          return () => h('i', { class: 'icon-shezhi' });
        },
      };
      export default { id: 'ext.dev.times', activate() {}, views: [
        { id: 'hud', slot: 'overlay', component: view },
        { id: 'bag', slot: 'hudItem', component: view, button: { defaults: { icon: 'nowhere', label: '背包' } } },
      ] };`,
  });
  work = makeWork([{ ...record, capabilities: ['story.jump'] }]);
  await page.goto(await work.serve());
  await page.locator('.stage-entity', { hasText: '开始' }).click();
  await expect(page.getByText('背包')).toBeVisible();
  const icon = await page.locator('.icon-shezhi').boundingBox();
  // An empty `i` element has no width of its own, so 16 pixels show that the studio's icon styles
  // reached it.
  expect(icon).toMatchObject({ width: 16 });
  const timeOf = (id: string) =>
    page.evaluate((scene) => (globalThis as unknown as { firstTimes?: Raw }).firstTimes?.[scene], id);
  // The film before it has come to its end, at one second.
  await expect.poll(() => timeOf('won')).toBeLessThan(0.9);
});

test('a website that frames an export gets none of the pages that run sent code', async ({ page }) => {
  work = makeWork([]);
  const address = await work.serve();
  const website = 'http://game.example/';
  // Gives the page a foreign host name while the files still come from the test's own server.
  await page.route(`${website}**`, (route) => route.continue({ url: route.request().url().replace(website, address) }));
  await page.goto(`${website}studio.html#/pages/preview/index`);
  // Waits until the player has come up in the frame; an empty list before that would prove
  // nothing.
  await expect(page.frameLocator('iframe').getByText('开始', { exact: true })).toBeVisible();
  expect(await heard(page, 'PREVIEW_READY')).toEqual([]);
});

test('the module host and the debug bench show every view without a binding', async ({ page }) => {
  work = makeWork([]);
  // Copies the records, so `compiled` keeps its bindings for other tests.
  const runtimeExtensions = Object.values(compiled).map((record) => ({ ...record, bindings: [] }));
  const snapshot = { ...work.snapshot, runtimeExtensions };
  await page.goto(`${await work.serve()}studio.html#/pages/preview/index`);
  await expect.poll(() => heard(page, 'PREVIEW_READY')).toHaveLength(1);
  await say(page, { type: 'PATCH_STORY', revision: '1', snapshot });
  const host = page.frameLocator('iframe');
  // Keys are the extension's name and its view, values a text that the view shows. The game comes
  // last because its button is pressed after the loop.
  const shown = {
    'entry:entry': '故事即将开始',
    'overlay:hud': '崖边',
    'modal:confirm': '再待一会',
    'starchart:starchart': '探索 100%',
    'chapters:chapters': '章节大纲',
    'minigame:home': '模板示例：主题开始页',
    'minigame:hud': '模板示例 HUD',
    'minigame:shop': '商店',
    'minigame:minigame': '示例互动',
  };
  for (const [name, text] of Object.entries(shown)) {
    await say(page, { type: 'MOUNT_MODULE', address: { module: `ext:ext.dev.${name}`, target: { kind: 'work' } } });
    await expect(host.getByText(text)).toBeVisible();
  }
  // One message for each of the nine entries in `shown`.
  await expect.poll(() => heard(page, 'VIEW_MOUNTED')).toHaveLength(9);
  await buttonsOf(host)('按住蓄力').click();
  await expect(host.getByText('已上报结果')).toBeVisible();

  let story = { snapshot, revision: '1' };
  // `getStory` reads the variable at each call, so `story` has to be replaced before `emitStory`
  // announces the new revision.
  const server = await startExtDebugServer({ distDir: work.folder, getStory: async () => story });
  try {
    await page.setViewportSize({ width: 1280, height: 720 });
    await page.goto(`${server.url}#/pages/debug/index?ext=ext.dev.starchart&preset=full`);
    await page.getByText('对岸').click();
    await expect(page.getByLabel('事件日志')).toContainText('story.rewind(won)');
    await expect(page.getByLabel('变量')).toContainText('courage');
    await page.getByLabel('数据').selectOption('spoiler-free');
    await expect(page.getByText('探索 0%')).toBeVisible();
    story = { snapshot: { ...snapshot, runtimeExtensions: [] }, revision: '2' };
    server.emitStory('2');
    // The new story no longer holds the extension on the bench, which has to say so instead of
    // keeping the old view.
    await expect(page.getByRole('alert')).toContainText('无法显示');
  } finally {
    // The hook after each test ends `work` but knows nothing of this server, so it is stopped here
    // even if an expectation fails.
    await server.stop();
  }
});
