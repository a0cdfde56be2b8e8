import { expect, test, vi } from 'vitest';
import { folderWith } from '../project/testFolder.ts';
import { exportBuildDistAssets } from './buildAssets.ts';
import { stillEnding } from './mediaJobs.ts';

// Where ffmpeg was found once is kept, so that this file has modules of its own.
test('without ffmpeg an export says how to get it before it converts anything; pictures keep their transparency', async () => {
  vi.stubEnv('PATH', '');
  const root = await folderWith({ 'a.svg': 'a', 'b.mp4': 'film' });
  const needs = { log: vi.fn<never>(), prepare: vi.fn<never>(), acquirePackagingJob: vi.fn<never>() };
  await expect(exportBuildDistAssets(root, ['a.svg', 'b.mp4'], {}, null, needs)).rejects.toThrow('ffmpeg');
  expect(needs.prepare).not.toHaveBeenCalled();
  expect(await stillEnding()).toBe('.webp');
});
