import { execFileSync, spawnSync } from 'node:child_process';
import { appendFile, readFile, rename, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { BuildMediaOptions } from '../bridge/records.ts';
import { folderWith } from '../project/testFolder.ts';
import { exportBuildDistAssets } from './buildAssets.ts';
import { extractVideoFrame, transcodeImage } from './mediaJobs.ts';
import { prepareBuildMedia } from './prepareBuildMedia.ts';
import { resolveVideoTranscodeOptions } from './videoOptions.ts';
import { buildArgs, transcodeVideo } from './videoTranscode.ts';

async function film(root: string, name: string, source: string, encoding = ''): Promise<void> {
  const made = join(root, `made${extname(name)}`);
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, ...encoding.split(' ').filter(Boolean), made]);
  await rename(made, join(root, name));
}

async function exported(root: string, names: string[], options: BuildMediaOptions = {}) {
  const needs = { log: () => {}, prepare: prepareBuildMedia, acquirePackagingJob: vi.fn<never>() };
  const { entries, failures } = await exportBuildDistAssets(root, names, options, null, needs);
  const files = entries.map(({ fileName }) => join(root, 'build/dist/assets', fileName));
  const described = files.map((file) => spawnSync('ffmpeg', ['-i', file], { encoding: 'utf8' }).stderr);
  return { failures, files, described };
}

const analysed = (path: string, ...filter: string[]): string =>
  spawnSync('ffmpeg', ['-i', path, ...filter, '-f', 'null', '-'], { encoding: 'utf8' }).stderr;

test('footage of every make comes out as films that all targets play', async () => {
  const root = await folderWith();
  const footage = [
    [
      'odd #1 100%.mov',
      'testsrc=85x47:d=0.3',
      '-c:v mjpeg -metadata location=+48.85+002.29/',
      /h264 \(High\).*yuv.?420p.*84x48/,
    ],
    [
      '竖屏 十位.mkv',
      'testsrc=50x2000:r=60:d=0.1',
      '-c:v libx265 -x265-params pools=1:log-level=0 -pix_fmt yuv420p10le',
      /yuv420p\b.*48x1920.* 30 fps/,
    ],
    ['ghost.webm', 'color=red@0.5:16x16:d=0.1,format=yuva420p', '-c:v libvpx-vp9', /vp9[^]*alpha_mode\s*: 1/i],
    [
      'ghost 5.1.mov',
      'color=red@0.5:16x16:d=0.1,format=argb[out0];anullsrc=cl=0x60f:d=0.1[out1]',
      '-c:v qtrle -c:a pcm_s16le',
      /opus.*stereo/,
    ],
    ['50%d off.png', 'testsrc=64x64', '-frames:v 1', /Video: webp/],
    [
      'with cover.mp4',
      'color=red:16x16:d=0.1[out0];sine=d=0.3[out1]',
      '-map 0 -c:v png -frames:v 1 -disposition:v attached_pic',
      /Audio: aac/,
    ],
    ['tone.wav', 'sine=d=0.3', '-metadata title=location', /Audio: aac.*44100 Hz, stereo/],
    ['voice.webm', 'sine=d=0.3', '-c:a libopus', /Audio: aac/],
    ['two sounds.mov', 'testsrc=16x16:d=0.3[out0];sine=d=0.3[out1];anullsrc=cl=5.1:d=0.3[out2]', '-map 0', /aac/],
  ] as const;
  for (const [name, source, encoding] of footage) await film(root, name, source, encoding);
  const names = footage.map(([name]) => name);
  const { failures, described, files } = await exported(root, names, { videoTailPads: { [names[0]!]: 1.5 } });
  expect(failures).toEqual([]);
  expect(described).toEqual(footage.map(([, , , expected]) => expect.stringMatching(expected)));
  expect(described[0]).toMatch(/Duration: 00:00:01\.8/);
  expect(described.join()).not.toContain('location');
  // As loud as the source.
  for (const file of files.slice(6)) expect(analysed(file, '-af', 'volumedetect')).toMatch(/max_volume: -1[78]/);
  const decoding = ['-v', 'error', '-c:v', 'libvpx-vp9', '-i', files[2]!, '-frames:v', '1', '-pix_fmt', 'rgba'];
  expect(execFileSync('ffmpeg', [...decoding, '-f', 'rawvideo', '-'])[3]).toBeCloseTo(128, -1);

  expect((await exported(root, [names[0]!], { preset: 'original' })).described[0]).toMatch('84x46');
});

/** The colours of the left and the right half of a film or a picture. */
function coloursOf(path: string): number[] {
  const matrix = extname(path) === '.jpg' ? 'bt601' : 'bt709';
  const halves = [
    '-frames:v',
    '1',
    '-vf',
    `scale=in_color_matrix=${matrix},format=rgb24,scale=2:1:flags=area`,
    '-f',
    'rawvideo',
    '-',
  ];
  return [...execFileSync('ffmpeg', ['-v', 'error', '-i', path, ...halves])];
}

test('a film that a phone has recorded without a steady rate gets one that phones play', async () => {
  const root = await folderWith();
  const uneven = 'testsrc=16x16:r=120:d=1,select=lt(mod(n*7\\,29)\\,7)';
  await film(root, 'phone.mp4', uneven, '-vsync vfr -video_track_timescale 600');
  expect((await exported(root, ['phone.mp4'])).described[0]).toContain(' 30 fps, 30 tbr');
});

test('a silent film whose last picture stands for a while keeps its length', async () => {
  const root = await folderWith();
  await film(root, 'steady.mp4', 'testsrc=16x16:r=30:d=3', '-bf 0');
  const standing = ['-c', 'copy', '-bsf:v', 'setts=duration=if(gte(N\\,89)\\,0.25/TB\\,DURATION)'];
  execFileSync('ffmpeg', ['-v', 'error', '-i', join(root, 'steady.mp4'), ...standing, join(root, 'screen.mp4')]);
  expect((await exported(root, ['screen.mp4'])).described[0]).toMatch(/Duration: 00:00:03\.2/);
});

test('films of every make keep their colours, also in their stills', async () => {
  const root = await folderWith();
  const hdr = (curve: string) =>
    '-vf zscale=m=709:r=tv,format=yuv444p,setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709,' +
    `zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=2020,zscale=t=${curve}:m=2020_ncl:r=tv:npl=203,format=yuv420p10le ` +
    `-c:v libx265 -x265-params pools=1:log-level=0 -color_primaries bt2020 -color_trc ${curve} -colorspace bt2020nc`;
  const marked =
    '-vf scale=out_color_matrix=bt709,format=yuv420p -colorspace bt709 -color_primaries bt709 -color_trc bt709';
  const makes = {
    'phone.mov': hdr('arib-std-b67'),
    'camera.mkv': hdr('smpte2084'),
    'screen.mov': '-c:v qtrle',
    'old.avi': '-c:v mjpeg',
    'web.webm': '-c:v libvpx-vp9',
    'stream.mp4': '-c:v libsvtav1 -pix_fmt yuv420p',
    'cut.mp4': marked,
    'slides.mp4': '-pix_fmt yuvj420p',
    'title.mov': '-vf scale=out_color_matrix=bt709,format=yuva444p10le -c:v prores_ks',
  };
  const halves = 'color=0x808080:s=128x720:d=0.1,format=yuv444p,drawbox=w=64:color=0x30c830:t=fill,format=gbrp';
  for (const [name, encoding] of Object.entries(makes)) await film(root, name, halves, encoding);
  const names = Object.keys(makes);
  const { files, described } = await exported(root, names);
  expect(described.filter((text) => !/yuv420p\(tv, bt709, /.test(text))).toEqual([]);
  const stills = names.map((name) => join(root, `${name}.jpg`));
  for (const [index, still] of stills.entries()) await extractVideoFrame(join(root, names[index]!), still, {});
  const isOff = (colours: number[]) =>
    colours.some((part, i) => Math.abs(part - [48, 200, 48, 128, 128, 128][i]!) > 10);
  expect([...files, ...stills].map(coloursOf).filter(isOff)).toEqual([]);

  // Browsers take an unmarked film for one in BT.601 once it has less than 720 lines.
  await film(root, 'wide.mp4', 'color=red:s=1920x800:d=0.1', '-pix_fmt yuv420p');
  const small = await exported(root, ['wide.mp4'], { preset: 'mobile_light' });
  expect(small.described[0]).toMatch(/yuv420p\(tv, bt709, .*1280x534/);
});

test('half pictures become whole ones, and stills have the shape and the transparency of their film', async () => {
  const root = await folderWith();
  const halves = '-vf tinterlace=interleave_top,setsar=64/45 -flags +ildct+ilme -pix_fmt yuv420p';
  await film(root, 'tape.mp4', 'testsrc2=s=720x576:r=50:d=1', halves);
  await film(root, 'ghost.webm', 'color=red@0.5:s=64x64:d=0.1,format=yuva420p', '-c:v libvpx-vp9');
  const { files } = await exported(root, ['tape.mp4']);
  expect(analysed(files[0]!, '-vf', 'idet')).toMatch(/Multi frame.* Progressive: +2\d /);

  const stillOf = async (name: string) => {
    const still = join(root, `${name}.webp`);
    await transcodeImage(join(root, name), still, { format: 'webp', maxDimension: 512 });
    return sharp(still).metadata();
  };
  expect(await stillOf('tape.mp4')).toMatchObject({ width: 512, height: 288 });
  expect(await stillOf('ghost.webm')).toMatchObject({ width: 64, hasAlpha: true });
});

test('a picture keeps the colours, the size and the stand that the author sees', async () => {
  const root = await folderWith();
  const red = sharp({ create: { width: 5, height: 3, channels: 3, background: 'red' } });
  await red.clone().resize(2500, 9, { fit: 'fill' }).png().toFile(join(root, 'panel.png'));
  await red.clone().resize(8, 20_000, { fit: 'fill' }).png().toFile(join(root, 'comic.png'));
  await red.withMetadata({ orientation: 6 }).withIccProfile('p3').png().toFile(join(root, 'phone.png'));
  await red.withMetadata({ orientation: 6 }).webp().toFile(join(root, 'shared.webp'));
  const names = ['phone.png', 'comic.png', 'shared.webp', 'panel.png'];
  const { files } = await exported(root, names, { fullSizePictures: ['panel.png'] });
  const { data, info } = await sharp(files[0]).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 3, height: 5 });
  expect(data[1]).toBeLessThan(9);
  expect(await sharp(files[1]).metadata()).toMatchObject({ width: 7, height: 16_383 });
  // Browsers don't turn WebP pictures.
  expect(await sharp(files[2]).metadata()).toMatchObject({ width: 5, height: 3 });
  expect(await sharp(files[3]).metadata()).toMatchObject({ width: 2500 });
});

test('an animated WebP goes as it is, whatever its name, and a broken film says what is wrong with it', async () => {
  const root = await folderWith({ 'broken.mp4': 'no film' });
  const frame = (background: string) => sharp({ create: { width: 8, height: 8, channels: 3, background } }).png();
  const frames = await Promise.all(['red', 'blue'].map((colour) => frame(colour).toBuffer()));
  const animated = sharp(frames, { join: { animated: true } }).webp();
  await writeFile(join(root, 'wave.png'), await animated.toBuffer());
  const indexInFront = '-movflags +faststart';
  const cut = {
    'half.mp4': indexInFront,
    'half.mkv': '',
    'half.avi': '',
    'half.flv': '',
    'damaged.mkv': '',
    'damaged.flv': '',
    'damaged.mp4': indexInFront,
    // Zeros are silence in this format.
    'damaged.mov': `-c:a pcm_s16le ${indexInFront}`,
    'damaged.m4a': `-vn ${indexInFront}`,
  };
  for (const [name, encoding] of Object.entries(cut)) {
    const sound = /mov|m4a/.test(name) ? '[out0];sine=d=3[out1]' : '';
    await film(root, name, `testsrc=32x32:d=3${sound}`, `-g 1 ${encoding}`);
    const content = await readFile(join(root, name));
    const middle = content.length >> 1;
    const isHalf = name.startsWith('half');
    await writeFile(join(root, name), isHalf ? content.subarray(0, middle) : content.fill(0, middle));
  }
  // Many frames are lost in the middle, and a track that isn't played lasts longer.
  const tracks = 'testsrc=32x32:d=3[out0];anullsrc=d=3[out1];anullsrc=d=9[out2]';
  await film(root, 'scratched.mp4', tracks, `-map 0 -g 1 ${indexInFront}`);
  const scratched = await readFile(join(root, 'scratched.mp4'));
  await writeFile(join(root, 'scratched.mp4'), scratched.fill(0, 15_000, 20_000));
  // A joined MPEG recording, as programs save from the web under this name.
  for (const start of [0, 20]) await film(root, `${start}.ts`, 'testsrc=32x32:d=1', `-output_ts_offset ${start}`);
  await writeFile(join(root, 'joined.mp4'), await readFile(join(root, '0.ts')));
  await appendFile(join(root, 'joined.mp4'), await readFile(join(root, '20.ts')));
  const { failures, files } = await exported(root, [
    'wave.png',
    'broken.mp4',
    'joined.mp4',
    'scratched.mp4',
    ...Object.keys(cut),
  ]);
  expect((await sharp(files[0]).metadata()).pages).toBe(2);
  expect(failures).toEqual([
    { relativePath: 'broken.mp4', error: expect.stringContaining('Invalid data') },
    ...Object.keys(cut).map((relativePath) => ({ relativePath, error: expect.stringContaining('应有 3.0 秒') })),
  ]);
});

test('the software encoder stands in for hardware that fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const root = await folderWith();
  await film(root, 'a.mp4', 'testsrc=64x64:d=0.3');
  const options = resolveVideoTranscodeOptions({ hwaccel: 'missing' });
  const onProgress = vi.fn<() => void>();
  expect(await transcodeVideo(join(root, 'a.mp4'), join(root, 'b.mp4'), options, onProgress)).toMatchObject({
    success: true,
    usedEncoder: 'libx264 (fallback)',
  });
  expect(onProgress).toHaveBeenCalledWith(expect.objectContaining({ stage: 'transcoding' }));
});

test.each([
  [{ videoBitrate: '2200' }, 'libx264', '-preset fast -b:v 2200k -maxrate 2860k -bufsize 4400k'],
  [{ videoBitrate: '6M' }, 'h264_nvenc', '-b:v 6M -maxrate:v 7800k -bufsize:v 12000k'],
  [{ cq: 28 }, 'h264_videotoolbox', '-q:v 16'],
  [{ preset: 'linear_drama' }, 'libx264', '-g 120 -keyint_min 30 -sc_threshold 40'],
  [{ preset: 'original' }, 'libx264', '-y -i in -map 0:V:0 -map 0:a:0? -c:v libx264 -profile:v high -level:v 5.2'],
  [{ preset: 'custom', resolution: '4k', cq: 14 }, 'libx264', '-crf 14 -maxrate 16000k'],
  [{ level: '3.1' }, 'h264_qsv', '-level:v 4.0'],
  [{ level: '5.1', maxFps: 0 }, 'libx264', "-vf scale='min(1920,iw)':-2 -c:v libx264 -profile:v high -level:v 5.1"],
])('%j with %s', (wanted, encoder, expected) => {
  const stream = { width: 3840, height: 2160, fps: 60 };
  const args = buildArgs('in', stream, resolveVideoTranscodeOptions(wanted), { encoder, decoder: 'auto' });
  expect(args.join(' ')).toContain(expected);
});
