// Brings a machine that has nothing but Node to where the studio can start or be tested. Built-in modules only.
import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Runs a program in the project's folder with its output shown; answers whether it succeeded. */
export function run(program, ...args) {
  // npm is a command file on Windows, which only a shell can run; no outside text ever gets into `args` there.
  const shell = process.platform === 'win32';
  return spawnSync(program, args, { cwd: root, stdio: 'inherit', shell }).status === 0;
}

const FOR_THE_STUDIO = ['chromium', 'ffmpeg', 'fonts-noto-cjk', 'zenity'];
const FOR_EXPORTS = ['golang-go', 'nsis', 'apktool', 'aapt', 'android-framework-res', 'apksigner', 'zipalign'];

/** Installs the Debian packages and the project's npm packages, as far as they are missing. */
export function setUp() {
  if (!installDebianPackages([...FOR_THE_STUDIO, ...FOR_EXPORTS]) || !installNpmPackages()) process.exit(1);
}

function installDebianPackages(names) {
  // Windows, macOS and other Linux systems bring their own browser; the studio says so when it finds none.
  if (!existsSync('/etc/debian_version')) return true;
  const areInstalled = (...some) => spawnSync('dpkg', ['-s', ...some], { stdio: 'ignore' }).status === 0;
  if (areInstalled(...names)) return true;
  const missing = names.filter((name) => !areInstalled(name));
  console.log(`Installing ${missing.join(', ')} …`);
  const apt = (...args) => {
    const command = ['apt-get', '-qq', '-o', 'DPkg::Lock::Timeout=300', ...args];
    return process.getuid() === 0 ? run(...command) : run('sudo', ...command);
  };
  if (apt('update') && apt('install', '-y', '--no-install-recommends', ...missing)) return true;
  console.error(`Please install these Debian packages first: ${missing.join(' ')}`);
  return false;
}

function installNpmPackages() {
  const time = (file) => statSync(`${root}/${file}`, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (time('node_modules/.package-lock.json') >= time('package-lock.json')) return true;
  // `npm ci` refuses a lock file that lacks a package's build for this platform; `npm install` completes it.
  const options = ['--no-audit', '--no-fund', '--loglevel=error'];
  return run('npm', 'ci', ...options) || run('npm', 'install', ...options);
}
