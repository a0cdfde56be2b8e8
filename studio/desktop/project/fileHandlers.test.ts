import disk from 'node:fs';
import { readdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import fs from 'node:fs/promises';
import { versionOf } from './authorFiles.ts';
import type { ImportProgress, KeptFile } from '../bridge/records.ts';
import { FakeWindow, fakeRuntime } from '../runtime/fakeRuntime.ts';
import { ServedFiles } from '../servedFiles.ts';
import { registerProjectFsHandlers } from './fileHandlers.ts';
import { createProjectServices } from './services.ts';
import { filesIn, type Files, folderWith, putFiles } from './testFolder.ts';

const META = '.HV/project.json';

/** A disk with a user's folders ("user/documents" …) and whatever else the test needs, and a window to ask from. */
async function studioOn(files: Files = {}) {
  const disk = await folderWith(files);
  const runtime = fakeRuntime({ userDataFolder: join(disk, 'user') });
  const project = createProjectServices(runtime);
  registerProjectFsHandlers({ runtime, project, served: new ServedFiles(project.open) });
  const from = new FakeWindow();
  const at = (path: string) => join(disk, path);
  const ask = (verb: string, ...args: unknown[]) => runtime.call(from, `project:${verb}`, ...args);
  return { disk, at, ask, from, runtime, project };
}

test('a call that names its project follows no link out of it, nor into its system folder', async () => {
  const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'work/docs/own.md': 'own', 'elsewhere/secret': 'x' });
  await symlink(at('elsewhere/secret'), at('work/docs/out.md'));
  await symlink(at(`work/${META}`), at('work/docs/hidden.md'));
  await symlink(at('work/docs/own.md'), at('work/docs/same.md'));
  for (const verb of ['read-text-file', 'read-text-file-if-exists', 'read-binary-file-if-exists']) {
    for (const name of ['out.md', 'hidden.md']) {
      await expect(ask(verb, at(`work/docs/${name}`), at('work'))).rejects.toThrow('越出允许的作品目录');
    }
  }
  await symlink(at('work/.HV'), at('work/docs/system'));
  await expect(ask('write-text-file', at('work/docs/system/new/a.md'), '', at('work'))).rejects.toThrow('越出');
  await expect(ask('delete-path', at('work/docs/system/project.json'), at('work'))).rejects.toThrow('越出');
  const moved = ask('move-paths', [at('work/docs/system/project.json')], at('work/docs'), at('work'));
  await expect(moved).rejects.toThrow('越出');
  expect(await ask('read-dir-tree-if-exists', at('work/docs'), at('work'))).toMatchObject({
    children: [{ name: 'own.md' }, { name: 'same.md' }],
  });
});

test('through the system folder no link leads anywhere; the folders of the author may be links', async () => {
  const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'work/assets/a.txt': 'own', 'films/rain.txt': 'film' });
  await symlink(at('work/assets'), at('work/.HV/agent-sessions'));
  await symlink(at('films'), at('work/assets/films'));
  const [hidden, linked] = [at('work/.HV/agent-sessions/a.txt'), at('work/assets/films/rain.txt')];
  await expect(ask('write-text-file', hidden, 'a conversation')).rejects.toThrow('不能有链接');
  await expect(ask('read-text-file-if-exists', hidden)).rejects.toThrow('不能有链接');
  await expect(ask('delete-path', hidden)).rejects.toThrow('不能有链接');
  expect(await filesIn(at('work'))).toEqual({ 'assets/a.txt': 'own' });
  await expect(ask('recover-snapshot', at('work'))).rejects.toThrow('不能有链接');
  expect(String(await ask('read-text-file', linked))).toBe('film');
  await ask('delete-path', at('work/.HV/agent-sessions'));
  await ask('write-text-file', hidden, 'a conversation');

  await symlink('/dev/ptmx', at('work/.HV/local.json'));
  await expect(ask('read-local-state', at('work'))).rejects.toThrow('不能有链接');
  await symlink('/dev/ptmx', at('work/assets/notes.md'));
  await expect(ask('read-text-file', at('work/assets/notes.md'))).rejects.toThrow('不是普通文件');
});

test('a version that the writer has never seen is kept and told of, and what is deleted can be had back', async () => {
  const { at, ask, from, runtime } = await studioOn({ [`work/${META}`]: '{}', 'work/b/c': '1' });
  const theirs = Buffer.from([0xc4, 0xe3]);
  await writeFile(at('work/a.md'), theirs);
  const kept = () =>
    from.sent.flatMap(([channel, file]) => (channel === 'project:file-kept' ? [file as KeptFile] : []));
  await ask('write-text-file', at('work/a.md'), 'mine', undefined, versionOf('old'));
  await ask('write-text-file', at('work/a.md'), 'mine too', undefined, versionOf('mine'));
  await ask('write-text-file', at('work/.HV/queue.json'), '1');
  await ask('write-text-file', at('work/.HV/queue.json'), '2');
  expect(kept()).toEqual([{ projectRoot: at('work'), place: expect.stringMatching(/^\.HV\/originals\/.+\/a\.md$/) }]);
  expect(await readFile(at(`work/${kept()[0]!.place}`))).toEqual(theirs);

  expect(await ask('write-text-if-unchanged', at('work/a.md'), 'a tool', versionOf('mine'))).toBe(false);
  expect(await ask('write-text-if-unchanged', at('work/a.md'), 'a tool', versionOf('mine too'))).toBe(true);
  expect(await ask('write-text-if-unchanged', at('work/new.md'), 'new', null)).toBe(true);

  await ask('delete-path', at('work/new.md'));
  expect(runtime.asked).toEqual([`trash ${at('work/new.md')}`]);
  runtime.system.moveToTrash = () => Promise.reject(new Error('no trash'));
  await ask('delete-path', at('work/b'));
  expect(await filesIn(at('work'))).toEqual({ 'a.md': 'a tool', 'new.md': 'new' });
  expect(await readFile(at(`work/${kept()[1]!.place}/c`), 'utf8')).toBe('1');

  const { renameSync } = disk;
  vi.spyOn(disk, 'renameSync').mockImplementation((from, to) => {
    if (from === at('work/a.md')) throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' });
    renameSync(from, to);
  });
  syncBuiltinESMExports();
  await expect(ask('delete-path', at('work/a.md'))).rejects.toThrow('EBUSY');
  expect(kept()).toHaveLength(2);
});

describe('where a page may write', () => {
  test('projects, drafts and the personal folders, and nothing else', async () => {
    const deep = Array.from({ length: 10 }, (_, i) => i).join('/');
    const { at, ask, runtime } = await studioOn({ [`work/${META}`]: '{}', 'elsewhere/a': '' });
    runtime.choices.push(at('exports'), at('drafts'));
    await ask('pick-export-directory');
    expect(await ask('set-drafts-directory', await ask('pick-drafts-directory'))).toBe(at('drafts'));

    const allowed = ['user/documents/a.txt', 'exports/b', 'drafts/b', 'work/a', `work/${deep}/a`];
    for (const path of allowed) await ask('write-text-file', at(path), 'x');

    await expect(ask('set-drafts-directory', at('elsewhere'))).rejects.toThrow('只能由用户选择');
    await ask('touch-recent', at('elsewhere'), 'no project');
    await ask('watch-dir', at('elsewhere'));
    const refused = [
      'elsewhere/a',
      'drafts-old/a',
      'work/../elsewhere/a',
      `work/${deep}/b/a`,
      'user/app-settings.json',
    ];
    for (const path of refused) {
      await expect(ask('write-text-file', at(path), 'x')).rejects.toThrow('写文件 越出允许的作品目录');
    }
    await ask('touch-recent', at('work'), 'work');
    await ask('write-text-file', at(`work/${deep}/b/a`), 'x');
    for (const path of ['  ', null]) await expect(ask('write-text-file', path, 'x')).rejects.toThrow('写文件 路径无效');
    await ask('unwatch-dir');
  });

  test('a link in a project leads no write out of it', async () => {
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'user/documents/mine.txt': 'mine' });
    await symlink(at('user/documents'), at('work/assets'));
    await expect(ask('write-text-file', at('work/assets/mine.txt'), 'x')).rejects.toThrow('越出允许的作品目录');
    await expect(ask('delete-path', at('work/assets/mine.txt'))).rejects.toThrow('越出允许的作品目录');
    await ask('delete-path', at('work/assets'));
    expect(await readFile(at('user/documents/mine.txt'), 'utf8')).toBe('mine');
  });

  test('a project that was moved away while it is open is not made anew by what is still written', async () => {
    const { at, ask } = await studioOn({ [`user/documents/work/${META}`]: '{}' });
    const work = at('user/documents/work');
    await ask('watch-dir', work);
    await fs.rename(work, at('user/documents/moved'));
    const writes = [
      ['write-meta', work, { title: 'x' }],
      ['patch-local-state', work, {}],
      ['write-text-file', `${work}/assets/a.txt`, 'x'],
      ['commit-snapshot', work, { 'main.json': '{}' }],
    ] as const;
    for (const [verb, ...args] of writes)
      await expect(ask(verb, ...args)).rejects.toThrow('作品文件夹不存在或无法访问');
    expect(await readdir(at('user/documents'))).toEqual(['moved']);

    await fs.rename(at('user/documents/moved'), work);
    await ask('write-text-file', `${work}/a.txt`, 'x');
    await ask('unwatch-dir');
  });

  test('nothing is written into another work that has taken the place of the open one', async () => {
    const work = (bundleId: string) => ({ [META]: '{}', 'main.json': JSON.stringify({ meta: { bundleId } }) });
    const { at, ask } = await studioOn({});
    await putFiles(at('EP1'), work('lighthouse'));
    await putFiles(at('colleague'), work('training'));
    await ask('recover-snapshot', at('EP1'));
    await ask('watch-dir', at('EP1'));
    await fs.rename(at('EP1'), at('EP1-old'));
    await fs.rename(at('colleague'), at('EP1'));
    const writes = [
      ['write-meta', at('EP1'), { title: 'x' }],
      ['change-recycle-bin', at('EP1'), [{ added: { id: 'x' } }]],
      ['delete-path', at(`EP1/${META}`)],
      ['commit-snapshot', at('EP1'), work('lighthouse')],
    ] as const;
    for (const [verb, ...args] of writes) await expect(ask(verb, ...args)).rejects.toThrow('现在是另一部作品');
    // Nor does the author read of a newer version of the open work.
    await expect(ask('mark-outside-changes', at('EP1'))).rejects.toThrow('现在是另一部作品');
    await ask('unwatch-dir');
    await expect(ask('write-text-file', at('EP1/.HV/late.json'), '[]')).rejects.toThrow('现在是另一部作品');
    await ask('watch-dir', at('EP1'));
    expect(await readFile(at('EP1/main.json'), 'utf8')).toBe(work('training')['main.json']);
    expect(await readdir(at('EP1/.HV'))).toEqual(['project.json']);

    await fs.rename(at('EP1'), at('colleague'));
    await fs.rename(at('EP1-old'), at('EP1'));
    const renamed = work('lighthouse-2');
    for (const story of [renamed, { ...renamed, 'variables.json': '{}' }])
      await ask('commit-snapshot', at('EP1'), story);
    // The work that this one was copied from still has the former id.
    await putFiles(at('original'), work('lighthouse'));
    await fs.rename(at('EP1'), at('EP1-old'));
    await fs.rename(at('original'), at('EP1'));
    await expect(ask('commit-snapshot', at('EP1'), renamed)).rejects.toThrow('现在是另一部作品');
    await fs.rename(at('EP1'), at('original'));
    await fs.rename(at('EP1-old'), at('EP1'));

    await fs.rename(at('EP1'), at('EP1-old'));
    await fs.rename(at('colleague'), at('EP1'));
    await ask('recover-snapshot', at('EP1'));
    await ask('commit-snapshot', at('EP1'), { ...work('training'), 'variables.json': '{}' });
    await ask('unwatch-dir');

    // The first work comes back to a place that a new one has had meanwhile.
    const drafts = await ask('get-drafts-directory');
    const place = String(await ask('create-folder', drafts, 'Untitled', {}));
    await ask('commit-snapshot', place, work('lighthouse'));
    await ask('unwatch-dir');
    await fs.rename(place, at('lighthouse'));
    expect(await ask('create-folder', drafts, 'Untitled', {})).toBe(place);
    await ask('commit-snapshot', place, work('new'));
    await fs.rename(place, at('new'));
    await fs.rename(at('lighthouse'), place);
    await expect(ask('commit-snapshot', place, work('new'))).rejects.toThrow('现在是另一部作品');
  });

  test('a deleted work does not come back for the sake of a late note', async () => {
    const { at, ask } = await studioOn({ [`user/documents/film/${META}`]: '{}' });
    const work = at('user/documents/film');
    await fs.rm(work, { recursive: true });
    const note = ask('change-recycle-bin', work, [{ added: { id: 'x' } }]);
    await expect(note).rejects.toThrow('作品文件夹不存在');
    await expect(ask('write-text-file', `${work}/.HV/agent-sessions/x.json`, '')).rejects.toThrow('作品文件夹不存在');
    expect(await readdir(at('user/documents'))).toEqual([]);
  });

  test('an open work whose system folder was deleted is saved and stays a project; an empty mount point gets nothing', async () => {
    const story = { 'main.json': '{}' };
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'work/main.json': '' });
    await ask('recover-snapshot', at('work'));
    await ask('watch-dir', at('work'));
    await fs.rm(at('work/.HV'), { recursive: true });
    await ask('commit-snapshot', at('work'), story);
    expect([await readFile(at('work/main.json'), 'utf8'), await ask('read-meta', at('work'))]).toEqual([
      '{}',
      { schemaVersion: 1 },
    ]);

    for (const name of await readdir(at('work'))) await fs.rm(at(`work/${name}`), { recursive: true });
    await expect(ask('commit-snapshot', at('work'), story)).rejects.toThrow('越出允许的作品目录');
    expect(await readdir(at('work'))).toEqual([]);
    await ask('unwatch-dir');
  });

  test('a work that is open in another window shows there; once that is closed it can be opened or deleted', async () => {
    const { at, ask, runtime } = await studioOn({ [`work/${META}`]: '{}', [`other/${META}`]: '{}' });
    await symlink(at('work'), at('link'));
    const first = new FakeWindow();
    await runtime.call(first, 'project:watch-dir', at('work'));
    for (const [verb, path] of [
      ['recover-snapshot', 'work'],
      ['recover-snapshot', 'link'],
      ['trash', 'work'],
      ['hard-delete-trashed', 'work'],
    ] as const) {
      await expect(ask(verb, at(path))).rejects.toThrow('该作品已在另一个窗口中打开');
    }
    expect(first.did).toEqual(['show', 'show', 'show', 'show']);
    await runtime.call(first, 'project:recover-snapshot', at('work'));
    const both = [first, new FakeWindow()].map((each) => runtime.call(each, 'project:recover-snapshot', at('other')));
    expect((await Promise.allSettled(both)).map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
    await first.destroy();
    await ask('recover-snapshot', at('work'));
    await ask('trash', at('work'));
  });

  test('the personal folders and the drafts folder cannot be taken away', async () => {
    const { at, ask } = await studioOn({ 'user/documents/a': '' });
    const drafts = await ask('get-drafts-directory');
    for (const folder of [at('user/documents'), drafts]) {
      await expect(ask('delete-path', folder)).rejects.toThrow('删除 不能用于');
      await expect(ask('rename-path', folder, 'x')).rejects.toThrow('重命名 不能用于');
      await expect(ask('move-paths', [folder], at('user/downloads'))).rejects.toThrow('移动源 不能用于');
      await expect(ask('trash', folder)).rejects.toThrow('不能用于');
    }
    await expect(ask('create-folder', at('user/downloads'), 'x', {})).rejects.toThrow('只能在草稿目录下新建作品');
  });

  test('a drafts folder whose drive is out is not made anew, and stops neither other works nor the choice of another', async () => {
    const { disk, at, ask, runtime } = await studioOn({ [`work/${META}`]: '{}', 'user/x': '' });
    await fs.writeFile(at('user/app-settings.json'), JSON.stringify({ draftsDirectory: at('drive/drafts') }));
    await ask('commit-snapshot', at('work'), { 'main.json': '{}' });
    await expect(ask('create-folder', at('drive/drafts'), 'x', {})).rejects.toThrow('请检查或更改该位置');
    expect((await readdir(disk)).toSorted()).toEqual(['user', 'work']);
    runtime.choices.push(at('drafts'));
    expect(await ask('set-drafts-directory', await ask('pick-drafts-directory'))).toBe(at('drafts'));
  });

  test('the file manager opens folders; files are only pointed at, addresses refused', async () => {
    const { at, ask, runtime } = await studioOn({ 'work/run.sh': '' });
    const open = (path: string) => ask('open-path-in-file-manager', path);
    expect([await open(at('work')), await open(at('work/run.sh'))]).toEqual(['', '']);
    expect(await open('https://a.example/')).toContain('ENOENT');
    expect(runtime.asked).toEqual([`open-file ${at('work')}`, `show ${at('work/run.sh')}`]);
  });

  test('a failed save is logged once, the refusal to empty a work not at all', async () => {
    const { at, ask, project } = await studioOn({ [`work/${META}`]: '{}', 'work/main.json': '{"chapters":[{}]}' });
    const log = vi.spyOn(project.diskOps, 'logDiskOp');
    await expect(ask('commit-snapshot', at('work'), {})).rejects.toThrow('缺少 main.json');
    await expect(ask('commit-snapshot', at('work'), { 'main.json': '{}' })).rejects.toThrow('章节数为 0');
    await expect(ask('commit-snapshot', at('other'), {})).rejects.toThrow('保存快照 越出');
    expect(log.mock.calls.map(([{ projectRoot }]) => projectRoot)).toEqual([at('work'), at('other')]);
  });
});

describe('files of a project', () => {
  test('imports number names with a hyphen, copies in brackets; one bad source stops nothing', async () => {
    const { at, ask, from } = await studioOn({
      [`work/${META}`]: '{}',
      'work/in/a.png': '1',
      'work/in/a-2.png': '2',
      'out/a.png': 'new',
      'out/.env': 'e',
      'out/in/b.png': 'b',
      // A save that is under way there.
      'out/in/b.png.tmp-30460-1798304612323-14': 'half',
    });
    const sources = ['a.png', 'gone.png', '.env', 'in'].map((name) => at(`out/${name}`));
    expect(await ask('import-paths', sources, at('work/in'))).toMatchObject({
      paths: [at('work/in/a-3.png'), at('work/in/.env'), at('work/in/in')],
      failures: [{ path: at('out/gone.png') }],
      cancelled: false,
    });
    const events = from.sent.map(([channel, progress]) => [channel, (progress as { phase?: string })?.phase]);
    expect(events.slice(-2)).toEqual([
      ['project:import-progress', 'done'],
      ['project:dir-changed', undefined],
    ]);
    await ask('copy-paths', [at('out/a.png'), at('out/a.png')], at('work/in'));
    expect(Object.keys(await filesIn(at('work/in')))).toEqual([
      'a (2).png',
      'a (3).png',
      'a-2.png',
      'a-3.png',
      'a.png',
      'in/b.png',
    ]);
  });

  test('what bears a name of the story files or of the build output, or one that its paths can’t hold, comes in under another', async () => {
    const names = ['official-extensions.json', 'vts-remote.json', 'Build', '...and then.mp4', ' rain.mp4'];
    const { at, ask } = await studioOn({
      [`work/${META}`]: '{}',
      ...Object.fromEntries(names.map((name) => [name, ''])),
    });
    const expected = ['official-extensions-2.json', 'vts-remote-2.json', 'Build-2', 'and then.mp4', 'rain.mp4'];
    expect(await ask('import-paths', names.map(at), at('work'))).toMatchObject({
      paths: expected.map((name) => at(`work/${name}`)),
    });
    // Only at the root do such names mean anything.
    await ask('import-paths', [at('Build')], at('work/films'));
    expect(await ask('move-paths', [at('work/films/Build')], at('work/old'))).toEqual([at('work/old/Build')]);
  });

  test('an import from a share that hangs ends as soon as it is cancelled, and says what came in before', async () => {
    const { at, ask, from } = await studioOn({ [`work/${META}`]: '{}', a: '', b: '' });
    const { cp } = fs;
    let answer = () => {};
    const copying = vi.spyOn(fs, 'cp').mockImplementation(async (source, ...rest) => {
      if (source === at('b')) {
        await new Promise<void>((resolve) => {
          answer = resolve;
          void ask('cancel-import');
        });
      }
      return cp(source, ...rest);
    });
    syncBuiltinESMExports();
    onTestFinished(() => {
      copying.mockRestore();
      syncBuiltinESMExports();
    });
    expect(await ask('import-paths', [at('a'), at('b')], at('work'))).toEqual({
      paths: [at('work/a')],
      failures: [],
      cancelled: true,
    });
    expect(from.sent.at(-2)).toMatchObject(['project:import-progress', { phase: 'cancelled' }]);
    expect(await readdir(at('work'))).toHaveLength(2);
    answer();
    await expect.poll(() => copying.mock.settledResults.length).toBe(2);
    await sleep(50);
    expect(await readdir(at('work'))).toEqual(['.HV', 'a']);
  });

  test('imports of one name at once keep both files, and a window cancels only its own', async () => {
    const { at, ask, from, runtime } = await studioOn({
      [`work/${META}`]: '{}',
      'x/a': 'x',
      'y/a': 'y',
      'b/1': '1',
      'b/2': '2',
    });
    const other = new FakeWindow();
    from.on('sent', () => void runtime.call(other, 'project:cancel-import'));
    await Promise.all([
      ask('import-paths', [at('x/a'), at('b')], at('work/in')),
      ask('import-paths', [at('y/a')], at('work/in')),
    ]);
    expect(Object.values(await filesIn(at('work/in'))).toSorted()).toEqual(['1', '2', 'x', 'y']);
    // The page is told of both as one: the end of the first would hide the other.
    const told = from.sent.flatMap(([, progress]) => (progress ? [progress as ImportProgress] : []));
    expect(told.filter(({ phase }) => phase !== 'copying')).toMatchObject([
      { phase: 'done', importedCount: 4, total: 4 },
    ]);
    expect(told.at(-1)?.phase).toBe('done');
  });

  test('a folder comes with the films that its links lead to; a link to nowhere is named, and keeps its name', async () => {
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'card/take7.mp4': 'film', 'night/notes.txt': '' });
    await symlink('../card/take7.mp4', at('night/latest.mp4'));
    await symlink('../night', at('night/again'));
    expect(await ask('import-paths', [at('night')], at('work/in'))).toMatchObject({ failures: [] });
    await fs.rename(at('card'), at('card taken out'));
    expect(await filesIn(at('work/in'))).toEqual({ 'night/latest.mp4': 'film', 'night/notes.txt': '' });

    expect(await ask('import-paths', [at('night')], at('work/again'))).toMatchObject({
      failures: [{ path: at('night/latest.mp4'), error: '链接所指的文件不存在' }],
    });
    expect(await filesIn(at('work/again'))).toEqual({ 'night/notes.txt': '' });
    await symlink(at('card/take7.mp4'), at('work/a.mp4'));
    await expect(ask('rename-path', at('work/in'), 'a.mp4')).rejects.toThrow('已存在');
  });

  test('moving keeps what is there, and refuses a folder into itself before anything is lost', async () => {
    const files = { 'a/1.txt': '1', 'a/sub/2.txt': '2', 'b/1.txt': 'other' };
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}' });
    const work = at('work');
    for (const [path, text] of Object.entries(files)) await ask('write-text-file', join(work, path), text);
    await expect(ask('move-paths', [join(work, 'a')], join(work, 'a/sub'))).rejects.toThrow('移动到它自身内部');
    await expect(ask('copy-paths', [join(work, 'a')], join(work, 'a'))).rejects.toThrow('复制到它自身内部');
    expect(await filesIn(work)).toEqual(files);

    const index = {
      'v3:1': { relPath: 'a/1.txt' },
      'v3:2': { relPath: 'a/sub/2.txt' },
      'v3:3': { relPath: 'ab/1.txt' },
    };
    await ask('write-text-file', join(work, '.HV/cloud-download-index.json'), JSON.stringify(index));
    expect(await ask('move-paths', [join(work, 'a/1.txt')], join(work, 'b'))).toEqual([join(work, 'b/1-2.txt')]);
    expect(await ask('rename-path', join(work, 'a'), ' c:? ')).toBe(join(work, 'c'));
    await expect(ask('rename-path', join(work, 'c'), 'b')).rejects.toThrow('「b」已存在');
    await expect(ask('rename-path', join(work, 'c'), '??')).rejects.toThrow('名称不能为空');
    expect(await filesIn(work)).toEqual({ 'b/1-2.txt': '1', 'b/1.txt': 'other', 'c/sub/2.txt': '2' });
    const remapped = JSON.parse(await readFile(join(work, '.HV/cloud-download-index.json'), 'utf8'));
    expect(Object.values(remapped)).toEqual([
      { relPath: 'b/1-2.txt' },
      { relPath: 'c/sub/2.txt' },
      { relPath: 'ab/1.txt' },
    ]);
  });

  test('a folder that the system holds on to is copied and counts as moved, and what is saved there meanwhile stays', async () => {
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'work/b/x': '' });
    await putFiles(at('work/a'), { 'film.mp4': 'film', 'painting.png': 'old' });
    await fs.mkdir(at('work/a/empty/one'), { recursive: true });
    const held = Object.assign(new Error('busy'), { code: 'EBUSY' });
    const { renameSync } = disk;
    vi.spyOn(disk, 'renameSync').mockImplementation((from, to) => {
      if (from === at('work/a')) throw held;
      renameSync(from, to);
    });
    const { cp } = fs;
    vi.spyOn(fs, 'cp').mockImplementationOnce(async (...args) => {
      await cp(...args);
      await putFiles(at('work'), { 'a/painting.png': 'new' });
    });
    syncBuiltinESMExports();
    expect(await ask('move-paths', [at('work/a')], at('work/b'))).toEqual([at('work/b/a')]);
    const copies = { 'b/a/film.mp4': 'film', 'b/a/painting.png': 'old', 'b/x': '' };
    expect(await filesIn(at('work'))).toEqual({ 'a/painting.png': 'new', ...copies });
    expect(await readdir(at('work/a'))).toEqual(['painting.png']);
  });

  test('the tree leaves hidden entries out, orders folders first and ends at links back up', async () => {
    const { at, ask } = await studioOn({
      'work/.git/a': '',
      'work/乙10.txt': '',
      'work/乙2.txt': '22',
      'work/甲.txt': '',
      'work/z/.x': '',
      'work/z/b.tmp-30460-1798304612323-14': 'half',
      'work/z/b': '',
    });
    await symlink(at('work'), at('work/z/up'));
    await symlink(at(''), at('work/z/far-up'));
    const tree = await ask('read-dir-tree', at('work'));
    expect(tree).toMatchObject({
      relativePath: '',
      children: [
        { name: 'z', isDir: true, children: [{ relativePath: 'z/b', isDir: false }] },
        { name: '甲.txt' },
        { name: '乙2.txt', size: 2 },
        { name: '乙10.txt' },
      ],
    });
    expect(await ask('read-dir-tree', at('gone'))).toMatchObject({ name: 'gone', children: [] });
    expect(await ask('read-dir-tree-if-exists', at('gone'))).toBeNull();
  });

  test('what a virus scanner holds for a moment is renamed and replaced all the same', async () => {
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'work/a.mp4': 'film', 'work/b.md': 'old' });
    const { rename, writeFile } = fs;
    for (const [verb, ...args] of [
      ['rename-path', at('work/a.mp4'), 'c.mp4'],
      ['write-text-file', at('work/b.md'), 'new'],
    ] as const) {
      const letsGoAt = Date.now() + 40;
      vi.spyOn(fs, 'rename').mockImplementation(async (from, to) => {
        if (Date.now() < letsGoAt) throw Object.assign(new Error('busy'), { code: 'EBUSY' });
        return rename(from, to);
      });
      // A file that is written in place is lost when the power fails.
      vi.spyOn(fs, 'writeFile').mockImplementation((...write) =>
        write[0] === at('work/b.md') ? Promise.reject(new Error('in place')) : writeFile(...write),
      );
      await ask(verb, ...args);
      vi.restoreAllMocks();
    }
    expect(await filesIn(at('work'))).toEqual({ 'b.md': 'new', 'c.mp4': 'film' });
  });

  test('no text takes the place of a folder, which Windows refuses as it refuses that of a file in use', async () => {
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', 'work/extensions-dev/rain/index.ts': 'mine' });
    const { rename } = fs;
    vi.spyOn(fs, 'rename').mockImplementation(async (from, to) => {
      if (to === at('work/extensions-dev/rain')) throw Object.assign(new Error('a folder'), { code: 'EPERM' });
      await rename(from, to);
    });
    await expect(ask('write-text-file', at('work/extensions-dev/rain'), 'text')).rejects.toThrow('EISDIR');
    expect(await readFile(at('work/extensions-dev/rain/index.ts'), 'utf8')).toBe('mine');
  });

  test('a file with the longest name is saved, and stays on a full disk', async () => {
    const name = `${'长'.repeat(83)}.txt`;
    const { at, ask } = await studioOn({ [`work/${META}`]: '{}', [`work/${name}`]: 'old' });
    await ask('write-text-file', at(`work/${name}`), 'new', undefined, 'old');
    vi.spyOn(fs, 'open').mockRejectedValue(new Error('no space left'));
    await expect(ask('write-text-file', at(`work/${name}`), 'newer', undefined, 'new')).rejects.toThrow(
      'no space left',
    );
    expect(await filesIn(at('work'))).toEqual({ [name]: 'new' });
  });
});

describe('a project on its own', () => {
  test('new works get free names; old system files move to their new place', async () => {
    const { ask, at } = await studioOn({ 'old/.halvenor.json': '{"title":"old"}', 'old/.vtai': '{"zoom":1}' });
    const drafts = (await ask('get-drafts-directory')) as string;
    for (const name of ['未命名作品', '未命名作品-2']) {
      expect(await ask('create-folder', drafts, '???', { title: '' })).toBe(join(drafts, name));
    }
    // Windows can't open the folders that these would be.
    for (const [title, name] of [
      ['未完待续... ', '未完待续'],
      ['Con', 'Con_'],
      ['nul.b', 'nul_.b'],
    ] as const) {
      expect(await ask('create-folder', drafts, title, {})).toBe(join(drafts, name));
    }
    expect(await ask('create-folder', drafts, '长'.repeat(100), {})).toBe(join(drafts, '长'.repeat(80)));
    // A window that shows a work whose folder was renamed would save it into the new one.
    await ask('watch-dir', join(drafts, 'Con_'));
    await fs.rename(join(drafts, 'Con_'), join(drafts, 'film'));
    expect(await ask('create-folder', drafts, 'Con', {})).toBe(join(drafts, 'Con_-2'));
    await ask('unwatch-dir');
    expect(await ask('read-meta', join(drafts, '未命名作品'))).toEqual({ title: '', schemaVersion: 1 });
    expect(await ask('read-meta', at('old'))).toEqual({ title: 'old' });
    expect(await readdir(at('old'))).toEqual(['.HV']);
  });

  test('a damaged record still marks a project, and a story that came without one gets it', async () => {
    const story = { 'copied/main.json': '{"meta":{"bundleId":"b","title":"雨夜"},"chapters":[]}' };
    const { ask, at } = await studioOn({ [`cut/${META}`]: '', 'none/main.json': '{}', ...story });
    expect([await ask('read-meta', at('cut')), await ask('read-meta', at('none'))]).toEqual([{}, null]);
    await expect(ask('recover-snapshot', at('copied'))).rejects.toThrow('越出允许的作品目录');
    expect(await ask('read-meta', at('copied'))).toMatchObject({ bundleId: 'b', title: '雨夜' });
    await ask('recover-snapshot', at('copied'));
  });

  test('features that patch the local state at once lose nothing', async () => {
    const { ask, at } = await studioOn({ [`work/${META}`]: '{}' });
    const keys = Array.from({ length: 20 }, (_, i) => `key${i}`);
    await Promise.all(keys.map((key) => ask('patch-local-state', at('work'), { [key]: { a: 1 } })));
    await ask('patch-local-state', at('work'), { key1: { b: 2 } });
    const state = (await ask('read-local-state', at('work'))) as object;
    expect(Object.keys(state)).toHaveLength(20);
    expect(state).toMatchObject({ key0: { a: 1 }, key1: { b: 2 } });

    vi.spyOn(fs, 'readFile').mockImplementation(() =>
      Promise.reject(Object.assign(new Error('busy'), { code: 'EBUSY' })),
    );
    await expect(ask('patch-local-state', at('work'), { late: {} })).rejects.toThrow('busy');
    vi.mocked(fs.readFile).mockRestore();
    expect(await ask('read-local-state', at('work'))).toEqual(state);
  });
});
