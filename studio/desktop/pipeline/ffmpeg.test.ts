/*
 * Checks how ffmpeg is found, probed and understood, without ever starting it. Probing is a
 * generator that yields the runs it wants, so `probe` can answer in place of a real machine. The
 * other tests pass in sample output or settings and compare the results. The thread limit is state
 * shared between calls, so the order of the lines in its test matters.
 */
import { delimiter, dirname, resolve } from 'node:path';
import { expect, test, vi } from 'vitest';
import { formatFfmpegError } from './ffmpegJob.ts';
import { enquireHardware, ffmpegPlaces } from './ffmpegProgram.ts';
import { applyMediaPerformance, withThreadLimit } from './mediaPerformance.ts';
import { parseDimensionsFromFfmpegOutput, parseFpsFromFfmpegOutput, planH264Compat } from './videoStream.ts';

/** A machine whose ffmpeg lists these encoders and can run what `works` names: the accelerator, if any, and the encoder. */
function probe(listing: string, works: string[] = []) {
  const enquiry = enquireHardware('ffmpeg');
  let step = enquiry.next();
  while (!step.done) {
    const { args } = step.value;
    // Picks the values that follow the two flags, in argument order: `-hwaccel qsv … -c:v
    // h264_qsv` gives `qsv h264_qsv`, and a run without an accelerator gives the encoder alone.
    const used = args.filter((_, index) => ['-hwaccel', '-c:v'].includes(args[index - 1]!)).join(' ');
    step = enquiry.next({ succeeded: works.includes(used), output: args[0] === '-encoders' ? listing : '' });
  }
  return step.value;
}

test('the encoder that works is taken, not the first that is listed', () => {
  const listing = 'libx264 h264_nvenc h264_qsv';
  // NVENC fails with `cuda` and `d3d11va` but works without an accelerator, hence `auto`. It is
  // tried before QuickSync, which would work too.
  expect(probe(listing, ['h264_nvenc', 'qsv h264_qsv'])).toMatchObject({
    recommendedEncoder: 'h264_nvenc',
    recommendedHwaccel: 'auto',
    gpuDescription: 'NVIDIA NVENC 硬件加速',
  });
  // VideoToolbox would run here, but it isn't in the listing and so is never tried.
  expect(probe(listing, ['qsv h264_qsv', 'videotoolbox h264_videotoolbox'])).toMatchObject({
    recommendedEncoder: 'h264_qsv',
    recommendedHwaccel: 'qsv',
    availableEncoders: ['h264_qsv', 'libx264'],
  });
  expect(probe(listing)).toMatchObject({ recommendedEncoder: 'libx264', hasGpuAcceleration: false });
});

test('the studio runs nothing from the folder that it was started in', () => {
  // The first three entries are relative and must be dropped; only the absolute one may be
  // searched.
  vi.stubEnv('PATH', ['.', '', 'resources', resolve('/usr/bin')].join(delimiter));
  const folders = new Set(ffmpegPlaces(resolve('/app/resources')).map(dirname));
  expect([...folders]).toEqual(
    ['/app/resources/ffmpeg', '/app/resources/ffmpeg/bin', '/app/resources', '/usr/bin'].map((path) => resolve(path)),
  );
});

test('a failure is told by the lines that say why', () => {
  // ffmpeg ends progress lines with a carriage return, so the message must be split there as well.
  const progress = 'frame= 1\rframe= 2\n';
  const log = `Input #0\n${progress}a.mp4: Invalid data found\nConversion failed!\n`;
  expect(formatFfmpegError('视频转码', 1, log)).toBe(
    '视频转码失败（FFmpeg 退出码 1）：a.mp4: Invalid data found；Conversion failed!',
  );
  // With nothing but progress lines there is no reason to quote, and the fixed text stands in.
  expect(formatFfmpegError('视频转码', null, progress)).toContain('退出码 null）：未提供错误详情');
});

test('the thread limit goes before the output, and is within reason', () => {
  expect(applyMediaPerformance({ thumbnailConcurrency: 9, transcodeThreads: '2.6' })).toEqual({
    thumbnailConcurrency: 4,
    transcodeThreads: 3,
  });
  // Uses the 3 threads that the call above has set.
  expect(withThreadLimit(['-i', 'a', 'b'])).toEqual(['-i', 'a', '-threads', '3', 'b']);
  // Empty settings bring back the defaults, where 0 threads means that no `-threads` is added.
  expect(applyMediaPerformance({})).toEqual({ thumbnailConcurrency: 2, transcodeThreads: 0 });
  expect(withThreadLimit(['-i', 'a', 'b'])).toEqual(['-i', 'a', 'b']);
});

test('what ffmpeg says of a film, and the level that players need for it', () => {
  const stream = (video: string) => `  Stream #0:0: Video: h264 (avc1 / 0x31637661), yuv420p, ${video}\n`;
  // The quarter turn swaps width and height, and `fps` wins over `tbr`, which serves only when
  // `fps` is absent.
  const upright = `${stream('1920x1080, 59.94 fps, 60 tbr')}   displaymatrix: rotation of -90.00 degrees\n`;
  expect(parseDimensionsFromFfmpegOutput(upright)).toEqual({ width: 1080, height: 1920 });
  expect(parseFpsFromFfmpegOutput(upright)).toBe(59.94);
  expect(parseFpsFromFfmpegOutput(stream('640x360, 25 tbr'))).toBe(25);

  const film = { width: 3840, height: 2160, fps: 60 };
  expect(planH264Compat(film)).toMatchObject({ level: '5.1', effectiveFps: 30, needsFpsCap: true });
  // A `maxFps` of 0 lifts the cap that brought 60 down to 30 above.
  expect(planH264Compat(film, { maxSide: 1920, maxFps: 0 })).toMatchObject({ level: '4.2', needsFpsCap: false });
  expect(planH264Compat({})).toMatchObject({ level: '4.0', effectiveFps: 25 });
});
