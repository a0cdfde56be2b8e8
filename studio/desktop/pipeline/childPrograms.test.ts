import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { transformWithOxc } from 'vite';
import { expect, test } from 'vitest';

const THREE_PROGRAMS = `
  const programs = [1, 2, 3].map(() => spawn('sleep', ['600'], { stdio: ['ignore', 'inherit', 'ignore'] }));
  programs.forEach(endWithStudio);
  programs[0].once('exit', () => console.log('working')).kill();
`;

test.skipIf(process.platform === 'win32')('no program outlives a killed studio', async () => {
  const source = await readFile(new URL('childPrograms.ts', import.meta.url), 'utf8');
  const { code } = await transformWithOxc(source + THREE_PROGRAMS, 'studio.ts');
  const studio = spawn(process.execPath, ['--input-type=module', '-e', code], { stdio: ['ignore', 'pipe', 'inherit'] });
  await once(studio.stdout, 'data');
  studio.kill('SIGKILL');
  // The programs share the studio's output, which closes with the last of them.
  expect(await once(studio, 'close')).toEqual([null, 'SIGKILL']);
});
