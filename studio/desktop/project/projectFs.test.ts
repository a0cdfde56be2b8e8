import { symlinkSync } from 'node:fs';
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { realPath, staysInProject } from './projectFs.ts';
import { folderWith } from './testFolder.ts';

test('on drives of which the system knows no real paths, files are found and links lead nowhere else', async () => {
  const [root, outside] = [await folderWith({ 'films/a.mp4': '' }), await folderWith({ 'key.pem': '' })];
  symlinkSync(join(root, 'films'), join(root, 'reels'));
  symlinkSync(outside, join(root, 'away'));
  vi.spyOn(fs, 'realpath').mockRejectedValue(Object.assign(new Error('EISDIR'), { code: 'EISDIR' }));
  expect(await realPath(join(root, 'reels/a.mp4'))).toBe(join(root, 'films/a.mp4'));
  const paths = ['reels/a.mp4', 'films/new.mp4', 'away/key.pem'].map((path) => join(root, path));
  expect(await Promise.all(paths.map((path) => staysInProject(root, path)))).toEqual([true, true, false]);
});
