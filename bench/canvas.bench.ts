/*
 * Measures how the canvas copes with a chapter of 3,000 nodes: opening it, moving about in it, and
 * drawing again after an edit. openChapter builds a work, imports it into a new studio and goes to
 * the chapter under test. withCanvases does this for a large and a small chapter at once and ends
 * both studios afterwards, while panCost uses one studio and a plain element as its yardstick.
 * Gestures are functions of a page, which frameTime repeats while the page records its frames.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame, Page } from '@playwright/test';
import { ingestPloqEntries } from '#schema';
import { buildChapter, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { packPloq } from '#studio/state/bundle/archive.ts';
import { chooseFile, foldAgentPanel } from '../e2e/hand.ts';
import { StudioApp } from '../e2e/studio-app.ts';
import { placedChapter } from './large-chapter.ts';
import type { BenchRow } from './row.ts';
import { startThreadClock } from './scriptTime.ts';

/**
 * openTime and frameTime keep the best of these runs; timeOfPanMove takes their mean.
 */
const RUNS = 3;
/** To the zoom at which the author works with a good part of the story in view, and to the smallest one. */
const HALF_SIZE = 0.5;
const WHOLE_CHAPTER = 0.15;
/**
 * Both the steps of a pan and the divisor that gives the time of one move, so the two have to stay
 * the same number.
 */
const PAN_MOVES = 60;
/** A pointer move that takes twice this is quick enough, whatever the plain element takes. */
const LEAST_MOVE_MS = 1.5;

export const rows: BenchRow[] = [
  {
    name: 'open a chapter of 3,000 nodes, over one of three',
    limit: 1,
    unit: 's',
    // The small chapter's time is taken off, which leaves what the size adds: 1,400 ms and 600 ms
    // give 0.8 s.
    run: () => withCanvases(async (large, small) => ((await openTime(large)) - (await openTime(small))) / 1000),
  },
  panCost('300', 100),
  panCost('3,000', 1000),
  againstSmallOne('pan the view of 3,000 nodes at half size', pan),
  againstSmallOne('zoom in 3,000 nodes from half size', zoom),
  againstSmallOne('drag a node among 3,000 at half size', dragNode),
  {
    name: 'pan with the whole chapter in view',
    limit: 34,
    unit: 'ms',
    run: () =>
      withCanvases(async (large) => {
        await zoomOut(large, WHOLE_CHAPTER);
        return frameTime(large, pan);
      }),
  },
  {
    name: 'cards drawn again after an edit of one',
    limit: 1,
    unit: 'cards',
    run: () => withCanvases(countRedrawnCards),
  },
];

type Gesture = (page: Page) => Promise<void>;

function againstSmallOne(name: string, gesture: Gesture): BenchRow {
  const run = () =>
    withCanvases(async (large, small) => {
      await Promise.all([zoomOut(large, HALF_SIZE), zoomOut(small, HALF_SIZE)]);
      // Measured one after the other, so that the two studios don't slow each other down.
      return (await frameTime(large, gesture)) / (await frameTime(small, gesture));
    });
  return { name: `${name}, against three nodes`, limit: 1.2, run };
}

/** Frame times come in steps of 16.7 ms, and hide how little is left of them. */
function panCost(nodes: string, interactions: number): BenchRow {
  const run = async () => {
    const studio = await openChapter(interactions);
    try {
      const { page } = studio;
      await zoomOut(page, HALF_SIZE);
      const own = await timeOfPanMove(page);
      // Only after the studio's own pans, since it hides the whole app and nothing brings it back.
      await page.evaluate(coverWithPlainElement);
      const plain = await timeOfPanMove(page);
      // With 4 ms for the studio and 0.5 ms for the plain element this gives 4 / 1.5, about 2.7,
      // and not 8.
      return own / Math.max(LEAST_MOVE_MS, plain);
    } finally {
      await studio.end();
    }
  };
  return { name: `main thread for each move of a pan in ${nodes} nodes, against one plain element`, limit: 2, run };
}

/** Processor time in milliseconds, over pans that each bring new cards into view. */
async function timeOfPanMove(page: Page): Promise<number> {
  const clock = await startThreadClock(page, 'TaskDuration');
  let time = 0;
  for (let i = 0; i < RUNS; i++) {
    const before = await clock.read();
    await pan(page);
    time += (await clock.read()) - before;
    // After the second reading, so that what the pan leaves to be done later is not counted.
    await page.waitForTimeout(1000);
  }
  await clock.stop();
  // 270 ms over three runs would be 270 / 3 / 60 = 1.5 ms for each move.
  return time / RUNS / PAN_MOVES;
}

/**
 * Runs inside the page, where the constants and imports of this module don't exist. The cover lies
 * over everything, so the same pan now moves only the plain box.
 */
function coverWithPlainElement(): void {
  const cover = document.createElement('div');
  const plain = cover.appendChild(document.createElement('div'));
  cover.style.cssText = 'position: fixed; inset: 0; z-index: 9999; background: #111';
  plain.style.cssText = 'width: 300px; height: 200px; background: #888; will-change: transform';
  cover.onpointermove = ({ x, y }) => (plain.style.transform = `translate(${x}px, ${y}px)`);
  document.getElementById('root')!.hidden = true;
  document.body.append(cover);
}

/** Two studios side by side, so that both have the same machine. */
async function withCanvases(work: (large: Page, small: Page) => Promise<number>): Promise<number> {
  const studios = await Promise.all([openChapter(1000), openChapter(1)]);
  try {
    return await work(studios[0].page, studios[1].page);
  } finally {
    await Promise.all(studios.map((studio) => studio.end()));
  }
}

export async function openChapter(interactions: number): Promise<StudioApp> {
  const studio = await new StudioApp().start();
  const { page } = studio;
  const bundle = join(studio.folder, 'work.ploq');
  // A small chapter in front gives showChapter somewhere to leave to and come back from.
  const opening = buildChapter({ scenes: [buildScene('opening', { isEntry: true })] });
  const work = ingestPloqEntries(buildWork({ chapters: [opening, placedChapter(interactions)] }));
  writeFileSync(bundle, Buffer.from(await (await packPloq(work)).arrayBuffer()));
  await chooseFile(page, bundle, () => page.getByRole('button', { name: '导入作品包' }).click());
  await untilShown(page);
  await foldAgentPanel(page);
  await showChapter(page, 'ArrowDown');
  return studio;
}

async function untilShown(page: Page): Promise<void> {
  // Leaves out a canvas that showChapter has marked as left, and one that is still setting up its
  // view.
  const canvas = '.react-flow:not([data-left], .canvas-viewport-initializing) .react-flow__node';
  await page.waitForSelector(canvas, { timeout: 60_000 });
}

/** The chapter below or above, on a canvas of its own. */
async function showChapter(page: Page, key: 'ArrowDown' | 'ArrowUp'): Promise<number> {
  // Has to come before the key: the old canvas already shows nodes, and unmarked it would end the
  // wait at once.
  await page.locator('.react-flow').evaluate((canvas) => canvas.setAttribute('data-left', ''));
  const start = performance.now();
  await page.keyboard.press(`Control+Alt+${key}`);
  await untilShown(page);
  return performance.now() - start;
}

async function openTime(page: Page): Promise<number> {
  let best = Infinity;
  for (let i = 0; i < RUNS; i++) {
    // The way back is not timed. The pause lets the opening chapter settle before the one that
    // counts.
    await showChapter(page, 'ArrowUp');
    await page.waitForTimeout(1000);
    best = Math.min(best, await showChapter(page, 'ArrowDown'));
  }
  return best;
}

async function zoomOut(page: Page, wanted: number): Promise<void> {
  // The a of the matrix is its horizontal scale, which is the zoom as long as the view isn't
  // rotated.
  const zoom = () =>
    page.locator('.react-flow__viewport').evaluate((element) => new DOMMatrix(getComputedStyle(element).transform).a);
  // The wheel acts on what lies under the pointer, so the pointer has to be over the canvas.
  await page.mouse.move(700, 450);
  // Stops at up to 0.02 above the wanted zoom, so 0.52 will do for 0.5. The canvas must allow that
  // zoom, or the loop goes on.
  while ((await zoom()) > wanted + 0.02) {
    await page.mouse.wheel(0, 60);
    await page.waitForTimeout(60);
  }
  await page.waitForTimeout(1000);
}

/** The time that 95 % of the frames keep, in milliseconds. */
export async function frameTime(page: Page, gesture: Gesture, drawing: Page | Frame = page): Promise<number> {
  let best = Infinity;
  for (let i = 0; i < RUNS; i++) {
    // The recorder stays in the page and is reached through the handle. It can run in another page
    // or frame than the gesture, by way of drawing.
    const frames = await drawing.evaluateHandle(recordFrames);
    await gesture(page);
    const times = await frames.evaluate((recording) => recording.stop());
    // Of 200 sorted times this takes the one at index 190.
    best = Math.min(best, times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!);
    await page.waitForTimeout(300);
  }
  return best;
}

function recordFrames() {
  const times: number[] = [];
  let last = performance.now();
  let frame = requestAnimationFrame(function next(now) {
    times.push(now - last);
    last = now;
    frame = requestAnimationFrame(next);
  });
  return {
    stop() {
      cancelAnimationFrame(frame);
      // The first time runs from the start of the recording to the next frame, not from one frame
      // to another, so it is dropped.
      return times.slice(1);
    },
  };
}

async function pan(page: Page): Promise<void> {
  await page.mouse.move(700, 450);
  await page.mouse.down({ button: 'middle' });
  // The pointer starts at the same point each time but the view isn't moved back, so repeated pans
  // go further into the chapter.
  await page.mouse.move(400, 300, { steps: PAN_MOVES });
  await page.mouse.up({ button: 'middle' });
}

async function zoom(page: Page): Promise<void> {
  await page.mouse.move(700, 450);
  for (let i = 0; i < 40; i++) {
    // Twenty notches in and twenty out, so that the next run starts from about the same zoom.
    await page.mouse.wheel(0, i < 20 ? -20 : 20);
    await page.waitForTimeout(16);
  }
}

async function dragNode(page: Page): Promise<void> {
  // Read anew for each run, because the run before has moved the node.
  const { x, y } = (await page.locator('.react-flow__node').first().boundingBox())!;
  await page.mouse.move(x + 30, y + 30);
  await page.mouse.down();
  await page.mouse.move(x + 130, y + 90, { steps: 60 });
  await page.mouse.up();
}

async function countRedrawnCards(page: Page): Promise<number> {
  await page.locator('.react-flow__node').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '设置节点分组' }).click();
  await page.getByPlaceholder('输入分组名称').fill('开场');
  // Starts only once the menu has been used and the name typed, so that drawing for those isn't
  // counted.
  const redrawn = await page.evaluateHandle(() => {
    const cards = new Set<Element>();
    const observer = new MutationObserver((changes) => {
      for (const { target } of changes) {
        // A change belongs to the card around it, and the set counts a card once however often it
        // changes. Changes to the list itself have no card above them and are skipped.
        const card = (target as Element).closest('.react-flow__node');
        if (card) cards.add(card);
      }
    });
    observer.observe(document.querySelector('.react-flow__nodes')!, {
      subtree: true,
      childList: true,
      attributes: true,
    });
    return cards;
  });
  await page.keyboard.press('Enter');
  await page.getByText('开场', { exact: true }).first().waitFor();
  // Cards that are drawn again after the name has appeared still count.
  await page.waitForTimeout(500);
  return redrawn.evaluate((cards) => cards.size);
}
