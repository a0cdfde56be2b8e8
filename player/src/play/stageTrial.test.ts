import { expect, test } from 'vitest';
import type { StagePreviewEvent, StagePreviewPayload } from '#core';
import { FakeScreen, SILENCE } from '../media/testMedia.ts';
import type { ScreenEvents } from '../media/screen.ts';
import { StageTrial } from './stageTrial.ts';

test.each([
  ['scene_freeze_frame', 5, { videoTime: 1, playing: true }],
  ['interaction_video', 5, { videoTime: 1, playing: true }],
  ['interaction_video', 0, { videoTime: 5, playing: false }],
])('the end of a film in mode %s, with %d s to decide, leaves the trial at %j', (mode, timeoutSeconds, state) => {
  const background = { mode, bgMediaType: 'video', timeRange: { start: 3, end: 3 } };
  const told: StagePreviewEvent[] = [];
  let events!: ScreenEvents;
  const trial = new StageTrial({ background, duration: 5, timeoutSeconds } as StagePreviewPayload, {
    screen: (given) => new FakeScreen((events = given)),
    sounds: () => SILENCE,
    tell: (event) => void told.push(event),
  });
  trial.command('play', 1);
  events.onFilmEnd();
  trial.frame(1);
  expect(told.at(-1)).toMatchObject(state);
  trial.frame(4);
  expect(told.at(-1)).toMatchObject({ videoTime: 5, playing: false });
});
