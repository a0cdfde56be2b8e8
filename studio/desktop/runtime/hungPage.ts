import { execFile } from 'node:child_process';
import { DESKTOP_ENVIRONMENT } from './browserProcess.ts';

const TITLE = 'Vantoro.AI Studio';
const TEXT = '这个窗口没有响应。可以继续等待，也可以关闭它；还没有保存的修改会丢失。';
const [WAIT, CLOSE] = ['继续等待', '关闭窗口'];

const PROGRAMS: Partial<Record<NodeJS.Platform, [name: string, args: string[]][]>> = {
  linux: [
    ['zenity', ['--question', `--title=${TITLE}`, `--text=${TEXT}`, `--ok-label=${CLOSE}`, `--cancel-label=${WAIT}`]],
    ['kdialog', ['--title', TITLE, '--warningyesno', TEXT, '--yes-label', CLOSE!, '--no-label', WAIT!]],
  ],
  // The first button ends the script as a cancelled one.
  darwin: [
    [
      'osascript',
      [
        '-e',
        `display dialog "${TEXT}" with title "${TITLE}" buttons {"${WAIT}", "${CLOSE}"} cancel button 1 with icon caution`,
      ],
    ],
  ],
  win32: [
    [
      'powershell',
      [
        '-NoProfile',
        '-Command',
        `Add-Type -AssemblyName System.Windows.Forms
        if ([System.Windows.Forms.MessageBox]::Show('${TEXT}', '${TITLE}', 'OKCancel', 'Warning') -ne 'OK') { exit 1 }`,
      ],
    ],
  ],
};

/** A page that hangs takes no click on its window's close button either, so the system's own box asks. */
export async function mayCloseHungPage(): Promise<boolean> {
  for (const [name, args] of PROGRAMS[process.platform] ?? []) {
    const error = await new Promise<Error | null>((resolve) =>
      execFile(name, args, { env: DESKTOP_ENVIRONMENT }, resolve),
    );
    if ((error as NodeJS.ErrnoException | null)?.code !== 'ENOENT') return error === null;
  }
  return false;
}
