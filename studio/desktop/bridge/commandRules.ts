// Which commands an agent may run in a project. The page and the main process both check by these rules.
// They stop slips, not attackers: "node" can run any code.

// prettier-ignore
export const SANDBOX_ALLOWED_PROGRAMS = [
  'node', 'npm', 'npx', 'pnpm', 'yarn', 'bun', 'git', 'tsc', 'vitest', 'eslint', 'prettier', 'python', 'python3',
];
/** The git subcommands that agents may run. Many others can discard uncommitted work, and so can a user's alias. */
// prettier-ignore
const ALLOWED_GIT_SUBCOMMANDS = new Set([
  'add', 'blame', 'branch', 'cat-file', 'check-ignore', 'commit', 'describe', 'diff', 'diff-index', 'diff-tree', 'for-each-ref', 'grep', 'init',
  'log', 'ls-files', 'ls-tree', 'merge-base', 'name-rev', 'reflog', 'rev-list', 'rev-parse', 'shortlog', 'show', 'show-ref', 'status', 'tag', 'version', '--version',
]);
const CHANGES_HISTORY =
  /^(?:push|pull|fetch|clone|remote|submodule|reset|checkout|switch|clean|rebase|filter-branch|gc|config)$/;
const DENIED_GIT_FLAGS = new Set(['-D', '-d', '--delete', '--hard']);
const PACKAGE_PROGRAMS = new Set(['npm', 'npx', 'pnpm', 'yarn']);
// prettier-ignore
const DENIED_PACKAGE_SUBCOMMANDS = new Set([
  'publish', 'login', 'logout', 'token', 'owner', 'access', 'unpublish', 'adduser', 'link',
]);
const OPTIONS_WITH_VALUE = new Set(['-C', '--git-dir', '--work-tree', '--namespace', '--prefix']);
/**
 * Options without a separate value that may stand before git's subcommand. Unknown options are refused, since some,
 * such as "-c" and "--exec-path", can make git start other programs.
 */
const GIT_OPTIONS_ALONE =
  /^(?:-[pP]|--(?:no-pager|paginate|bare|no-optional-locks)|--(?:git-dir|work-tree|namespace)=.*)$/s;

const MAX_ARGV = 32;
const MAX_ARG_LEN = 8192;
const MIN_SANDBOX_TIMEOUT_MS = 1000;
export const DEFAULT_SANDBOX_TIMEOUT_MS = 30_000;
export const MAX_SANDBOX_TIMEOUT_MS = 120_000;

export interface CommandRequest {
  argv: string[];
  cwdRelative?: string;
  timeoutMs?: number;
}

export interface ValidatedCommand extends Required<CommandRequest> {
  program: string;
}

export interface CommandResult {
  ok: boolean;
  /** Null when a signal ended the command. */
  code: number | null;
  signal: string | null;
  timedOut: boolean;
  stdout: string;
  stderr: string;
  sandboxed: boolean;
  sandboxKind: 'macos-seatbelt' | 'none';
  argv: string[];
  cwd: string;
}

export class SandboxCommandError extends Error {
  override readonly name = 'SandboxCommandError';

  constructor(
    readonly errorCode: 'INVALID_COMMAND' | 'COMMAND_NOT_ALLOWED' | 'INVALID_PATH' | 'COMMAND_FAILED',
    message: string,
  ) {
    super(message);
  }
}

const invalid = (message: string) => new SandboxCommandError('INVALID_COMMAND', message);
const notAllowed = (message: string) => new SandboxCommandError('COMMAND_NOT_ALLOWED', message);

export function validateSandboxCommand({ argv, cwdRelative, timeoutMs }: CommandRequest): ValidatedCommand {
  if (!Array.isArray(argv) || argv.length === 0) throw invalid('命令不能为空');
  if (argv.length > MAX_ARGV) throw invalid(`命令参数过多（最多 ${MAX_ARGV} 个）`);
  argv.forEach(assertSafeArg);
  const [written = '', ...args] = argv;
  if (/[/\\]|^\.\.?$/.test(written)) throw notAllowed('禁止用路径指定可执行文件，只允许白名单程序名');
  const program = written.toLowerCase();
  if (!SANDBOX_ALLOWED_PROGRAMS.includes(program)) {
    throw notAllowed(`不允许运行 ${written}。可用：${SANDBOX_ALLOWED_PROGRAMS.join('、')}`);
  }
  if (program === 'git') assertHarmlessGit(args);
  if (PACKAGE_PROGRAMS.has(program)) {
    const denied = leadingWords(args).find((word) => DENIED_PACKAGE_SUBCOMMANDS.has(word));
    if (denied) throw notAllowed(`禁止 ${program} ${denied}`);
  }
  const folder = cwdRelative?.trim() ?? '';
  if (/\.\.|\0|^[/\\]*[a-z]:/i.test(folder)) {
    throw new SandboxCommandError('INVALID_PATH', `工作目录越出工程根: ${folder}`);
  }
  const wanted = Number.isFinite(timeoutMs) ? Math.floor(timeoutMs!) : DEFAULT_SANDBOX_TIMEOUT_MS;
  const limit = Math.min(MAX_SANDBOX_TIMEOUT_MS, Math.max(MIN_SANDBOX_TIMEOUT_MS, wanted));
  return { program, argv: [program, ...args], cwdRelative: folder, timeoutMs: limit };
}

function assertSafeArg(arg: unknown, index: number): void {
  if (typeof arg !== 'string' || !arg) throw invalid(`命令参数 ${index} 不能为空`);
  if (arg.length > MAX_ARG_LEN) throw invalid(`命令参数过长（最多 ${MAX_ARG_LEN} 字符）`);
  if (arg.includes('\0')) throw invalid('命令参数含非法空字节');
}

function assertHarmlessGit(args: string[]): void {
  const subcommand = args[gitOptions(args).length];
  if (subcommand && !ALLOWED_GIT_SUBCOMMANDS.has(subcommand)) {
    const others = `不在可用之列：${[...ALLOWED_GIT_SUBCOMMANDS].join('、')}`;
    throw notAllowed(`禁止 git ${subcommand}（${CHANGES_HISTORY.test(subcommand) ? '会改远端、历史或检出' : others}）`);
  }
  const has = (option: RegExp) => args.some((arg) => option.test(arg));
  const namesCommits = subcommand === 'branch' || subcommand === 'tag';
  if ((namesCommits && has(/^(?:-\w*d|--d)/i)) || args.some((arg) => DENIED_GIT_FLAGS.has(arg))) {
    throw notAllowed('禁止 git 删除分支或 --hard');
  }
  if (namesCommits && has(/^(?:-\w*[fMC]|--forc)/)) throw notAllowed('禁止 git 覆盖已有的分支或标签');
  // Before "O" only letters that take no value: "-eTODO" looks for a text.
  if (subcommand === 'grep' && has(/^(?:-[^-efmABC]*O|--op)/)) throw notAllowed('禁止 git grep 用 -O 打开其他程序');
  if (subcommand === 'reflog' && has(/^(?:expire|delete|drop|write)$/)) throw notAllowed('禁止 git reflog 改动记录');
  // Git would copy the template's hooks, which run when the author commits.
  if (subcommand === 'init' && has(/^--t/)) throw notAllowed('禁止 git init 使用 --template');
  if (has(/^--output(?:=|$)/)) throw notAllowed('禁止 git 用 --output 覆盖文件');
  // With "--submodule=diff" git also runs in the repositories inside this one, whose settings may be unchecked.
  if (has(/^--submodule(?:=|$)/)) throw notAllowed('禁止 git 用 --submodule 进入其他仓库');
}

/** The options before the subcommand. They may say in which repository git works. */
export function gitOptions(args: string[]): string[] {
  let end = 0;
  while (OPTIONS_WITH_VALUE.has(args[end]!) || GIT_OPTIONS_ALONE.test(args[end] ?? '')) {
    end += OPTIONS_WITH_VALUE.has(args[end]!) ? 2 : 1;
  }
  return args.slice(0, end);
}

/**
 * The words up to the subcommand, without the values of `OPTIONS_WITH_VALUE`. The word after another option may be its
 * value, so one more is included.
 */
function leadingWords(args: string[]): string[] {
  const words: string[] = [];
  let mayBeValue = false;
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    words.push(word);
    const isOption = word.startsWith('-');
    if (!isOption && !mayBeValue) break;
    if (OPTIONS_WITH_VALUE.has(word)) index++;
    mayBeValue = isOption && !word.includes('=') && !OPTIONS_WITH_VALUE.has(word);
  }
  return words;
}
