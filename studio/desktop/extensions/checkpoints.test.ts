/*
 * Tests checkpoints of the extension sources with real git in temporary projects. A test makes a
 * checkpoint, changes the folders by hand, restores the commit and compares the files in
 * extensions-dev with those set aside under .HV/originals. All but the last test are skipped where
 * git is not installed; the last one takes git away itself.
 */
import fs, { appendFile, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { execa } from 'execa';
import { expect, test, vi } from 'vitest';
import { filesIn, folderWith, putFiles } from '../project/testFolder.ts';
import { createCodeCheckpoint, restoreCodeCheckpoint } from './checkpoints.ts';

/**
 * With reject off, a missing program gives a failed result instead of an error that would stop the
 * whole file from loading.
 */
const hasGit = !(await execa('git', ['--version'], { reject: false })).failed;

test.runIf(hasGit)(
  'a restore brings the sources back as they were, keeps those that it replaces, and leaves the rest alone',
  async () => {
    // The project's own git settings work against the checkpoint: one ignores the sources, the
    // other would turn CRLF into LF. The restore below must still bring back "one\r\n".
    const root = await folderWith({
      '.gitignore': 'extensions-dev',
      '.gitattributes': '* text eol=lf',
      'extensions-dev/dice/main.ts': 'one\r\n',
      'extensions-dev/dice/gone.ts': 'gone',
    });
    const dice = join(root, 'extensions-dev/dice');
    // Git records a nested repository as a mere link to a commit, without its files. The sources
    // in dice must be kept all the same.
    await execa('git', ['init'], { cwd: dice });
    const first = await createCodeCheckpoint(root, 'task 1');
    expect(first).toEqual({ commit: expect.stringMatching(/^[\da-f]{40}$/), initialized: true });

    await rm(join(dice, 'gone.ts'));
    expect(await createCodeCheckpoint(root, 'task 2')).toMatchObject({ initialized: false });
    // As on a network that fails for a moment.
    vi.spyOn(fs, 'readdir').mockRejectedValueOnce(Object.assign(new Error('EIO'), { code: 'EIO' }));
    // One failed folder read must reject the call, not give a checkpoint that silently lacks
    // files.
    await expect(createCodeCheckpoint(root, 'task 3')).rejects.toThrow('EIO');
    await mkdir(join(dice, 'node_modules'));
    // Two sources, a picture and a dependency. The restore sets only the two sources aside; the
    // other two stay in place, as the listings below show.
    for (const name of ['main.ts', '新.ts', 'face.png', 'node_modules/a.js']) await writeFile(join(dice, name), 'new');
    await putFiles(root, { 'extensions-dev/other/main.ts': 'by hand' });

    // "gone" has no folder, and the restore still succeeds. The folder "other" is not named, so it
    // keeps its file although the checkpoint doesn't have it.
    expect(await restoreCodeCheckpoint(root, first.commit!, ['dice', 'gone'])).toEqual({ ok: true });
    const [originals] = await readdir(join(root, '.HV/originals'));
    expect(await filesIn(join(root, '.HV/originals', originals!))).toEqual({
      'extensions-dev/dice/main.ts': 'new',
      'extensions-dev/dice/新.ts': 'new',
    });
    expect(await filesIn(join(root, 'extensions-dev/other'))).toEqual({ 'main.ts': 'by hand' });
    // Removed so that the listing shows only the author's files. Without the force option this
    // call would fail if the restore had deleted the repository.
    await rm(join(dice, '.git'), { recursive: true });
    expect(await filesIn(dice)).toEqual({
      'main.ts': 'one\r\n',
      'gone.ts': 'gone',
      'face.png': 'new',
      'node_modules/a.js': 'new',
    });
    // A well-formed but unknown hash fails, and a name such as HEAD is turned down as invalid,
    // though git itself would resolve it.
    expect(await restoreCodeCheckpoint(root, 'abcdef0')).toMatchObject({ ok: false });
    expect(await restoreCodeCheckpoint(root, 'HEAD')).toEqual({ ok: false, error: 'invalid_commit' });
  },
);

test.runIf(hasGit)(
  'a borrowed repository runs nothing, and a restore goes back to before the first extension',
  async () => {
    const root = await folderWith({});
    // A project without extensions still gets a commit, so there is a state to go back to.
    const { commit } = await createCodeCheckpoint(root, 'task');
    expect(await restoreCodeCheckpoint(root, commit!)).toEqual({ ok: true });

    const gitDir = join(root, '.HV/code-track');
    await mkdir(join(gitDir, 'hooks'));
    // This hook and the fsmonitor setting below would each make a file named "ran" if git obeyed
    // them. The last listing holds only .HV, which shows that neither left one in the project.
    await writeFile(join(gitDir, 'hooks/pre-commit'), '#!/bin/sh\ntouch ran', { mode: 0o755 });
    await appendFile(join(gitDir, 'config'), '[core]\nfsmonitor = "touch ran"\n');
    await mkdir(join(root, 'extensions-dev/a'), { recursive: true });
    await writeFile(join(root, 'extensions-dev/a/main.ts'), '');
    expect(await createCodeCheckpoint(root, 'next')).not.toHaveProperty('error');
    expect(await restoreCodeCheckpoint(root, commit!)).toEqual({ ok: true });
    expect(await readdir(root)).toEqual(['.HV']);
  },
);

test.runIf(hasGit)('a restore keeps the pictures of a folder that lies in the place of a file', async () => {
  const root = await folderWith({ 'extensions-dev/dice/art': 'a list of pictures' });
  const { commit } = await createCodeCheckpoint(root, 'task');
  await rm(join(root, 'extensions-dev/dice/art'));
  // The checkpoint has a file at art, where a folder now lies. The folder must make way, so even
  // its picture is moved to the originals, unlike the picture in the first test, which blocked
  // nothing.
  await putFiles(root, { 'extensions-dev/dice/art/sea.png': 'painted', 'extensions-dev/dice/art/list.ts': 'new' });
  expect(await restoreCodeCheckpoint(root, commit!, ['dice'])).toEqual({ ok: true });
  expect(await filesIn(join(root, 'extensions-dev'))).toEqual({ 'dice/art': 'a list of pictures' });
  const kept = Object.entries(await filesIn(join(root, '.HV/originals')));
  // Cuts off the first folder of each path, which the restore names itself, so that the rest can
  // be compared.
  expect(kept.map(([path, text]) => [path.slice(path.indexOf('/')), text])).toEqual([
    ['/extensions-dev/dice/art/list.ts', 'new'],
    ['/extensions-dev/dice/art/sea.png', 'painted'],
  ]);
});

test.runIf(hasGit)('an extension whose folder the author has renamed since goes back under its new name', async () => {
  // The manifest id stays the same whatever the folder is called, which ties roll to the dice of
  // the checkpoint.
  const sources = (folder: string, text: string) => ({
    [`extensions-dev/${folder}/manifest.json`]: '{"id":"ext.dice"}',
    [`extensions-dev/${folder}/Game.vue`]: text,
  });
  const root = await folderWith({ ...sources('dice', 'old'), 'extensions-dev/hud/manifest.json': '{"id":"ext.hud"}' });
  const { commit } = await createCodeCheckpoint(root, 'task');
  await rm(join(root, 'extensions-dev/dice'), { recursive: true });
  await putFiles(root, sources('roll', 'new'));
  // Only dice is named, but its id now lives in roll. The old Game.vue is put there, and no second
  // folder with the same id appears.
  expect(await restoreCodeCheckpoint(root, commit!, ['dice'])).toEqual({ ok: true });
  expect(Object.keys(await filesIn(join(root, 'extensions-dev')))).toEqual([
    'hud/manifest.json',
    'roll/Game.vue',
    'roll/manifest.json',
  ]);
  expect((await filesIn(join(root, 'extensions-dev/roll')))['Game.vue']).toBe('old');
  // A task that has renamed the folder itself names both.
  expect(await restoreCodeCheckpoint(root, commit!, ['dice', 'roll'])).toEqual({ ok: true });
  // With both names given, the folders themselves go back: dice returns, and roll goes because the
  // checkpoint has no such folder.
  expect(await readdir(join(root, 'extensions-dev'))).toEqual(['dice', 'hud']);
});

test('without git nothing is made', async () => {
  // The project holds a file named git, and PATH has only the relative entry ".". The call must
  // still report that git is missing, and must not leave a .HV folder behind.
  const root = await folderWith({ git: '' });
  vi.stubEnv('PATH', '.');
  expect(await createCodeCheckpoint(root, 'task')).toMatchObject({ commit: null, error: 'git_not_found' });
  expect(await readdir(root)).toEqual(['git']);
});
