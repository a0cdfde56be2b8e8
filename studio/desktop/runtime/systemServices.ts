import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { access, copyFile, mkdir, rm, statfs } from 'node:fs/promises';
import { basename, dirname, join, parse, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { say } from '../language.ts';
import { listFiles } from '../project/madeFiles.ts';
import { realPath } from '../project/projectFs.ts';
import { renameWithRetries } from '../project/strictWrite.ts';
import { writeWhole } from '../project/wholeFiles.ts';
import { messageOf } from '../unknownValues.ts';
import type { BrowserWindow } from './browserWindow.ts';
import { choose, type ChooserKind } from './chooser.ts';
import type { ChooserOptions, SystemServices } from './index.ts';
import { PAGE_ORIGIN } from './loopback.ts';
import type { Session } from './pipeClient.ts';
import type { TestRun } from './testRun.ts';
import { WINDOWS_PROGRAMS } from './windowsPrograms.ts';

const run = promisify(execFile);
/** The Recycle Bin's share of a drive. Windows gives small drives more. */
const BIN_SHARE = 0.05;

/** `windows` returns the open windows, since only a page can write to the clipboard. */
export function systemServices(testRun: TestRun | null, windows: () => BrowserWindow[]): SystemServices {
  const ask = async (kind: ChooserKind, options: ChooserOptions) =>
    testRun ? testRun.nextChoice() : choose(kind, options);
  const open = async (target: string) => {
    if (testRun) testRun.note(target);
    else if (process.platform === 'win32')
      await launch(WINDOWS_PROGRAMS.rundll32, 'url.dll,FileProtocolHandler', target);
    else await launch(process.platform === 'darwin' ? 'open' : 'xdg-open', target);
  };
  return {
    async openAddress(address) {
      if (!/^(https?|mailto):/i.test(address)) throw new Error(`Not an address for the system's browser: ${address}`);
      await open(address);
    },
    openFile: open,
    async showInFileManager(path) {
      if (testRun) testRun.note(path);
      else await showFile(path);
    },
    async moveToTrash(path) {
      if (process.platform === 'win32') await assertBinTakes(path);
      const { default: trash } = await import('trash');
      // Without this, a name with brackets would be taken for a pattern.
      await trash(path, { glob: false });
    },
    chooseFolder: async (options) => (await ask('folder', options))[0] ?? null,
    chooseFiles: (options) => ask('files', options),
    chooseSaveFile: async (options) => (await ask('save', options))[0] ?? null,
    async writeClipboard(text) {
      const window = windows().find(({ hasPage, address }) => hasPage && address.startsWith(PAGE_ORIGIN));
      if (!window) throw new Error('No window is open that could write to the clipboard');
      const { session } = window.page;
      // A page without the focus, a minimised one for example, may not write.
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      try {
        await session.run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
      } finally {
        session.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
      }
    },
  };
}

/** Fails where Windows would delete for good without asking: drives without a bin, and files larger than it. */
async function assertBinTakes(path: string): Promise<void> {
  const drive = parse(await realPath(dirname(path))).root;
  await access(join(drive, '$Recycle.Bin'));
  const { blocks, bsize } = await statfs(drive);
  const sizes = Object.values(await listFiles(path)).map(([size]) => size);
  const bytes = sizes.reduce((sum, size) => sum + size, 0);
  if (bytes > blocks * bsize * BIN_SHARE) throw new Error(`Larger than the bin: ${path}`);
}

async function showFile(path: string): Promise<void> {
  if (process.platform === 'darwin') {
    await run('open', ['-R', path]);
  } else if (process.platform === 'win32') {
    // Without quotes around the path, a comma in a file's name would end it. Node would quote the whole argument instead.
    const quoted = { windowsVerbatimArguments: true };
    // Explorer needs backslashes, or it shows another folder. It ends with 1 even when it has shown the file.
    await run(WINDOWS_PROGRAMS.explorer, [`/select,"${resolve(path)}"`], quoted).catch(() => {});
  } else {
    // A comma would end the array's first item.
    const items = `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`;
    const manager = [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
    ];
    const shown = run('dbus-send', [...manager, 'org.freedesktop.FileManager1.ShowItems', items, 'string:']);
    // Without a file manager that can select the file, its folder is opened.
    await shown.catch(() => launch('xdg-open', dirname(path)));
  }
}

/** Runs the system's opener. Its output isn't collected, since it may go on for as long as the opened program runs. */
async function launch(opener: string, ...args: string[]): Promise<void> {
  const child = spawn(opener, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  const end = await once(child, 'exit').then(
    ([code, signal]) => code ?? signal,
    (error: Error) => error.message,
  );
  if (end === 0) return;
  console.warn(`[runtime] ${opener} failed: ${end}`);
  throw new Error('系统没能打开它，请检查默认的浏览器和文件管理器');
}

/** Lets studio pages copy, paste, record and notify without asking, as a desktop application does. */
export async function grantPermissions(browser: Session): Promise<void> {
  for (const name of ['clipboard-read', 'clipboard-write', 'microphone', 'notifications']) {
    const permission = { name };
    await browser.send('Browser.setPermission', { permission, setting: 'granted', origin: PAGE_ORIGIN });
  }
}

/** Downloads files that pages offer into `folder`, then asks the user where to save them. */
export async function keepDownloads(
  browser: Session,
  folder: string,
  downloads: string,
  system: SystemServices,
  tellFailure: (report: string) => void,
): Promise<void> {
  const names = new Map<string, string>();
  browser.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) =>
    names.set(guid, basename(suggestedFilename)),
  );
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state === 'canceled') tellFailure('文件没有保存，请检查系统磁盘的剩余空间后重试');
    if (state !== 'completed') return;
    const loaded = join(folder, guid);
    const defaultPath = join(downloads, names.get(guid) ?? guid);
    const place = async (options: ChooserOptions): Promise<void> => {
      const target = await system.chooseSaveFile(options);
      if (!target) return rm(loaded, { force: true });
      await moveFile(loaded, target).catch((error: unknown) => {
        console.warn('[runtime] a download could not be put where it was wanted:', error);
        return place({ defaultPath, title: say('无法保存到该位置，请另选位置') });
      });
    };
    place({ defaultPath }).catch(async (error: unknown) => {
      tellFailure(messageOf(error));
      await rm(loaded, { force: true });
    });
  });
  await mkdir(folder, { recursive: true });
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: folder,
    eventsEnabled: true,
  });
}

async function moveFile(from: string, to: string): Promise<void> {
  try {
    await renameWithRetries(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await writeWhole(
      dirname(to),
      (unfinished) => copyFile(from, unfinished),
      (whole) => renameWithRetries(whole, to),
    );
    await rm(from);
  }
}
