/*
 * Drives the image editor through its commands and checks what comes out: its state, the rendered
 * file, or the files written to a stubbed project. A typical test opens an editor from
 * `stubEditors`, changes its state, calls `renderEdit` and reads the result with `coloursAt`,
 * whose places are percentages and whose `-` means transparent. The expected colours rest on the
 * default test picture: 101 by 60 pixels, white at the top left, red at the bottom left and blue
 * on the right. Saving tests instead follow a session through `saveAsNewAsset` or `overwriteImage`
 * and look at the project's files, the bridge calls and `onClose`. Baked previews appear
 * asynchronously, so tests poll for them.
 */
import { expect, test, vi } from 'vitest';
import { editImage } from '#studio/core-api/image/edit.ts';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import {
  blurRadiusOf,
  DEFAULT_ADJUST,
  DEFAULT_TRANSFORM,
  flipAsShown,
  lengthUnitOf,
} from '#studio/state/images/adjustments.ts';
import { drawEffects } from '#studio/state/images/bake.ts';
import { createPen, drawAtSize, encodeCanvas, loadBlobImage, readPixels } from '#studio/state/images/pictures.ts';
import { digestHex } from '#studio/state/files/assetFiles.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { createSticker, createText } from '../layers/records.ts';
import { coloursAt, stubEditors, testPicture } from '../testEditor.ts';
import { fitPictureInto, setActiveTab, stepHistory, transformPicture } from './commands.ts';
import { DEFAULT_CROP_RECT } from '../layers/crop.ts';
import { applyCrop, clearPart, inPendingCrop, setAspectRatio } from './cropping.ts';
import { handleStickerFile } from './intake.ts';
import { handleEditorKey } from './keys.ts';
import { appendStickerLayers, appendTextLayers, moveLayer, updateText } from './layerEdits.ts';
import { renderEdit } from './render.ts';
import { overwriteImage, saveAsNewAsset } from './session.ts';
import { currentImage, hasUnsavedChanges } from './state.ts';

const EDITED = '/film/assets/images/edited';
/**
 * In percent of the picture before it is turned or mirrored. Of the 101 pixel wide test picture it
 * leaves 50.
 */
const RIGHT_HALF = { x: 50, y: 0, width: 50, height: 100 };

test('a burst is one step, thirty are kept, a drag is taken back, and on their tab crops are undone first', async () => {
  const { editor } = await stubEditors().open();
  const now = vi.spyOn(performance, 'now');
  for (let brightness = 0; brightness < 93; brightness++) {
    // Three changes lie 100 ms apart, then 1100 ms pass: 0, 100, 200, 1300 and so on. The 93
    // changes therefore make 31 bursts, which end at a brightness of 2, 5, 8 up to 92.
    now.mockReturnValue(brightness * 100 + Math.floor(brightness / 3) * 1000);
    editor.change({ adjust: { ...DEFAULT_ADJUST, brightness } });
  }
  editor.set({ cropRect: RIGHT_HALF });
  await applyCrop(editor);
  const shown = () => [currentImage(editor.state).width, editor.state.edit.adjust.brightness];
  expect(shown()).toEqual([50, 92]);
  // The first undo takes back the crop, the second the whole last burst from 90 to 92, which leads
  // to 89.
  stepHistory(editor, 'undo');
  stepHistory(editor, 'undo');
  expect(shown()).toEqual([101, 89]);
  for (let step = 0; step < 40; step++) stepHistory(editor, 'undo');
  // Of 31 steps the oldest has been dropped, so undoing ends after the first burst, at 2 and not
  // at 0. The crop takes up none of the thirty places, or the end would be 5.
  expect(shown()).toEqual([101, 2]);
  editor.change({ filterPreset: 'bw' });
  // A new change after an undo drops the steps that could have been redone.
  expect(editor.state.canRedoEdit).toBe(false);

  const before = editor.state.edit;
  editor.beginDrag();
  for (const filterPreset of ['cold', 'film'] as const) {
    // The clock is still mocked, so this adds a second to its last value. Outside a drag, such a
    // gap would make two separate steps.
    now.mockReturnValue(performance.now() + 1000);
    editor.change({ filterPreset });
  }
  editor.takeBackDrag({});
  // The same object has to come back, not just an equal one.
  expect(editor.state.edit).toBe(before);
  stepHistory(editor, 'undo');
  // The drag has left no step of its own, so one undo goes straight back past `bw`.
  expect(editor.state.edit.filterPreset).toBe('none');
  editor.beginDrag();
  editor.change({ filterPreset: 'cold' });
  editor.takeBackDrag({});
  editor.stepEditHistory('redo');
  // The redo that was there before the drag survives it, though a lasting change would have
  // dropped it.
  expect(editor.state.edit).toBe(before);
});

test('the picture is mirrored, then turned, and the layers lie on it in their order', async () => {
  const { open, holdUploads } = stubEditors();
  holdUploads();
  const { editor } = await open();
  editor.change({ transform: { rotation: 90, flipH: true, flipV: false } });
  const turned = await renderEdit(editor);
  // Mirroring across and then turning by 90 degrees brings a point (x, y) to (100 - y, 100 - x).
  // The place (25, 25) thus shows (75, 75) of the source, which is blue. In the other order, white
  // would be there.
  expect(await coloursAt(turned, [25, 25], [25, 75], [75, 75])).toEqual(['00f', 'f00', 'fff']);

  const box = { id: 'box', kind: 'rectangle', style: 'fill', color: '#00ff00', size: 1 } as const;
  // The box covers 40 to 90 percent of the width, and the sticker added below covers 20 to 80. At
  // 5 there is neither, at 30 just the sticker, and at 65 both, so that the last place tells which
  // one is on top.
  editor.change({ bgHidden: true, drawShapes: [{ ...box, start: { x: 40, y: 0 }, end: { x: 90, y: 100 } }] });
  const sticker = { ...createSticker(editor.hold(await testPicture()), 2), widthPct: 60, rotation: 180 };
  // At 200 percent the hidden sticker would cover the place at 5 percent too, if it were drawn.
  appendStickerLayers(editor, [sticker, { ...sticker, id: 'unseen', widthPct: 200, hidden: true }]);
  const colours = async () => coloursAt(await renderEdit(editor), [5, 50], [30, 50], [65, 45]);
  expect(await colours()).toEqual(['-', '00f', 'f00']);
  moveLayer(editor, 'draw', 'top');
  expect(await colours()).toEqual(['-', '00f', '0f0']);
});

test('each ratio is fitted into the crop frame that was set by hand, which comes back with none', async () => {
  const { editor } = await stubEditors().open();
  const byHand = { x: 10, y: 20, width: 80, height: 60 };
  editor.set({ cropRect: byHand });
  // The square ratio comes twice, with 16:9 between. If each ratio were fitted into the frame
  // before it, the frames would shrink and the two squares would differ.
  const frames = (['9:16', '1:1', '16:9', '1:1', 'free'] as const).map((ratio) => {
    setAspectRatio(editor, ratio);
    return editor.state.cropRect;
  });
  expect(frames[3]).toEqual(frames[1]);
  expect(frames[4]).toEqual(byHand);
  // The frame set by hand ends at 10 + 80 = 90 and 20 + 60 = 80. The extra 0.01 allows for
  // rounding.
  expect(
    frames.every(({ x, y, width, height }) => x >= 10 && y >= 20 && x + width <= 90.01 && y + height <= 80.01),
  ).toBe(true);
});

test('a crop, pending or applied, leaves the layers where they lie on the picture', async () => {
  const { open, holdUploads } = stubEditors();
  holdUploads();
  const { editor } = await open();
  const box = { id: 'box', kind: 'rectangle', style: 'fill', color: '#00ff00', size: 1 } as const;
  editor.change({
    transform: { rotation: 90, flipH: true, flipV: false },
    drawShapes: [{ ...box, start: { x: 10, y: 10 }, end: { x: 40, y: 40 } }],
  });
  const sticker = { ...createSticker(editor.hold(await testPicture()), 2), xPct: 25, yPct: 25, widthPct: 20 };
  appendStickerLayers(editor, [sticker]);
  // The top left quarter of the turned picture.
  editor.set({ cropRect: { x: 50, y: 50, width: 50, height: 50 } });
  // Places are now percentages of the crop, so they are halved on the turned picture: (25, 50) is
  // (12.5, 25). The drawing spans 10 to 40 there and the sticker 15 to 35. Across, the places meet
  // the bare picture at 2.5, the drawing at 12.5, the sticker at 32.5 and the drawing again at
  // 37.5.
  const colours = async () => coloursAt(await renderEdit(editor), [5, 5], [25, 50], [65, 50], [75, 50]);
  expect(await colours()).toEqual(['00f', '0f0', '00f', '0f0']);
  await applyCrop(editor);
  expect(await colours()).toEqual(['00f', '0f0', '00f', '0f0']);
  stepHistory(editor, 'undo');
  // Undoing the crop also has to give the layers back their exact former positions, with no
  // rounding left over.
  expect(editor.state.edit.stickerLayers).toEqual([sticker]);
});

test('a drawing keeps its size on the picture when the window gets smaller, also after an undo', async () => {
  const { editor } = await stubEditors().open();
  const stroke = { id: 'line', color: '#00ff00', size: 20, points: [20, 80].map((x) => ({ x, y: 50 })) };
  editor.change({ drawPaths: [stroke] });
  editor.stepEditHistory('undo');
  // The window shrinks while the stroke is only in the redo history, so the sizes held there have
  // to be adapted as well.
  fitPictureInto(editor, { width: 50, height: 30 });
  editor.stepEditHistory('redo');
  // A stroke of 20 pixels in the middle of 60 covers about 33 to 67 percent of the height. If its
  // size were kept while the picture is shown at half the scale, it would be 40 pixels and colour
  // the place at 25 percent too.
  expect(await coloursAt(await renderEdit(editor), [75, 37], [75, 63], [75, 25])).toEqual(['0f0', '0f0', '00f']);
});

test('layers are turned and mirrored with the picture, also when its background is hidden', async () => {
  const { open, files, holdUploads } = stubEditors();
  holdUploads();
  files.set('/film/wide.png', await testPicture(400, 200));
  const { editor } = await open('wide.png');
  const sticker = createSticker(editor.hold(await testPicture(400, 200)), 2);
  appendStickerLayers(editor, [{ ...sticker, xPct: 70, yPct: 40, widthPct: 40, rotation: 90 }]);
  const triangle = { id: 'tip', kind: 'triangle', style: 'fill', color: '#00ff00', size: 1 } as const;
  editor.change({ drawShapes: [{ ...triangle, start: { x: 2, y: 32 }, end: { x: 42, y: 98 } }] });
  // A grid of 35 places, whose colours are compared after each change by working out where every
  // place has gone.
  const places = [5, 20, 35, 45, 65, 75, 95].flatMap((x) => [5, 25, 45, 65, 85].map((y): [number, number] => [x, y]));
  const before = await coloursAt(await renderEdit(editor), ...places);

  // Mirroring and turning are done one after the other, so the layers have to be carried along
  // correctly from a transform that is already set.
  transformPicture(editor, { rotation: 0, flipH: true, flipV: false });
  transformPicture(editor, { rotation: 90, flipH: true, flipV: false });
  const turned = places.map(([x, y]): [number, number] => [100 - y, 100 - x]);
  expect(await coloursAt(await renderEdit(editor), ...turned)).toEqual(before);
  editor.change({ bgHidden: true });
  const alone = await coloursAt(await renderEdit(editor), ...turned);
  // Where the hidden background leaves a gap, the former colour is filled in. The comparison thus
  // covers just the places that a layer paints.
  expect(alone.map((colour, at) => (colour === '-' ? before[at] : colour))).toEqual(before);
  // Makes sure that the grid meets the drawing, all parts of the sticker and some empty places.
  // Otherwise the comparison above could pass with nothing to compare.
  expect(new Set(alone)).toEqual(new Set(['-', '0f0', 'fff', 'f00', '00f']));

  editor.change({ bgHidden: false });
  const { transform } = editor.state.edit;
  // The flags mirror the picture before it is turned. At 90 degrees, a mirroring that is seen from
  // left to right therefore needs `flipV`, not `flipH`.
  const flip = flipAsShown(transform, 'across');
  transformPicture(editor, { ...transform, [flip]: !transform[flip] });
  const mirrored = turned.map(([x, y]): [number, number] => [100 - x, y]);
  expect(await coloursAt(await renderEdit(editor), ...mirrored)).toEqual(before);
});

test('a text stays as it is when the picture is turned, and follows a slope when it is mirrored', async () => {
  const { editor } = await stubEditors().open();
  appendTextLayers(
    editor,
    [0, 30, 90].map((rotation) => ({ ...createText(), yPct: 10, rotation })),
  );
  const angles = (rotation: number, flipH: boolean) => {
    transformPicture(editor, { rotation, flipH, flipV: false });
    return editor.state.edit.textLayers.map((text) => text.rotation);
  };
  // Turning changes neither the angles nor, as checked next, the place and size: a title at the
  // top stays upright at the top.
  expect(angles(90, false)).toEqual([0, 30, 90]);
  expect(editor.state.edit.textLayers[0]).toMatchObject({ xPct: 50, yPct: 10, fontSizePct: 6 });
  // A slope of 30 becomes -30 in the mirror. An upright text at 90 stays at 90, since -90 would
  // make it read the other way.
  expect(angles(90, true)).toEqual([0, -30, 90]);
});

test('a title on a pending crop stays on its top when the picture is turned', async () => {
  const { editor } = await stubEditors().open();
  setActiveTab(editor, 'transform');
  editor.set({ cropRect: RIGHT_HALF });
  appendTextLayers(editor, [{ ...createText(), xPct: 75, yPct: 10 }]);
  transformPicture(editor, { ...DEFAULT_TRANSFORM, rotation: 90 });
  // The right half has become the lower one.
  expect(editor.state.edit.textLayers[0]).toMatchObject({ xPct: 50, yPct: 55 });
});

// The turned picture is 60 pixels wide, and so is the crop. A sticker of 30 percent is 18 wide and
// about 10.7 high, which fits the half. The strip is only about 10.1 high, so the sticker has to
// shrink to 17 pixels, or 28 percent.
test.each([
  ['a half', 50, 30],
  ['a strip that is lower than the picture would be', 10, 28],
])('new layers lie whole in the middle of a pending crop: %s', async (_, width, widthPct) => {
  const { open, holdUploads } = stubEditors();
  holdUploads();
  const { editor } = await open();
  transformPicture(editor, { rotation: 90, flipH: true, flipV: false });
  editor.set({ cropRect: { x: 0, y: 0, width, height: 100 } });
  appendTextLayers(editor, [inPendingCrop(editor.state, createText())]);
  await handleStickerFile(editor, new File([await testPicture()], 'b.png', { type: 'image/png' }));
  await applyCrop(editor);
  // After the crop is applied, percentages refer to the cropped picture, so a new text has its
  // usual place and size again.
  expect(editor.state.edit).toMatchObject({
    textLayers: [{ xPct: 50, yPct: 50, fontSizePct: 6 }],
    stickerLayers: [{ xPct: 50, yPct: 50, widthPct: expect.closeTo(widthPct, 0) }],
  });
});

test('a pending crop shows on the other tabs as it will be saved', async () => {
  const { editor } = await stubEditors().open();
  editor.set({ cropRect: RIGHT_HALF });
  // On the tab where the crop is set, the whole picture stays clear. On the others, only the part
  // that will be saved does.
  expect(clearPart(editor.state)).toBe(DEFAULT_CROP_RECT);
  setActiveTab(editor, 'adjust');
  expect(clearPart(editor.state)).toEqual(RIGHT_HALF);
  editor.change({ adjust: { ...DEFAULT_ADJUST, vignette: 100 } });
  await expect.poll(() => editor.state.bakedPreview).not.toBeNull();
  // A vignette around the whole picture would leave the left one of these corners light.
  expect(await coloursAt(await encodeCanvas(editor.state.bakedPreview!), [52, 1], [99, 1])).toEqual(['000', '000']);
  // The preview spans the whole picture, so the crop's left corner is at 52 percent there. The
  // file holds only the crop, where the same corner is at 2.
  expect(await coloursAt(await renderEdit(editor), [2, 1], [99, 1])).toEqual(['000', '000']);
});

test('grain is as strong in the preview as in the file', async () => {
  const { open, files } = stubEditors();
  // Even grey has a level of 128 everywhere, so each deviation from 128 is grain.
  const grey = Object.assign(createPen(3000, 300), { fillStyle: '#808080' });
  grey.fillRect(0, 0, 3000, 300);
  files.set('/film/grey.png', await encodeCanvas(grey.canvas));
  const { editor } = await open('grey.png');
  setActiveTab(editor, 'adjust');
  editor.change({ adjust: { ...DEFAULT_ADJUST, grain: 100 } });
  await expect.poll(() => editor.state.bakedPreview).not.toBeNull();
  // Both are brought to 300 by 30 pixels first, since shrinking averages grain away and different
  // sizes couldn't be compared.
  const [shown, saved] = [editor.state.bakedPreview!, await loadBlobImage(await renderEdit(editor))].map((picture) => {
    const { data } = readPixels(drawAtSize(picture, 300, 30));
    // Averages the deviation of the red channel, which is every fourth byte.
    return data.reduce((sum, level, at) => sum + (at % 4 ? 0 : Math.abs(level - 128)), 0) / (data.length / 4);
  });
  // With no decimal places, the ratio may be off by less than 0.5.
  expect(shown! / saved!).toBeCloseTo(1, 0);
});

test('a rendered preview stays sharp when the window is enlarged', async () => {
  const { open, files } = stubEditors();
  files.set('/film/large.png', await testPicture(800, 600));
  const { editor } = await open('large.png');
  setActiveTab(editor, 'adjust');
  editor.change({ adjust: { ...DEFAULT_ADJUST, vignette: 50 } });
  // A small preview is enough for the first width. The second passes only once a preview of at
  // least 700 pixels has been rendered, for which the 800 pixel wide picture has enough detail.
  for (const width of [100, 700]) {
    for (const side of ['innerWidth', 'innerHeight']) vi.stubGlobal(side, width);
    fitPictureInto(editor, { width, height: 600 });
    await expect.poll(() => editor.state.bakedPreview?.width).toBeGreaterThanOrEqual(width);
  }
});

test('pixelation and blur keep their size in pixels in small pictures', async () => {
  const ramp = createPen(400, 1);
  for (let x = 0; x < 400; x++) Object.assign(ramp, { fillStyle: `rgb(${x / 2} 0 0)` }).fillRect(x, 0, 1, 1);
  const adjust = { ...DEFAULT_ADJUST, pixelate: 100 };
  const pen = await drawEffects(ramp.canvas, { adjust, filterPreset: 'none', transform: DEFAULT_TRANSFORM });
  // The ramp rises by half a level per pixel, so each block gets a red of its own. Thirteen reds
  // over 400 pixels mean blocks of 31 to 33 pixels.
  expect(new Set(readPixels(pen).data.filter((_, at) => at % 4 === 0)).size).toBe(13);
  expect(blurRadiusOf({ ...adjust, blur: 10 }, lengthUnitOf(ramp.canvas))).toBe(10);
});

test('the tool operation gives the file of the same edit by hand', async () => {
  const { open, files, namesIn } = stubEditors();
  const session = await open();
  const { editor } = session;
  const context = { projectRoot: '/film' } as StudioExecutionContext;
  const crop = { xPct: 50, yPct: 0, widthPct: 50, heightPct: 100 };
  editor.set({ cropRect: RIGHT_HALF });
  await applyCrop(editor);
  expect(hasUnsavedChanges(editor.state)).toBe(true);
  await saveAsNewAsset(session);
  expect(session.onClose).toHaveBeenCalledWith(`assets/images/edited/${namesIn(EDITED)[0]}`);
  const sameCut = { path: 'a.png', crop, namePrefix: 'a' };
  await editImage(sameCut, context);
  const [name = ''] = namesIn(EDITED);
  // The tool's file has the same name and contents as the one saved by hand, so there is still one
  // file.
  expect([name, namesIn(EDITED).length]).toEqual([expect.stringMatching(/^a-\w{16}\.png$/), 1]);

  // Under the same name there is now something else. The tool must neither overwrite it nor take
  // it for its own result, so it writes a second file with a suffix.
  const painted = new Blob(['painted on since']);
  files.set(`${EDITED}/${name}`, painted);
  await editImage(sameCut, context);
  expect(namesIn(EDITED)).toEqual([name.replace('.png', '-2.png'), name]);
  expect(files.get(`${EDITED}/${name}`)).toBe(painted);

  const adjust = { warmth: 30, sharpen: 40, clarity: 20, grain: 50, vignette: 30, pixelate: 1 };
  const transform = { ...DEFAULT_TRANSFORM, rotation: 270 };
  editor.change({ adjust: { ...DEFAULT_ADJUST, ...adjust }, transform, filterPreset: 'film' });
  await saveAsNewAsset(session);
  const result = await editImage({ path: 'a.png', crop, adjust, transform, filter: 'film', namePrefix: 'a' }, context);
  expect(result).toMatchObject({ width: 60, height: 50 });
  // Two files were there, and the save and the tool add only one together. Both have to give the
  // same bytes, so the grain can't be random from one run to the next.
  expect(namesIn(EDITED)).toHaveLength(3);

  // Nothing to do, an unknown filter, and a crop that ends at 50 + 60 = 110 percent. A request
  // that went through would give a result instead of a message and fail the comparison.
  const refusals = [{}, { filter: 'x' }, { crop: { ...crop, widthPct: 60 } }].map((request) =>
    editImage({ path: 'a.png', ...request }, context).catch((error: Error) => error.message.slice(0, 6)),
  );
  expect(await Promise.all(refusals)).toEqual(['未指定任何编', '未知滤镜预设', '裁剪区域超出']);
});

test('a JPEG stays one through crop and blur, until it gets transparent; a PNG stays one', async () => {
  const { open, files } = stubEditors();
  const photo = drawAtSize(await loadBlobImage(await testPicture()), 1200, 700).canvas;
  files.set('/film/a.jpg', await encodeCanvas(photo, 'image/jpeg'));
  const { editor } = await open('a.jpg');
  const typeNow = async () => (await renderEdit(editor)).type;
  editor.set({ cropRect: RIGHT_HALF });
  await applyCrop(editor);
  expect(await typeNow()).toBe('image/jpeg');
  // None of these effects may leave transparent pixels, not even at the edges, since the file
  // would then become a PNG.
  editor.change({ adjust: { ...DEFAULT_ADJUST, blur: 8, sharpen: 50, pixelate: 30, vignette: 50, clarity: 50 } });
  expect(await typeNow()).toBe('image/jpeg');
  editor.change({ bgHidden: true });
  // JPEG has no transparency, so a hidden background needs another format.
  expect(await typeNow()).toBe('image/png');
  const drawing = (await open()).editor;
  drawing.change({ filterPreset: 'bw' });
  expect((await renderEdit(drawing)).type).toBe('image/png');
});

test.each(['blur', 'pixelate', 'sharpen', 'clarity'] as const)('%s looks alike at every size', async (key) => {
  const adjust = { ...DEFAULT_ADJUST, [key]: key === 'blur' ? 10 : 100 };
  const effects = { adjust, filterPreset: 'none', transform: DEFAULT_TRANSFORM } as const;
  const large = await loadBlobImage(await testPicture(3000, 2000));
  // The effects run at 1000 and 3000 pixels, and the results are compared at 500. An effect with a
  // fixed size in pixels would look three times weaker in the large picture.
  const pictures = [1000, 3000].map((width) => drawAtSize(large, width, width / 1.5).canvas);
  const [one, other] = await Promise.all(
    pictures.map(async (picture) => readPixels(drawAtSize((await drawEffects(picture, effects)).canvas, 500, 333))),
  );
  // The mean difference per byte, on a scale of 0 to 255.
  const apart = one!.data.reduce((sum, level, at) => sum + Math.abs(level - other!.data[at]!), 0) / one!.data.length;
  expect(apart).toBeLessThan(0.6);
});

test('only a save that got through writes over the picture, which then has another address', async () => {
  const { open, project } = stubEditors();
  const unchanged = await open('b.png');
  await overwriteImage(unchanged);
  expect(unchanged.onClose).toHaveBeenCalled();

  const abandoned = await open('b.png');
  abandoned.editor.change({ filterPreset: 'bw' });
  const saving = overwriteImage(abandoned);
  // The editor is closed while the save is still under way, which must then write nothing.
  await Promise.all([abandoned.close(), saving]);

  const session = await open('b.png');
  session.editor.change({ filterPreset: 'bw' });
  // A canvas passes null to the callback if it can't produce an image. The next check gets the
  // same failure from a real canvas with no width.
  const toBlob = vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation((done) => done(null));
  await overwriteImage(session);
  toBlob.mockRestore();
  await expect(encodeCanvas(createPen(0, 5).canvas)).rejects.toThrow('图片导出失败');
  // Covers all three attempts so far: the unchanged picture, the abandoned save and the failed
  // export. After a failure the editor also stays open, so the edit isn't lost.
  expect(project.writeBinaryFile).not.toHaveBeenCalled();
  expect(session.onClose).not.toHaveBeenCalled();

  const address = toProjectFileUrl('/film', 'b.png');
  await overwriteImage(session);
  // The same session can save after its failure. The new address keeps the old picture from being
  // shown from a cache.
  expect(toProjectFileUrl('/film', 'b.png')).not.toBe(address);
});

test('a picture is written over as the version that was opened, so that any other is kept', async () => {
  const { open, files, project } = stubEditors();
  const opened = await testPicture();
  files.set('/film/b.png', opened);
  const session = await open('b.png');
  session.editor.change({ filterPreset: 'bw' });
  // The digest has to be taken before the file is replaced below, or it could be that of the new
  // picture.
  await session.openedDigest;
  files.set('/film/b.png', await testPicture(20, 20));
  await overwriteImage(session);
  const digest = await digestHex(new Uint8Array(await opened.arrayBuffer()));
  // The last argument names the version that the edit was made from, not the one on disk now, so
  // the two can be told apart when writing.
  expect(project.writeBinaryFile).toHaveBeenCalledWith('/film/b.png', expect.any(String), '/film', digest);
});

test('an animation is written over only after a question', async () => {
  const { open, files, project } = stubEditors();
  const twoFrames =
    'R0lGODlhAgACAPAAAP8AAAAAACH5BAAAAAAAIf8LTkVUU0NBUEUyLjADAQAAACwAAAAAAgACAAACAoRRACH5BAAAAAAALAAAAAACAAIAgAAA/wAAAAIChFEAOw==';
  files.set('/film/a.gif', new Blob([decodeBase64ToBytes(twoFrames)], { type: 'image/gif' }));
  const session = await open('a.gif');
  session.editor.change({ filterPreset: 'bw' });
  const ask = vi.spyOn(dialogRegistry, 'open');
  for (const [answer, writes] of [
    ['onCancel', 0],
    ['onConfirm', 1],
  ] as const) {
    // Answers the dialog as soon as it is opened, by calling the handler that the button would
    // call.
    ask.mockImplementationOnce((_, props) => (props as Record<string, () => never>)[answer]!());
    await overwriteImage(session);
    // The same session is used for both answers, so the counts add up: none after the refusal, one
    // after the consent.
    expect(project.writeBinaryFile).toHaveBeenCalledTimes(writes);
    expect(session.onClose).toHaveBeenCalledTimes(writes);
  }
});

test('the baked preview stays while layers move, and goes with the settings that it shows', async () => {
  const { editor } = await stubEditors().open();
  setActiveTab(editor, 'text');
  editor.change({ transform: { ...DEFAULT_TRANSFORM, rotation: 90 } });
  // The turned picture is as wide as the source is high.
  await expect.poll(() => editor.state.bakedPreview?.width).toBe(60);
  appendTextLayers(editor, [{ ...createText(), id: 't' }]);
  updateText(editor, 't', { xPct: 3 });
  // Layers aren't part of the baked preview, so moving one needn't render it anew.
  expect(editor.state.bakedPreview).not.toBeNull();
  editor.change({ filterPreset: 'bw' });
  // Checked without polling: a preview with the former filter must go at once, not when the next
  // one is ready.
  expect(editor.state.bakedPreview).toBeNull();
});

test('a dropped drawing becomes a raster file of the project in one step, and what is no picture is refused', async () => {
  const { open, files, namesIn } = stubEditors();
  const { editor, layerDocument } = await open();
  // The second file has the type of a picture and is found out only on loading. The third is
  // recognised by its extension alone, in capitals. The fourth is one byte over the limit.
  for (const [file, refusal] of [
    [new File(['text'], 'a.txt', { type: 'text/plain' }), '不支持的文件类型'],
    [new File(['text'], 'a.png', { type: 'image/png' }), '图片加载失败：'],
    [new File(['text'], 'A.PSB'), 'PSD 解析失败：'],
    [new File([new Uint8Array(10 * 1024 * 1024 + 1)], 'a.png'), '文件过大（10.0MB），最大支持 10MB'],
  ] as const) {
    await handleStickerFile(editor, file);
    expect(editor.state).toMatchObject({
      stickerError: expect.stringContaining(refusal),
      activeTab: 'layers',
      psdParsing: '',
    });
  }

  // Only the left half is painted, and the right one has to stay transparent in the raster file.
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 1"><path d="M0 0h1v1H0z" fill="red"/></svg>';
  await handleStickerFile(editor, new File([drawing], 'a.svg', { type: 'image/svg+xml' }));
  await layerDocument.settle();
  expect(await coloursAt(files.get(`${EDITED}/${namesIn(EDITED)[0]}`)!, [25, 50], [75, 50])).toEqual(['f00', '-']);
  // One undo removes the sticker, so storing its file in the project has added no step.
  stepHistory(editor, 'undo');
  expect(editor.state.edit.stickerLayers).toEqual([]);
  stepHistory(editor, 'redo');
  expect(hasUnsavedChanges(editor.state)).toBe(false);
});

// The last two columns are the text layers left and whether the browser's own action was
// prevented. Keys in a text field are left to the field, while a slider has no undo of its own.
// During baking a key changes nothing but is still taken.
test.each([
  ['Delete', 'body', {}, 0, true],
  ['Delete', 'body', { activeTab: 'adjust' }, 1, false],
  ['Delete', 'text', {}, 1, false],
  ['Delete', 'body', { isBaking: true }, 1, true],
  ['z', 'range', {}, 0, true],
  ['z', 'text', {}, 1, false],
  ['z', 'body', { isBaking: true }, 1, true],
  ['y', 'body', {}, 1, true],
] as const)('%s in %s, with %o', async (key, focus, state, layersLeft, isTaken) => {
  const session = await stubEditors().open();
  appendTextLayers(session.editor, [createText()]);
  session.editor.set({ activeTab: 'text', ...state });
  const target = focus === 'body' ? document.body : Object.assign(document.createElement('input'), { type: focus });
  // Letters are pressed with Ctrl, `Delete` without. An event that isn't cancelable would never
  // report `defaultPrevented`.
  const event = new KeyboardEvent('keydown', { key, ctrlKey: key.length === 1, cancelable: true });
  // The event is passed on directly and never dispatched, so it has no target unless one is
  // defined on it.
  handleEditorKey(session, Object.defineProperty(event, 'target', { value: target }));
  expect([session.editor.state.edit.textLayers.length, event.defaultPrevented]).toEqual([layersLeft, isTaken]);
});
