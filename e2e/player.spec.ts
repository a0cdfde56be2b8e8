/*
 * Plays works that are put together in code from the start button to their endings, under
 * conditions that viewers meet: plain servers, broken lines, new exports, huge films, phones and
 * the limits of an iPhone. The builders at the top make buttons, outputs and scenes that fit
 * together by their ids, and makeWork joins them into a small story that several tests use or
 * alter. ExportedFolder turns a story and its films into files and serves them. Films are given
 * different lengths where a test has to tell them apart, and the class is-waiting sets the videos
 * in the background apart from the one on the screen.
 */
import { readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { devices, expect, type Route, test } from '@playwright/test';
import { ControlLayoutSchema, PloqZoneMusicSchema } from '#schema';
import { createDefaultLoadingScreen } from '#schema';
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { behaveAsIphone, type IphoneWindow } from './iphone.ts';
import { ExportedFolder } from './player-export.ts';

test.use({ launchOptions: { executablePath: findTestBrowser() } });

type Raw = Record<string, unknown>;

/**
 * The button triggers the output of the same id, so both must be given the same one:
 * button('open') fires output('open'), whose connection leaves from 'option-open'.
 */
const button = (id: string, text: string, x: number) => ({
  id,
  type: 'button',
  name: text,
  transform: { x, y: 0.3, w: 0.2, h: 0.15 },
  visual: { text },
  triggerBinding: { mode: 'output', outputId: id },
});
/**
 * What is passed in more comes last and replaces the empty lists.
 */
const output = (id: string, more: Raw = {}) => ({
  id,
  name: id,
  requiredConditions: [],
  variableEffects: [],
  ...more,
});
/**
 * The id also names the film, so the folder needs one under assets/id.mp4 unless more says
 * otherwise. A scene of another length has to replace totalDuration and handles together, or its
 * exit stays at second 1.
 */
const film = (id: string, more: Raw = {}) => {
  const handles = [{ id: 'end', timestamp: 1, label: 'end' }];
  return buildScene(id, { videoAssetId: `assets/${id}.mp4`, totalDuration: 1, handles, ...more });
};

/** A locked door: who finds the key gets through, who waits does not. A busy machine needs long for the key. */
function makeWork(): ExportedFolder {
  const ask = buildInteraction('ask', {
    choicePrompt: '门锁着。',
    timeoutSeconds: 120,
    stage: {
      entities: [button('search', '找钥匙', -0.2), button('open', '开门', 0.2)],
      outputs: [
        output('search', { variableEffects: [{ variableName: 'keys', operator: '+', value: 1 }] }),
        output('open', { requiredConditions: [{ variableName: 'keys', operator: '>=', value: 1 }] }),
      ],
    },
  });
  // Searching leads back to the same question, now with one key more: keys goes from 0 to 1, the
  // condition of at least 1 holds, and the door's button appears. The scene lost has neither an
  // ending type nor a way on, and ends as a failure.
  const connections = [
    buildConnection('start', 'end', 'ask'),
    buildConnection('ask', 'option-search', 'ask'),
    buildConnection('ask', 'option-open', 'won'),
    buildConnection('ask', 'timeout', 'lost'),
  ];
  const scenes = [film('start', { isEntry: true }), film('won', { endingType: 'victory' }), film('lost')];
  const keys = { name: 'keys', displayName: '钥匙', initialValue: 0 };
  return new ExportedFolder(
    {
      meta: { screenOrientation: 'landscape' },
      variables: { importantInfo: [keys], props: [] },
      chapters: [buildChapter({ scenes, interactions: [ask], connections })],
    },
    {
      // Longer than its scene, as exports leave them.
      'assets/start.mp4': { colour: 'red', seconds: 2, tone: 300 },
      'assets/won.mp4': { colour: 'green', seconds: 1, tone: 400 },
      'assets/lost.mp4': { colour: 'blue', seconds: 1, tone: 500 },
    },
  );
}

test('an exported work plays from a plain file server to both of its endings', async ({ page }) => {
  const work = makeWork();
  // Gathers uncaught errors of the page over both rounds. They are compared with an empty list at
  // the end, so that a message shows up in the report.
  const errors: string[] = [];
  page.on('pageerror', ({ message }) => errors.push(message));
  const onStage = (text: string) => page.locator('.stage-entity', { hasText: text });
  try {
    // The plainest servers send only whole files, in which no film can jump: it stands where it has come to.
    const askForWhole = (route: Route) => {
      const { range: _, ...headers } = route.request().headers();
      return route.continue({ headers });
    };
    // The handler has a name because unroute needs the very same function to take it off again.
    await page.route('**/*.mp4', askForWhole);
    await page.goto(await work.serve());
    await onStage('开始').click();
    await expect(page.getByText('门锁着。')).toBeVisible();
    const still = page.locator('.film-screen video:not(.is-waiting)');
    // The scene ends at second 1 of a film of two seconds, so the picture under the question has
    // to stand near 1. A film that was loaded again or sent back would be close to 0.
    expect(await still.evaluate((film) => (film as HTMLVideoElement).currentTime)).toBeGreaterThan(0.9);
    await page.unroute('**/*.mp4', askForWhole);
    // There is no key yet, so the condition of this exit is not met.
    await expect(onStage('开门')).toBeHidden();
    // On an upright screen the question has its full width below the player's buttons, as in the studio's monitor.
    const { width, height } = page.viewportSize()!;
    await page.setViewportSize({ width: 390, height: 844 });
    // Polled, as the layout follows the new size a little later. Just y is compared; the rest of
    // the box is free.
    await expect.poll(() => page.getByText('门锁着。').boundingBox()).toMatchObject({ y: 40 });
    await page.setViewportSize({ width, height });
    await onStage('找钥匙').click();
    // Screen readers press by a click that no pointer comes before.
    await page.getByRole('button', { name: '探索进度' }).dispatchEvent('click', { detail: 1 });
    await page.getByRole('button', { name: '关闭' }).click();
    // Safari waits for more of a film up to its end.
    await page.evaluate(() => {
      const wait = ({ target }: Event) => {
        Object.defineProperty(target, 'readyState', { value: 2, configurable: true });
        target!.dispatchEvent(new Event('waiting'));
      };
      // Media events do not bubble, so the document hears them only while capturing. A readyState
      // of 2 means there is data for the current moment but none for the next.
      document.addEventListener('timeupdate', wait, true);
    });
    await onStage('开门').dispatchEvent('click', { detail: 1 });
    await expect(onStage('恭喜通关')).toBeVisible();
    await expect(page.locator('.play-spinner')).toHaveCount(0);

    // A finished story restarts; letting the countdown run out takes the timeout exit. Exported anew from an English
    // studio, the player speaks English. In a frame of another site, browsers may keep nothing for it.
    work.snapshot.chapters[0]!.interactions[0]!.timeoutSeconds = 8;
    work.writeBundle({ language: 'en' });
    // Runs before the scripts of the next page load, so it has to be added ahead of the reload.
    // Reading localStorage then throws, and the player has to start and play without it.
    await page.addInitScript(() =>
      Object.defineProperty(window, 'localStorage', {
        get() {
          throw new DOMException('Access is denied for this document.', 'SecurityError');
        },
      }),
    );
    await page.reload();
    await onStage('Start').click();
    // The first Escape brings up the warning that nothing is saved, the second one closes it. The
    // countdown then runs out by itself.
    await page.keyboard.press('Escape');
    await expect(page.getByRole('alertdialog')).toContainText('has not saved your progress');
    await page.keyboard.press('Escape');
    await expect(onStage('Challenge Failed')).toBeVisible();
    // A film that still waits for data on its way out leaves no spinner behind.
    await page.locator('.film-screen-pictures').evaluate((films) => {
      const wait = () =>
        films.querySelector('.is-coming') &&
        films.querySelector('video:not(.is-waiting)')?.dispatchEvent(new Event('waiting'));
      new MutationObserver(wait).observe(films, { subtree: true, attributeFilter: ['class'] });
    });
    // Leads back to the question instead of the very beginning. Its buttons keep the author's
    // Chinese words; the language of the export changes just the player's own.
    await onStage('Try Again').click();
    await expect(onStage('找钥匙')).toBeVisible();
    await expect(page.locator('.play-spinner')).toHaveCount(0);
    expect(errors).toEqual([]);
  } finally {
    work.end();
  }
});

test('a film is heard alone and as loud as its author set it, goes on after a break, and may outlast a choice', async ({
  page,
}) => {
  const rain = buildScene('rain', {
    isEntry: true,
    videoAssetId: 'rain.mp4',
    videoVolume: 30,
    totalDuration: 60,
    handles: [{ id: 'out', timestamp: 10, label: '' }],
  });
  // With this timing the choice does not cut the film off: after the click the film on the screen
  // must still be the one of 20 seconds, not the one of 60.
  const knock = buildInteraction('knock', {
    videoAssetId: 'knock.mp4',
    transitionTiming: 'after_video_ends',
    timeoutSeconds: -1,
    stage: { entities: [button('open', '开门', 0)], outputs: [output('open')] },
  });
  const connections = [buildConnection('rain', 'out', 'knock'), buildConnection('knock', 'option-open', 'rain')];
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes: [rain], interactions: [knock], connections })] },
    {
      'rain.mp4': { colour: 'red', seconds: 60, tone: 300 },
      'knock.mp4': { colour: 'green', seconds: 20, tone: 400 },
    },
  );
  const onStage = (text: string) => page.locator('.stage-entity', { hasText: text });
  /** The film on the screen, once it has played up to that second. */
  const playing = async (seconds = 0) => {
    // Runs inside the page, where the variables of the test do not exist, so the second is handed
    // over as an argument. While it returns null, waitForFunction asks again.
    const find = (from: number) => {
      const shown = document.querySelector<HTMLVideoElement>('.film-screen video:not(.is-waiting)');
      if (!shown || shown.paused || shown.currentTime <= from) return null;
      return { time: shown.currentTime, volume: shown.volume, length: shown.duration };
    };
    return (await (await page.waitForFunction(find, seconds)).jsonValue())!;
  };
  try {
    await page.goto(await work.serve());
    await onStage('开始').click();
    const { time, volume } = await playing(2);
    expect(volume).toBeCloseTo(0.3);
    await page.locator('video:not(.is-waiting)').dispatchEvent('error');
    await page.waitForTimeout(500);
    // The time was past 2 when the error came. A film begun anew would answer with a moment just
    // after 0 and fail here, and so would one that forgets its place over the reload below.
    expect((await playing()).time).toBeGreaterThan(time);

    await page.reload();
    await onStage('开始').click();
    expect((await playing()).time).toBeGreaterThan(time);

    await onStage('开门').click();
    await expect(onStage('开门')).toBeHidden();
    expect((await playing()).length).toBeCloseTo(20, 0);
    const countPlaying = () =>
      page.evaluate(() => [...document.querySelectorAll('video')].filter(({ paused }) => !paused).length);
    // Two films may run side by side while one gives way to the other, hence the polling. In the
    // end a single one may be playing.
    await expect.poll(countPlaying, { timeout: 15_000 }).toBe(1);
  } finally {
    work.end();
  }
});

test('a film that is left in the middle is silent under the next, and a choice lasts longer than its own film', async ({
  page,
}) => {
  // Left at second 3 of 40, the film has plenty left to play, so it would be heard under the next
  // one if nothing stopped it.
  const rain = buildScene('rain', {
    isEntry: true,
    videoAssetId: 'rain.mp4',
    totalDuration: 40,
    handles: [{ id: 'out', timestamp: 3, label: '' }],
  });
  const port = buildScene('port', {
    videoAssetId: 'port.mp4',
    totalDuration: 4,
    handles: [{ id: 'end', timestamp: 4, label: '' }],
  });
  // Appears at second 4, although the film of its question ends after 2. The clock of the question
  // therefore has to run on without the film.
  const late = { ...button('wait', '等待', 0), timeWindow: { from: 4, to: -1 } };
  const knock = buildInteraction('knock', {
    videoAssetId: 'knock.mp4',
    timeoutSeconds: 60,
    stage: { entities: [late], outputs: [output('wait')] },
  });
  const connections = [buildConnection('rain', 'out', 'port'), buildConnection('port', 'end', 'knock')];
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes: [rain, port], interactions: [knock], connections })] },
    {
      'rain.mp4': { colour: 'red', seconds: 40, tone: 300 },
      'port.mp4': { colour: 'blue', seconds: 4, tone: 400 },
      'knock.mp4': { colour: 'green', seconds: 2, tone: 500 },
    },
  );
  try {
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).click();
    // Names the films that are playing by their rounded lengths: [40, 4] while both run, [4] once
    // the first one has been stopped.
    const lengthsPlaying = () =>
      page.evaluate(() =>
        [...document.querySelectorAll('video')].flatMap(({ paused, duration }) => (paused ? [] : Math.round(duration))),
      );
    await expect.poll(lengthsPlaying).toContain(4);
    await expect.poll(lengthsPlaying).toEqual([4]);
    await expect(page.locator('.stage-entity', { hasText: '等待' })).toBeVisible();
  } finally {
    work.end();
  }
});

test('after a film that does not arrive viewers go back to their choice, and what failed to load opens once it can', async ({
  page,
  context,
}) => {
  const work = makeWork();
  // Films lie in the folder under their position in the list, padded to 64 digits: start is 0, won
  // is 1, lost is 2. This takes away the film behind the door, while the index still names it.
  rmSync(join(work.folder, 'assets', `${'1'.padStart(64, '0')}.mp4`));
  const onStage = (text: string) => page.locator('.stage-entity', { hasText: text });
  try {
    await page.goto(await work.serve());
    await onStage('开始').click();
    await onStage('找钥匙').click();
    // Offline just while the chart is opened for the first time. It must be possible to close it
    // all the same, and to open it properly later on.
    await context.setOffline(true);
    await page.getByRole('button', { name: '探索进度' }).click();
    await page.getByRole('button', { name: '关闭' }).click();
    await context.setOffline(false);
    await onStage('开门').click();
    await expect(page.getByRole('alert')).toContainText('视频无法加载');
    await page.getByRole('button', { name: '返回' }).click();
    await expect(onStage('开门')).toBeVisible();
    await expect(page.getByRole('alert')).toBeHidden();
    await page.keyboard.press('Shift');
    // Has to fetch again what failed while offline; a failure that was remembered would leave the
    // chart without its stops.
    await page.getByRole('button', { name: '探索进度' }).click();
    await expect(page.locator('.chart-stop').first()).toBeVisible();
    await page.keyboard.press('Escape');

    await onStage('开门').click();
    await page.getByRole('button', { name: '重试' }).click();
    // The first retry asks for the film again, which fails once more. Waiting for the alert to go
    // makes sure that the next click meets the new alert, whose retry leads back to the start
    // page.
    await expect(page.getByRole('alert')).toBeHidden();
    await page.getByRole('button', { name: '重试' }).click();
    await expect(onStage('开始')).toBeVisible();
  } finally {
    work.end();
  }
});

test('viewers get on by themselves on a broken line, on a silent one, and once there is a new export', async ({
  page,
  context,
}) => {
  // Both scenes are said to last 60 seconds, but the film of sun has 50, so the length tells which
  // of the two is on the screen.
  const long = { totalDuration: 60, handles: [{ id: 'end', timestamp: 60, label: '' }] };
  const scenes = [film('rain', { isEntry: true, ...long }), film('sun', long)];
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes, connections: [buildConnection('rain', 'end', 'sun')] })] },
    {
      'assets/rain.mp4': { colour: 'red', seconds: 60, tone: 300 },
      'assets/sun.mp4': { colour: 'green', seconds: 50, tone: 400 },
    },
  );
  const start = page.locator('.stage-entity', { hasText: '开始' });
  const shown = page.locator('.film-screen video:not(.is-waiting)');
  const readFilm = () =>
    shown.evaluate((film: HTMLVideoElement) => ({ time: film.currentTime, length: Math.round(film.duration) }));
  const playsOn = async (from: number) => expect.poll(async () => (await readFilm()).time).toBeGreaterThan(from);
  // Who has seen a scene may move in it.
  await page.addInitScript(() => {
    // Runs at each page load, so it fills in the save only if there is none. A plain assignment
    // would wipe out the progress when the page is loaded again.
    localStorage['vts_player_saves:draft-test'] ??= '{"version":1,"progress":{"completedSceneIds":["rain"]}}';
  });
  // As Firefox does at times.
  await page.addInitScript(() => {
    const time = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'currentTime')!;
    // Drops a jump made before the film's metadata is there, so a player that sets the place too
    // early would begin at 0. It is a function rather than an arrow because the setter gets its
    // element as this.
    const set = function (this: HTMLMediaElement, at: number) {
      if (this.readyState > 0) time.set!.call(this, at);
    };
    Object.defineProperty(HTMLMediaElement.prototype, 'currentTime', { ...time, set });
  });
  try {
    await page.goto(await work.serve());
    await expect(start).toBeVisible();
    const index = readFileSync(join(work.folder, 'index.json'), 'utf8');
    // Position 1 is the film of sun; position 2 is still free. The page has read the old index by
    // now, so it will ask for a name that is gone, as after a new export.
    const [old, renamed] = [`${'1'.padStart(64, '0')}.mp4`, `${'2'.padStart(64, '0')}.mp4`];
    renameSync(join(work.folder, 'assets', old), join(work.folder, 'assets', renamed));
    work.write('index.json', JSON.parse(index.replace(old, renamed)));
    await start.click();
    await playsOn(1);

    await context.setOffline(true);
    const { time } = await readFilm();
    await shown.dispatchEvent('error');
    // The film is given time to be asked for in vain. Viewers must not be shown an alert for a
    // break this short.
    await page.waitForTimeout(4000);
    await expect(page.getByRole('alert')).toHaveCount(0);
    await context.setOffline(false);
    await playsOn(time);

    // Keeps hold of this very element. The locator looks for the shown film afresh at each use and
    // will find another one once this has been replaced.
    const stalled = (await shown.elementHandle())!;
    const spinner = await stalled.evaluateHandle(async (film: HTMLVideoElement) => {
      // The fixed value hides the real one on this element alone, so it can no longer look
      // recovered and another element has to take its place.
      Object.defineProperty(film, 'readyState', { value: 2, configurable: true });
      film.dispatchEvent(new Event('waiting'));
      // Chrome tells it once more while the film waits.
      film.dispatchEvent(new Event('timeupdate'));
      const moveOn = () => {
        const slider = document.querySelector('[role=slider]')!;
        for (let step = 0; step < 4; step++) slider.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight' }));
      };
      // The film is being fetched again.
      film.addEventListener('pause', moveOn, { once: true });
      // Gives the player one microtask to put up its spinner. It is looked up in the same script,
      // since it may be gone again by the time of a separate call.
      await Promise.resolve();
      return document.querySelector('.play-spinner');
    });
    expect(spinner.asElement()).not.toBeNull();
    await expect.poll(() => stalled.getAttribute('class')).toContain('is-waiting');
    // The four steps were made while the film was being fetched again, and must not be lost. From
    // second 5 they have to lead beyond 25.
    expect((await readFilm()).time).toBeGreaterThan(time + 20);
    await playsOn(time + 20);

    // Brings on the next scene, whose film the page knows by its old name. The start button then
    // appears again, and after one click the film of 50 seconds shows that the story went on with
    // the new index.
    await shown.evaluate((film: HTMLVideoElement) => (film.currentTime = 59));
    await start.click();
    await expect.poll(async () => (await readFilm()).length).toBe(50);
  } finally {
    work.end();
  }
});

test('while the films of many ways wait, other files still arrive', async ({ page }) => {
  const ways = ['a', 'b', 'c', 'd', 'e'];
  // The order counts: it decides the number under which a file lies in the folder, which the loop
  // over the positions below relies on.
  const files = ['start', ...ways, 'music'];
  const zoneMusic = PloqZoneMusicSchema.parse({ audioAssetId: 'assets/music.mp4' });
  const ask = buildInteraction('ask', {
    timeoutSeconds: -1,
    zoneMusic,
    stage: { entities: [], outputs: ways.map((id) => output(id)) },
  });
  const connections = [
    buildConnection('start', 'end', 'ask'),
    ...ways.map((id) => buildConnection('ask', `option-${id}`, id)),
  ];
  const scenes = [film('start', { isEntry: true, zoneMusic }), ...ways.map((id) => film(id))];
  const colours = { colour: 'red', seconds: 2, tone: 300 };
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes, interactions: [ask], connections })] },
    Object.fromEntries(files.map((id) => [`assets/${id}.mp4`, colours])),
  );
  try {
    // Too large to be loaded whole.
    for (const position of files.keys())
      truncateSync(join(work.folder, 'assets', `${String(position).padStart(64, '0')}.mp4`), 100_000_000);
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).click();
    // Six are the film of start and those of the five ways. A readyState above 1 means that a
    // picture is there, so they have begun to load and, being so large, are far from done.
    await expect
      .poll(() =>
        page.evaluate(() => [...document.querySelectorAll('video')].filter(({ readyState }) => readyState > 1).length),
      )
      .toBe(6);
    await page.getByRole('button', { name: '探索进度' }).click();
    await expect(page.locator('.chart-stop').first()).toBeVisible();
  } finally {
    work.end();
  }
});

test('the start screen knows the story’s variables, and its entrance waits until the logo makes way for it', async ({
  page,
}) => {
  const loadingScreen = createDefaultLoadingScreen();
  const isReady = { variableName: '__boot_show_start', compareValue: true };
  const count = { actionType: 'modify_variable', variableMutation: { variableName: 'visits', value: 1 } };
  // The first entry of a list decides when its title is shown, the others follow as receivers of
  // their own. So title-0 appears on entering the stage and counts the visit, while title-1 waits
  // for the variable.
  const titles = [
    [{ listenSourceType: 'stage_enter' }, { listenSourceType: 'stage_enter', ...count }],
    [{ listenSourceType: 'variable', variableCondition: isReady }],
  ].map(([cause, ...more], index) => ({
    id: `title-${index}`,
    type: 'text',
    defaultVisibility: 'hidden',
    dataBinding: { sourceType: 'global_var', variableName: 'visits' },
    receivers: [{ ...cause, actionType: 'show_entity' }, ...more],
  }));
  const variables = { importantInfo: [{ name: 'visits', displayName: '次数', initialValue: 3 }], props: [] };
  Object.assign(loadingScreen.stage, { entities: [...loadingScreen.stage.entities, ...titles] });
  const chapters = [buildChapter({ scenes: [buildScene('start', { isEntry: true })] })];
  const work = new ExportedFolder({ main: { loadingScreen }, variables, chapters }, {});
  work.write('boot-splash.json', { mode: 'custom', durationSeconds: 3, customImage: 'splash-custom.png' });
  writeFileSync(join(work.folder, 'splash-custom.png'), '<svg xmlns="http://www.w3.org/2000/svg" />');
  await page.addInitScript(() => {
    // Load events do not bubble either, hence the capturing listener. The page title keeps the
    // note after the logo itself has gone.
    const note = ({ target }: Event) => target instanceof HTMLImageElement && (document.title = 'logo seen');
    document.addEventListener('load', note, true);
  });
  try {
    await page.goto(await work.serve());
    // Looks at the first moment at which a title exists. A logo that is there without an animation
    // still covers the page; one that is being animated is already making way. The answer is
    // wrapped in an object because a bare false would keep waitForFunction waiting.
    const isCovered = await page.waitForFunction(() => {
      if (!document.querySelector('[data-stage-entity^="title"]')) return null;
      const logo = document.getElementById('vantoro-boot-splash');
      return { answer: logo !== null && logo.getAnimations().length === 0 };
    });
    expect(await isCovered.jsonValue()).toEqual({ answer: false });
    // The story's value of 3 plus the one counted visit gives 4, and both titles read the same
    // variable.
    await expect(page.locator('[data-stage-entity^="title"]')).toHaveText(['4', '4']);
    await expect(page).toHaveTitle('logo seen');
  } finally {
    work.end();
  }
});

test('viewers see that a slow still comes, and a question on it shows it whole, as its stickers expect', async ({
  page,
}) => {
  // A scene without a film, whose cover comes from another host. No server stands behind that
  // name: the route below answers for it.
  const still = film('still', { videoAssetId: '', coverAssetId: 'http://stills.test/a.svg' });
  const scenes = [film('start', { isEntry: true }), still];
  const stage = { entities: [button('search', '找钥匙', 0)], outputs: [output('search')] };
  const interactions = [buildInteraction('ask', { stage })];
  const connections = [buildConnection('start', 'end', 'still'), buildConnection('still', 'end', 'ask')];
  const work = new ExportedFolder(
    { chapters: [buildChapter({ scenes, interactions, connections })] },
    { 'assets/start.mp4': { colour: 'red', seconds: 1, tone: 300 } },
  );
  const body = '<svg xmlns="http://www.w3.org/2000/svg" width="3" height="2"/>';
  const headers = { 'Access-Control-Allow-Origin': '*' };
  const spinner = page.locator('.play-spinner');
  try {
    await page.route('http://stills.test/**', async (route) => {
      // Holds the picture back until the spinner is on the screen. If none came, the picture would
      // not arrive either and the test would fail.
      await expect(spinner).toBeVisible();
      await route.fulfill({ body, headers, contentType: 'image/svg+xml' });
    });
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).click();
    await expect(page.locator('.film-screen img')).toBeVisible();
    await expect(spinner).toHaveCount(0);
    await expect(page.locator('.stage-entity', { hasText: '找钥匙' })).toBeVisible();
    // Checked once the question's button is there, since it is the question that asks for the
    // whole picture.
    await expect(page.locator('.film-screen img')).toHaveCSS('object-fit', 'contain');
  } finally {
    work.end();
  }
});

test('on a phone held across the work nothing covers a control or a question, and a choice presses no control', async ({
  browser,
}) => {
  const work = makeWork();
  const door = work.snapshot.chapters[0]!.interactions[0]!.stage!.entities[1]!;
  // Puts the door's button into the upper left corner of the device. With its centre at 0.4 and a
  // height of 0.2 its upper edge is at 0.4 + 0.1 = 0.5, the very edge of the free area.
  Object.assign(door, { anchorMode: 'device', transform: { ...door.transform, x: -0.4, y: 0.4, h: 0.2 } });
  // Twenty repetitions make 80 characters, enough to bring the text near the controls. Large
  // buttons and a title aligned to the right, where the chart button is, make it tighter still.
  work.snapshot.chapters[0]!.interactions[0]!.choicePrompt = '门锁着。'.repeat(20);
  work.snapshot.main.controlLayout = ControlLayoutSchema.parse({ hudStyle: { size: 'xl' } });
  const { layout } = work.snapshot.main.themes.find(({ nodeType }) => nodeType === 'interaction')!;
  layout.titleAnchor.align = layout.titleTextAlign = 'right';
  work.writeBundle();
  const page = await browser.newPage(devices['iPhone 14 Pro']);
  const insets = { top: 59, right: 0, bottom: 34, left: 0 };
  const screen = await page.context().newCDPSession(page);
  const leaveFree = (edges: typeof insets) => screen.send('Emulation.setSafeAreaInsetsOverride', { insets: edges });
  try {
    await leaveFree(insets);
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).tap();
    const pause = (await page.getByRole('button', { name: '暂停' }).boundingBox())!;
    const chart = (await page.getByRole('button', { name: '探索进度' }).boundingBox())!;
    const { height, width } = page.viewportSize()!;
    expect(pause.y).toBeGreaterThanOrEqual(insets.top);
    expect(chart.y + chart.height).toBeLessThanOrEqual(height - insets.bottom);
    expect(chart.x + chart.width).toBeGreaterThan(width - 20);

    // The last answer lies where the next scene has its pause button.
    await page.locator('.stage-entity', { hasText: '找钥匙' }).tap();
    await expect(page.locator('.stage-entity', { hasText: '开门' })).toBeVisible();
    // A range measures the text itself, while the box of the element may reach further down than
    // its last line.
    const endOfQuestion = await page.getByText('门锁着。').evaluate((element) => {
      const text = document.createRange();
      text.selectNodeContents(element);
      return text.getBoundingClientRect().bottom;
    });
    expect(endOfQuestion).toBeLessThan(chart.y);
    const answerTop = async () => (await page.locator('.stage-entity', { hasText: '开门' }).boundingBox())!.y;
    expect(await answerTop()).toBe(insets.top);
    // Turned round, a phone has its notch at the other side.
    await leaveFree({ ...insets, top: insets.bottom, bottom: insets.top });
    await expect.poll(answerTop).toBe(insets.bottom);
    // The first insets have to be back before the tap, because the place of the pause button was
    // measured with them.
    await leaveFree(insets);
    await expect.poll(answerTop).toBe(insets.top);
    // Taps a point instead of a button, as a finger does: the answer lies there now, the pause
    // button a moment later. Had the same tap also paused the next film, the ending would not
    // come.
    await page.touchscreen.tap(pause.x + pause.width / 2, pause.y + pause.height / 2);
    await expect(page.locator('.stage-entity', { hasText: '恭喜通关' })).toBeVisible();
  } finally {
    // This page was opened from the browser and has a context of its own, which the test has to
    // close itself.
    await page.context().close();
    work.end();
  }
});

test('on an iPhone the first button sounds, each film is as loud as its author set it, and a call pauses the story', async ({
  page,
}) => {
  // The exit moves with the length. The films last 4, 2 and 1 seconds and the clip 3, so a rounded
  // length is enough to find one of them.
  const scene = (id: string, totalDuration: number, more: Raw) =>
    film(id, { totalDuration, handles: [{ id: 'end', timestamp: totalDuration, label: '' }], ...more });
  const scenes = [
    scene('start', 4, { isEntry: true, videoVolume: 40 }),
    scene('still', 2, { videoVolume: 0 }),
    scene('won', 1, { endingType: 'victory' }),
  ];
  const clip = {
    id: 'clip',
    type: 'video',
    transform: { x: 0, y: 0, w: 0.3, h: 0.3 },

    video: { assetId: 'clip.mp4', muted: false },
  };
  const watch = buildInteraction('watch', { timeoutSeconds: 4, stage: { entities: [clip], outputs: [] } });
  const connections = [
    buildConnection('start', 'end', 'still'),
    buildConnection('still', 'end', 'watch'),
    buildConnection('watch', 'timeout', 'won'),
  ];
  const loadingScreen = createDefaultLoadingScreen();
  loadingScreen.stage.entities.find(({ id }) => id === 'boot-start')!.visual.clickSoundAssetId = 'clip.mp4';
  const work = new ExportedFolder(
    {
      main: { loadingScreen },
      variables: {
        importantInfo: [],
        props: [],
        starMap: { bgType: 'video', bgVideoAssetId: 'clip.mp4', bgVideoVolume: 30 },
      },
      chapters: [buildChapter({ scenes, interactions: [watch], connections })],
    },
    {
      'clip.mp4': { colour: 'white', seconds: 3, tone: 600 },
      'assets/start.mp4': { colour: 'red', seconds: 4, tone: 300 },
      'assets/still.mp4': { colour: 'blue', seconds: 2, tone: 400 },
      'assets/won.mp4': { colour: 'green', seconds: 1, tone: 500 },
    },
  );
  /** Waits until a film of that length plays, in the story or in a sticker, and answers how loud. */
  const loudnessOfFilm = async (length: number) => {
    // Answers with an object because a loudness of 0 is falsy, and waitForFunction would wait for
    // it in vain. The 0.2 seconds make sure that the film is really running.
    const listen = (wanted: number) => {
      const films = document.querySelectorAll<HTMLVideoElement>('video:not(.is-waiting)');
      const shown = [...films].find(({ duration }) => Math.round(duration) === wanted);
      const isOn = shown && !shown.paused && shown.currentTime > 0.2;
      return isOn ? { loudness: (window as unknown as IphoneWindow).loudnessOf(shown) } : null;
    };
    return (await (await page.waitForFunction(listen, length)).jsonValue())!.loudness;
  };
  try {
    // Has to be in place before the page loads, as it provides loudnessOf and sound, which the
    // checks read from the window.
    await page.addInitScript(behaveAsIphone);
    await page.goto(await work.serve());
    await page.locator('.stage-entity', { hasText: '开始' }).click();
    expect(await page.evaluate(() => (window as unknown as IphoneWindow).sound?.paused)).toBe(false);
    expect(await loudnessOfFilm(4)).toBeCloseTo(0.4);

    // Pauses the film behind the player's back, as a call does. The player has to offer to go on
    // instead of leaving a still picture.
    await page.locator('video:not(.is-waiting)').evaluate((shown: HTMLVideoElement) => shown.pause());
    // The films are short: both are awaited before the first of them begins.
    const next = Promise.all([2, 3, 1].map(loudnessOfFilm));
    await page.getByRole('button', { name: '点击继续' }).click();
    // In the order of the lengths asked for: the film of 2 seconds was set to 0, the clip in the
    // sticker and the last film have no volume of their own and play at full.
    expect(await next).toEqual([0, 1, 1]);
    await page.locator('.stage-entity', { hasText: '查看章节' }).click();
    // The chapters have the same clip as their background, there with a volume of 30.
    expect(await loudnessOfFilm(3)).toBeCloseTo(0.3);
  } finally {
    work.end();
  }
});
