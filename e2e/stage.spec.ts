/*
 * Tests the player's preview page by itself, framed by a plain host page instead of the stage
 * editor. A folder exported once is served for all tests, and Trial plays the editor's part: it
 * posts messages into the frame and waits for answers among those the host page has collected. The
 * stage and the rest of a message are built by makeStage and payload, while clicks and drags go to
 * the entities inside the frame.
 */
import { expect, type FrameLocator, type Page, test } from '@playwright/test';
import { type StagePreviewPayload } from '#core';
import { DEFAULT_INTERACTION_LAYOUT, UniversalStageDataSchema } from '#schema';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { ExportedFolder } from './player-export.ts';

test.use({ launchOptions: { executablePath: findTestBrowser() } });

type Raw = Record<string, unknown>;

/** Long enough for a busy machine to get through a trial before its film ends. */
const FILM_SECONDS = 20;
/**
 * Both are set before the first test. As payload reads them, it can't be called while the file is
 * being loaded.
 */
let folder: ExportedFolder;
let address: string;
test.beforeAll(async () => {
  folder = new ExportedFolder({}, { 'film.mp4': { colour: 'red', seconds: FILM_SECONDS, tone: 300 } });
  address = await folder.serve();
});
test.afterAll(() => folder.end());

/**
 * Places are shares of the stage counted from its centre, so -0.3 is to the left or above.
 */
const place = (x: number, y: number) => ({ transform: { x, y, w: 0.2, h: 0.1 } });
/**
 * The schema fills in what is left out here. A click on the counter raises count and gold by one,
 * a double click shows the surprise and a hold hides it; the slider sends its output and raises
 * count when it arrives at its target. The argument goes into the counter's visual alone.
 */
const makeStage = (more: Raw = {}) =>
  UniversalStageDataSchema.parse({
    localVariables: [{ name: 'count', defaultValue: 0 }],
    outputs: [{ id: 'out', name: '出口' }],
    entities: [
      {
        id: 'counter',
        ...place(-0.3, 0),
        visual: { backgroundType: 'color', ...more },
        dataBinding: { sourceType: 'local_var', variableName: 'count', prefixText: '次数 ' },
        emitters: [
          { event: 'click', signalName: 'clicked', mutation: { variableName: 'local:count' } },
          { event: 'click', signalName: 'paid', mutation: { variableName: 'gold' } },
          { event: 'double_click', signalName: 'show' },
          { event: 'hold', signalName: 'hide' },
        ],
      },
      {
        id: 'purse',
        ...place(0.3, 0),
        dataBinding: { sourceType: 'global_var', variableName: 'gold', prefixText: '金币 ' },
      },
      {
        id: 'surprise',
        ...place(0, -0.3),
        defaultVisibility: 'hidden',
        visual: { text: '惊喜' },
        emitters: [
          { event: 'press', signalName: 'hide' },
          { event: 'release', signalName: 'show' },
        ],
        receivers: [
          { listenSignal: 'show', actionType: 'show_entity', animationPreset: 'fade_in' },
          { listenSignal: 'hide', actionType: 'hide_entity' },
        ],
      },
      {
        id: 'slider',
        ...place(0, 0.3),
        draggable: { enabled: true, targetZone: { x: 0.3, y: 0.3, w: 0.2, h: 0.1 } },
        triggerBinding: { mode: 'output', outputId: 'out' },
        emitters: [{ event: 'drag_reach_target', mutation: { variableName: 'local:count' } }],
      },
    ],
  });

/**
 * A complete message body, whose top-level fields can be replaced whole. An update with the same
 * resetKey keeps the variables that the trial has reached, although gold is sent as 0 again;
 * another key starts them afresh.
 */
const payload = (more: Partial<StagePreviewPayload> = {}): StagePreviewPayload => ({
  stage: makeStage(),
  globalVariables: { gold: 0 },
  resources: folder.snapshot.resources!,
  systemTexts: {},
  readOnlyGlobalVariables: [],
  previewRespectVisibility: true,
  themeLayout: DEFAULT_INTERACTION_LAYOUT,
  background: {
    mode: 'interaction_video',
    assetId: 'film.mp4',
    bgMediaUrl: `${address}assets/${'0'.repeat(64)}.mp4`,
    bgMediaType: 'video',
    timeRange: { start: 0, end: FILM_SECONDS, duration: FILM_SECONDS },
    startOffset: 0,
    mediaDuration: FILM_SECONDS,
    handleTimestamp: 0,
    sourceDescription: '',
  },
  containerW: 1280,
  containerH: 720,
  bgNaturalRatio: null,
  question: '',
  timeoutSeconds: 0,
  resetKey: 0,
  duration: FILM_SECONDS,
  videoTime: 0,
  playing: false,
  ...more,
});

/** The player page as the stage editor holds it. */
class Trial {
  /**
   * Counts the transport commands of this trial, so the tests can tell a command's answers by its
   * place in the order, starting at 1.
   */
  #revision = 0;
  readonly stage: FrameLocator;

  constructor(readonly page: Page) {
    this.stage = page.frameLocator('iframe');
  }

  /**
   * The first message waits until the page in the frame has announced that it listens, as one
   * posted earlier would be lost. The trial is handed out after the page has reported the stage
   * ready.
   */
  async open(): Promise<this> {
    await this.page.goto(`${address}studio.html`);
    await this.page.evaluate(() => {
      document.querySelector('iframe')!.src = './index.html?studioPreview=1&trial#/pages/stage-preview/index';
    });
    await this.heard('PREVIEW_BRIDGE_READY');
    await this.say({ type: 'INIT_STAGE_PREVIEW', payload: payload() });
    await this.heard('PREVIEW_READY');
    return this;
  }

  /**
   * The message is spread after the envelope, so a test could override a field of the latter.
   */
  say(message: Raw): Promise<void> {
    const envelope = { source: 'VANTORO_STAGE_PREVIEW', version: 2, sessionId: 'trial' };
    return this.page.evaluate((data) => frames[0]!.postMessage(data, '*'), { ...envelope, ...message });
  }

  /**
   * The number is raised before it is sent; a command sent through say leaves the count alone.
   */
  transport(action: string, videoTime?: number): Promise<void> {
    return this.say({ type: 'PREVIEW_TRANSPORT', action, videoTime, revision: ++this.#revision });
  }

  /** The newest message of a type that holds these values. */
  async heard(type: string, more: Raw = {}): Promise<Raw> {
    // Runs in the host page, so it gets its values as an argument rather than from this scope.
    // Messages that have already come count too: a wait can be over at once with an old one unless
    // the values tell it apart. They are compared by identity, which suits numbers, strings and
    // booleans but not objects.
    const find = ({ type, more }: { type: string; more: Raw }) =>
      (window as unknown as { heard: Raw[] }).heard.findLast(
        (message) => message.type === type && Object.entries(more).every(([key, value]) => message[key] === value),
      );
    const found = await this.page.waitForFunction(find, { type, more });
    return (await found.jsonValue())!;
  }

  entity(id: string) {
    return this.stage.locator(`[data-stage-entity="${id}"]`);
  }
}

test('entities answer to the hand, and an edited stage keeps its variables', async ({ page }) => {
  const trial = await new Trial(page).open();
  await trial.transport('play');
  const counter = trial.entity('counter');
  // Two clicks and one double click: count and gold go to 2, and the surprise appears.
  await counter.dblclick();
  await expect(counter).toHaveText('次数 2');
  const surprise = trial.entity('surprise');
  await expect(surprise).toHaveText('惊喜');
  // A sticker that hides while it is held still hears the finger go.
  await surprise.hover();
  // Pressing sends hide and releasing sends show, so the sticker vanishes under the pointer and
  // has to come back.
  await page.mouse.down();
  await expect(surprise).toHaveCount(0);
  await page.mouse.up();
  await expect(surprise).toHaveText('惊喜');
  // Held for 700 milliseconds it hides the surprise. The count stays at 2, so a hold isn't taken
  // for a click as well.
  await counter.click({ delay: 700 });
  await expect(surprise).toHaveCount(0);
  await expect(counter).toHaveText('次数 2');

  const slider = trial.entity('slider');
  const from = (await slider.boundingBox())!;
  const [x, y] = [from.x + from.width / 2, from.y + from.height / 2];
  // The middle is that of the slider's first place, so a pull works only while the slider is
  // there.
  const pull = async (distance: number) => {
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + distance, y, { steps: 5 });
    await page.mouse.up();
  };
  // Too short for a target 0.3 of the stage's width away, so the slider returns to its start. That
  // also makes the second pull begin in the right spot.
  await pull(60);
  await expect.poll(async () => (await slider.boundingBox())!.x).toBe(from.x);
  await pull(300);
  expect(await trial.heard('PREVIEW_OUTPUT')).toMatchObject({ outputId: 'out', outputName: '出口' });
  // A sticker that is only touched at its target doesn't arrive again.
  await slider.hover();
  await page.mouse.down();
  await page.mouse.move(x + 400, y, { steps: 5 });
  await page.mouse.up();

  const stage = makeStage({ backgroundColor: '#ff0000' });
  await trial.say({ type: 'UPDATE_STAGE_PREVIEW', payload: payload({ stage }) });
  // The new colour proves that the update has arrived; without waiting for it, the old stage could
  // pass the checks of the kept values.
  await expect(counter.locator('.stage-entity-button-inner')).toHaveCSS('background-color', 'rgb(255, 0, 0)');
  await expect(counter).toHaveText('次数 3');
  await expect(trial.entity('purse')).toHaveText('金币 2');
  await trial.say({ type: 'UPDATE_STAGE_PREVIEW', payload: payload({ stage, resetKey: 1 }) });
  await expect(counter).toHaveText('次数 0');
});

test("the author's transport rules the trial, which ends with its film", async ({ page }) => {
  const trial = await new Trial(page).open();
  expect(await trial.heard('PREVIEW_METADATA')).toMatchObject({ naturalRatio: 320 / 180 });
  // One second before the end, so that the test can see the film run out without playing it whole.
  const nearEnd = FILM_SECONDS - 1;
  await trial.transport('seek', nearEnd);
  expect(await trial.heard('PREVIEW_STATE', { revision: 1 })).toMatchObject({ videoTime: nearEnd, playing: false });
  await trial.transport('play');
  // Playing is awaited first, since a resting state under the same revision could otherwise be
  // taken for the end.
  await trial.heard('PREVIEW_STATE', { revision: 2, playing: true });
  expect(await trial.heard('PREVIEW_STATE', { revision: 2, playing: false })).toMatchObject({
    videoTime: FILM_SECONDS,
  });
  // Playing again at the end starts over, so the time falls below second 19.
  await trial.transport('play');
  const again = await trial.heard('PREVIEW_STATE', { revision: 3 });
  expect(again.videoTime).toBeLessThan(nearEnd);
  // Commands that were overtaken count no more.
  await trial.say({ type: 'PREVIEW_TRANSPORT', action: 'seek', videoTime: nearEnd, revision: 1 });
  await trial.transport('pause');
  expect((await trial.heard('PREVIEW_STATE', { revision: 4 })).videoTime).toBeLessThan(nearEnd);
});

test('a label that is too long for its button can still be read whole', async ({ page }) => {
  const trial = await new Trial(page).open();
  const visual = { text: '不管怎样，先跑上灯室看看那盏灯' };
  // Sized by the layout and styled by the theme, with no transform of its own.
  const stage = { entities: [{ id: 'long', layoutMode: 'layout', styleInherit: true, visual }] };
  const parsed = UniversalStageDataSchema.parse(stage);
  await trial.say({ type: 'UPDATE_STAGE_PREVIEW', payload: payload({ stage: parsed }) });
  const label = trial.entity('long').locator('.stage-entity-text');
  // Polled, because the text may be fitted after the stage has been drawn.
  const hasRoom = () =>
    label.evaluate((text) => {
      // A range over the text gives a rectangle for each line, so their number times the line
      // height is the room the text needs. Two lines of 24 pixels need 48 and pass from a
      // clientHeight of 47 on, the one pixel being left for rounding. A line height that isn't a
      // number would make the comparison false.
      const lines = document.createRange();
      lines.selectNodeContents(text);
      const height = lines.getClientRects().length * parseFloat(getComputedStyle(text).lineHeight);
      return height <= text.clientHeight + 1;
    });
  await expect.poll(hasRoom).toBe(true);
});
