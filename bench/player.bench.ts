/*
 * Measures the exported player in a real browser: how much script it loads, how fast a choice
 * leads to the next film, and how soon a large work shows its first picture. The first row opens
 * the export as a viewer would. The other two use withPlayer, which loads a page with the player
 * in a frame; functions evaluated in that frame post messages through the window around it and
 * watch for the film. A work has to be begun before any other message makes sense.
 */
import { chromium, type Frame } from '@playwright/test';
import { buildChapter, buildConnection, buildInteraction, buildScene } from '#schema/testing/work-builder.ts';
import { ExportedFolder, type Film } from '../e2e/player-export.ts';
import { findBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { placedChapter } from './large-chapter.ts';
import type { BenchRow } from './row.ts';

type Raw = Record<string, unknown>;
/** The window around the player's frame. */
interface StudioWindow {
  say(message: Raw): void;
}

const RUNS = 8;
const FILMS: Record<string, Film> = {
  'a.mp4': { colour: 'red', seconds: 20, tone: 300, size: '1920x1080' },
  'b.mp4': { colour: 'green', seconds: 20, tone: 400, size: '1920x1080' },
  'c.mp4': { colour: 'blue', seconds: 20, tone: 500, size: '1920x1080' },
};

/** What an export loaded up to its open star chart, before the player could run extensions. */
const SCRIPT_BYTES_BEFORE = 477_531;

export const rows: BenchRow[] = [
  {
    name: 'the script that a work without ordinary extensions loads, against what it did before there were any',
    limit: 1.12,
    async run() {
      const scenes = [buildScene('a', { isEntry: true, totalDuration: 600 })];
      const exported = new ExportedFolder({ chapters: [buildChapter({ scenes })] }, {});
      const browser = await chromium.launch({ executablePath: findBrowser() });
      try {
        const page = await browser.newPage();
        await page.goto(await exported.serve());
        await page.locator('.stage-entity.is-pressable', { hasText: '开始' }).click();
        await page.getByRole('button', { name: '探索进度' }).click();
        // The chart has to be drawn before the sizes are read, so that scripts loaded for it are
        // counted.
        await page.locator('.chart-stop').waitFor();
        const sizes = await page.evaluate(() =>
          (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
            .filter(({ name }) => name.endsWith('.js'))
            .map(({ decodedBodySize }) => decodedBodySize),
        );
        // The decoded size does not depend on compression. With the limit of 1.12, up to 534,834
        // bytes pass. Without an initial value, reduce throws on an empty list, so a page that
        // loaded no scripts fails the row and does not pass with 0.
        return sizes.reduce((sum, size) => sum + size) / SCRIPT_BYTES_BEFORE;
      } finally {
        await browser.close();
        exported.end();
      }
    },
  },
  {
    name: 'from a choice to the first frame of the next scene, loaded ahead',
    limit: 100,
    unit: 'ms',
    run: () => {
      // The id also picks the film: scene b plays b.mp4, which has to be a key of FILMS.
      const film = (id: string, more: Raw = {}) => buildScene(id, { videoAssetId: `${id}.mp4`, ...more });
      const outputs = ['b', 'c'].map((id) => ({ id, name: id, requiredConditions: [], variableEffects: [] }));
      // Each button triggers the output of the same id, and the connections below lead from
      // option-b and option-c to the scenes.
      const entities = outputs.map(({ id }) => ({
        id,
        type: 'button',
        triggerBinding: { mode: 'output', outputId: id },
      }));
      const chapter = buildChapter({
        scenes: [film('a', { isEntry: true }), film('b'), film('c')],
        interactions: [buildInteraction('ask', { stage: { entities, outputs }, timeoutSeconds: -1 })],
        connections: [
          buildConnection('a', 'a-end', 'ask'),
          buildConnection('ask', 'option-b', 'b'),
          buildConnection('ask', 'option-c', 'c'),
        ],
      });
      return withPlayer([chapter], async (frame, snapshot) => {
        await frame.evaluate(begin, snapshot);
        const times: number[] = [];
        for (let run = 0; run < RUNS; run++) {
          // Each run returns to the interaction, so the same choice can be made again.
          await frame.evaluate(say, { type: 'JUMP_TO_SCENE', sceneId: 'ask' });
          // Gives the player time to load the following films ahead, which is what the row is
          // about.
          await frame.waitForTimeout(1000);
          times.push(await frame.evaluate(untilNextFilm, { type: 'SELECT_OPTION', optionId: 'c' }));
        }
        return Math.min(...times);
      });
    },
  },
  {
    name: 'from the arrival of a work of 3,000 nodes to its first picture',
    limit: 1,
    unit: 's',
    run: () => {
      const chapter = placedChapter();
      const [first, ...rest] = chapter.scenes as Raw[];
      // Only the first scene gets a film, so the other nodes weigh on the arrival without adding
      // videos.
      const chapters = [{ ...chapter, scenes: [{ ...first, videoAssetId: 'a.mp4' }, ...rest] }];
      return withPlayer(chapters, async (frame, snapshot) => {
        const times: number[] = [];
        for (let run = 0; run < RUNS; run++) {
          times.push(await frame.evaluate(begin, snapshot));
          // begin stops at the first film that it finds on the screen, so the one of this run has
          // to go before the next.
          await frame.evaluate(say, { type: 'TEARDOWN' });
        }
        return Math.min(...times) / 1000;
      });
    },
  },
];

export async function withPlayer(chapters: Raw[], work: (frame: Frame, snapshot: object) => Promise<number>) {
  const exported = new ExportedFolder({ chapters }, FILMS);
  // The films are started by messages and not by a click, and browsers otherwise hold back
  // playback with sound.
  const args = ['--autoplay-policy=no-user-gesture-required'];
  const browser = await chromium.launch({ executablePath: findBrowser(), args });
  try {
    const page = await browser.newPage();
    await page.goto(`${await exported.serve()}studio.html`);
    // Waits until the outer window has heard something from the player, so the first message does
    // not come too early.
    await page.waitForFunction(() => (window as unknown as { heard: Raw[] }).heard.length > 0);
    // Frame 0 is the page itself and frame 1 the player. The await keeps browser and export alive
    // until the work is done.
    return await work(page.frames()[1]!, exported.withWebAddresses());
  } finally {
    await browser.close();
    exported.end();
  }
}

/**
 * Playwright sends the source of this function into the frame, so it can use only its argument and
 * the browser's globals. The same holds for begin and untilNextFilm, which is why they do not call
 * say.
 */
export function say(message: Raw): void {
  (window.parent as unknown as StudioWindow).say(message);
}

/** Milliseconds until the work's first film is on the screen. */
export async function begin(snapshot: object): Promise<number> {
  const studio = window.parent as unknown as StudioWindow;
  const settings = { debugProgressBar: false, autoTour: false, preferredMicrophoneId: '', clearSaves: true };
  const start = performance.now();
  studio.say({ type: 'CLEAR_SAVES', bundleId: 'draft-test' });
  studio.say({ type: 'INIT_STORY', snapshot, ...settings });
  studio.say({ type: 'PLAY' });
  // Looks once per animation frame, so the figure is exact to about one frame.
  while (!document.querySelector('.film-screen video:not(.is-waiting)')) await new Promise(requestAnimationFrame);
  return performance.now() - start;
}

/** Milliseconds from a message to the frame that shows another film. */
async function untilNextFilm(message: Raw): Promise<number> {
  const filmOnScreen = () => document.querySelector('.film-screen video:not(.is-waiting)');
  const before = filmOnScreen();
  const start = performance.now();
  (window.parent as unknown as StudioWindow).say(message);
  // Another film means another video element; during the change there may be none on the screen.
  while (!filmOnScreen() || filmOnScreen() === before) await new Promise(requestAnimationFrame);
  // A frame callback runs before its frame is painted, so only the next one shows that the new
  // film was drawn.
  await new Promise(requestAnimationFrame);
  return performance.now() - start;
}
