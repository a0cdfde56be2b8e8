import { resolve } from 'node:path';

const at = (place: string) => resolve(process.env.SystemRoot ?? 'C:/Windows', place);

/** Full paths: Windows looks for a bare name in the current folder first, which may be a work from elsewhere. */
export const WINDOWS_PROGRAMS = {
  explorer: at('explorer.exe'),
  powershell: at('System32/WindowsPowerShell/v1.0/powershell.exe'),
  reg: at('System32/reg.exe'),
  rundll32: at('System32/rundll32.exe'),
};
