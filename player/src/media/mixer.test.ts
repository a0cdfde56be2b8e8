/*
 * Checks what `Mixer` makes audible, using fake audio elements that record their source, volume
 * and playing state. Time passes only through `mixer.frame`, so fades give exact numbers without
 * timers. The list of elements outlives each test, so the tests look at playing elements or at
 * growth in the count.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { BackgroundMusicSchema, PloqZoneMusicSchema } from '#schema';
import { Mixer } from './mixer.ts';
import { takeSoundElement } from './startedElements.ts';

class FakeAudio extends EventTarget {
  static all: FakeAudio[] = [];
  src = '';
  volume = 1;
  loop = false;
  isPlaying = false;
  constructor() {
    super();
    FakeAudio.all.push(this);
  }
  async play() {
    this.isPlaying = true;
  }
  pause() {
    this.isPlaying = false;
  }
  removeAttribute() {
    this.src = '';
  }
  load() {}
}

/**
 * Volume is given in percent: 80 is heard as 0.80.
 */
const zone = (audioAssetId: string, more = {}) => PloqZoneMusicSchema.parse({ audioAssetId, volume: 80, ...more });

function openMixer() {
  vi.stubGlobal('Audio', FakeAudio);
  const mixer = new Mixer((id) => `./${id}`, vi.fn());
  mixer.setRunning(true);
  // Its elements serve the next test.
  onTestFinished(() => mixer.clear());
  // Lists elements in order of creation; two decimals hide rounding errors from the fades.
  const heard = () =>
    FakeAudio.all.filter(({ isPlaying }) => isPlaying).map(({ src, volume }) => `${src} ${volume.toFixed(2)}`);
  return { mixer, heard };
}

test('music plays on within its zone and gives way where the next one begins', () => {
  const { mixer, heard } = openMixer();
  const { length } = FakeAudio.all;
  mixer.enterZone(zone('sea', { fadeInSec: 2 }));
  mixer.frame(0.5);
  mixer.enterZone(zone('sea'));
  mixer.frame(0.5);
  // One second of a two-second fade to 0.80 gives 0.40, so entering the same zone again hasn't
  // restarted the fade.
  expect(heard()).toEqual(['./sea 0.40']);
  mixer.frame(1);
  mixer.enterZone(zone('sea', { volume: 40, fadeOutSec: 4 }));
  mixer.frame(0.25);
  expect(heard()).toEqual(['./sea 0.60']);
  mixer.frame(0.25, 1);
  // The new level of 0.40 is reached, then scaled by 1/4: the second argument over `fadeOutSec`.
  expect(heard()).toEqual(['./sea 0.10']);

  mixer.enterZone(zone('town', { fadeInSec: 0 }));
  expect(heard()).toEqual(['./town 0.80']);
  mixer.enterZone(undefined);
  expect(heard()).toEqual([]);
  // Two sources have played, yet at most one element may be new, so elements must be reused.
  expect(FakeAudio.all.length - length).toBeLessThan(2);
});

test('all music stands still with the story, and goes on from choice to choice', () => {
  const { mixer, heard } = openMixer();
  mixer.enterZone(zone('sea', { fadeInSec: 0 }));
  const clock = BackgroundMusicSchema.parse({ audioAssetId: 'clock', volume: 50 });
  mixer.setNodeMusic(clock);
  // The spy starts after the clock does and still calls the real `play`, so it counts only a
  // restart caused by the changed `loop`.
  const begun = vi.spyOn(FakeAudio.prototype, 'play');
  mixer.setNodeMusic({ ...clock, loop: false });
  expect(begun).not.toHaveBeenCalled();
  expect(FakeAudio.all.find(({ src }) => src === './clock')!.loop).toBe(false);
  mixer.playOnce('click');
  mixer.setRunning(false);
  expect(heard()).toEqual([]);
  mixer.setRunning(true);
  expect(heard()).toEqual(['./sea 0.80', './clock 0.50', './click 1.00']);
});

test('a quiet sound leaves its element as loud as any for the next', () => {
  const { mixer } = openMixer();
  mixer.playOnce('step', 0.2);
  mixer.clear();
  expect(takeSoundElement().volume).toBe(1);
});
