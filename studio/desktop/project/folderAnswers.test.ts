import fs from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeRuntime } from '../runtime/fakeRuntime.ts';
import { askFolder, assertFolderAnswers } from './folderAnswers.ts';
import { createProjectServices } from './services.ts';
import { folderWith } from './testFolder.ts';

test('a work on a share that hangs is asked for once, stays listed, and holds up no other work', async () => {
  const disk = await folderWith({ 'share/main.json': '{}', 'local/main.json': '{}', 'local/.HV/project.json': '{}' });
  const at = (path: string) => join(disk, path);
  const { recent, guard } = createProjectServices(fakeRuntime({ userDataFolder: at('user') }));
  vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  for (const name of ['local', 'share']) await recent.touchRecentProject(at(name), name);

  const { access } = fs;
  const questions: string[] = [];
  vi.spyOn(fs, 'access').mockImplementation((path) => {
    if (!String(path).startsWith(at('share'))) return access(path);
    questions.push(String(path));
    return new Promise(() => undefined);
  });
  await guard.assertWritableProjectPath(at('local/chapters/1.json'), '保存');
  expect(questions).toEqual([]);
  const listed = [{ title: 'share', isUnreachable: true }, { title: 'local' }];
  expect(await recent.getRecentProjects()).toMatchObject(listed);

  await recent.touchRecentProject(at('local'), 'local');
  expect(await recent.getRecentProjects()).toMatchObject(listed.toReversed());
  await recent.trashProject(at('local'));
  await expect(recent.hardDeleteTrashedProject(at('local'))).resolves.toBe(true);
  await recent.trashProject(at('share'));
  expect(await recent.restoreTrashedProject(at('share'))).toMatchObject({ title: 'share' });
  expect(questions).toEqual([at('share')]);
});

test.runIf(process.platform === 'linux')('folders on one drive share the wait for its answer', async () => {
  const second = vi.fn<() => Promise<string>>(async () => 'here');
  let answer: (text: string) => void;
  const first = () => new Promise<string>((resolve) => (answer = resolve));
  expect(await askFolder('/proc/one', first, 50)).toBeUndefined();
  expect(await askFolder('/proc/two', second)).toBeUndefined();
  expect(second).not.toHaveBeenCalled();
  answer!('late');
  await expect.poll(() => askFolder('/proc/two', second)).toBe('here');
});

test.runIf(process.platform === 'linux')(
  'a disk that sleeps is waited for when the author asks for a folder on it',
  async () => {
    let wake: () => void;
    // The start page has asked already, and doesn't wait.
    expect(await askFolder('/proc/one', () => new Promise<void>((resolve) => (wake = resolve)), 50)).toBeUndefined();
    const opening = assertFolderAnswers('/proc/self');
    setTimeout(() => wake(), 100);
    expect(await opening).toBe(true);
  },
);
