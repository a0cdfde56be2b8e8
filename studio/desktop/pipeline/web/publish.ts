// Puts a finished website in the place of the last one, which stays whenever anything goes wrong.
import fs from 'node:fs/promises';
import { resolve } from 'node:path';
import { pathExists } from '../../project/projectFs.ts';
import { renameWithRetries } from '../../project/strictWrite.ts';
import { runProgram } from '../installation.ts';
import { WINDOWS_LAUNCHER } from '../shippedFiles.ts';
import { WINDOWS_PROGRAMS } from '../../runtime/windowsPrograms.ts';

export interface Replacement {
  staged: string;
  target: string;
  backup: string;
}

export async function publishWebExport(replacements: Replacement[], rename = renameWithRetries): Promise<void> {
  const moved: Replacement[] = [];
  const installed: Replacement[] = [];
  try {
    for (const item of replacements) {
      if (await pathExists(item.target)) {
        await rename(item.target, item.backup);
        moved.unshift(item);
      }
      await rename(item.staged, item.target);
      installed.unshift(item);
    }
  } catch (failure) {
    const errors: unknown[] = [];
    for (const { staged, target } of installed) await rename(target, staged).catch((error) => errors.push(error));
    for (const { backup, target } of moved) {
      await rename(backup, target).catch((cause: unknown) =>
        errors.push(new Error(`旧导出仍保存在 ${backup}，自动回滚失败`, { cause })),
      );
    }
    const outcome = errors.length > 0 ? '自动回滚未完全成功，请保留备份目录。' : '原有输出已保留或恢复。';
    throw new AggregateError(
      [failure, ...errors],
      `Web 导出发布失败；请关闭正在运行的独立播放器/服务后重试。${outcome}`,
    );
  }
  const discard = ({ backup }: Replacement) =>
    fs
      .rm(backup, { recursive: true })
      .catch((error: unknown) => console.warn(`[webExport] 发布已完成，旧输出备份未能清理：${backup}`, error));
  await Promise.all(moved.map(discard));
}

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
