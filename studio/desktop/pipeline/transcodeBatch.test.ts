import { execFileSync } from 'node:child_process';
import { copyFile, link, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { TranscodeBatchItem, TranscodeBatchRequest, TranscodeBatchResult } from '../bridge/records.ts';
import { createProjectServices } from '../project/services.ts';
import { PageJobs } from '../pageJobs.ts';
import { folderWith } from '../project/testFolder.ts';
import { FakeWindow, fakeRuntime } from '../runtime/fakeRuntime.ts';
import { registerMediaHandlers } from './mediaHandlers.ts';
import { cancelRunningBatches } from './transcodeBatch.ts';

const image = (sourcePath: string, more = {}): TranscodeBatchItem => ({ sourcePath, mediaKind: 'image', ...more });
const video = (sourcePath: string): TranscodeBatchItem => ({ sourcePath, mediaKind: 'video' });

async function workWithMedia() {
  const disk = await folderWith({ 'work/.HV/project.json': '{}', 'work/broken.mp4': 'no film' });
  const projectRoot = join(disk, 'work');
  const outputs = ['-frames:v', '1', 'sea.png', '-frames:v', '1', 'sea.jpg', 'sea.mkv', 'moving.webp'];
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=64x36:d=0.2', ...outputs], {
    cwd: projectRoot,
  });
  const runtime = fakeRuntime({ userDataFolder: join(disk, 'user') });
  registerMediaHandlers(runtime, createProjectServices(runtime), new PageJobs());
  const asker = new FakeWindow();
  const run = (items: TranscodeBatchItem[], more: Partial<TranscodeBatchRequest> = {}) => {
    const request = { projectRoot, items, outputMode: 'sibling_copy', ...more };
    return runtime.call(asker, 'project:transcode-batch', request) as Promise<TranscodeBatchResult>;
  };
  const halve = async (names: string[]) => {
    const halfOf = async (name: string) => {
      const content = await readFile(join(projectRoot, name));
      await writeFile(join(projectRoot, `half-${name}`), content.subarray(0, content.length / 2));
      return `half-${name}`;
    };
    return Promise.all(names.map(halfOf));
  };
  return { projectRoot, asker, run, halve };
}

test('results lie beside their sources under names of their own, and a broken film costs only itself', async () => {
  const { run } = await workWithMedia();
  const items = [image('sea.png'), video('broken.mp4'), image('sea.jpg'), video('sea.mkv'), image('moving.webp')];
  const { success, results, failures } = await run(items);
  expect([success, failures.map(({ sourcePath }) => sourcePath)]).toEqual([false, ['broken.mp4']]);
  const names = results.map(({ targetPath }) => basename(targetPath));
  expect(names).toEqual(['sea.optimized.webp', 'sea.optimized-2.webp', 'sea.optimized.mp4', 'moving.optimized.webp']);
  expect(results[3]).toMatchObject({ savedPercent: 0, usedEncoder: 'copy' });
  expect((await run(items)).results.map(({ hitCache }) => hitCache)).toEqual([true, true, true, true]);
});

test('a conversion gives way only to the next one of the same content, and only until somebody paints on it', async () => {
  const { projectRoot, run } = await workWithMedia();
  const convert = async (name: string, quality: number) => {
    const { results } = await run([image(name, { imageOptions: { quality } })]);
    return basename(results[0]!.targetPath);
  };
  const png = join(projectRoot, 'sea.optimized.webp');
  expect([await convert('sea.png', 80), await convert('sea.jpg', 80)]).toEqual([basename(png), 'sea.optimized-2.webp']);
  const first = await readFile(png);
  expect([await convert('sea.jpg', 20), await convert('sea.png', 20)]).toEqual(['sea.optimized-2.webp', basename(png)]);
  expect(await readFile(png)).not.toEqual(first);
  await writeFile(png, 'painted');
  expect([await convert('sea.png', 80), String(await readFile(png))]).toEqual(['sea.optimized-3.webp', 'painted']);

  // Another picture of the same name.
  await copyFile(join(projectRoot, 'sea.png'), join(projectRoot, 'sea.jpg'));
  const { results } = await run([image('sea.jpg', { imageOptions: { quality: 50 } })]);
  const at = (n: number) => join(projectRoot, `sea.optimized-${n}.webp`);
  expect(results).toMatchObject([{ targetPath: at(4), earlierPaths: [at(2)] }]);

  // A copy of the work without its cache doesn't know which picture each conversion shows.
  await rm(join(projectRoot, '.HV/cache'), { recursive: true });
  expect((await run([image('sea.png')])).results).toMatchObject([{ keptPaths: [png, at(2)], earlierPaths: [] }]);
});

test('nothing is written over a source, or outside the allowed folders', async () => {
  const { projectRoot, run } = await workWithMedia();
  const before = await readFile(join(projectRoot, 'sea.jpg'));
  await link(join(projectRoot, 'sea.jpg'), join(projectRoot, 'same.jpg'));
  const items = ['sea.jpg', 'same.jpg', '../out.webp'].map((customTargetPath) =>
    image('sea.png', { customTargetPath }),
  );
  const { failures } = await run([...items, image('sea.jpg')]);
  expect(failures.map(({ error }) => error)).toEqual([
    'Output must not overwrite a source file',
    'Output must not overwrite a source file',
    '转码输出文件 越出允许的作品目录',
  ]);
  expect(await readFile(join(projectRoot, 'sea.jpg'))).toEqual(before);
  await expect(run(items, { outputMode: 'target_dir', targetDir: '..' })).rejects.toThrow('转码输出目录 越出');
});

test('half a sound is refused, but not a whole one that ffmpeg takes for longer', async () => {
  const { projectRoot, run, halve } = await workWithMedia();
  const sounds = ['a.wav', 'b.mp3', 'c.flac', 'd.m4a'];
  // Silence after noise: by its bitrate the sound would be much longer.
  const source = ['-f', 'lavfi', '-i', 'anoisesrc=d=2:seed=1,apad=pad_dur=4'];
  const outputs = [...sounds.slice(0, 3), '-movflags', '+faststart', sounds[3]!, '-write_xing', '0', '-q:a', '4'];
  const late = ['-output_ts_offset', '2', 'late.m4a', '-c:a', 'libopus', 'skips.ogg'];
  execFileSync('ffmpeg', ['-v', 'error', ...source, ...outputs, 'guessed.mp3', ...late], { cwd: projectRoot });
  const longerTrack = ['-f', 'lavfi', '-i', 'anullsrc=d=9', '-map', '0', '-map', '1', 'tracks.m4a'];
  execFileSync('ffmpeg', ['-v', 'error', '-i', 'a.wav', ...longerTrack], { cwd: projectRoot });
  const ogg = await readFile(join(projectRoot, 'skips.ogg'));
  const hole = Buffer.from(ogg).fill(0, 5000, ogg.lastIndexOf('OggS'));
  await writeFile(join(projectRoot, 'hole.ogg'), hole);
  // The header now tells players to skip 1.4 s. Its checksum changes by these bits.
  ogg.writeUInt16LE(65_520, 38);
  ogg.writeInt32BE(ogg.readInt32BE(22) ^ 0x07_bc_bf_11, 22);
  await writeFile(join(projectRoot, 'skips.ogg'), ogg);
  const names = [...sounds, 'guessed.mp3', 'late.m4a', 'tracks.m4a', 'skips.ogg', 'hole.ogg', ...(await halve(sounds))];
  const { failures } = await run(names.map((sourcePath) => ({ sourcePath, mediaKind: 'audio' })));
  expect(failures.map(({ sourcePath }) => sourcePath)).toEqual(names.slice(8));
  expect(failures.every(({ error }) => error.includes('文件不完整：应有 6.0 秒'))).toBe(true);

  // ffmpeg skips frames of a kind that it doesn't know, such as those with 32 bits.
  const flac = await readFile(join(projectRoot, 'c.flac'));
  await writeFile(join(projectRoot, 'unknown.flac'), flac.fill(0, flac.indexOf('fff8', 8192, 'hex')));
  const { failures: unknown } = await run([{ sourcePath: 'unknown.flac', mediaKind: 'audio' }]);
  expect(unknown[0]!.error).toContain('无法解码这种格式（flac）');
});

test('half a photo and a damaged one are refused, but not one that lacks only the mark at its end', async () => {
  const { projectRoot, run, halve } = await workWithMedia();
  const photo = await readFile(join(projectRoot, 'sea.jpg'));
  await writeFile(join(projectRoot, 'odd.jpg'), photo.subarray(0, -2));
  photo.writeUInt16BE(0xff_d3, photo.length - 400);
  await writeFile(join(projectRoot, 'damaged.jpg'), photo);
  const names = ['sea.jpg', 'odd.jpg', 'damaged.jpg', ...(await halve(['sea.jpg']))];
  const { failures } = await run(names.map((sourcePath) => ({ sourcePath, mediaKind: 'image' })));
  const error = expect.stringContaining('文件不完整或已损坏');
  expect(failures).toEqual(names.slice(2).map((sourcePath) => ({ sourcePath, error })));
});

test('after a cancel only what the cache holds is still placed', async () => {
  const { asker, run } = await workWithMedia();
  await run([image('sea.jpg')]);
  vi.spyOn(asker, 'send').mockImplementation(cancelRunningBatches);
  const { results, failures } = await run([video('sea.mkv'), image('sea.png'), image('sea.jpg')]);
  expect(failures.map(({ error }) => error)).toEqual(['TRANSCODE_CANCELLED', 'TRANSCODE_CANCELLED']);
  expect(results).toMatchObject([{ sourcePath: 'sea.jpg', hitCache: true }]);
});
