// What a command needs on each system: its environment, the Windows command line, the macOS sandbox's profile.
import { SandboxCommandError } from '../../bridge/commandRules.ts';

const POSIX_ENV_KEYS = ['PATH', 'HOME', 'USER', 'LANG', 'TMPDIR'];
// prettier-ignore
const WINDOWS_ENV_KEYS = [
  'PATH', 'PATHEXT', 'SystemRoot', 'SystemDrive', 'windir', 'ComSpec', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'APPDATA', 'LOCALAPPDATA',
  'ProgramData', 'ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432', 'CommonProgramFiles', 'TEMP', 'TMP', 'USERNAME', 'USERDOMAIN',
  'COMPUTERNAME', 'OS', 'PROCESSOR_ARCHITECTURE', 'NUMBER_OF_PROCESSORS',
];

/** The variables that tools need to run, and no others: the studio's own variables may hold secrets. */
export function buildSandboxEnv(platform: NodeJS.Platform, source: NodeJS.ProcessEnv): Record<string, string> {
  const isWindows = platform === 'win32';
  const fold = (name: string) => (isWindows ? name.toUpperCase() : name);
  const values = new Map(Object.entries(source).map(([name, value]) => [fold(name), value]));
  const env: Record<string, string> = isWindows
    ? // Else a script that starts "node" would find the work's own "node.exe" first.
      { NoDefaultCurrentDirectoryInExePath: '1' }
    : { LANG: 'en_US.UTF-8' };
  for (const name of isWindows ? WINDOWS_ENV_KEYS : POSIX_ENV_KEYS) {
    const value = values.get(fold(name));
    if (value !== undefined) env[name] = value;
  }
  return { ...env, TERM: 'dumb' };
}

/** Programs that are scripts on Windows, so only the command interpreter can start them. */
export const WINDOWS_CMD_SHIM_PROGRAMS = new Set(['npm', 'npx', 'pnpm', 'yarn', 'tsc', 'vitest', 'eslint', 'prettier']);

/** Builds the command line for `cmd.exe`. `script` is the path of the program, and replaces the first of `argv`. */
export function buildWindowsCmdLine(script: string, argv: readonly string[]): string {
  const words = argv.map((arg, index) => {
    if (!/^[\p{L}\p{N} _@:/\\.,=+#~[\]{}*?-]+$/u.test(arg)) {
      const message = `参数 ${index} 含 Windows 命令行元字符，已拒绝：${arg.slice(0, 40)}`;
      throw new SandboxCommandError('COMMAND_NOT_ALLOWED', message);
    }
    // A backslash before the closing quote would escape it.
    return arg.includes(' ') ? `"${arg.replace(/\\+$/, '$&$&')}"` : arg;
  });
  return words.with(0, `"${script}"`).join(' ');
}

function seatbeltPathAliases(path: string): string[] {
  if (/^\/(?:var\/|tmp)/.test(path)) return [path, `/private${path}`];
  return /^\/private\/(?:var\/|tmp)/.test(path) ? [path, path.slice('/private'.length)] : [path];
}

const subpath = (path: string) => `(subpath "${path.replace(/["\\]/g, '\\$&')}")`;

/** Allows no network, and writing only to temporary folders, "/dev" and the project except its ".git" and ".HV". */
export function buildSeatbeltProfile(projectRoot: string, tmpDir: string): string {
  const project = seatbeltPathAliases(projectRoot);
  // A temporary folder that contains the project would allow writing to the project's ".git" and ".HV" after all.
  const temporary = [...seatbeltPathAliases(tmpDir), '/tmp', '/private/tmp'].filter(
    (root) => !project.some((alias) => `${alias}/`.startsWith(`${root}/`)),
  );
  const allowed = ['process-exec', 'process-fork', 'signal', 'sysctl-read', 'mach-lookup', 'file-ioctl', 'file-read*'];
  return [
    '(version 1)',
    '(deny default)',
    ...allowed.map((operation) => `(allow ${operation})`),
    ...project.flatMap((alias) => [
      '(allow file-write*',
      '  (require-all',
      `    ${subpath(alias)}`,
      `    (require-not ${subpath(`${alias}/.git`)})`,
      `    (require-not ${subpath(`${alias}/.HV`)})`,
      '  ))',
    ]),
    ...[...new Set([...temporary, '/dev'])].map((root) => `(allow file-write* ${subpath(root)})`),
    '(deny network*)',
    '',
  ].join('\n');
}
