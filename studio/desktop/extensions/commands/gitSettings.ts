// A work's folder may come from a stranger with Git settings that name programs, and a mere "git status" runs some of them. The
// author has said yes to git alone.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gitPlaceOptions, SandboxCommandError } from '../../bridge/commandRules.ts';
import { findOnSearchPath } from '../../pipeline/installation.ts';

const NAMES_PROGRAM =
  /^(?:alias|pager)\.|\.(?:fsmonitor|editor|pager|askpass|gitproxy|clean|smudge|process|driver|textconv|external|difffilter|program|helper|uploadpack)$|(?:command|cmd)$/i;
/** The last two keep git out of submodules that only other commits have, and whose settings nobody has looked at. */
const SAFE_SETTINGS = { 'core.hooksPath': '/dev/null', 'submodule.recurse': 'false', 'diff.submodule': 'short' };

/** The variables with which git knows no program of the folder's. The user's own settings stay. */
export async function disarmGit(args: string[], cwd: string, env: Record<string, string>) {
  const program = findOnSearchPath(process.platform === 'win32' ? 'git.exe' : 'git')!;
  const { execa } = await import('execa');
  const named = new Set<string>();
  const seen = new Set<string>();

  /** Git also looks into the repositories that lie in this one, each with its own settings. */
  async function look(place: string[], folder: string): Promise<void> {
    const ask = (...query: string[]) =>
      execa(program, [...place, ...query], {
        cwd: folder,
        env: { ...env, ...variablesWithout(named) },
        extendEnv: false,
        reject: false,
      });
    const { stdout, failed } = await ask('config', '--list', '--show-scope', '--name-only', '--null');
    if (failed) throw new SandboxCommandError('COMMAND_NOT_ALLOWED', '无法确认此文件夹的 Git 设置不会启动其他程序');
    const words = stdout.split('\0');
    for (let index = 0; index + 1 < words.length; index += 2) {
      const [scope = '', key = ''] = words.slice(index);
      if (/^(?:local|worktree)$/.test(scope) && NAMES_PROGRAM.test(key)) named.add(key);
    }

    const { stdout: top } = await ask('rev-parse', '--show-toplevel');
    if (!top || seen.has(top)) return;
    seen.add(top);
    const files = (await ask('ls-files', '--stage', '--full-name', '-z', ':/')).stdout.split('\0');
    const inner = files.filter((line) => line.startsWith('160000 ')).map((line) => join(top, line.split('\t')[1]!));
    for (const repository of inner) if (existsSync(join(repository, '.git'))) await look([], repository);
  }

  await look(gitPlaceOptions(args), cwd);
  return variablesWithout(named);
}

function variablesWithout(named: Iterable<string>): Record<string, string> {
  const settings = [...Object.entries(SAFE_SETTINGS), ...[...named].map((key) => [key, ''])];
  const variables = settings.flatMap(([key = '', value = ''], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ]);
  return {
    ...Object.fromEntries(variables),
    GIT_CONFIG_COUNT: `${settings.length}`,
    // Where objects are missing, git fetches them by itself, and an address of the folder's can name a program too.
    GIT_ALLOW_PROTOCOL: 'http:https:ssh',
  } as Record<string, string>;
}
