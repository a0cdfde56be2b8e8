import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { Page } from './browserWindow.ts';
import { WINDOWS_PROGRAMS } from './windowsPrograms.ts';

const run = promisify(execFile);

export interface ProcessMemory {
  pid: number;
  workingSetKb: number;
  peakWorkingSetKb: number;
}

/** Memory of the process that draws a page, or null where the system doesn't tell. */
export async function pageMemory({ browser, session }: Page): Promise<ProcessMemory | null> {
  await session.send('Performance.enable');
  const { metrics } = await session.send('Performance.getMetrics');
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  // The protocol doesn't say which process draws a page, so the one with the nearest processor time is taken.
  const time = metrics.find(({ name }) => name === 'ProcessTime')?.value ?? 0;
  const [nearest] = processInfo
    .filter(({ type }) => type === 'renderer')
    .sort((a, b) => Math.abs(a.cpuTime - time) - Math.abs(b.cpuTime - time));
  if (!nearest) return null;
  const memory = await processMemory(nearest.id).catch(() => null);
  return memory && { pid: nearest.id, ...memory };
}

async function processMemory(pid: number): Promise<Omit<ProcessMemory, 'pid'>> {
  if (process.platform === 'linux') {
    const status = await readFile(`/proc/${pid}/status`, 'utf8');
    const read = (name: string) => Number(new RegExp(`^${name}:\\s*(\\d+) kB`, 'm').exec(status)?.[1]);
    return { workingSetKb: read('VmRSS'), peakWorkingSetKb: read('VmHWM') };
  }
  if (process.platform === 'win32') {
    const script = `$p = Get-Process -Id ${pid}; "$($p.WorkingSet64 / 1KB) $($p.PeakWorkingSet64 / 1KB)"`;
    const { stdout } = await run(WINDOWS_PROGRAMS.powershell, ['-NoProfile', '-Command', script]);
    const [workingSetKb = 0, peakWorkingSetKb = 0] = stdout.trim().split(' ').map(Number);
    return { workingSetKb, peakWorkingSetKb };
  }
  // macOS tells no peak.
  const { stdout } = await run('ps', ['-o', 'rss=', '-p', String(pid)]);
  const workingSetKb = Number(stdout.trim());
  return { workingSetKb, peakWorkingSetKb: workingSetKb };
}
