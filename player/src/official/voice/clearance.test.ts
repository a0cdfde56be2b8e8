import { expect, test } from 'vitest';
import { liftOver } from './clearance.ts';

const band = (top: number, bottom: number) => ({ top, bottom });

test.each([
  ['nothing', [], 0],
  ['an option well above', [band(100, 148)], 0],
  ['two options, one above the other', [band(252, 300), band(312, 360)], 126],
  ['options up to the top, over which there is no room', [band(10, 150), band(160, 360)], 0],
])('over %s', (_, options, lift) => expect(liftOver(band(322, 366), options)).toBe(lift));
