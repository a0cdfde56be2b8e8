// Checks a folder's git settings before git runs there. A work from a stranger may have settings that start programs or
// contact servers, and even "git status" obeys some of them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gitOptions, SandboxCommandError } from '../../bridge/commandRules.ts';
import { findOnSearchPath } from '../../pipeline/installation.ts';

/** The settings that a folder may have when git runs there. */
// prettier-ignore
const MAY_STAY = new RegExp(`^(?:${[
  'core\\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|worktree|autocrlf|eol|safecrlf|quotepath|longpaths|sparsecheckout|sparsecheckoutcone|untrackedcache|fsmonitor|hookspath|commitgraph|multipackindex|abbrev|whitespace)',
  'extensions\\.(?:objectformat|compatobjectformat|refstorage|worktreeconfig|relativeworktrees|partialclone|preciousobjects|noop)',
  'remote\\..*\\.(?:url|pushurl|fetch|push|prune|tagopt|mirror|promisor|partialclonefilter|gh-resolved|puttykeyfile)', 'remote\\.pushdefault',
  'branch\\..*\\.(?:remote|merge|rebase|pushremote|description|vscode-merge-base|github-pr-owner-number|gk-[^.]*)',
  'submodule\\.(?:recurse|active|.*\\.(?:url|active|branch|ignore))',
  'user\\.(?:name|email|signingkey|useconfigonly)', '(?:author|committer)\\.(?:name|email)', '(?:commit|tag)\\.gpgsign',
  'lfs\\.(?:repositoryformatversion|.*\\.(?:access|locksverify))', 'i18n\\..*', 'color\\..*', 'advice\\..*', 'gui\\.(?:wmstate|geometry)',
  'pull\\.(?:rebase|ff)', 'push\\.(?:default|autosetupremote)', 'fetch\\.prune', 'http\\.postbuffer', 'merge\\.(?:conflictstyle|ff)', 'rerere\\.(?:enabled|autoupdate)',
  'diff\\.(?:algorithm|renames|renamelimit|submodule|colormoved)', 'gc\\.auto', 'maintenance\\.(?:auto|strategy)', 'index\\.version', 'init\\.defaultbranch',
].join('|')})$`, 's');

/**
 * Arguments that switch off hooks and the program that watches files. The last two keep git out of submodules that
 * weren't checked.
 */
export const HARMLESS_GIT = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'submodule.recurse=false',
  'diff.submodule=short',
].flatMap((setting) => ['-c', setting]);

/** Keeps git and Git LFS from downloading missing objects and large files by themselves. */
export const GIT_OFFLINE = { GIT_ALLOW_PROTOCOL: 'none', GIT_LFS_SKIP_SMUDGE: '1' };

/** Throws when the folder has a setting that isn't in `MAY_STAY`. The user's global settings are not checked. */
export async function assertHarmlessGitSettings(args: string[], cwd: string, env: Record<string, string>) {
  const program = findOnSearchPath(process.platform === 'win32' ? 'git.exe' : 'git')!;
  const { execa } = await import('execa');
  const seen = new Set<string>();

  /** Checks one repository, then the submodules in it, since git obeys their settings too. */
  async function look(options: string[], folder: string): Promise<void> {
    const ask = (...query: string[]) =>
      execa(program, [...HARMLESS_GIT, ...options, ...query], { cwd: folder, env, extendEnv: false, reject: false });
    const { stdout: repository, failed: isNone } = await ask('rev-parse', '--absolute-git-dir');
    const { stdout: top } = await ask('rev-parse', '--show-toplevel');
    // Both paths are needed, since one repository can have several work trees.
    const place = `${repository}\n${top}`;
    if (isNone || seen.has(place)) return;
    seen.add(place);
    const settingsOf = async (scope: string) => {
      const { stdout, failed } = await ask('config', scope, '--list', '--name-only', '--null');
      if (failed) throw new SandboxCommandError('COMMAND_NOT_ALLOWED', '无法确认此文件夹的 Git 设置不会启动其他程序');
      return stdout.split('\0').filter(Boolean);
    };
    const settings = await settingsOf('--local');
    if (settings.includes('extensions.worktreeconfig')) settings.push(...(await settingsOf('--worktree')));
    const other = settings.find((name) => !MAY_STAY.test(name));
    if (other) {
      const message = `此文件夹的 Git 设置 ${other} 可能会启动其他程序或访问网络，因此没有运行 git`;
      throw new SandboxCommandError('COMMAND_NOT_ALLOWED', message);
    }

    if (!top) return;
    const files = (await ask('ls-files', '--stage', '--full-name', '-z', ':/')).stdout.split('\0');
    const inner = files.filter((line) => line.startsWith('160000 ')).map((line) => join(top, line.split('\t')[1]!));
    for (const repository of inner) if (existsSync(join(repository, '.git'))) await look([], repository);
  }

  await look(gitOptions(args), cwd);
}
