/*
 * Plays a small exported story in a browser and jumps through its star chart in both directions.
 * The served page holds the player in an iframe. Commands go in through the page's `say`, and what
 * comes back is looked up in its `heard` list, while the chart itself is clicked inside the frame.
 * The order matters at the beginning: the bridge reports ready, the story is sent and reports
 * ready, and then it is played.
 */
import { expect, type Page, test } from '@playwright/test';
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { ExportedFolder } from './player-export.ts';

test.use({ launchOptions: { executablePath: findTestBrowser() } });

type Message = Record<string, unknown>;
interface StudioWindow {
  heard: Message[];
  say(message: Message): void;
}

/**
 * `more` is spread last, so what it names replaces the default whole: 'road' gets 600 seconds and
 * an empty list of handles, not the 'end' handle at second 1.
 */
const still = (id: string, more: Message = {}) =>
  buildScene(id, { label: id, totalDuration: 1, handles: [{ id: 'end', timestamp: 1, label: 'end' }], ...more });

/** Taking the coin adds one to the variable and leads to a long scene. */
const work = () =>
  new ExportedFolder(
    {
      variables: { importantInfo: [{ name: 'coins', displayName: '硬币', initialValue: 0 }], props: [] },
      chapters: [
        buildChapter({
          scenes: [still('start', { isEntry: true }), still('road', { totalDuration: 600, handles: [] })],
          interactions: [
            buildInteraction('fountain', {
              label: '喷泉',
              stage: {
                entities: [
                  {
                    id: 'coin',
                    type: 'button',
                    name: '硬币',
                    transform: { x: 0, y: 0, w: 0.2, h: 0.1 },
                    triggerBinding: { mode: 'output', outputId: 'take' },
                  },
                ],
                outputs: [
                  {
                    id: 'take',
                    name: '拿走硬币',
                    requiredConditions: [],
                    variableEffects: [{ variableName: 'coins', operator: '+', value: 1 }],
                  },
                ],
              },
            }),
          ],
          connections: [
            buildConnection('start', 'end', 'fountain'),
            buildConnection('fountain', 'option-take', 'road'),
          ],
        }),
      ],
    },
    {},
  );

/**
 * The function runs in the page and cannot see variables of the test, so the message is passed as
 * an argument.
 */
const say = (page: Page, message: Message) =>
  page.evaluate((sent) => (window as unknown as StudioWindow).say(sent), message);
/**
 * Answers the latest message of a type, or undefined while none has come, so callers poll it.
 * Earlier messages stay in the list; where a type repeats, the callers compare its contents too.
 */
const heard = (page: Page, type: string) =>
  page.evaluate(
    (wanted) => (window as unknown as StudioWindow).heard.findLast((message) => message.type === wanted),
    type,
  );

test('going back by the star chart restores the variables, and the way that was left stays open', async ({ page }) => {
  // Made before the try, so that the finally block can end it even when serving or opening the
  // page fails.
  const folder = work();
  try {
    await page.goto(`${await folder.serve()}studio.html`);
    const player = page.frameLocator('iframe');
    const stop = (id: string) => player.locator(`[data-node="${id}"]`);
    await expect.poll(() => heard(page, 'BRIDGE_READY')).toBeTruthy();
    await say(page, { type: 'INIT_STORY', snapshot: folder.snapshot, autoTour: false, debugProgressBar: false });
    await expect.poll(() => heard(page, 'STORY_READY')).toBeTruthy();
    await say(page, { type: 'PLAY' });
    await expect.poll(() => heard(page, 'INTERACTION_CHANGE')).toMatchObject({ interactionId: 'fountain' });
    // The output 'take' adds 1 to the initial 0, and its connection 'option-take' leads on to
    // 'road'.
    await say(page, { type: 'SELECT_OPTION', optionId: 'take' });
    await expect.poll(() => heard(page, 'VARIABLES_CHANGE')).toMatchObject({ variables: { coins: 1 } });

    await player.getByRole('button', { name: '探索进度' }).click();
    await stop('fountain').click();
    await player.getByRole('button', { name: '回到这里' }).click();
    // The jump brings back the value from before the choice: 0, not the 1 just reached.
    await expect.poll(() => heard(page, 'VARIABLES_CHANGE')).toMatchObject({ variables: { coins: 0 } });
    await expect.poll(() => heard(page, 'INTERACTION_CHANGE')).toMatchObject({ interactionId: 'fountain' });
    // The chart has closed after the jump, so it must be opened again for the next one, this time
    // by message.
    await expect(stop('fountain')).toBeHidden();

    await say(page, { type: 'TOGGLE_STAR_CHART' });
    await stop('road').click();
    await player.getByRole('button', { name: '回到这里' }).click();
    // No option is chosen on this way, so the jump itself has to bring the coins from 0 to 1.
    await expect.poll(() => heard(page, 'VARIABLES_CHANGE')).toMatchObject({ variables: { coins: 1 } });
  } finally {
    folder.end();
  }
});
