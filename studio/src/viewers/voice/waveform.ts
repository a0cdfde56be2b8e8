import { readBounded } from '#studio/state/files/boundedRead.ts';

const BARS = 40;
const GAIN = 1.6;
const SAMPLE_RATE = 44_100;

const bars = (heightAt: (index: number) => number, floor: number): number[] =>
  Array.from({ length: BARS }, (_, index) => Math.max(floor, Math.min(1, heightAt(index))));

/** Bar heights from 0 to 1. They aren't scaled to the loudest sample, so a quiet recording looks quiet. */
export function waveBarsOf(samples: Float32Array): number[] {
  const block = Math.floor(samples.length / BARS);
  return bars((index) => {
    let peak = 0;
    for (let at = index * block; at < (index + 1) * block; at += 4) peak = Math.max(peak, Math.abs(samples[at]!));
    return peak * GAIN;
  }, 0.12);
}

/** Bars for a recording that isn't decoded yet or can't be. The same file name always gives the same bars. */
export function fallbackWaveBars(fileName: string): number[] {
  const seed = fileName.split('').reduce((sum, unit) => (sum * 31 + unit.charCodeAt(0)) % 1000, 42);
  return bars((index) => Math.sin(0.4 * index + seed) * 0.5 + Math.cos(0.9 * index + seed) * 0.3 + 0.5, 0.15);
}

export async function decodeWaveform(url: string, signal: AbortSignal): Promise<{ bars: number[]; duration: number }> {
  // An offline context uses no sound device, and needs no closing.
  const sound = await new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(await readBounded(url, signal));
  return { bars: waveBarsOf(sound.getChannelData(0)), duration: sound.duration };
}

/** Formats a time as 01:05.3. Hundredths are cut off, not rounded. */
export function formatSec(seconds: number): string {
  const time = Number.isFinite(seconds) && seconds > 0 ? seconds : 0;
  const clock = [time / 60, time % 60].map((part) => String(Math.floor(part)).padStart(2, '0'));
  return `${clock.join(':')}.${Math.floor((time % 1) * 10)}`;
}
