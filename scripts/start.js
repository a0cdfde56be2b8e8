// `npm start`: sets the machine up, builds what changed since the last build and opens the studio.
import { spawn } from 'node:child_process';
import { readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root, run, setUp } from './setup.js';

const SOURCES = ['package-lock.json', 'shared', 'studio', 'player', 'docs'];
const stamp = join(root, 'dist/built');

setUp();
if (SOURCES.some((name) => isNewer(join(root, name), lastBuild()))) build();

// npm changes into the project's folder; a relative `--project` belongs to the folder the user is in.
const cwd = process.env.INIT_CWD ?? process.cwd();
const studio = spawn(process.execPath, [join(root, 'dist/desktop/main.js'), ...process.argv.slice(2)], {
  cwd,
  stdio: 'inherit',
  // Each file access on a network that hangs holds a thread, and of the usual four none would be left for other works.
  env: { ...process.env, UV_THREADPOOL_SIZE: '32' },
});
// Windows tells the studio itself, and a signal sent there would end it before it has saved.
const passOn = (signal) => process.platform !== 'win32' && studio.kill(signal);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, passOn);
studio.on('exit', (code) => process.exit(code ?? 1));

function lastBuild() {
  return statSync(stamp, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

function build() {
  const began = new Date();
  if (!run('npm run --silent build')) process.exit(1);
  writeFileSync(stamp, '');
  // A file saved while the build ran may have missed it.
  utimesSync(stamp, began, began);
}

function isNewer(path, time) {
  const info = statSync(path);
  if (info.mtimeMs > time) return true;
  return info.isDirectory() && readdirSync(path).some((name) => isNewer(join(path, name), time));
}
