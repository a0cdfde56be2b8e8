/*
 * Follows extracted text from the raw box file to finished layers. The first test feeds the parser
 * many spellings of one box, and the second runs matching and layer building one after the other,
 * as the position of a result affects the layer built from it.
 */
import { expect, test } from 'vitest';
import { buildExtractStickerLayer, resolveExtractImages } from './extractedLayers.ts';
import { parseOcrBoxes } from './ocrBoxes.ts';

const BOX = { x1: 10, y1: 40, x2: 90, y2: 60 };
/**
 * The corners of BOX as four points, so most rows of the table must come out as the same box.
 */
const POINTS = '[[10,40],[90,40],[90,60],[10,60]]';

test.each([
  [`[[${POINTS}," A "]]`, [{ ...BOX, text: 'A' }]],
  [`[[${POINTS},["A",0.9]]]`, [{ ...BOX, text: 'A' }]],
  [JSON.stringify('[[90,60,10,40]]'), [BOX]],
  [`{"a":{"points":${POINTS},"words":"A"}}`, [{ ...BOX, text: 'A' }]],
  ['[{"bbox":"?","box":[0,0,1,1],"xmin":10,"ymin":40,"x2":90,"y2":60}]', [BOX]],
  ['[{"left":10,"y":40,"w":80,"height":20},{"x":5,"y":5,"w":0,"h":3}]', [BOX]],
  [`[${POINTS},7,"A",null]`, []],
  ['<html>', []],
])('the boxes of %s', (file, boxes) => expect(parseOcrBoxes(file)).toEqual(boxes));

/**
 * The aspect of 1.25 and the width of 1000 are what the expected percentages below rest on.
 */
const BASE = { width: 1000, height: 800 };
const image = (url: string, width: number, height: number) => ({ url, size: { width, height } });
const layersOf = (...given: Parameters<typeof resolveExtractImages>) =>
  resolveExtractImages(...given).map((result, position) => buildExtractStickerLayer(result, position, BASE));

test('the background comes first, and each cut-out lands on the box that is most like it', () => {
  const boxes = [
    { x1: 0, y1: 0, x2: 100, y2: 100, text: '方' },
    { x1: 400, y1: 375, x2: 600, y2: 425, text: '长' },
  ];
  // "ground" is closest to the base in area. "long" takes the wide box although it is second in
  // the list. "spare" finds no box left, and its 90 percent width is cut to 50.
  const images = [
    image('long', 210, 50),
    image('ground', 900, 720),
    image('square', 90, 100),
    image('spare', 900, 100),
  ];
  expect(layersOf(images, boxes, BASE)).toMatchObject([
    { src: 'ground', name: '修复背景', widthPct: 100, aspect: 1.25 },
    { src: 'long', detectedText: '长', xPct: 50, yPct: 50, widthPct: 20, aspect: 4 },
    { src: 'square', detectedText: '方', xPct: 5, widthPct: 10 },
    { src: 'spare', name: '提取结果', widthPct: 50 },
  ]);
  // No more pictures than boxes, and none as large as the base: all are cut-outs.
  expect(layersOf([images[0]!, images[2]!], boxes, BASE).map(({ name }) => name)).toEqual(['长', '方']);
});
