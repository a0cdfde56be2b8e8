/*
 * Checks that `hold` starts no new animation while the same clip is held.
 */
import { expect, test } from 'vitest';
import { CinematicClipSchema } from '#schema';
import { CinematicEffects } from './cinematicEffects.ts';

test('an effect that is asked for with each frame begins once', () => {
  let begun = 0;
  const picture = { animate: () => Object.assign(new EventTarget(), { cancel: () => {} }, { id: ++begun }) };
  const effects = new CinematicEffects(picture as unknown as HTMLElement, picture as unknown as HTMLElement);
  const [shake, heartbeat] = ['shake', 'heartbeat'].map((preset) => CinematicClipSchema.parse({ preset }));
  // Clips are compared by identity. The first shake, the heartbeat and the shake after undefined
  // each start an animation, which makes three.
  for (const clip of [shake, shake, shake, heartbeat, heartbeat, undefined, undefined, shake]) effects.hold(clip);
  expect(begun).toBe(3);
});
