/*
 * Checks dragging with numbers that can be followed by hand: first the offsets computed from a
 * pull, then the phases that `HandDrag` tells, then the rebound times. `field` parses its entity
 * with the schema, so settings left out take their defaults. A pull is measured from the press,
 * not from the previous sample. A lever also remembers its last angle and travel, so the order of
 * its samples matters.
 */
import { expect, test } from 'vitest';
import type { StageMotionPayload } from '#core';
import { StageEntitySchema } from '#schema';
import { AT_HOME, beginDrag, reboundOf, restingHand } from './drag.ts';
import { HandDrag } from './handDrag.ts';
import { Mover } from './motion/mover.ts';

/** A square of 20 pixels in the middle of a surface of 200. */
function field(draggable: object) {
  const entity = StageEntitySchema.parse({
    id: 'e',
    transform: { w: 0.1, h: 0.1 },
    draggable: { enabled: true, ...draggable },
  });
  return { entity, box: { left: 0, top: 0, width: 200, height: 200 }, width: 20, height: 20 };
}
const centre = { x: 100, y: 100 };
const zone = { x: 0.25, y: 0, w: 0.1, h: 0.1 };

test('sliding arrives where half of the entity lies on the target, and snaps onto it', () => {
  const drag = beginDrag(field({ targetZone: zone }), AT_HOME, centre);
  expect(drag({ x: 25, y: 3 })).toMatchObject({ hand: { x: 25, y: 3 }, progress: 0.5, isTargetReached: false });
  // The centres are 8 pixels apart, so 12 of the 20 pixels overlap: a share of 0.6.
  expect(drag({ x: 42, y: 0 })).toMatchObject({ isTargetReached: true, snap: { x: 50, y: 0 } });
});

test('beside its corridor a damped entity resists more and more', () => {
  const damping = { enabled: true, corridorHalfWidth: 0.05, maxStretch: 1 };
  const drag = beginDrag(field({ targetZone: zone, damping }), AT_HOME, centre);
  // Half a pixel is free, 10.5 less 10, so 0.4 passes unchanged. Beyond it the stretch nears 5.25,
  // which makes 5.75 in the end.
  const aside = [0.4, 4, 4000].map((y) => drag({ x: 20, y }).hand.y);
  // As wide as the studio draws it: 10.5 pixels to move in, 15.75 at the most, of which the entity itself takes 10.
  expect(aside).toEqual([expect.closeTo(0.4), expect.closeTo(1.4, 0), expect.closeTo(5.75)]);
});

test('a lever turns about its pivot, no farther than it may, across the point where angles start over', () => {
  const radialPivot = { pivotX: 0, pivotY: 0, maxAngleDeg: 200, targetAngleDeg: 190, allowReverse: false };
  const drag = beginDrag(field({ type: 'rotate', radialPivot }), AT_HOME, { x: 150, y: 100 });
  const turnTo = (degrees: number) => {
    const angle = (degrees * Math.PI) / 180;
    const { angleDeg, isTargetReached } = drag({ x: 50 * Math.cos(angle) - 50, y: 50 * Math.sin(angle) });
    return [Math.round(angleDeg), isTargetReached];
  };
  // Turning back to 60 keeps the travel at 100 but still updates the last angle. The next step is
  // therefore 110 degrees, from 60 to 170, and 100 + 110 stops at the maximum of 200.
  expect([100, 60, 170, 195, 250].map(turnTo)).toEqual([
    [100, false],
    [100, false],
    [200, true],
    [200, true],
    [200, true],
  ]);
  const back = { pivotX: 0, direction: 'counter_clockwise', targetAngleDeg: -90 };
  const dragBack = beginDrag(field({ type: 'rotate', radialPivot: back }), AT_HOME, { x: 150, y: 100 });
  expect(dragBack({ x: -50, y: -50 })).toMatchObject({ progress: 1, isTargetReached: true });
  expect(dragBack({ x: 0, y: -50 })).toMatchObject({ progress: 0.5, isTargetReached: false });

  const hinged = field({ type: 'rotate', radialPivot: { pivotX: -0.5, pivotY: 0, startAngleDeg: 90 } });
  // The pivot is 10 pixels left of the centre. A quarter turn takes that arm from (-10, 0) to (0,
  // -10), and the difference is the offset.
  expect(restingHand(hinged)).toEqual({ x: expect.closeTo(-10), y: expect.closeTo(10), rotation: 90 });
});

test.each([
  ['that can be turned back arrives only once', true, ['reached_target', 'snapped']],
  ['that stays there arrives with each touch', false, ['reached_target', 'reached_target']],
])('a lever at its target %s', (_, allowReverse, expected) => {
  const ends: string[] = [];
  // Has just what `pointOn` reads; `closest` gives null, as on a page that isn't turned.
  const surface = { closest: () => null, getBoundingClientRect: () => ({ left: 0, top: 0, right: 200 }) };
  const lever = field({ type: 'rotate', radialPivot: { pivotX: 0, targetAngleDeg: 45, allowReverse } });
  const options = {
    field: lever,
    draggable: lever.entity.draggable!,
    mover: new Mover(),
    tell: ({ phase }: StageMotionPayload) => void ends.push(phase),
    letMove: () => undefined,
  };
  const at = (clientX: number, clientY: number) => ({ clientX, clientY, currentTarget: surface }) as never;
  for (let touch = 0; touch < 2; touch++) {
    const drag = new HandDrag(options, at(150, 100));
    // A quarter turn about the centre, well past the target at 45 degrees.
    drag.move(at(100, 150));
    drag.end();
  }
  expect(ends.filter((phase) => phase !== 'start')).toEqual(expected);
});

test('an entity goes home as its author chose', () => {
  const home = (settings: object, isReached: boolean) => reboundOf(field(settings).entity.draggable!, isReached);
  expect([home({}, false), home({}, true)]).toEqual([0.25, undefined]);
  // `always` returns even from the target, and `slow` takes its seconds from the table.
  expect(home({ reboundMode: 'always', reboundSpeed: 'slow' }, true)).toBe(0.5);
  expect(home({ reboundOnRelease: false }, false)).toBeUndefined();
});
