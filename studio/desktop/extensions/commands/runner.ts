// Runs a developer tool inside a project, for a limited time. Only Windows scripts get a shell.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import type { Readable } from 'node:stream';
import {
  type CommandRequest,
  type CommandResult,
  SandboxCommandError,
  type ValidatedCommand,
  validateSandboxCommand,
} from '../../bridge/commandRules.ts';
import { findOnSearchPath } from '../../pipeline/installation.ts';
import type { PageJobs } from '../../pageJobs.ts';
import { isPathInsideRoot, pathExists, resolveLinks } from '../../project/projectFs.ts';
import type { DesktopRuntime } from '../../runtime/index.ts';
import { assertHarmlessGitSettings, GIT_OFFLINE, HARMLESS_GIT } from './gitSettings.ts';
import { buildSandboxEnv, buildSeatbeltProfile, buildWindowsCmdLine, WINDOWS_CMD_SHIM_PROGRAMS } from './platforms.ts';

/**
 * `runSandboxedCommand` also compares `launch.file` with this path to tell whether the plan uses
 * the sandbox.
 */
const SEATBELT_BIN = '/usr/bin/sandbox-exec';
/**
 * Counts UTF-16 units of the decoded text, not bytes, and applies to stdout and stderr separately.
 */
const SANDBOX_OUTPUT_LIMIT = 32 * 1024;
const isWindows = process.platform === 'win32';

export function registerSandboxExecHandlers({ channels }: DesktopRuntime, jobs: PageJobs): void {
  channels.handle('project:run-sandbox-command', (from, root, request, jobId) =>
    jobs.run(from, jobId, (signal) => runSandboxedCommand(root, request, signal)),
  );
}

/** A command that starts and then fails is a result, not an error. */
export async function runSandboxedCommand(
  projectRoot: string,
  request: CommandRequest,
  stopped?: AbortSignal,
): Promise<CommandResult> {
  if (!projectRoot || !isAbsolute(projectRoot)) throw new SandboxCommandError('INVALID_PATH', '工程根目录无效');
  const command = validateSandboxCommand(request);
  const cwd = await workingFolder(projectRoot, command.cwdRelative);
  const env = buildSandboxEnv(process.platform, process.env);
  // The plan reads `ComSpec` and `TMPDIR` from this filtered environment, so it must be built
  // first.
  const launch = await planLaunch(projectRoot, command, env);
  if (command.program === 'git') {
    Object.assign(env, GIT_OFFLINE);
    await assertHarmlessGitSettings(command.argv.slice(1), cwd, env);
  }
  // The steps above are asynchronous, so the job may have been stopped meanwhile. A signal that
  // has already aborted fires no new event, and the listener in `spawnOnce` would not hear of it.
  stopped?.throwIfAborted();
  const outcome = await spawnOnce(launch, cwd, env, command.timeoutMs, stopped).catch((error: Error) => {
    throw cannotStart(command.program, error.message);
  });
  const sandboxed = launch.file === SEATBELT_BIN;
  // A process that was killed has the code null, so it isn't ok either.
  const ok = outcome.code === 0 && !outcome.timedOut;
  return { ok, ...outcome, sandboxed, sandboxKind: sandboxed ? 'macos-seatbelt' : 'none', argv: command.argv, cwd };
}

const cannotStart = (program: string, reason: string) =>
  new SandboxCommandError('COMMAND_FAILED', `无法启动命令 ${program}: ${reason}`);

async function workingFolder(projectRoot: string, cwdRelative: string): Promise<string> {
  const cwd = resolve(join(projectRoot, cwdRelative.replaceAll('\\', '/')));
  // Both sides have their links resolved, so a link inside the project is judged by where it
  // leads, and a project opened through a link still matches its own folders.
  if (!isPathInsideRoot(await resolveLinks(projectRoot), await resolveLinks(cwd))) {
    throw new SandboxCommandError('INVALID_PATH', '工作目录 越出工程根');
  }
  if (!(await pathExists(cwd))) throw new SandboxCommandError('INVALID_PATH', `工作目录不存在: ${cwdRelative || '.'}`);
  return cwd;
}

interface Launch {
  file: string;
  args: string[];
  /**
   * Set when `args` already carry their quotes for `cmd.exe`, so that Node adds none of its own.
   */
  isVerbatim?: boolean;
}

async function planLaunch(
  projectRoot: string,
  command: ValidatedCommand,
  env: Record<string, string>,
): Promise<Launch> {
  const { program } = command;
  // Git takes its global options only before the subcommand: `git status` becomes `git`, the
  // settings, `status`. `toSpliced` makes a copy, so the result still reports the `argv` that was
  // asked for.
  const argv = program === 'git' ? command.argv.toSpliced(1, 0, ...HARMLESS_GIT) : command.argv;
  const isShim = isWindows && WINDOWS_CMD_SHIM_PROGRAMS.has(program);
  // The program is looked up on the PATH only: Windows itself would look in the project folder first.
  const file =
    (isShim && findOnSearchPath(`${program}.cmd`)) || findOnSearchPath(isWindows ? `${program}.exe` : program);
  if (!file) throw cannotStart(program, '在系统搜索路径中找不到该程序');
  if (isShim) {
    const interpreter = env.ComSpec ?? findOnSearchPath('cmd.exe') ?? 'cmd.exe';
    // With `/s`, `cmd.exe` strips just the outermost quotes and keeps those around the script and
    // the arguments with spaces. For `npm run build` the last argument is `""C:\node\npm.cmd" run
    // build"`. `/d` skips the AutoRun commands of the registry.
    return { file: interpreter, args: ['/d', '/s', '/c', `"${buildWindowsCmdLine(file, argv)}"`], isVerbatim: true };
  }
  if (process.platform !== 'darwin' || !existsSync(SEATBELT_BIN)) return { file, args: argv.slice(1) };
  // The sandbox compares real paths, and on macOS `/tmp` is itself a link to `/private/tmp`.
  const profile = buildSeatbeltProfile(await resolveLinks(projectRoot), await resolveLinks(env.TMPDIR ?? '/tmp'));
  return { file: SEATBELT_BIN, args: ['-p', profile, '--', ...argv.with(0, file)] };
}

/**
 * A timeout or an abort resolves too, with whatever output was captured, because `end` makes
 * "close" come. It rejects when the command can't be started.
 */
async function spawnOnce(
  { file, args, isVerbatim }: Launch,
  cwd: string,
  env: Record<string, string>,
  timeoutMs: number,
  stopped?: AbortSignal,
) {
  const child = spawn(file, args, {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    // Gives the command its own process group, so that its child processes can be ended with it.
    detached: !isWindows,
    windowsHide: true,
    windowsVerbatimArguments: isVerbatim,
  });
  const [stdout, stderr] = [capture(child.stdout), capture(child.stderr)];
  const end = () => {
    killTree(child);
    // A child process that has left the group would keep the streams open, and "close" might never come.
    child.stdout.destroy();
    child.stderr.destroy();
  };
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    end();
  }, timeoutMs);
  stopped?.addEventListener('abort', end);
  process.on('exit', end);
  try {
    // "close" comes after both streams have ended, so the output is complete by then; "exit" may
    // come earlier. `once` also rejects on "error", so a program that can't start doesn't leave
    // this waiting.
    const [code, signal] = (await once(child, 'close')) as [number | null, string | null];
    return { code, signal, timedOut, stdout: stdout(), stderr: stderr() };
  } finally {
    // Runs after a failed start as well, else every command would leave a listener on `process`.
    clearTimeout(timer);
    stopped?.removeEventListener('abort', end);
    process.off('exit', end);
  }
}

/** Kills the processes synchronously, since this also runs while the studio exits. */
function killTree({ pid }: ChildProcess): void {
  if (pid === undefined) return;
  try {
    // A negative pid means the whole process group. Its number is the child's pid, because `spawn`
    // was called with `detached`.
    if (!isWindows) process.kill(-pid, 'SIGKILL');
    else
      spawnSync(findOnSearchPath('taskkill.exe') ?? 'taskkill', ['/pid', `${pid}`, '/t', '/f'], { windowsHide: true });
  } catch (error) {
    // The group may be gone already, which makes `process.kill` throw. `end` must still go on to
    // destroy the streams.
    console.warn('[sandbox] 结束命令失败:', error);
  }
}

/**
 * Goes on reading beyond the limit and drops the rest, since a full pipe would block the command.
 * The text may pass the limit by one piece, which is how the returned function knows that it has
 * to cut.
 */
function capture(stream: Readable): () => string {
  let text = '';
  stream.setEncoding('utf8').on('data', (piece: string) => {
    if (text.length <= SANDBOX_OUTPUT_LIMIT) text += piece;
  });
  return () => (text.length > SANDBOX_OUTPUT_LIMIT ? `${text.slice(0, SANDBOX_OUTPUT_LIMIT)}\n…(输出已截断)` : text);
}
