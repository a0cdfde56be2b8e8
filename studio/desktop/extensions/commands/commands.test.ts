import { chmod, cp, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { execa } from 'execa';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { validateSandboxCommand } from '../../bridge/commandRules.ts';
import { filesIn, folderWith, putFiles } from '../../project/testFolder.ts';
import { buildSandboxEnv, buildSeatbeltProfile, buildWindowsCmdLine } from './platforms.ts';
import { runSandboxedCommand } from './runner.ts';

const hasGit = !(await execa('git', ['--version'], { reject: false })).failed;

test.for([
  ['./node', '禁止用路径'],
  ['node.exe', '不允许运行 node.exe'],
  ['Git -C sub push', '禁止 git push（会改远端'],
  ['git -c x.y=z push', '禁止 git -c'],
  ['git restore .', '禁止 git restore'],
  ['git stash -u', '禁止 git stash'],
  // Whatever an alias of the user's or an option of a newer git does.
  ['git co .', '禁止 git co（不在可用之列'],
  ['git --new-option status clean', '禁止 git --new-option'],
  ['git diff --output=film.mp4', '--output'],
  // They start programs of the caller's choice.
  ['git --exec-path=/work/bin commit', '禁止 git --exec-path'],
  ['git grep -Osh text', '禁止 git grep'],
  ['git grep -nOsh text', '禁止 git grep'],
  ['git grep --open=sh text', '禁止 git grep'],
  ['git reflog expire --all', '禁止 git reflog'],
  ['git show --submodule=diff', '--submodule'],
  ['git --namespace n -c alias.x=!sh x', '禁止 git -c'],
  ['git --config-env=alias.x=HOME x', '禁止 git --config-env'],
  ['git branch -d x', '删除分支'],
  ['git branch -fD x', '删除分支'],
  ['git branch -qf x HEAD', '覆盖已有的分支'],
  ['git branch -M x', '覆盖已有的分支'],
  ['git init --templ=t', '--template'],
  ['npm --registry https://r.test publish', '禁止 npm publish'],
  ['git  status', '命令参数 1 不能为空'],
])('refuses %s', ([line, refusal]) => {
  expect(() => validateSandboxCommand({ argv: line!.split(' ') })).toThrow(refusal);
});

test.for(['git log -c push', 'git grep -neTODO', 'git reflog', 'npm --prefix link run publish', 'bun publish'])(
  'allows %s',
  (line) => {
    expect(validateSandboxCommand({ argv: line.split(' '), timeoutMs: 1e9 }).timeoutMs).toBe(120_000);
  },
);

test('a command runs in its folder without the studio’s variables, and its output is clipped between characters', async () => {
  const root = await folderWith({ 'sub/a': '' });
  vi.stubEnv('STUDIO_SECRET', 'x');
  const script = `console.error(process.cwd(), process.env.STUDIO_SECRET, fs.readFileSync(0).length);
    process.stdout.write('雨'.repeat(1e5)); process.exitCode = 3`;
  const run = (cwdRelative: string) => runSandboxedCommand(root, { argv: ['Node', '-e', script], cwdRelative });
  expect(await run('/sub').finally(() => vi.unstubAllEnvs())).toMatchObject({
    ok: false,
    code: 3,
    stderr: `${join(root, 'sub')} undefined 0\n`,
    stdout: `${'雨'.repeat(32 * 1024)}\n…(输出已截断)`,
  });
  await symlink('..', join(root, 'out'));
  for (const folder of ['../x', 'C:/x', 'out']) await expect(run(folder)).rejects.toThrow('越出工程根');
  await expect(run('none')).rejects.toThrow('工作目录不存在: none');
});

describe.runIf(hasGit)('in a borrowed folder', () => {
  // On a new machine, git commits nothing until it is told a name.
  beforeEach(async () => {
    vi.stubEnv('HOME', await folderWith({ '.gitconfig': '[user]\nname = a\nemail = a' }));
  });

  async function repository(files: Record<string, string>) {
    const root = await folderWith({ ran: '', ...files });
    const git = (...args: string[]) => execa('git', args, { cwd: root });
    await git('init');
    const run = (line: string) => runSandboxedCommand(root, { argv: line.split(' ') });
    return { root, git, run, ran: async () => (await filesIn(root)).ran };
  }

  test('git is not run where the folder has settings that may name a program or lead elsewhere', async () => {
    const { git, run } = await repository({});
    const refusal = /Git 设置 .*没有运行/;
    const names =
      'core.editor diff.x.textconv filter.a=b.clean filter.lfs.clean lfs.customtransfer.x.path lfs.extension.x.clean=sh.access log.showSignature include.path new.setting';
    for (const name of names.split(' ')) {
      await git('config', name, 'x');
      await expect(run('git status')).rejects.toThrow(refusal);
      await git('config', '--unset', name);
    }
    await git('config', 'branch.x.description', 'a\nlfs.extension.x.clean=sh');
    await expect(run('git status')).rejects.toThrow(refusal);
    await git('config', 'branch.x.description', 'a\nlfs.url=b\nlfs. c\n');
    expect((await run('git status')).code).toBe(0);
    await git('config', 'extensions.worktreeConfig', 'true');
    await git('config', '--worktree', 'gpg.program', 'sh');
    await expect(run('git status')).rejects.toThrow(refusal);
  });

  test('git runs beside the settings that tools write, and starts none of the programs that those name', async () => {
    const { git, run, ran } = await repository({ 'a.txt': 'one' });
    const settings = {
      'alias.status': '!echo alias >> ran',
      'core.bigFileThreshold': '1m',
      'core.sshCommand': 'echo ssh >> ran;',
      'credential.helper': '!echo helper >> ran;',
      'difftool.vsdiffmerge.cmd': 'echo tool >> ran',
      'diff.tool': 'vsdiffmerge',
      'filter.lfs.process': 'git-lfs filter-process',
      'filter.lfs.clean': 'git-lfs clean -- %f',
      'gitflow.branch.master': 'main',
      'gui.encoding': 'utf-8',
      'remote.origin.url': 'ssh://git@host.test/a',
      'remote.origin.promisor': 'true',
      'status.showUntrackedFiles': 'all',
    };
    for (const setting of Object.entries(settings)) await git('config', ...setting);
    for (const line of ['git add a.txt', 'git commit --author=a<a> -m x', `git show ${'1'.repeat(40)}`])
      await run(line);
    for (const line of ['git status', 'git diff --stat', 'git log', 'git reflog'])
      expect((await run(line)).code).toBe(0);
    expect((await run('git grep one')).stdout).toBe('a.txt:one\n');
    expect(await ran()).toBe('');
  });

  test('Git LFS writes files out without the program that the folder names for connections', async () => {
    // Stands in for Git LFS, which takes its program from the same two places.
    const smudge = '${GIT_SSH_COMMAND:-$(git config core.sshCommand)} host; cat';
    vi.stubEnv('HOME', await folderWith({ '.gitconfig': `[filter "x"]\nsmudge = "${smudge}"` }));
    const { git, run, ran } = await repository({ 'a.mp4': 'film', '.gitattributes': '*.mp4 filter=x' });
    await git('add', '.');
    await git('config', 'core.sshCommand', 'tee ran');
    expect((await run('git cat-file --filters :a.mp4')).stdout).toBe('film');
    expect(await ran()).toBe('');
  });

  test('the settings count of every repository to which arguments and settings lead', async () => {
    const { root, git, run } = await repository({});
    const link = (holder: string, name: string) =>
      git('-C', holder, 'update-index', '--add', '--cacheinfo', `160000,${'1'.repeat(40)},${name}`);
    for (const name of ['in', 'de\tep', 'other\r/in']) await git('init', name);
    await link('.', 'in');
    await git('-C', 'other\r/in', 'config', 'other.setting', 'x');
    await expect(run('git --work-tree=other\r status')).rejects.toThrow('other.setting');

    await link('in', 'de\tep');
    await git('-C', 'in', 'config', 'core.worktree', '../..');
    await git('-C', 'de\tep', 'config', 'deep.setting', 'x');
    await expect(run('git status')).rejects.toThrow('deep.setting');

    const unreadable = Buffer.from(`160000 ${'1'.repeat(40)}\t\xff\0`, 'latin1');
    await execa('git', ['update-index', '-z', '--index-info'], { cwd: join(root, 'other\r/in'), input: unreadable });
    await git('-C', 'other\r/in', 'config', '--unset', 'other.setting');
    await expect(run('git -C other\r/in status')).rejects.toThrow('无法确认');

    await cp(join(root, '.git'), root, { recursive: true });
    await git('config', '--file', 'config', 'bare.setting', 'x');
    await expect(run('git --bare log')).rejects.toThrow('bare.setting');
  });

  test('a repository that has taken a file’s place counts before a commit adds it', async () => {
    const { root, git, run } = await repository({});
    await git('add', 'ran');
    await rm(join(root, 'ran'));
    await git('init', 'ran');
    await git('-C', 'ran', 'config', 'inner.setting', 'x');
    await expect(run('git commit -a --dry-run')).rejects.toThrow('inner.setting');
    expect((await run('git status')).code).toBe(0);
  });

  test('git runs no program that lies there, and asks no server', async () => {
    const { root, git, run, ran } = await repository({ 'a.txt': 'one', 'sub/b.txt': '' });
    await putFiles(root, { '.git/hooks/pre-commit': '#!/bin/sh\necho hook >> ran' });
    await chmod(join(root, '.git/hooks/pre-commit'), 0o755);
    await git('config', 'core.fsmonitor', 'echo monitor >> ran; false');
    await git('remote', 'add', 'origin', 'ext::sh -c echo% remote% >>% ran');
    const harmless = ['remote.origin.promisor true', 'branch.main.gk-last-accessed x', 'http.postBuffer 9'];
    for (const setting of ['protocol.ext.allow always', ...harmless]) await git('config', ...setting.split(' '));
    await expect(run('git status')).rejects.toThrow('protocol.ext.allow');
    await git('config', '--unset', 'protocol.ext.allow');
    for (const line of ['git add .', 'git commit --author=a<a> -m x', `git show ${'1'.repeat(40)}`]) await run(line);
    expect((await run('git log --format=%s')).stdout).toBe('x\n');
    expect((await run('git -C sub --no-pager diff --stat')).code).toBe(0);
    expect(await ran()).toBe('');
    await git('status');
    expect(await ran()).toContain('monitor');
  });

  test('the repositories within count too, but for those that only other commits have', async () => {
    const { git, run, ran } = await repository({ '.gitmodules': '[submodule "old"]\npath = old\nurl = x' });
    await git('init', 'old');
    await git('-C', 'old', 'commit', '--allow-empty', '--author=a<a>', '-m', 'x');
    await git('add', '.');
    await git('commit', '--author=a<a>', '-m', 'x');
    await git('submodule', 'absorbgitdirs');
    await git('-C', 'old', 'config', 'diff.external', 'echo diff >> ../ran; :');
    await expect(run('git status')).rejects.toThrow('diff.external');
    await git('rm', '--cached', 'old');
    for (const setting of ['diff.submodule diff', 'submodule.recurse true', 'submodule.active .'])
      await git('config', ...setting.split(' '));
    expect((await run('git show')).code).toBe(0);
    expect(await ran()).toBe('');
  });
});

test.each(['its limit', 'a stop'])('an endless command ends at %s, with its children', async (end) => {
  // The child answers on a port for as long as it lives: a killed process may stay listed until somebody collects it.
  const child = `const s = net.createServer().listen(0, '127.0.0.1', () => console.log(s.address().port))`;
  const script = `child_process.spawn(process.execPath, ['-e', ${JSON.stringify(child)}], { stdio: 'inherit' })`;
  const isStopped = end === 'a stop';
  const request = { argv: ['node', '-e', script], timeoutMs: isStopped ? 60_000 : 3000 };
  const stop = isStopped ? AbortSignal.timeout(3000) : undefined;
  const result = await runSandboxedCommand(await folderWith(), request, stop);
  expect(result).toMatchObject({ ok: false, timedOut: !isStopped, signal: 'SIGKILL' });
  await expect(
    fetch(`http://127.0.0.1:${result.stdout.trim()}`, { signal: AbortSignal.timeout(5000) }),
  ).rejects.toThrow('fetch failed');
});

test('Windows gets its variables in any case, and a line that its interpreter cannot misread', () => {
  expect(buildSandboxEnv('win32', { Path: 'C:\\bin', TOKEN: 'x' })).toEqual({
    PATH: 'C:\\bin',
    TERM: 'dumb',
    NoDefaultCurrentDirectoryInExePath: '1',
  });
  expect(buildWindowsCmdLine('C:\\a (b)\\npm.cmd', ['npm', 'run', '测 试'])).toBe('"C:\\a (b)\\npm.cmd" run "测 试"');
  for (const arg of ['a&b', 'a|b', '%x%', '"'])
    expect(() => buildWindowsCmdLine('', ['npm', arg])).toThrow('参数 1 含');
});

test('the macOS profile keeps the system folder closed, also of a project in a temporary folder', () => {
  const profile = buildSeatbeltProfile('/private/tmp/a"b', '/private/var/t');
  expect(profile).toContain('(require-not (subpath "/tmp/a\\"b/.HV"))');
  expect(profile.match(/(?<=^\(allow file-write\* \(subpath ")[^"]+/gm)).toEqual(['/private/var/t', '/var/t', '/dev']);
  expect(profile).toMatch(/\(deny network\*\)\n$/);
});
