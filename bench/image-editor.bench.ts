/*
 * Measures the picture editor in a running studio: baking a large picture, dragging among many
 * layers, and importing a layered file. `inEditor` makes a photo of the wanted size in a copied
 * sample work, opens it in the editor and ends the studio afterwards. To be independent of the
 * machine, two rows divide by a reference done in the same page and the third by the same drag
 * with fewer layers.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import type * as Psd from 'ag-psd';
import { writePsdBuffer } from 'ag-psd';
import sharp from 'sharp';
import { centreOf, drag, dropFiles } from '../e2e/hand.ts';
import { editPicture, onPicture, openEditorTab } from '../e2e/image-editor.ts';
import { StudioApp } from '../e2e/studio-app.ts';
import { type BenchRow, fastest } from './row.ts';
import { scriptTime } from './scriptTime.ts';

const ROUNDS = 3;

export const rows: BenchRow[] = [
  {
    name: 'a 12-megapixel bake with sharpen, tone, HSL, curves and grain, against inverting the picture',
    limit: 8,
    run: () =>
      inEditor([4000, 3000], async (page) => {
        // Taken first, while the picture is still a plain `img`; once edits apply, a `div` shows
        // it.
        const reference = await fastest(ROUNDS, () => page.locator('img.image-base').evaluate(invert));
        await openEditorTab(page, '调色');
        await page.getByRole('button', { name: /^HSL/ }).click();
        for (const name of ['锐化', '高光', '阴影', '颗粒', '明度'])
          await page.getByRole('slider', { name }).fill('40');
        await page.getByRole('button', { name: /^曲线/ }).click();
        await page.locator('.image-curve').click({ position: { x: 80, y: 90 } });
        // The edits must be on show before saving, or the clock would also cover their first
        // preview.
        await page.locator('div.image-base').waitFor();
        return (await page.getByRole('button', { name: '另存为新素材' }).evaluate(timeUntilEncoded)) / reference;
      }),
  },
  {
    name: 'script of a drag among 40 picture layers, against 2',
    limit: 2,
    run: async () => (await dragTime(40)) / (await dragTime(2)),
  },
  {
    name: 'from a 30-layer file to the open picker, against reading it and encoding each layer',
    limit: 1.5,
    run: () =>
      inEditor([1920, 1080], async (page, work) => {
        const file = await layeredFile(work, 30, 900);
        // Defines the global `agPsd` in the page, which `readAndEncode` needs.
        await page.evaluate(readFileSync(new URL('../node_modules/ag-psd/dist/bundle.js', import.meta.url), 'utf8'));
        // The bytes stay in the page behind a handle, so fetching them is not part of the
        // reference.
        const bytes = await page.evaluateHandle(
          async (url) => (await fetch(url)).arrayBuffer(),
          `vantoro-local://local${file}`,
        );
        const reference = await fastest(ROUNDS, () => page.evaluate(readAndEncode, bytes));
        const untilPicker = async () => {
          const start = performance.now();
          await openPicker(page, file);
          const time = performance.now() - start;
          // Closes the picker after the clock has been read, so that the next call starts without
          // a dialog.
          await page.keyboard.press('Escape');
          return time;
        };
        // The three calls run one after another, since each argument is awaited before the next is
        // evaluated.
        return Math.min(await untilPicker(), await untilPicker(), await untilPicker()) / reference;
      }),
  },
];

/** Soft shapes of every colour. */
const photograph = async (width: number, height: number) => {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  // Noise of 80 by 60 pixels, enlarged below, blurs into patches.
  const small = sharp({ create: { width: 80, height: 60, channels: 3, background: '#000', noise } });
  return sharp(await small.png().toBuffer()).resize(width, height, { fit: 'fill' });
};

async function inEditor(size: [number, number], measure: (page: Page, work: string) => Promise<number>) {
  const studio = new StudioApp();
  // Copy and photo have to exist before the studio starts, as it opens this work at once.
  const work = studio.copySample();
  await (await photograph(...size)).toFile(join(work, 'photo.jpg'));
  try {
    const { page } = await studio.start({ args: ['--project', 'work'] });
    await editPicture(page, 'photo.jpg');
    return await measure(page, work);
  } finally {
    await studio.end();
  }
}

async function layeredFile(work: string, count: number, side: number): Promise<string> {
  // A layer's pixels need four channels: a side of 900 takes 900 × 900 × 4 = 3,240,000 bytes.
  const pixels = await (await photograph(side, side)).ensureAlpha().raw().toBuffer();
  const imageData = { width: side, height: side, data: new Uint8ClampedArray(pixels) };
  const children = Array.from({ length: count }, (_, index) => ({
    left: 960 - side / 2 - index,
    top: 540 - side / 2,
    imageData,
  }));
  writeFileSync(join(work, 'layers.psd'), writePsdBuffer({ width: 1920, height: 1080, children }));
  return join(work, 'layers.psd');
}

async function openPicker(page: Page, file: string): Promise<void> {
  await dropFiles(page, [file], ...(await centreOf(page.locator('.image-frame'))));
  // An image inside the dialog, not the dialog alone, counts as open.
  await page.waitForFunction(() => document.querySelector('[role="dialog"] img'));
}

/** Fails when the drag bakes the picture again or writes a layer's file. */
const dragTime = (layers: number) =>
  inEditor([1920, 1080], async (page, work) => {
    await openEditorTab(page, '变换');
    // Gives the picture an edit, so that there is a baked canvas to watch during the drag.
    await page.getByRole('button', { name: '水平翻转' }).click();
    await openPicker(page, await layeredFile(work, layers, 300));
    await page.getByRole('button', { name: `导入 ${layers} 个图层` }).click();
    // While the manifest does not exist, the error's text stands in for it; that holds no `"src"`,
    // so the loop goes on waiting.
    const manifest = () => readFile(join(work, '.HV/edits/photo_jpg/manifest.json'), 'utf8').catch(String);
    // Splitting gives one piece more than there are matches: 40 layers are all recorded once there
    // are 41 pieces.
    while ((await manifest()).split('"src"').length <= layers) await page.waitForTimeout(200);
    const folder = join(work, '.HV/edits/photo_jpg/layers');
    const writtenAt = () =>
      readdirSync(folder)
        .map((name) => statSync(join(folder, name)).mtimeMs)
        .join();
    // Both are taken before the drag. A rewritten or added file changes the joined times, and a
    // new bake shows by the old canvas having left the page.
    const [before, baked] = [writtenAt(), await page.locator('div.image-base canvas').elementHandle()];

    const [here, there] = [await onPicture(page, 50, 50), await onPicture(page, 30, 40)];
    const toAndFro = async () => {
      // Ten drags, there on even turns and back on odd ones, so each round begins where the last
      // began.
      for (let turn = 0; turn < 10; turn++) await (turn % 2 ? drag(page, there, here) : drag(page, here, there));
    };
    let best = Infinity;
    for (let round = 0; round < ROUNDS; round++) best = Math.min(best, await scriptTime(page, toAndFro));
    if (writtenAt() !== before) throw new Error('the drag wrote a layer file');
    if (!(await baked.evaluate(({ isConnected }) => isConnected))) throw new Error('the drag baked the picture again');
    await page.getByRole('button', { name: '关闭编辑器' }).click();
    await page.getByRole('button', { name: '确认', exact: true }).click();
    return best;
  });

// In the page

async function invert(image: HTMLImageElement): Promise<void> {
  const { naturalWidth: width, naturalHeight: height } = image;
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  // `willReadFrequently` asks for a canvas in main memory, which makes reading its pixels back
  // cheap.
  const pen = canvas.getContext('2d', { willReadFrequently: true })!;
  pen.drawImage(image, 0, 0);
  const pixels = pen.getImageData(0, 0, width, height);
  const { data } = pixels;
  // Every fourth byte is alpha and stays as it is; a colour value of 40 becomes 215.
  for (let at = 0; at < data.length; at++) if (at % 4 !== 3) data[at] = 255 - data[at]!;
  pen.putImageData(pixels, 0, 0);
  // Encoding belongs to the reference, because the measured bake ends with an encoded picture too.
  await new Promise((done) => canvas.toBlob(done, 'image/jpeg', 0.92));
}

/** Saving a copy takes the digest of the encoded picture first. */
function timeUntilEncoded(save: HTMLElement): Promise<number> {
  // Bound to its owner, since the browser's `digest` refuses to run detached from it.
  const digest = crypto.subtle.digest.bind(crypto.subtle);
  const start = performance.now();
  return new Promise((done) => {
    // Has to be in place before the click. Later calls still reach the real digest, and calling
    // `done` again has no effect on a settled promise.
    crypto.subtle.digest = (...given) => {
      done(performance.now() - start);
      return digest(...given);
    };
    save.click();
  });
}

async function readAndEncode(bytes: ArrayBuffer): Promise<void> {
  const { readPsd } = (globalThis as unknown as { agPsd: typeof Psd }).agPsd;
  // Skips the merged picture and the thumbnail, so only the layers are decoded. They are then
  // encoded one at a time.
  const { children = [] } = readPsd(bytes, { skipCompositeImageData: true, skipThumbnail: true });
  for (const { canvas } of children) await new Promise((done) => canvas!.toBlob(done));
}
