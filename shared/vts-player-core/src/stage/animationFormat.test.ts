/*
 * Feeds `detectAnimationFormat` one source per row, from empty values and text to parsed objects
 * and raw bytes, and compares the format it names.
 */
import { expect, test } from 'vitest';
import { detectAnimationFormat, type AnimationFormat } from './animationFormat.ts';

const bytes = (...values: number[]) => new Uint8Array(values);

// Some rows carry two hints and pin which one wins: a query ending in ".json" is cut off before
// the extension is read, and `v` with `layers` outweighs `manifest`. Three bytes are too few to
// judge.
test.each<[unknown, AnimationFormat]>([
  ['', 'unknown'],
  [7, 'unknown'],
  ['  ', 'lottie_json'],
  [' {"v":"5"} ', 'lottie_json'],
  ['https://x.test/A.LOTTIE?v=1.json#top', 'dotlottie'],
  ['fx/spark.pag', 'pag'],
  ['fx/spark.webp', 'lottie_json'],
  ['data:application/json,{}', 'lottie_json'],
  ['data:application/octet-stream;base64,eyJ2Ijo1', 'lottie_json'],
  ['data:application/zip;base64,UEsD', 'dotlottie'],
  ['data:text/plain,x', 'lottie_json'],
  [{ v: '5', layers: [], manifest: {} }, 'lottie_json'],
  [{ v: '5', animations: [] }, 'dotlottie'],
  [{ v: '5' }, 'lottie_json'],
  [bytes(0x50, 0x4b, 3), 'unknown'],
  [bytes(0x50, 0x4b, 3, 4).buffer, 'dotlottie'],
  [bytes(0x50, 0x41, 0x47, 9), 'pag'],
  [bytes(0x70, 0x61, 0x67, 0), 'pag'],
  [bytes(0x70, 0x61, 0x67, 1), 'unknown'],
  [bytes(0x7b, 0x22, 0x76, 0x22), 'lottie_json'],
])('%j is %s', (source, format) => {
  expect(detectAnimationFormat(source)).toBe(format);
});
