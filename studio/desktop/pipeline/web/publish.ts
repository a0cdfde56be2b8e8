// Finds out whether a delivered website is running, since it can't be replaced then.
import { resolve } from 'node:path';
import { pathExists } from '../../project/projectFs.ts';
import { runProgram } from '../installation.ts';
import { WINDOWS_LAUNCHER } from '../shippedFiles.ts';
import { WINDOWS_PROGRAMS } from '../../runtime/windowsPrograms.ts';

/** The folder's path comes through the environment, so that nothing in it can become part of the script. */
const FIND_LAUNCHER = `
$ErrorActionPreference = 'Stop'
$prefix = $env:VANTORO_EXPORT_FOLDER + '\\'
foreach ($process in Get-CimInstance Win32_Process) {
  if ($process.ExecutablePath -and $process.ExecutablePath.StartsWith($prefix, [StringComparison]::OrdinalIgnoreCase)) {
    throw 'Web launcher is running'
  }
}
$launcher = $prefix + '${WINDOWS_LAUNCHER}'
if (Test-Path -LiteralPath $launcher) { [IO.File]::Open($launcher, 'Open', 'Read', 'None').Close() }`;

export async function assertWebExportIdle(folder: string): Promise<void> {
  if (!(await pathExists(folder))) return;
  const advice = '请关闭独立播放器/服务后重试；未更新原输出。';
  if (process.platform === 'darwin') {
    const { stdout } = await runProgram('/bin/ps', ['-axo', 'comm=']);
    if (stdout.split('\n').some((line) => line.trim().startsWith(`${resolve(folder)}/`))) {
      throw new Error(`Web 独立播放版目录正在使用，${advice}`);
    }
  } else if (process.platform === 'win32') {
    const options = { env: { ...process.env, VANTORO_EXPORT_FOLDER: resolve(folder) }, windowsHide: true };
    await runProgram(
      WINDOWS_PROGRAMS.powershell,
      ['-NoProfile', '-NonInteractive', '-Command', FIND_LAUNCHER],
      options,
    ).catch((cause: unknown) => {
      throw new Error(`Web 独立播放版目录正在使用或无法检查占用，${advice}`, { cause });
    });
  }
}
