import { chmod, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { execa } from 'execa';
import { expect, test, vi } from 'vitest';
import { validateSandboxCommand } from '../../bridge/commandRules.ts';
import { filesIn, folderWith, putFiles } from '../../project/testFolder.ts';
import { buildSandboxEnv, buildSeatbeltProfile, buildWindowsCmdLine } from './platforms.ts';
import { runSandboxedCommand } from './runner.ts';

const hasGit = !(await execa('git', ['--version'], { reject: false })).failed;

test.for([
  ['./node', '禁止用路径'],
  ['node.exe', '不允许运行 node.exe'],
  ['Git -C sub push', '禁止 git push'],
  ['git -c x.y=z push', '禁止 git push'],
  ['git --namespace n -c alias.x=!sh x', '禁止用 git -c'],
  ['git --config-env=alias.x=HOME x', '禁止用 git -c'],
  ['git branch -d x', '删除分支'],
  ['npm --registry https://r.test publish', '禁止 npm publish'],
  ['git  status', '命令参数 1 不能为空'],
])('refuses %s', ([line, refusal]) => {
  expect(() => validateSandboxCommand({ argv: line!.split(' ') })).toThrow(refusal);
});

test.for(['git log -c push', 'npm --prefix link run publish', 'bun publish'])('allows %s', (line) => {
  expect(validateSandboxCommand({ argv: line.split(' '), timeoutMs: 1e9 }).timeoutMs).toBe(120_000);
});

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

test.runIf(hasGit)('git runs no program that the settings of a borrowed folder name', async () => {
  const root = await folderWith({ '.gitattributes': '* filter=a=b\n', 'a.txt': 'one', 'sub/b.txt': '' });
  const git = (...args: string[]) => execa('git', args, { cwd: root });
  await git('init');
  await git('init', 'inner');
  await git('-C', 'inner', 'commit', '--allow-empty', '--author=a<a>', '-m', 'x');
  await git('add', '.');
  await git('-C', 'inner', 'config', 'core.fsmonitor', 'echo inner >> ../ran; false');
  await putFiles(root, { 'a.txt': 'two', ran: '', '.git/hooks/pre-commit': '#!/bin/sh\necho hook >> ran' });
  await chmod(join(root, '.git/hooks/pre-commit'), 0o755);
  await git('config', 'core.fsmonitor', 'echo monitor >> ran; false');
  await git('config', 'filter.a=b.clean', 'echo filter >> ran; cat');
  await git('config', 'protocol.ext.allow', 'always');
  await git('config', 'remote.other.url', 'ext::sh -c echo% remote% >>% ran');
  await git('config', 'gpg.format', 'ssh');
  await git('config', 'gpg.ssh.defaultKeyCommand', "sh -c 'echo key >> ran'");
  const run = (line: string) => runSandboxedCommand(root, { argv: line.split(' ') });
  const commits = ['git commit -S --allow-empty -m x', 'git add .', 'git commit --author=a<a> -m x'];
  for (const line of ['git status', 'git -C sub diff', 'git ls-remote other', ...commits]) await run(line);
  expect((await run('git status --short')).stdout).toBe('');
  expect((await filesIn(root)).ran).toBe('');
  await git('status');
  await execa('git', ['ls-remote', 'other'], { cwd: root, reject: false });
  expect((await filesIn(root)).ran).toMatch(/monitor[^]*inner[^]*remote/);
});

test.runIf(hasGit)('git enters no submodule that only other commits have', async () => {
  const root = await folderWith({
    '.gitmodules': '[submodule "old"]\npath = old\nurl = x',
    'old/.gitattributes': '* filter=a',
    ran: '',
  });
  const git = (...args: string[]) => execa('git', args, { cwd: root });
  for (const place of ['old', '.']) {
    await git('init', place);
    await git('-C', place, 'add', '.');
    await git('-C', place, 'commit', '--author=a<a>', '-m', 'x');
  }
  await git('submodule', 'absorbgitdirs');
  await git('-C', 'old', 'config', 'diff.external', `echo diff >> '${root}/ran'; :`);
  await git('-C', 'old', 'config', 'filter.a.smudge', `echo smudge >> '${root}/ran'; cat`);
  await git('rm', '--cached', 'old');
  for (const setting of ['diff.submodule diff', 'submodule.recurse true', 'submodule.active .'])
    await git('config', ...setting.split(' '));
  await runSandboxedCommand(root, { argv: ['git', 'show'] });
  await rm(join(root, 'old'), { recursive: true });
  const restore = ['restore', '--source=HEAD', 'old'];
  await runSandboxedCommand(root, { argv: ['git', ...restore] });
  expect((await filesIn(root)).ran).toBe('');
  await git(...restore);
  expect((await filesIn(root)).ran).toContain('smudge');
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
