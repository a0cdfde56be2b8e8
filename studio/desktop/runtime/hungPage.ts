import { execFile } from 'node:child_process';
import { say } from '../language.ts';
import { DESKTOP_ENVIRONMENT } from './browserProcess.ts';
import { WINDOWS_PROGRAMS } from './windowsPrograms.ts';

const TITLE = 'Vantoro.AI Studio';
type Programs = Partial<Record<NodeJS.Platform, [name: string, args: string[]][]>>;

const programs = (text: string, wait: string, close: string): Programs => ({
  linux: [
    ['zenity', ['--question', `--title=${TITLE}`, `--text=${text}`, `--ok-label=${close}`, `--cancel-label=${wait}`]],
    ['kdialog', ['--title', TITLE, '--warningyesno', text, '--yes-label', close, '--no-label', wait]],
  ],
  // The first button cancels the script, which then ends with an error.
  darwin: [
    [
      'osascript',
      [
        '-e',
        `display dialog "${text}" with title "${TITLE}" buttons {"${wait}", "${close}"} cancel button 1 with icon caution`,
      ],
    ],
  ],
  win32: [
    [
      WINDOWS_PROGRAMS.powershell,
      [
        '-NoProfile',
        '-Command',
        `Add-Type -AssemblyName System.Windows.Forms
        if ([System.Windows.Forms.MessageBox]::Show('${text}', '${TITLE}', 'OKCancel', 'Warning') -ne 'OK') { exit 1 }`,
      ],
    ],
  ],
});

/** Asks whether to close a page that hangs, since its window ignores the close button too. */
export const mayCloseHungPage = (): Promise<boolean> =>
  mayEnd(say('这个窗口没有响应。可以继续等待，也可以关闭它；还没有保存的修改会丢失。'), say('关闭窗口'));

/** Asks whether to end a studio that hangs. A later launch asks this, to take the place of that studio. */
export const mayEndHungStudio = (): Promise<boolean> =>
  mayEnd(say('Studio 没有响应。可以继续等待，也可以结束并重新启动它；还没有保存的修改会丢失。'), say('重新启动'));

async function mayEnd(text: string, end: string): Promise<boolean> {
  const asking = programs(text, say('继续等待'), end)[process.platform] ?? [];
  for (const [name, args] of asking) {
    const error = await new Promise<Error | null>((resolve) =>
      execFile(name, args, { env: DESKTOP_ENVIRONMENT }, resolve),
    );
    if ((error as NodeJS.ErrnoException | null)?.code !== 'ENOENT') return error === null;
  }
  return false;
}
