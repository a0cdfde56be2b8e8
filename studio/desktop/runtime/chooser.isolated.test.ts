import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderWith } from '../project/testFolder.ts';

test.runIf(process.platform === 'linux')('a dialog that can’t open says so, and is no cancelled one', async () => {
  const programs = await folderWith();
  vi.stubEnv('PATH', programs);
  // It keeps the environment in which it is loaded, so that this file has modules of its own.
  const { choose } = await import('./chooser.ts');
  await expect(choose('folder', {})).rejects.toThrow('sudo apt install zenity');

  const become = (script: string) => writeFile(join(programs, 'kdialog'), `#!/bin/sh\n${script}`, { mode: 0o755 });
  await become('echo /works/雨');
  expect(await choose('folder', {})).toEqual(['/works/雨']);
  await become('exit 1');
  expect(await choose('folder', {})).toEqual([]);
  await become('echo no screen >&2; exit 255');
  await expect(choose('folder', {})).rejects.toThrow('no screen');
  await become('echo "(zenity:7): Gtk-WARNING **: cannot open display: " >&2; exit 1');
  await expect(choose('folder', {})).rejects.toThrow('cannot open display');
});
