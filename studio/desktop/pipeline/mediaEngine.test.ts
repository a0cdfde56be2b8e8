import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, readFile, rename, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import type { PublishedMedia, Thumbnail, VisionFrames } from '../bridge/records.ts';
import { createProjectServices } from '../project/services.ts';
import { PageJobs } from '../pageJobs.ts';
import { folderWith, putFiles } from '../project/testFolder.ts';
import { FakeWindow, fakeRuntime } from '../runtime/fakeRuntime.ts';
import { registerMediaHandlers } from './mediaHandlers.ts';
import { resolveImageArtifactShape, transcodeAudio, transcodeImage } from './mediaJobs.ts';
import { probeVideoStream } from './videoStream.ts';

/** Two seconds of 161 × 91 pixels, 50 times a second, with a tone. */
let film: Buffer;
beforeAll(() => {
  const picture = ['-f', 'lavfi', '-i', 'testsrc=s=161x91:r=50:d=2'];
  const sound = ['-f', 'lavfi', '-i', 'sine=d=2'];
  const folder = mkdtempSync(join(tmpdir(), 'studio-film-'));
  const path = join(folder, 'film.mkv');
  execFileSync('ffmpeg', ['-v', 'error', ...picture, ...sound, '-c:v', 'ffv1', '-c:a', 'flac', path]);
  film = readFileSync(path);
  rmSync(folder, { recursive: true });
});

const sha256 = (content: string | Buffer) => createHash('sha256').update(content).digest('hex');

/** A work with the film, and a page that asks for what is made of it. */
async function workWithFilm() {
  const disk = await folderWith({ 'work/.HV/project.json': '{}', 'work/film.mkv': film });
  const root = join(disk, 'work');
  const runtime = fakeRuntime({ userDataFolder: join(disk, 'user') });
  registerMediaHandlers(runtime, createProjectServices(runtime), new PageJobs());
  const ask = <T>(verb: string, ...args: unknown[]) =>
    runtime.call(new FakeWindow(), `project:${verb}`, root, ...args) as Promise<T>;
  const artifacts = async () =>
    (await readdir(join(root, '.HV/cache/media-artifacts'))).filter((name) => /^[0-9a-f]{64}\.\w+$/.test(name));
  return { root, ask, artifacts };
}

test('a thumbnail is made once for all who ask, and again only for another content', async () => {
  const { root, ask, artifacts } = await workWithFilm();
  const thumbnail = () => ask<Thumbnail>('get-or-generate-thumbnail', 'film.mkv', { width: 80 });
  const [made, same] = await Promise.all([thumbnail(), thumbnail()]);
  expect(made).toMatchObject({ success: true, width: 161, height: 91, duration: 2 });
  expect(same).toEqual(made);
  expect(await probeVideoStream(join(root, made.thumbnailRelativePath!))).toMatchObject({ width: 80, height: 46 });

  // Works keep their artifacts for years, and find them by this text.
  const key =
    `{"version":1,"sourceSha256":"${sha256(film)}","operation":"film-still",` +
    '"options":{"format":"webp","maxDimension":80,"quality":80},"extension":".webp"}';
  expect(made.thumbnailRelativePath).toBe(`.HV/cache/media-artifacts/${sha256(key)}.webp`);

  await writeFile(join(root, 'copy.mkv'), film);
  expect(await ask('get-or-generate-thumbnail', 'copy.mkv', { width: 80 })).toEqual(made);
  expect(await artifacts()).toHaveLength(1);

  // Without a readable record nobody knows whether the file is whole.
  await writeFile(join(root, `${made.thumbnailRelativePath}.json`), '{"success":');
  await utimes(join(root, 'film.mkv'), 1, 1);
  expect(await thumbnail()).toEqual(made);
  expect(JSON.parse(await readFile(join(root, `${made.thumbnailRelativePath}.json`), 'utf8'))).toMatchObject({
    success: true,
  });

  // In a borrowed work a private file of the same size may be linked there.
  const artifact = join(root, made.thumbnailRelativePath!);
  const picture = await readFile(artifact);
  await writeFile(join(root, '../key'), Buffer.alloc(picture.length));
  await rename(artifact, join(root, 'aside'));
  await symlink('../../../../key', artifact);
  expect(await thumbnail()).toEqual(made);
  expect(picture.equals(await readFile(artifact))).toBe(true);
  expect(await readFile(join(root, '../key'))).toEqual(Buffer.alloc(picture.length));
});

test('neither a playlist that calls itself a film nor a path brings in the films of another work', async () => {
  const { root, ask } = await workWithFilm();
  const others = join(root, '../others');
  await putFiles(others, { '.HV/project.json': '{}' });
  execFileSync('ffmpeg', ['-v', 'error', '-i', join(root, 'film.mkv'), join(others, 'film.ts')]);
  await putFiles(root, { 'film.mp4': `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n${others}/film.ts\n` });
  for (const [film, reason] of [
    ['film.mp4', 'Unsupported media format'],
    ['../others/film.ts', '越出允许的作品目录'],
  ]) {
    await expect(ask('slice-video-segment', film, 'a.mp4', {})).rejects.toThrow(reason);
    await expect(ask('extract-video-frame', film, 'a.jpg')).rejects.toThrow(reason);
  }
});

test('a film that fades in shows what comes after the black, and one that stays black is black', async () => {
  const { root, ask } = await workWithFilm();
  const fade = (name: string, filter: string) =>
    execFileSync('ffmpeg', [
      '-v',
      'error',
      '-i',
      join(root, 'film.mkv'),
      '-vf',
      filter,
      '-c:v',
      'ffv1',
      join(root, name),
    ]);
  fade('fade.mkv', 'fade=in:0:20');
  fade('black.mkv', 'drawbox=color=black:t=fill');
  const brightness = async (name: string) => {
    const { thumbnailRelativePath } = await ask<Thumbnail>('get-or-generate-thumbnail', name, { width: 80 });
    const grey = ['-f', 'rawvideo', '-pix_fmt', 'gray', '-vf', 'scale=1:1', '-'];
    return execFileSync('ffmpeg', ['-v', 'error', '-i', join(root, thumbnailRelativePath!), ...grey])[0]!;
  };
  expect(await brightness('fade.mkv')).toBeGreaterThan(60);
  expect(await brightness('black.mkv')).toBeLessThan(20);
});

test('pictures stand upright, and moving ones show their first frame', async () => {
  const { root, ask } = await workWithFilm();
  const frame = (background: string) => sharp({ create: { width: 40, height: 20, channels: 3, background } });
  await frame('red').withMetadata({ orientation: 6 }).jpeg().toFile(join(root, 'phone.jpg'));
  const frames = await Promise.all(['red', 'blue'].map((colour) => frame(colour).png().toBuffer()));
  await sharp(frames, { join: { animated: true } })
    .webp()
    .toFile(join(root, 'blink.webp'));
  const thumbnailOf = async (name: string) => {
    const { thumbnailRelativePath } = await ask<Thumbnail>('get-or-generate-thumbnail', name, { width: 10 });
    const { width, height, pages = 1 } = await sharp(join(root, thumbnailRelativePath!)).metadata();
    return [width, height, pages];
  };
  expect(await thumbnailOf('phone.jpg')).toEqual([10, 20, 1]);
  expect(await thumbnailOf('blink.webp')).toEqual([10, 5, 1]);
});

test('what has no picture is told, and nothing is left of the try', async () => {
  const { root, ask } = await workWithFilm();
  await putFiles(root, {
    'notes.txt': 'no film',
    '.HV/cache/media-artifacts/.tmp-1-1700000000000-1/made.webp': 'of a dead studio',
  });
  await writeFile(join(root, 'empty.mp4'), '');
  for (const [path, error] of [
    ['notes.txt', /图片转码失败/],
    ['empty.mp4', /non-empty/],
    ['gone.mp4', /does not exist/],
    ['  ', /EMPTY_PATH/],
  ] as const) {
    const answer = await ask<Thumbnail>('get-or-generate-thumbnail', path);
    expect(answer).toMatchObject({
      success: false,
      thumbnailRelativePath: '',
      error: expect.stringMatching(error) as string,
    });
  }
  const left = await readdir(join(root, '.HV/cache/media-artifacts'));
  expect(left.filter((name) => name !== 'source-digests.json')).toEqual([]);
  await expect(ask('get-or-generate-thumbnail', '../user/a.png')).rejects.toThrow('越出允许的作品目录');
});

test('a closed project gets no more thumbnails, and opened again it gets them all', async () => {
  const { ask } = await workWithFilm();
  const widths = [50, 60, 70, 80, 90];
  const request = () =>
    Promise.all(widths.map((width) => ask<Thumbnail>('get-or-generate-thumbnail', 'film.mkv', { width })));
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const closed = request();
  await expect.poll(() => ask('cancel-thumbnails')).toBeGreaterThan(0);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('已中止'));
  const again = request();
  expect((await closed).some(({ error }) => error === 'PROJECT_CLOSED')).toBe(true);
  expect((await again).every(({ success }) => success)).toBe(true);
});

test('covers and stretches go among the files of the work', async () => {
  const { root, ask } = await workWithFilm();
  const cover = await ask<PublishedMedia>('extract-video-frame', 'film.mkv', 'covers/a.WEBP', { maxWidth: 80 });
  expect(cover.outputPath).toMatch(/^assets\/images\/covers\/[0-9a-f]{64}\.webp$/);
  writeFileSync(join(root, cover.outputPath), 'painted on');
  const again = () => ask<PublishedMedia>('extract-video-frame', 'film.mkv', 'covers/a.WEBP', { maxWidth: 80 });
  const beside = cover.outputPath.replace('.webp', '-2.webp');
  expect([await again(), await again()]).toMatchObject([{ outputPath: beside }, { outputPath: beside }]);
  expect(readFileSync(join(root, cover.outputPath), 'utf8')).toBe('painted on');

  // H.264 refuses odd sizes, and phones more than 30 frames a second.
  const options = { startTimeSec: 0.5, durationSec: 1 };
  const { outputPath } = await ask<PublishedMedia>('slice-video-segment', 'film.mkv', 'b.mp4', options);
  expect(outputPath).toMatch(/^video\/generated\/[0-9a-f]{64}\.mp4$/);
  expect(await probeVideoStream(join(root, outputPath))).toMatchObject({ width: 160, height: 90, fps: 30 });
});

test('a film that is cut between two frames shows each of them once', async () => {
  const { root, ask } = await workWithFilm();
  const steps = "nullsrc=s=64x64:r=25:d=1,geq=lum='16+N*8':cb=128:cr=128";
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', steps, '-c:v', 'ffv1', join(root, 'steps.mkv')]);
  const shadesOf = (path: string) => {
    const asDots = ['-vf', 'scale=1:1,format=gray', '-f', 'rawvideo', '-'];
    return [...execFileSync('ffmpeg', ['-v', 'error', '-i', join(root, path), ...asDots])];
  };
  const cut = async (stretch: object) =>
    shadesOf((await ask<PublishedMedia>('slice-video-segment', 'steps.mkv', 'part.mp4', stretch)).outputPath);
  const shades = [...(await cut({ startTimeSec: 0, durationSec: 0.41 })), ...(await cut({ startTimeSec: 0.41 }))];
  expect([shades.length, new Set(shades).size]).toEqual([25, 25]);
});

test('beyond the end of a film, and where its copy was broken off, there is nothing to make', async () => {
  const { root, ask, artifacts } = await workWithFilm();
  await expect(ask('extract-video-frame', 'film.mkv', 'a.webp', { timeOffset: 60 })).rejects.toThrow('failed');
  await expect(ask('slice-video-segment', 'film.mkv', 'b.mp4', { startTimeSec: 60 })).rejects.toThrow('failed');
  await writeFile(join(root, 'half.mkv'), film.subarray(0, film.length / 2));
  const cut = ask('slice-video-segment', 'half.mkv', 'b.mp4', { startTimeSec: 0.2, durationSec: 9 });
  await expect(cut).rejects.toThrow('应有 1.8 秒');
  expect(await artifacts()).toEqual([]);
  expect(existsSync(join(root, 'assets'))).toBe(false);
});

test('frames for the assistant: the first twelve times, in order, and those beyond the end by name', async () => {
  const { ask } = await workWithFilm();
  const { frames, failures, quality } = await ask<VisionFrames>(
    'sample-vision-frames',
    'film.mkv',
    [1.5, '0.501', 0.5, -1, 'abc', 0, 60],
    'best',
  );
  expect(quality).toBe('hd');
  expect(frames.map(({ timeSec }) => timeSec)).toEqual([0, 0.5, 1.5]);
  expect(frames[0]!.dataUrl).toMatch(/^data:image\/jpeg;base64,\/9j/);
  expect(failures.map(({ timeSec }) => timeSec)).toEqual([60]);
});

test('animated pictures stay animated, and sound is taken out of films', async () => {
  const { root } = await workWithFilm();
  const at = (name: string) => join(root, name);
  const endings: Record<string, string | undefined> = {
    'moving.gif': '.gif',
    'moving.png': '.gif',
    // Shadows and soft edges would get lost in a GIF.
    'ghost.png': undefined,
    'moving.webp': undefined,
    'still.png': '.webp',
  };
  for (const name of Object.keys(endings)) {
    const isStill = name.startsWith('still');
    const moving = name.endsWith('.png') ? ['-f', 'apng', '-pix_fmt', name === 'ghost.png' ? 'rgba' : 'rgb24'] : [];
    const output = isStill ? ['-frames:v', '1'] : moving;
    execFileSync('ffmpeg', ['-v', 'error', '-i', at('film.mkv'), '-an', '-r', '5', ...output, at(name)]);
    const shape = await resolveImageArtifactShape(at(name));
    expect([name, shape?.targetExt]).toEqual([name, endings[name]]);
  }
  const options = { format: 'webp', maxDimension: 80 } as const;
  expect(await transcodeImage(at('moving.gif'), at('small.gif'), options)).toMatchObject({ success: true, width: 161 });
  expect(await resolveImageArtifactShape(at('small.gif'))).toMatchObject({ animated: true });

  for (const [format, name] of [
    ['aac', 'a.m4a'],
    ['mp3', 'a.mp3'],
  ] as const) {
    expect(await transcodeAudio(at('film.mkv'), at(name), { format })).toMatchObject({ success: true });
  }
  const silent = await transcodeAudio(at('small.gif'), at('b.mp3'), {});
  expect(silent).toMatchObject({ success: false, error: expect.stringContaining('音频转码失败') as string });
});
