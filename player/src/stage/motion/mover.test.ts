/*
 * Checks that Mover converts motion distances by the placement's scale but text size by a plain
 * ratio, with a bare object that records style writes standing in for the element.
 */
import { expect, test } from 'vitest';
import { StageMotionLeafSpecSchema } from '#schema';
import { Mover, type Placement } from './mover.ts';

test('a motion goes as far, and makes texts as large, on a phone as on the screen that it was made for', () => {
  const drawn = new Map<string, string>();
  const style = { setProperty: (name: string, value: string) => drawn.set(name, value) };
  const element = { style, toggleAttribute: () => false, querySelector: () => ({ style }) };
  const mover = new Mover();
  mover.attach(element as unknown as HTMLElement);
  mover.place({ ...({ x: 10, y: 0, rotation: 0, opacity: 1, fontSize: 20 } as Placement), scale: { x: 0.5, y: 0.5 } });
  const channels = { x: { to: 400 }, blur: { to: 4 }, fontSize: { to: 40 } };
  mover.motions.play(StageMotionLeafSpecSchema.parse({ channels, fill: 'hold' }));
  mover.advance(1, false);
  // At scale 0.5, x is 10 + 400 × 0.5 = 210 and blur is 4 × 0.5 = 2; text is 40 / 20 = 2 at
  // whatever scale.
  expect(Object.fromEntries(drawn)).toMatchObject({
    transform: 'translate(210px, 0px)',
    filter: 'blur(2px)',
    scale: '2',
  });
});
