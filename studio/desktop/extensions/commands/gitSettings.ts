// A work's folder may come from a stranger with Git settings that name programs, and a mere "git status" runs some of them. The
// author has said yes to git alone.
import { gitPlaceOptions, SandboxCommandError } from '../../bridge/commandRules.ts';
import { findOnSearchPath } from '../../pipeline/installation.ts';

const NAMES_PROGRAM =
  /^(?:alias|pager)\.|\.(?:fsmonitor|editor|pager|askpass|sshcommand|gitproxy|clean|smudge|process|driver|textconv|external|difffilter|command|cmd|program|helper|uploadpack)$/i;

/** The variables with which git knows no program of the folder's. The user's own settings stay. */
export async function disarmGit(args: string[], cwd: string, env: Record<string, string>) {
  const program = findOnSearchPath(process.platform === 'win32' ? 'git.exe' : 'git')!;
  const query = [...gitPlaceOptions(args), 'config', '--list', '--show-scope', '--name-only', '--null'];
  const { execa } = await import('execa');
  const { stdout, failed } = await execa(program, query, { cwd, env, extendEnv: false, reject: false });
  if (failed) throw new SandboxCommandError('COMMAND_NOT_ALLOWED', '无法确认此文件夹的 Git 设置不会启动其他程序');

  const settings = [['core.hooksPath', '/dev/null']];
  const words = stdout.split('\0');
  for (let index = 0; index + 1 < words.length; index += 2) {
    const [scope = '', key = ''] = words.slice(index);
    if (/^(?:local|worktree)$/.test(scope) && NAMES_PROGRAM.test(key)) settings.push([key, '']);
  }
  const variables = settings.flatMap(([key = '', value = ''], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return { ...Object.fromEntries(variables), GIT_CONFIG_COUNT: `${settings.length}` } as Record<string, string>;
}
