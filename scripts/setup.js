// Brings a machine that has nothing but Node to where the studio can start or be tested. Built-in modules only.
import { spawnSync } from 'node:child_process';
import { existsSync, lstatSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { FETCHED_BROWSER, installedBrowser, NO_BROWSER } from '../studio/desktop/runtime/browserPlaces.js';

export const root = fileURLToPath(new URL('..', import.meta.url));

/**
 * Runs a command in the project's folder with its output shown; answers whether it succeeded. A shell reads it, since npm is a
 * command file on Windows; no outside text ever gets into it.
 */
export const run = (command) => spawnSync(command, { cwd: root, stdio: 'inherit', shell: true }).status === 0;

const FOR_THE_STUDIO = ['ffmpeg', 'fonts-noto-cjk', 'zenity'];
const FOR_EXPORTS = ['golang-go', 'nsis', 'apktool', 'aapt', 'android-framework-res', 'apksigner', 'zipalign'];

/** Installs a browser, the Debian packages and the project's npm packages, as far as they are missing. */
export function setUp() {
  installDebianPackages([...(installedBrowser() ? [] : ['chromium']), ...FOR_THE_STUDIO, ...FOR_EXPORTS]);
  const needsBrowser = !installedBrowser();
  if (needsBrowser && !mayFetchBrowser()) endWith(NO_BROWSER);
  if (!installNpmPackages()) process.exit(1);
  if (needsBrowser && !fetchBrowser()) endWith(NO_BROWSER);
}

function endWith(message) {
  console.error(message);
  process.exit(1);
}

/** The studio starts without them, and says what it lacks when that is needed. */
function installDebianPackages(names) {
  if (!existsSync('/etc/debian_version')) return;
  const areInstalled = (...some) => spawnSync('dpkg', ['-s', ...some], { stdio: 'ignore' }).status === 0;
  if (areInstalled(...names)) return;
  const missing = names.filter((name) => !areInstalled(name));
  if (isAdministrator()) {
    console.log(`Installing ${missing.join(', ')} …`);
    apt('update');
    // Ubuntu lacks some, and would then install none of the others either.
    const offers = outputOf('apt-cache', 'madison', ...missing).split('\n');
    const offered = missing.filter((name) => offers.some((line) => line.split('|')[0].trim() === name));
    if (offered.length > 0) apt(`install -y --no-install-recommends ${offered.join(' ')}`);
  }
  const left = missing.filter((name) => !areInstalled(name));
  if (left.length > 0) console.warn(`Going on without ${left.join(', ')}.`);
}

const apt = (command) =>
  run(`${process.getuid() === 0 ? '' : 'sudo '}apt-get -qq -o DPkg::Lock::Timeout=300 ${command}`);

/** Anybody else would be asked for a password at each start, and for nothing. */
const isAdministrator = () =>
  process.getuid() === 0 ||
  outputOf('id', '-nG').split(/\s/).includes('sudo') ||
  spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0;

const outputOf = (program, ...args) => spawnSync(program, args, { encoding: 'utf8' }).stdout ?? '';

/** Newer Ubuntus deny the sandbox to browsers that they don't know. */
function mayFetchBrowser() {
  const setting = '/proc/sys/kernel/apparmor_restrict_unprivileged_userns';
  return process.platform === 'linux' && !(existsSync(setting) && readFileSync(setting, 'utf8').trim() === '1');
}

/** For a Linux that has none, nor one to install. Answers whether it is there now. */
function fetchBrowser() {
  if (!run('npx playwright install --no-shell chromium')) return false;
  const { chromium } = createRequire(import.meta.url)('@playwright/test');
  mkdirSync(dirname(FETCHED_BROWSER), { recursive: true });
  rmSync(FETCHED_BROWSER, { force: true });
  symlinkSync(chromium.executablePath(), FETCHED_BROWSER);
  return Boolean(installedBrowser());
}

function installNpmPackages() {
  // A linked folder belongs to another checkout as well, and npm would empty it first.
  if (lstatSync(`${root}/node_modules`, { throwIfNoEntry: false })?.isSymbolicLink()) return true;
  const time = (file) => statSync(`${root}/${file}`, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (time('node_modules/.package-lock.json') >= time('package-lock.json')) return true;
  // `npm ci` refuses a lock file that lacks a package's build for this platform; `npm install` completes it.
  const options = '--no-audit --no-fund --loglevel=error';
  return run(`npm ci ${options}`) || run(`npm install ${options}`);
}
