/*
 * Prepares a small work on disk, opens it in the studio and gives tests a way back to what was
 * saved. The order is fixed: open writes the files and starts the app, showStage then goes from
 * the graph to the stage, and chapter reads the file whenever it is asked. Ending the studio is
 * left to the caller.
 */
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Page } from '@playwright/test';
import type { PloqChapter } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { DEV_TOKEN, type DevBackend } from '../tools/dev-backend/server.ts';
import { foldAgentPanel } from './hand.ts';
import { expect, StudioApp } from './studio-app.ts';

/** A red square, for two seconds. */
const PAG = 'UEFHAScAAABVowABygBkZDwAAPBBAAAAUgECAoIBATxBAwDFAf8AAGRkAAAAAAAA';
/** A green oblong. */
const LOTTIE = {
  v: '5.7.0',
  fr: 30,
  ip: 0,
  op: 60,
  w: 200,
  h: 100,
  layers: [{ ty: 1, sc: '#00c060', sw: 200, sh: 100, ip: 0, op: 60, st: 0, ks: {} }],
};

/** A work of the sample's films: a storm whose first six seconds loop under a question, and a dawn at its end. */
export class StageWork {
  /**
   * Declared before folder, whose initial value is derived from it.
   */
  readonly studio = new StudioApp();
  readonly folder = join(this.studio.folder, 'work');

  /** With a backend the author is signed in there. */
  constructor(private readonly backend?: DevBackend) {}

  /**
   * The chapter passes through adapt once it is complete, and what adapt returns is written, so a
   * test can replace any part of it. Without a stage the question is built with undefined in its
   * place.
   */
  async open(stage?: object, adapt = (chapter: ReturnType<typeof buildChapter>) => chapter): Promise<Page> {
    const film = (name: string, totalDuration: number, x: number) => ({
      videoAssetId: `assets/films/${name}.mp4`,
      totalDuration,
      canvasPosition: { x, y: 0 },
    });
    const chapter = buildChapter({
      scenes: [
        buildScene('storm', {
          ...film('storm', 7, 0),
          isEntry: true,
          handles: [{ id: 'loop', label: '', timestamp: 0.5, loopDuration: 6 }],
        }),
        buildScene('dawn', {
          ...film('dawn', 8, 800),
          endingType: 'victory',
          handles: [{ id: 'end', label: '', timestamp: 8 }],
        }),
      ],
      interactions: [buildInteraction('ask', { stage, timeoutSeconds: -1, canvasPosition: { x: 400, y: 0 } })],
      connections: [buildConnection('storm', 'loop', 'ask')],
    });
    const story = buildWork({ chapters: [adapt(chapter)], meta: { screenOrientation: 'landscape' } });
    // Contents by path within the work. The two small animations are written along with the story.
    const files = {
      ...story,
      'assets/square.pag': Buffer.from(PAG, 'base64'),
      'assets/oblong.json': JSON.stringify(LOTTIE),
    };
    // The sample goes first, so that the story's own file wins where both have the same path.
    for (const part of ['.HV', 'assets'])
      cpSync(new URL(`../samples/lighthouse/${part}`, import.meta.url), join(this.folder, part), { recursive: true });
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(this.folder, path)), { recursive: true });
      writeFileSync(join(this.folder, path), content);
    }
    // Undefined without a backend; spreading that adds nothing, and the token is left out of the
    // arguments as well.
    const signIn = this.backend && { env: { VTS_API_BASE: this.backend.url } };
    const { page } = await this.studio.start({
      args: ['--project', 'work', ...(signIn ? [`--auth-token=${DEV_TOKEN}`] : [])],
      ...signIn,
    });
    // Tests drag by fixed numbers of pixels, so the window's size must not vary.
    await page.setViewportSize({ width: 1600, height: 1000 });
    await page.locator('.react-flow__node').first().waitFor({ state: 'attached' });
    return page;
  }

  /** As it is on the disk. */
  get chapter(): PloqChapter {
    // Parsed from the file at each call, so earlier results stay as they were and can be compared.
    // The work is written with a single chapter, hence the first file.
    const chapters = join(this.folder, 'chapters');
    return JSON.parse(readFileSync(join(chapters, readdirSync(chapters)[0]!), 'utf8')) as PloqChapter;
  }

  /** From the story graph, with the stage's film in place. */
  async showStage(nodeId = 'ask'): Promise<void> {
    // The view is fitted first so that the node is within reach of the double click. An opacity of
    // 1 means that the film has been faded in and can be measured.
    const { page } = this.studio;
    await foldAgentPanel(page);
    await page.getByRole('button', { name: '适应视图' }).click();
    await page.locator(`.react-flow__node[data-id="${nodeId}"] .sn-title`).dblclick();
    await expect(page.locator('video.stage-background')).toHaveCSS('opacity', '1');
  }
}
