/*
 * Checks how a trial ends, both over a film frozen at one frame and over an interaction's own
 * film. One test fires the screen's end event by hand and reads the reported states; the other
 * lets time reach the duration and counts the engine's `handleMediaEnd` calls.
 */
import { expect, test, vi } from 'vitest';
import type { StagePreviewEvent, StagePreviewPayload } from '#core';
import { FakeScreen, SILENCE } from '../media/testMedia.ts';
import type { ScreenEvents } from '../media/screen.ts';
import type { MountedStage } from '../stage/stageHost.ts';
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
  // Only the last row finishes here: its time jumps to the duration, 5, and later frames return
  // early. The frozen film's end is ignored, and with 5 s to decide the film repeats.
  events.onFilmEnd();
  trial.frame(1);
  expect(told.at(-1)).toMatchObject(state);
  // 1 + 4 reaches both duration and time limit, so the other rows finish now.
  trial.frame(4);
  expect(told.at(-1)).toMatchObject({ videoTime: 5, playing: false });
});

test.each([
  ['scene_freeze_frame', 0],
  ['interaction_video', 1],
])('at the end of a trial in mode %s, the stage hears of %d ended films', async (mode, count) => {
  const background = { mode, bgMediaType: 'video', bgMediaUrl: 'rain.mp4', timeRange: { start: 3, end: 3 } };
  const payload = { background, duration: 5, timeoutSeconds: 0, globalVariables: {} } as StagePreviewPayload;
  const host = {
    screen: (events: ScreenEvents) => new FakeScreen(events),
    sounds: () => SILENCE,
    tell: () => undefined,
  };
  const trial = new StageTrial(payload, host);
  // Loading creates the run that the engine is mounted on below.
  await trial.load();
  const handleMediaEnd = vi.fn();
  const engine = new Proxy({ handleMediaEnd }, { get: (own, name) => Reflect.get(own, name) ?? (() => undefined) });
  trial.scenery.run!.mount({ engine } as unknown as MountedStage);
  trial.command('play', 1);
  // A film that drives the trial supplies this time; over a frozen frame, the seconds passed to
  // `frame` count instead.
  (trial.screen as FakeScreen).time = 5;
  trial.frame(5);
  expect(handleMediaEnd).toHaveBeenCalledTimes(count);
});
