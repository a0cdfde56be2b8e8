/*
 * Runs `setUp` in a child process, from a temporary copy of the few files it needs, and expects
 * that process to end with status 0. Stub programs that fail at once replace the package tools, so
 * `setUp` has to get by without installing anything.
 */
import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';

test('a machine that has what the studio needs starts it, though nothing can be installed there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'set-up-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const checkout = fileURLToPath(new URL('..', import.meta.url));
  for (const path of [
    'scripts/setup.js',
    'studio/desktop/runtime/browserPlaces.js',
    'package.json',
    'package-lock.json',
  ])
    cpSync(join(checkout, path), join(folder, path));
  // Shared with another checkout; npm would empty it.
  mkdirSync(join(folder, 'elsewhere'));
  // `installNpmPackages` returns early at a linked `node_modules`, so the failing `npm` is not
  // reached.
  symlinkSync(join(folder, 'elsewhere'), join(folder, 'node_modules'), 'junction');
  const programs = join(folder, 'programs');
  mkdirSync(programs);
  for (const name of ['dpkg', 'apt-get', 'apt-cache', 'sudo', 'npm'])
    writeFileSync(join(programs, name), '#!/bin/sh\nexit 1\n', { mode: 0o755 });

  const script = `import('./scripts/setup.js').then(({ setUp }) => setUp())`;
  // Being first on the path, the stubs win over real tools of the same names.
  const env = { ...process.env, PATH: [programs, process.env.PATH].join(delimiter) };
  const { status, stderr } = spawnSync(process.execPath, ['-e', script], { cwd: folder, env, encoding: 'utf8' });
  // Only `status` is compared; a warning on `stderr` about packages left out is allowed.
  expect({ status, stderr }).toMatchObject({ status: 0 });
});
