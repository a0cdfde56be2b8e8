// The system's file and folder dialogs. Titles and paths go as arguments or in the environment, never into a script.
import { execFile } from 'node:child_process';
import { basename, dirname, join, sep } from 'node:path';
import { DESKTOP_ENVIRONMENT } from './browserProcess.ts';
import type { ChooserOptions } from './index.ts';
import { WINDOWS_PROGRAMS } from './windowsPrograms.ts';

export type ChooserKind = 'folder' | 'files' | 'save';

interface Program {
  name: string;
  args: string[];
  env?: Record<string, string>;
  /** The exit code when the user cancels. Our own scripts end with 0 then, and print nothing. */
  cancelCode?: number;
}

/** Shows a dialog and returns the chosen paths. The list is empty if the user cancelled. */
export async function choose(kind: ChooserKind, options: ChooserOptions): Promise<string[]> {
  if (process.platform === 'darwin') return run(macDialog(kind, options));
  if (process.platform === 'win32') return run(windowsDialog(kind, options));
  for (const dialog of [zenityDialog, kdeDialog]) {
    try {
      return await run(dialog(kind, options));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
  throw new Error('打开文件选择窗口需要 zenity 或 kdialog，请先安装：sudo apt install zenity');
}

function run({ name, args, env, cancelCode }: Program): Promise<string[]> {
  return new Promise((resolve, reject) => {
    execFile(name, args, { env: { ...DESKTOP_ENVIRONMENT, ...env } }, (error, stdout, stderr) => {
      // Without a screen zenity ends with 1 as well, and says why.
      const isCancelled = error?.code === cancelCode && !/open display/i.test(stderr);
      if (!error || isCancelled) return resolve(stdout.split(/\r?\n/).filter(Boolean));
      const message = `系统的文件选择窗口无法打开：${stderr.trim() || error.message}`;
      return reject(Object.assign(error, { message }));
    });
  });
}

function zenityDialog(kind: ChooserKind, options: ChooserOptions): Program {
  const { title, defaultPath, extensions, filterName, multiple } = options;
  const args = ['--file-selection'];
  if (title) args.push(`--title=${title}`);
  // Without a separator at its end, the folder would be selected in its parent instead of being opened.
  if (defaultPath) args.push(`--filename=${kind === 'folder' ? join(defaultPath, sep) : defaultPath}`);
  if (kind === 'folder') args.push('--directory');
  if (kind === 'save') args.push('--save', '--confirm-overwrite');
  if (multiple) args.push('--multiple', '--separator=\n');
  if (extensions?.length) args.push(`--file-filter=${filterName ? `${filterName} | ` : ''}${patterns(extensions)}`);
  return { name: 'zenity', args, cancelCode: 1 };
}

function kdeDialog(kind: ChooserKind, options: ChooserOptions): Program {
  const { title, defaultPath, extensions, filterName, multiple } = options;
  const command = { folder: '--getexistingdirectory', files: '--getopenfilename', save: '--getsavefilename' }[kind];
  const args = title ? ['--title', title] : [];
  args.push(command, defaultPath ?? process.env.HOME ?? '/');
  if (extensions?.length) args.push(filterName ? `${filterName} (${patterns(extensions)})` : patterns(extensions));
  if (multiple) args.push('--multiple', '--separate-output');
  return { name: 'kdialog', args, cancelCode: 1 };
}

function patterns(extensions: string[]): string {
  return extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]).join(' ');
}

/** The first `try` brings the dialog to the front, which the user may have forbidden. Error -128 means cancelled. */
const MAC_SCRIPT = `on run {kind, question, folder, fileName, many}
  try
    tell application "System Events" to activate
  end try
  try
    if kind is "folder" then
      if folder is "" then return POSIX path of (choose folder with prompt question)
      return POSIX path of (choose folder with prompt question default location (POSIX file folder))
    else if kind is "save" then
      if folder is "" then return POSIX path of (choose file name with prompt question default name fileName)
      return POSIX path of (choose file name with prompt question default name fileName default location (POSIX file folder))
    end if
    set chosen to choose file with prompt question multiple selections allowed (many is "yes")
    set paths to ""
    repeat with one in chosen
      set paths to paths & POSIX path of one & linefeed
    end repeat
    return paths
  on error number -128
    return ""
  end try
end run`;

function macDialog(kind: ChooserKind, { title = '', defaultPath = '', multiple }: ChooserOptions): Program {
  const isFile = kind === 'save' && defaultPath !== '';
  const folder = isFile ? dirname(defaultPath) : defaultPath;
  const fileName = isFile ? basename(defaultPath) : '';
  return { name: 'osascript', args: ['-e', MAC_SCRIPT, kind, title, folder, fileName, multiple ? 'yes' : 'no'] };
}

const WINDOWS_SCRIPT = `Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [Text.Encoding]::UTF8
if ($env:CHOOSE_KIND -eq 'folder') {
  $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
  $dialog.Description = $env:CHOOSE_TITLE
  $dialog.SelectedPath = $env:CHOOSE_FOLDER
} else {
  $type = if ($env:CHOOSE_KIND -eq 'save') { 'SaveFileDialog' } else { 'OpenFileDialog' }
  $dialog = New-Object "System.Windows.Forms.$type"
  $dialog.Title = $env:CHOOSE_TITLE
  $dialog.InitialDirectory = $env:CHOOSE_FOLDER
  $dialog.FileName = $env:CHOOSE_NAME
  $dialog.Filter = $env:CHOOSE_FILTER
  if ($env:CHOOSE_MANY) { $dialog.Multiselect = $true }
}
$ErrorActionPreference = 'Stop'
$owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
if ($dialog.ShowDialog($owner) -ne 'OK') { exit }
if ($env:CHOOSE_KIND -eq 'folder') { $dialog.SelectedPath } else { $dialog.FileNames }`;

function windowsDialog(kind: ChooserKind, options: ChooserOptions): Program {
  const { title = '', defaultPath = '', extensions, filterName = '*', multiple } = options;
  const isFile = kind === 'save' && defaultPath !== '';
  return {
    name: WINDOWS_PROGRAMS.powershell,
    args: ['-NoProfile', '-STA', '-Command', WINDOWS_SCRIPT],
    env: {
      CHOOSE_KIND: kind,
      CHOOSE_TITLE: title,
      CHOOSE_FOLDER: isFile ? dirname(defaultPath) : defaultPath,
      CHOOSE_NAME: isFile ? basename(defaultPath) : '',
      CHOOSE_FILTER: extensions?.length
        ? `${filterName}|${extensions.map((extension) => `*.${extension}`).join(';')}`
        : '',
      CHOOSE_MANY: multiple ? 'yes' : '',
    },
  };
}
