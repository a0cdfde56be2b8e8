// Checks a folder's git settings before git runs there. A work from a stranger may have settings that start programs or
// contact servers, and even "git status" obeys some of them.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { gitOptions, SandboxCommandError } from '../../bridge/commandRules.ts';
import { findOnSearchPath } from '../../pipeline/installation.ts';

/** The settings that a folder may have. Programs in them serve only connections and subcommands that are ruled out. */
// prettier-ignore
const MAY_STAY = new RegExp(`^(?:${[
  'core\\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|worktree|autocrlf|eol|safecrlf|quotepath|longpaths|sparsecheckout|sparsecheckoutcone|untrackedcache|fsmonitor|hookspath|commitgraph|multipackindex|abbrev|whitespace)',
  'core\\.(?:compression|loosecompression|bigfilethreshold|packedgitlimit|packedgitwindowsize|deltabasecachelimit|excludesfile|preloadindex|splitindex|comment(?:char|string)|checkstat|trustctime|hidedotfiles|protect(?:hfs|ntfs)|sharedrepository|sshcommand)',
  'extensions\\.(?:objectformat|compatobjectformat|refstorage|worktreeconfig|relativeworktrees|partialclone|preciousobjects|noop)',
  'remote\\..*\\.(?:url|pushurl|fetch|push|prune|prunetags|tagopt|mirror|promisor|partialclonefilter|skipfetchall|gh-resolved|github-pr-[^.]*|puttykeyfile)', 'remote\\.pushdefault',
  'branch\\..*\\.(?:remote|merge|rebase|pushremote|description|vscode-merge-base|github-pr-[^.]*|gh-merge-base|gk-[^.]*)', 'branch\\.(?:autosetupmerge|autosetuprebase|sort)',
  'submodule\\.(?:recurse|active|.*\\.(?:url|active|branch|ignore))', '(?:credential|http|alias)\\..*', 'url\\..*\\.(?:insteadof|pushinsteadof)',
  'user\\.(?:name|email|signingkey|useconfigonly)', '(?:author|committer)\\.(?:name|email)', '(?:commit|tag)\\.gpgsign', 'commit\\.(?:template|verbose|cleanup)',
  'lfs\\.(?:repositoryformatversion|url|pushurl|locksverify|concurrenttransfers|activitytimeout|fetchinclude|fetchexclude|.*\\.(?:access|locksverify))',
  '(?:i18n|color|advice|gui|gitflow|tgit|bugtraq|difftool|mergetool)\\..*', 'status\\.(?:showuntrackedfiles|short|branch|relativepaths|renames|renamelimit|showstash|aheadbehind)',
  'pull\\.(?:rebase|ff)', 'push\\.(?:default|autosetupremote|followtags)', 'fetch\\.(?:prune|prunetags|parallel|writecommitgraph)', 'receive\\.deny(?:currentbranch|nonfastforwards)',
  'merge\\.(?:conflictstyle|ff|tool|guitool)', 'rerere\\.(?:enabled|autoupdate)', 'log\\.(?:date|decorate|abbrevcommit|follow|mailmap)', 'blame\\.ignorerevsfile',
  'diff\\.(?:algorithm|renames|renamelimit|submodule|colormoved|context|noprefix|mnemonicprefix|indentheuristic|tool|guitool)',
  'pack\\.(?:window|windowmemory|depth|threads|compression|packsizelimit)', 'gc\\.(?:auto|autodetach|pruneexpire|reflogexpire)', 'maintenance\\.(?:auto|strategy)', 'index\\.(?:version|threads|skiphash|sparse)', 'feature\\.manyfiles', 'init\\.defaultbranch',
].join('|')})$`, 's');

/** Settings that start Git LFS, as "git lfs install --local" writes them. */
const LFS_FILTER =
  /^filter\.lfs\.(?:required\ntrue|(?:clean|smudge|process)\ngit-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?)$/;

/** Switches off hooks and the program that watches files. The last two keep git out of unchecked submodules. */
export const HARMLESS_GIT = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'submodule.recurse=false',
  'diff.submodule=short',
].flatMap((setting) => ['-c', setting]);

/**
 * Keeps git and Git LFS from downloading missing objects and large files by themselves. Git LFS would still start the
 * folder's `core.sshCommand` whenever it writes a file out.
 */
export const GIT_OFFLINE = { GIT_ALLOW_PROTOCOL: 'none', GIT_LFS_SKIP_SMUDGE: '1', GIT_SSH_COMMAND: 'false' };

/**
 * The names in a setting, which git separates from its value by a line break. Git LFS reads every line up to its first
 * "=", and so may find a setting of its own within another's name or value.
 */
const namesIn = (setting: string): string[] => [
  setting.split('\n')[0]!,
  ...(setting.replace('\n', '=').match(/^lfs\.[^=\n]*(?==)/gm) ?? []),
];

/** Throws when the folder has a setting that isn't in `MAY_STAY`. The user's global settings are not checked. */
export async function assertHarmlessGitSettings(args: string[], cwd: string, env: Record<string, string>) {
  const program = findOnSearchPath(process.platform === 'win32' ? 'git.exe' : 'git')!;
  const { execa } = await import('execa');
  const seen = new Set<string>();
  // The names of folders may end with a line break themselves.
  const exact = { env, extendEnv: false, reject: false, stripFinalNewline: false };

  /** Checks one repository, then the submodules in it, since git obeys their settings too. */
  async function look(options: string[], folder: string): Promise<void> {
    const ask = (...query: string[]) =>
      execa(program, [...HARMLESS_GIT, ...options, ...query], { cwd: folder, ...exact });
    const { stdout: repository, failed: isNone } = await ask('rev-parse', '--absolute-git-dir');
    const { stdout: top } = await ask('rev-parse', '--show-toplevel');
    // Both paths are needed, since one repository can have several work trees.
    if (isNone || seen.has(repository + top)) return;
    seen.add(repository + top);
    const unsure = new SandboxCommandError('COMMAND_NOT_ALLOWED', '无法确认此文件夹的 Git 设置不会启动其他程序');
    const list = async (...query: string[]) => {
      const { stdout, failed } = await ask(...query);
      if (failed) throw unsure;
      return stdout.split('\0').filter(Boolean);
    };
    const settings = await list('config', '--local', '--list', '--null');
    if (settings.some((setting) => setting.startsWith('extensions.worktreeconfig')))
      settings.push(...(await list('config', '--worktree', '--list', '--null')));
    const names = settings.filter((setting) => !LFS_FILTER.test(setting)).flatMap(namesIn);
    const other = names.find((name) => !MAY_STAY.test(name));
    if (other) {
      const message = `此文件夹的 Git 设置 ${other} 不在已知无害的设置之列，可能会启动其他程序或访问网络，因此没有运行 git`;
      throw new SandboxCommandError('COMMAND_NOT_ALLOWED', message);
    }

    if (!top) return;
    const files = await list('ls-files', '--stage', '--full-name', '-z', ':/');
    const inner = files.filter((line) => line.startsWith('160000 ')).map((line) => line.slice(line.indexOf('\t') + 1));
    // "git commit -a" looks into a repository that has taken a file's place, since it adds that one first.
    if (args.includes('commit')) inner.push(...(await list('ls-files', '--modified', '--full-name', '-z', ':/')));
    for (const repository of inner.map((path) => join(top.slice(0, -1), path))) {
      // A name that isn't UTF-8 can't be opened here.
      if (repository.includes('\uFFFD')) throw unsure;
      // Git uses "--git-dir" for submodules itself, and so doesn't ask who owns them.
      if (existsSync(join(repository, '.git'))) await look(['--git-dir=.git'], repository);
    }
  }

  await look(gitOptions(args), cwd);
}
