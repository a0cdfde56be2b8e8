import { resolve } from 'node:path';

const at = (place: string) => resolve(process.env.SystemRoot ?? 'C:/Windows', place);

/** By a bare name, Windows would first run what lies in the folder that the studio was started from, which may be a borrowed work. */
export const WINDOWS_PROGRAMS = {
  explorer: at('explorer.exe'),
  powershell: at('System32/WindowsPowerShell/v1.0/powershell.exe'),
  reg: at('System32/reg.exe'),
  rundll32: at('System32/rundll32.exe'),
};
