// Turns the work's data in `build/dist` into a website by adding player, launchers and deployment files.
import { chmod, copyFile, cp, mkdir, open, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { WebShellOptions, WebShellResult } from '../../bridge/records.ts';
import { dropListed, listFiles, type Listing } from '../../project/madeFiles.ts';
import { pathExists, readJsonRecord } from '../../project/projectFs.ts';
import { errorCode } from '../../project/strictWrite.ts';
import { buildHostProgram, findResource, type Installation, runProgram } from '../installation.ts';
import { preparePlayer } from '../playerBuild.ts';
import { collectFiles, COMMON_FILES, copyFiles, MAC_FILES, MAC_LAUNCHER, WINDOWS_LAUNCHER } from '../shippedFiles.ts';
import { pruneOfficialExtensionChunks } from './extensionChunks.ts';

const MAC_PROGRAM = 'Contents/MacOS/vantoro-web';
/** Lists the player's files for the next export, which deletes them: script names change with the player. */
const PLAYER_LIST = '.player-files.json';
const OBSOLETE_FILES = ['bundle-data.js', 'static/GameBootstrap.js', 'static/GameBootstrap.iife.js'];

export interface Launchers {
  templateDir: string;
  launcherDir: string;
  /** True only on a Mac, since Windows would lose the launcher's permissions. */
  withMac: boolean;
  /** False for a launcher that was built on this machine. */
  mustBeNotarized: boolean;
}

export async function installWebPlayerShell(
  app: Installation,
  folder: string,
  title?: string,
  options?: WebShellOptions,
): Promise<WebShellResult> {
  const playerDir = await preparePlayer(app);
  const launchers = options?.playerOnly ? undefined : await findLaunchers(app);
  return installWebPlayerShellFromSources(folder, { playerDir, launchers }, title, options);
}

/** Checks player and launchers before films are converted. A studio that runs from its sources may build them here. */
export async function assertWebShellInstallable(app: Installation, folder: string): Promise<void> {
  await preparePlayer(app);
  await checkLaunchers(folder, await findLaunchers(app));
}

async function findLaunchers(app: Installation): Promise<Launchers> {
  await buildHostProgram(app, 'web-launcher');
  const findResourceDir = (path: string) => {
    const found = findResource(app, path);
    if (found) return dirname(found);
    throw new Error(`缺少 Web 导出资源 ${path}，请先构建独立 Web 启动器，不能交付依赖用户 Python/Node 的作品包。`);
  };
  return {
    templateDir: findResourceDir('web-player/start-web.bat'),
    launcherDir: findResourceDir(`web-launcher/${WINDOWS_LAUNCHER}`),
    withMac: process.platform === 'darwin',
    mustBeNotarized: app.isPackaged,
  };
}

/** Writes player and launchers into the export. All checks come before the first write. */
export async function installWebPlayerShellFromSources(
  folder: string,
  { playerDir, launchers }: { playerDir: string; launchers?: Launchers },
  title = '',
  options?: WebShellOptions,
): Promise<WebShellResult> {
  await assertFilled(join(playerDir, 'index.html'));
  if (launchers) await checkLaunchers(folder, launchers);

  await mkdir(folder, { recursive: true });
  const playerFiles = await collectFiles(playerDir);
  await writeIntoExport('作品包内的播放器文件', folder, async () => {
    await dropListed(folder, ((await readJsonRecord(join(folder, PLAYER_LIST))) ?? {}) as Listing);
    await copyFiles(playerDir, playerFiles, folder);
  });
  const page = join(folder, 'index.html');
  await writePageTitle(page, title);
  if (launchers && !launchers.withMac) await nameReadmeForMac(page);
  const installedFiles = [
    'index.html',
    'assets',
    'static',
    ...(launchers ? await copyLaunchers(folder, launchers) : []),
  ];
  for (const name of OBSOLETE_FILES) await rm(join(folder, name), { force: true });
  const pruned = options && (await pruneOfficialExtensionChunks(folder, options));
  const listed = Object.entries(await listFiles(folder)).filter(([path]) => playerFiles.includes(path));
  await writeFile(join(folder, PLAYER_LIST), JSON.stringify(Object.fromEntries(listed)));
  if (!pruned) return { success: true, installedFiles };
  const { bundledDirs, removedFiles } = pruned;
  return { success: true, installedFiles, bundledExtensionDirs: bundledDirs, removedExtensionFiles: removedFiles };
}

export async function writePageTitle(page: string, title: string): Promise<void> {
  if (!title.trim()) return;
  const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
  const escaped = title.trim().replace(/[&<>"]/g, (sign) => entities[sign]!);
  await writeFile(
    page,
    (await readFile(page, 'utf8')).replace(/<title>.*?<\/title>/, () => `<title>${escaped}</title>`),
  );
}

/** Without the Mac launcher, the page tells Mac users to open the readme instead. */
async function nameReadmeForMac(page: string): Promise<void> {
  const text = await readFile(page, 'utf8');
  await writeFile(page, text.replaceAll('双击启动(Mac).command', 'README_WEB_DEPLOY.md'));
}

const deploymentFiles = ({ withMac }: Launchers): string[] => [...COMMON_FILES, ...(withMac ? MAC_FILES : [])];
const inExport = (name: string): string => `作品包内的「${name}」`;

async function assertFilled(path: string): Promise<void> {
  const state = await stat(path).catch(() => null);
  if (!state?.isFile() || state.size === 0) throw new Error(`缺失或空 Web 导出资源：${path}`);
}

async function checkLaunchers(folder: string, launchers: Launchers): Promise<void> {
  const { templateDir, launcherDir, withMac, mustBeNotarized } = launchers;
  for (const name of deploymentFiles(launchers)) await assertFilled(join(templateDir, name));
  if (!isWindowsX64Program(await readFile(join(launcherDir, WINDOWS_LAUNCHER)))) {
    throw new Error('Windows Web 启动器不是有效的 x64 原生程序，禁止导出。');
  }
  await assertNotBusy(join(folder, WINDOWS_LAUNCHER), inExport(WINDOWS_LAUNCHER));
  if (!withMac) return;

  const application = join(launcherDir, MAC_LAUNCHER);
  if (!isUniversalProgram(await readFile(join(application, MAC_PROGRAM)))) {
    throw new Error('Mac Web 启动器须同时支持 Intel 与 Apple Silicon。');
  }
  if (mustBeNotarized) {
    await runProgram('/usr/bin/codesign', ['--verify', '--deep', '--strict', application]);
    await runProgram('/usr/bin/xcrun', ['stapler', 'validate', application]);
    await runProgram('/usr/sbin/spctl', ['--assess', '--type', 'execute', application]);
  }
  await assertNotBusy(join(folder, MAC_LAUNCHER, MAC_PROGRAM), inExport(MAC_LAUNCHER));
}

function isWindowsX64Program(bytes: Buffer): boolean {
  if (bytes.length < 64 || bytes.toString('latin1', 0, 2) !== 'MZ') return false;
  const header = bytes.readUInt32LE(60);
  return bytes.toString('hex', header, header + 6) === '504500006486';
}

function isUniversalProgram(bytes: Buffer): boolean {
  if (bytes.length < 48 || bytes.readUInt32BE(0) !== 0xcafebabe || bytes.readUInt32BE(4) !== 2) return false;
  const processors = [bytes.readUInt32BE(8), bytes.readUInt32BE(28)];
  return processors.includes(0x01000007) && processors.includes(0x0100000c);
}

/** Returns the names of what was installed. */
async function copyLaunchers(folder: string, launchers: Launchers): Promise<string[]> {
  const { templateDir, launcherDir, withMac } = launchers;
  const names = deploymentFiles(launchers);
  await copyFiles(templateDir, names, folder);
  const program = join(folder, WINDOWS_LAUNCHER);
  await writeIntoExport(inExport(WINDOWS_LAUNCHER), program, () =>
    copyFile(join(launcherDir, WINDOWS_LAUNCHER), program),
  );
  if (!withMac) {
    for (const name of [...MAC_FILES, MAC_LAUNCHER]) await rm(join(folder, name), { recursive: true, force: true });
    return [...names, WINDOWS_LAUNCHER];
  }
  const application = join(folder, MAC_LAUNCHER);
  await writeIntoExport(inExport(MAC_LAUNCHER), application, async () => {
    await rm(application, { recursive: true, force: true });
    await cp(join(launcherDir, MAC_LAUNCHER), application, { recursive: true });
  });
  for (const name of [...MAC_FILES, join(MAC_LAUNCHER, MAC_PROGRAM)]) await chmod(join(folder, name), 0o755);
  return [...names, WINDOWS_LAUNCHER, MAC_LAUNCHER];
}

async function assertNotBusy(target: string, label: string): Promise<void> {
  if (await pathExists(target)) await writeIntoExport(label, target, async () => (await open(target, 'r+')).close());
}

/** Runs `write`. If a file is busy, the error says what to close: the author may be playing the last export. */
async function writeIntoExport(label: string, target: string, write: () => Promise<void>): Promise<void> {
  try {
    await write();
  } catch (cause) {
    if (!['EBUSY', 'EPERM', 'EACCES'].includes(errorCode(cause) ?? '')) throw cause;
    const advice = '请先关闭正在播放该作品的窗口（或解除该文件的只读/占用），再重新导出。';
    throw new Error(`${label}正被占用，无法覆盖：${target}。${advice}`, { cause });
  }
}
