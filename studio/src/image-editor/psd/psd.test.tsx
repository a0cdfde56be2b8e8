/*
 * Runs PSD files through the import and the export and checks what reaches the dialog and the
 * picture. A test here builds its file with writePsd, apart from one file that another program
 * wrote. importPsd then fills psdPicker from the worker's result, and importPsdLayers turns the
 * chosen layers into texts and stickers in the edit state, so the two must run in this order. A
 * file without layers skips the second step. Expected places are percentages of the picture, into
 * which the PSD canvas is fitted as a whole.
 */
import { type Layer, type LayerTextData, readPsd, writePsd } from 'ag-psd';
import { expect, test } from 'vitest';
import { createPen, loadBlobImage, shrinkPicture } from '#studio/state/images/pictures.ts';
import { transformPicture } from '../core/commands.ts';
import { appendStickerLayers, appendTextLayers } from '../core/layerEdits.ts';
import { renderEdit } from '../core/render.ts';
import { createSticker, createText } from '../layers/records.ts';
import { coloursAt, stubEditors, testPicture } from '../testEditor.ts';
import { exportToPsd } from './exporting.ts';
import { importPsd, importPsdLayers } from './importing.ts';
// convert \( -size 400x300 xc:navy -set label back \) \( -size 100x60 xc:red -set label red -repage +50+40 \) \
//   \( -size 20x20 xc:lime -set label outside -repage +500+0 \) \( -clone 0--1 -flatten \) -insert 0 \
//   -type TrueColorAlpha -depth 8 -compress RLE layers.psd
import foreignFile from './layers.psd?url';

/**
 * Spread into text styles. The font must be installed where the tests run, because withFont drops
 * the text of a layer whose font can't be loaded, and the layer would come in as a picture.
 */
const INSTALLED = { font: { name: 'NotoSansCJKsc-Regular' } };

test('the layers of a file that another program wrote come in under their names, and its canvas whole', async () => {
  const file = await (await fetch(foreignFile)).blob();
  const { open, files, holdUploads } = stubEditors();
  holdUploads();
  files.set('/film/a.png', await testPicture(800, 300));
  const { editor } = await open();
  await importPsd(editor, file, '…');
  const psd = editor.state.psdPicker!;
  // The third layer, "outside", starts at x = 500 on a canvas 400 wide, so the worker filters it
  // out.
  expect(psd.layers.map(({ name }) => name)).toEqual(['back', 'red']);
  importPsdLayers(editor, psd.layers.slice(1), psd);
  // The canvas of 400x300 fits the picture of 800x300 at scale 1, so the frame is 800x300 and the
  // canvas lies in its middle. The red layer's centre is (100, 70): 50 + (100 - 200) / 800 * 100 =
  // 37.5 and 50 + (70 - 150) / 300 * 100 = 23.33. Its width is 100 / 800 = 12.5 percent.
  const red = { name: 'red', xPct: 37.5, yPct: expect.closeTo(23.33), widthPct: 12.5 };
  expect(editor.state.edit.stickerLayers).toMatchObject([red]);
  // Red covers 31.25 to 43.75 percent of the width, so the second point lies just left of it and
  // shows the picture.
  expect(await coloursAt(await renderEdit(editor), [37, 23], [30, 23])).toEqual(['f00', 'fff']);
});

test('a layer that lies mostly outside the canvas keeps the place of what shows', async () => {
  const { editor } = await stubEditors().open();
  const children = [{ left: -90, top: 5, imageData: new ImageData(100, 10) }];
  await importPsd(editor, new Blob([writePsd({ width: 20, height: 20, children })]), '…');
  // The layer spans x = -90 to 10, so its centre at -40 is off the canvas and placeable cuts it to
  // the 10 pixels that show. The name is made up from the index, as the file has none.
  expect(editor.state.psdPicker?.layers).toMatchObject([{ name: '图层 1', left: 0, top: 5, width: 10, height: 10 }]);
});

test('what a mask or a clipping hides stays hidden', async () => {
  const { open, holdUploads } = stubEditors();
  holdUploads();
  const { editor } = await open();
  // Makes a picture 10 pixels high. Each number holds alpha, blue, green and red from the highest
  // byte down, as bytes lie in little-endian memory: 0xff00ff00 is opaque green and 0xffffff00 is
  // cyan.
  const filled = (width: number, colour: number) =>
    new ImageData(new Uint8ClampedArray(new Uint32Array(width * 10).fill(colour).buffer), width);
  const mask = { left: 0, top: 0, defaultColor: 0, imageData: filled(10, 0xffffffff) };
  // Both layers carry a text that the editor could show. It has to be dropped, since letters drawn
  // anew would ignore the mask and the clipping.
  const text = { text: '字', style: { ...INSTALLED, fontSize: 5 } };
  const children = [
    { imageData: filled(20, 0xff00ff00), mask, text },
    { imageData: filled(20, 0xffffff00), left: 5, clipping: true, text },
  ];
  await importPsd(editor, new Blob([writePsd({ width: 20, height: 10, children })]), '…');
  importPsdLayers(editor, editor.state.psdPicker!.layers, editor.state.psdPicker!);
  // The mask leaves green at x = 0 to 10, and cyan starts at 5 but is clipped to that green. So
  // green shows first, then cyan, then the picture beneath.
  expect(await coloursAt(await renderEdit(editor), [10, 50], [40, 50], [75, 50])).toEqual(['0f0', '0ff', '00f']);
});

test('a group clips and is clipped, and faint layers and masks stay faint', async () => {
  const { editor } = await stubEditors().open();
  const filled = (width: number) => new ImageData(new Uint8ClampedArray(width * 40).fill(255), width);
  const group = [{ imageData: filled(10) }, { imageData: filled(20), hidden: true }];
  // A mask without pixels covers the whole layer with its default colour. Black at density 0.5
  // multiplies alpha by 1 - 0.5 * (1 - 0), so 255 becomes about 128.
  const mask = { left: 0, top: 0, defaultColor: 0, userMaskDensity: 0.5 };
  const children = [
    { children: group },
    { children: [{ name: 'cut', imageData: filled(20), fillOpacity: 0.2 }], clipping: true },
    { imageData: filled(10), hidden: true },
    { name: 'unseen', imageData: filled(20), clipping: true },
    { name: 'masked', imageData: filled(20), mask },
    { name: 'title', imageData: filled(10), text: { text: '字', style: INSTALLED } },
    { imageData: filled(20), clipping: true, hidden: true },
  ];
  await importPsd(editor, new Blob([writePsd({ width: 20, height: 10, children })]), '…');
  const byName = Object.fromEntries(editor.state.psdPicker!.layers.map((layer) => [layer.name, layer]));
  // "cut" takes its opacity from the fill alone. "unseen" is hidden because its base is. "title"
  // keeps its text, since the layer clipped to it is hidden and so can't change how it looks.
  expect(byName).toMatchObject({
    cut: { opacity: 0.2, visible: true },
    unseen: { visible: false },
    title: { text: { content: '字' } },
  });
  // Both are 20 wide and end at the 10 pixels of their base. The hidden layer in the group doesn't
  // widen the shape for "cut", while a base that is hidden as a whole still cuts "unseen".
  for (const { image } of [byName.cut!, byName.unseen!])
    expect(await coloursAt(image, [25, 50], [75, 50])).toEqual(['fff', '-']);
  const masked = shrinkPicture(await loadBlobImage(byName.masked!.image)).getContext('2d')!;
  expect(masked.getImageData(0, 0, 1, 1).data[3]).toBeCloseTo(128, -1);
});

test('the dialog names what the import leaves out', async () => {
  const { editor } = await stubEditors().open();
  const imageData = new ImageData(10, 10);
  const shadow = (enabled: boolean) => ({ effects: { dropShadow: [{ enabled }] } });
  const children: Layer[] = [
    { imageData, ...shadow(false) },
    { children: [{ imageData }], ...shadow(true) },
    { name: '反相', adjustment: { type: 'invert' } },
    { name: '圆', vectorFill: { type: 'color', color: { r: 1, g: 2, b: 3 } } },
    { name: 'blank' },
  ];
  await importPsd(editor, new Blob([writePsd({ width: 10, height: 10, children })]), '…');
  // Arrays must match in length, so this also proves that "blank" is in neither list: it has no
  // pixels, and no adjustment or fill that could be missed. The second layer gets its shadow from
  // its group.
  expect(editor.state.psdPicker).toMatchObject({
    layers: [{ hasEffects: false }, { hasEffects: true }],
    leftOut: ['反相', '圆'],
  });
});

test.each<[string, LayerTextData, number, string | undefined]>([
  ['a line without a colour', { text: '标题\n' }, 30, '#000000'],
  ['a grey line', { text: '标题', style: { fillColor: { k: 128 } } }, 30, '#808080'],
  ['a line in a box', { text: '标题', shapeType: 'box', style: { fontSize: 25 } }, 30, '#000000'],
  [
    'a paragraph that wraps in its box',
    { text: '标题 标题', shapeType: 'box', style: { fontSize: 25 } },
    55,
    undefined,
  ],
  [
    'a line in two colours',
    { text: '标题', styleRuns: [0, 255].map((r) => ({ length: 1, style: { fillColor: { r, g: 0, b: 0 } } })) },
    30,
    undefined,
  ],
  [
    'a line in two fonts',
    { text: '标题', styleRuns: ['', 'NotoSerifCJKsc-Bold'].map((name) => ({ length: 1, style: { font: { name } } })) },
    30,
    undefined,
  ],
  ['a line in a missing font', { text: '标题', style: { font: { name: 'No "such\\' } } }, 30, undefined],
  ['a line that is too large for the editor', { text: '标题', style: { fontSize: 170 } }, 170, undefined],
  ['two lines', { text: '标题\n标题' }, 55, undefined],
  ['a column', { text: '标题', orientation: 'vertical' }, 55, undefined],
  ['an arched line', { text: '标题', warp: { style: 'arc' } }, 55, undefined],
])('%s comes in as it was seen', async (_, text, height, color) => {
  const { editor } = await stubEditors().open();
  const imageData = new ImageData(60, height);
  // Byte 400 starts pixel 100, the only one that isn't transparent. strongestColour has to find it
  // when the file gives no RGB colour, as with the grey line.
  imageData.data.set(color === '#808080' ? [128, 128, 128, 255] : [0, 0, 0, 255], 400);
  const children = [{ imageData, text: { ...text, style: { ...INSTALLED, ...text.style } } }];
  await importPsd(editor, new Blob([writePsd({ width: 300, height: 200, children })]), '…');
  importPsdLayers(editor, editor.state.psdPicker!.layers, editor.state.psdPicker!);
  const { textLayers, stickerLayers } = editor.state.edit;
  // Checking both lists shows that the layer arrived once, either as a text or as a sticker.
  expect([textLayers[0]?.color, stickerLayers.length]).toEqual([color, color ? 0 : 1]);
});

test('a text keeps its typeface, in which the weight is part of the name', async () => {
  const { editor } = await stubEditors().open();
  const widthIn = (font: string) => Object.assign(createPen(1, 1), { font }).measureText('Lighthouse').width;
  const style = { font: { name: 'NotoSerifCJKsc-Bold' } };
  const children = [1, 2].map(() => ({ imageData: new ImageData(60, 30), text: { text: '灯塔', style } }));
  const before = document.fonts.size;
  await importPsd(editor, new Blob([writePsd({ width: 300, height: 200, children })]), '…');
  importPsdLayers(editor, editor.state.psdPicker!.layers, editor.state.psdPicker!);
  const { fontFamily, bold } = editor.state.edit.textLayers[1]!;
  // The loaded face is already the bold one, so it must measure like weight 700 of the family
  // while the bold flag stays off.
  expect([widthIn(`99px ${fontFamily}`), bold]).toEqual([widthIn('700 99px "Noto Serif CJK SC"'), false]);
  // Two layers share the font but add one face, because fonts are loaded one after the other and
  // the second lookup finds the first face. This needs a face that no earlier test has added.
  expect(document.fonts.size).toBe(before + 1);
});

test('the letters of a text stay where they are in the file, however large its layer is', async () => {
  const { open, files } = stubEditors();
  files.set('/film/a.png', await testPicture(300, 200));
  const { editor } = await open();
  const pen = Object.assign(createPen(160, 80), { font: '700 40px "Noto Serif CJK SC"' });
  pen.fillText('gym', 20, 50);
  const text = { text: 'gym', style: { font: { name: 'NotoSerifCJKsc-Bold' }, fontSize: 40 } };
  const children = [{ left: 90, top: 60, imageData: pen.getImageData(0, 0, 160, 80), text }];
  await importPsd(editor, new Blob([writePsd({ width: 300, height: 200, children })]), '…');
  importPsdLayers(editor, editor.state.psdPicker!.layers, editor.state.psdPicker!);
  const { width, fontBoundingBoxAscent, fontBoundingBoxDescent } = pen.measureText('gym');
  // The baseline starts at (20, 50) in a layer at (90, 60), so at (110, 110) in the file. The
  // editor places a text by the middle of its line, which is half the difference of ascent and
  // descent above the baseline.
  const [x, y] = [110 + width / 2, 110 - (fontBoundingBoxAscent - fontBoundingBoxDescent) / 2];
  const { xPct, yPct } = editor.state.edit.textLayers[0]!;
  // Picture and canvas are both 300x200, so one percent is 3 pixels across and 2 down.
  expect([xPct * 3, yPct * 2]).toEqual([x, y].map((place) => expect.closeTo(place, 0)));
});

test('what a group hides, fades or blends is so with each of its layers', async () => {
  const { editor } = await stubEditors().open();
  const leaf = { imageData: new ImageData(new Uint8ClampedArray(400).fill(255), 10), opacity: 0.5 };
  const mask = { left: 0, top: 0, defaultColor: 0, imageData: new ImageData(new Uint8ClampedArray(200).fill(255), 5) };
  const children = [
    { children: [{ children: [leaf] }], hidden: true },
    { children: [leaf], opacity: 0.5, blendMode: 'multiply' as const, mask },
  ];
  await importPsd(editor, new Blob([writePsd({ width: 10, height: 10, children })]), '…');
  const { layers } = editor.state.psdPicker!;
  // The outer group hides the leaf through the group between them. In the second, 0.5 * 0.5 gives
  // 0.25, compared loosely because a PSD stores opacity in a byte.
  expect(layers).toMatchObject([
    { visible: false, isBlended: false },
    { visible: true, isBlended: true, opacity: expect.closeTo(0.25, 1) },
  ]);
  expect(await coloursAt(layers[1]!.image, [20, 50], [80, 50])).toEqual(['fff', '-']);
});

test('a text that was enlarged and turned in its own program comes in as it was seen there', async () => {
  const { open, files } = stubEditors();
  files.set('/film/a.png', await testPicture(300, 200));
  const { editor } = await open();
  const text = { text: '标题', transform: [0, 2, -2, 0, 50, 10], style: { ...INSTALLED, fontSize: 30 } };
  const children = [{ left: 20, top: 10, imageData: new ImageData(60, 120), text }];
  await importPsd(editor, new Blob([writePsd({ width: 300, height: 200, children })]), '…');
  importPsdLayers(editor, editor.state.psdPicker!.layers, editor.state.psdPicker!);
  // The matrix scales by 2 and turns by 90 degrees: 30 * hypot(-2, 0) = 60, which is 20 percent of
  // 300, and atan2(2, 0) is 90 degrees.
  expect(editor.state.edit.textLayers).toMatchObject([{ fontSizePct: 20, rotation: 90 }]);
});

test('a file without layers comes in as its merged picture', async () => {
  const { editor } = await stubEditors().open();
  const flat = writePsd({ width: 4, height: 2, imageData: new ImageData(4, 2) });
  await importPsd(editor, new Blob([flat]), '…');
  // The merged picture is placed at once, so the dialog stays closed and only the aspect, 4 / 2,
  // comes from the file.
  expect(editor.state).toMatchObject({ psdPicker: null, edit: { stickerLayers: [{ aspect: 2, widthPct: 30 }] } });
});

test('an export holds the visible layers in their order and a merged picture, and its text comes back as large', async () => {
  const { open, files, holdUploads } = stubEditors();
  holdUploads();
  files.set('/film/wide.png', await testPicture(400, 100));
  const { editor } = await open('wide.png');
  const text = { ...createText(), content: '一二三四五'.repeat(5), fontSizePct: 3, color: '#ff8000' };
  appendTextLayers(editor, [text, { ...text, id: 'blank', content: ' ' }]);
  const sticker = { ...createSticker(editor.hold(await testPicture()), 2), widthPct: 50, rotation: 45 };
  const others = [
    { ...sticker, id: 'hidden', hidden: true },
    { ...sticker, id: 'lost', src: 'data:,none' },
  ];
  appendStickerLayers(editor, [...others, sticker]);

  const file = await exportToPsd(editor);
  const { children, imageData } = readPsd(await file.arrayBuffer(), { useImageData: true });
  // The blank text, the hidden sticker and the one whose picture can't load are absent. The font
  // size is 3 percent of 400. The sticker of 200x100, turned by 45 degrees, is about 212 wide
  // around x = 200.
  expect(children).toMatchObject([
    { name: '背景', right: 400, bottom: 100 },
    { name: text.content.slice(0, 20), text: { text: text.content, style: { fontSize: 12 } } },
    { name: '贴图 2', left: 94, right: 307 },
  ]);
  expect(Array.from(imageData!.data.slice(0, 4))).toEqual([255, 255, 255, 255]);

  await importPsd(editor, file, '…');
  importPsdLayers(editor, editor.state.psdPicker!.layers, editor.state.psdPicker!);
  expect(editor.state.edit.textLayers.at(-1)).toMatchObject({
    content: text.content,
    fontSizePct: 3,
    color: '#ff8000',
    bold: true,
  });
  // The sticker was above the text, and stays so only if layers of both kinds are added one by
  // one.
  expect(editor.state.edit.layerOrder.at(-1)).toMatch('sticker');

  transformPicture(editor, { rotation: 90, flipH: false, flipV: false });
  const turned = readPsd(await (await exportToPsd(editor)).arrayBuffer(), { useImageData: true });
  // Six layers: the background, the text and sticker from before, and the three imported ones.
  // After the quarter turn the sticker's extent across has become its extent down.
  expect(turned.children).toMatchObject([{ right: 100, bottom: 400 }, {}, { top: 94, bottom: 307 }, {}, {}, {}]);
});
