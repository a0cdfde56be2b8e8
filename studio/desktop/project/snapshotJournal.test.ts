import { type Dirent, existsSync } from 'node:fs';
import fs, { link, mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { describe, expect, type MockInstance, onTestFinished, test, vi } from 'vitest';
import { FaultyDisk } from './faultyDisk.ts';
import { commitSnapshot, markOutsideChanges, recoverSnapshot } from './snapshotJournal.ts';
import { filesIn, folderWith, putFiles } from './testFolder.ts';

type Story = Record<string, string>;

const mainNaming = (paths: string[], note = '') =>
  JSON.stringify({ note, variables: { path: 'variables.json' }, chapters: paths.map((path) => ({ path })) });

/** A whole story; from one version to the next some chapters change, one comes and one goes. */
function version(n: number): Story {
  const chapters = Array.from({ length: 4 }, (_, i) => `chapters/${n + i}.json`);
  const texts = chapters.map((path, i) => [path, `{"text":"${i % 2 ? 'same' : `of ${n}`}"}`]);
  return { 'main.json': mainNaming(chapters, `v${n}`), 'variables.json': `{"n":${n}}`, ...Object.fromEntries(texts) };
}

const changesOf = (story: Story, base: Story): Story =>
  Object.fromEntries(Object.entries(story).filter(([path, text]) => base[path] !== text));

test('a read-only disk is named as such, though Node calls the folder missing', async () => {
  const root = await folderWith(version(1));
  vi.spyOn(fs, 'mkdir').mockImplementation(async (path, options) => {
    throw Object.assign(new Error(), { code: options ? 'ENOENT' : 'EROFS', path });
  });
  await expect(commitSnapshot(root, version(2))).rejects.toMatchObject({ code: 'EROFS' });
});

describe('interrupted saves', () => {
  const root = '/story';
  const killed = new Error('killed');
  const full = new Error('no space left');
  const held = new Error('held by another program');

  /** The process dies after so many changes: nothing reaches the disk from then on. */
  const killAfter = (count: number) => () => {
    if (count-- <= 0) throw killed;
  };
  const fullAfter = (count: number) => (change: string) => {
    if (change === 'write' && count-- <= 0) throw full;
  };

  /** Another program holds one file: nothing can take its place. */
  const whileHeld =
    (path: string, fault: FaultyDisk['fault']): FaultyDisk['fault'] =>
    (change, changed) => {
      if (change === 'move' && changed === join(root, path)) throw held;
      fault(change, changed);
    };

  async function diskWith(story: Story): Promise<FaultyDisk> {
    const disk = new FaultyDisk(root);
    await commitSnapshot(root, story);
    return disk;
  }

  /** Does the work while the disk has a fault; tells whether it succeeded. */
  async function during(disk: FaultyDisk, fault: FaultyDisk['fault'], work: () => Promise<unknown>): Promise<boolean> {
    disk.fault = fault;
    try {
      await work();
      return true;
    } catch (error) {
      if (![killed, full, held].includes(error as Error)) throw error;
      return false;
    } finally {
      disk.fault = () => undefined;
    }
  }

  test.each([false, true])(
    'a cut at any step leaves the old or the new story (deletes backwards: %s)',
    async (backwards) => {
      const outcomes = { old: 0, new: 0 };
      for (let step = 0, isFinished = false; !isFinished; step++) {
        const disk = await diskWith(version(1));
        disk.deletesBackwards = backwards;
        const save = () => commitSnapshot(root, changesOf(version(2), version(1)), Object.keys(version(2)));
        isFinished = await during(disk, killAfter(step), save);
        disk.cutPower();
        await recoverSnapshot(root);

        const story = disk.textsIn(root);
        const isNew = isFinished || story['main.json'] === version(2)['main.json'];
        expect(story, `cut after ${step} changes`).toEqual(version(isNew ? 2 : 1));
        outcomes[isNew ? 'new' : 'old']++;
        expect(disk.namesIn(`${root}/.HV`)).toEqual(['last-good']);
        expect(disk.textsIn(`${root}/.HV/last-good`)).toEqual({ ...story, COMPLETE: expect.any(String) });
      }
      expect(Math.min(outcomes.old, outcomes.new)).toBeGreaterThan(10);
    },
  );

  test('a hundred sessions with full disks, kills and interrupted openings lose no finished save', async () => {
    // Among these is the rarest way in: an edit is undone while the file that refused it is still held.
    for (let seed = 401; seed <= 500; seed++) {
      let state = seed;
      const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
      const disk = await diskWith(version(0));
      let base = version(0);
      /** What the disk may hold: the last finished save, or one begun since. */
      let possible = [base];
      let heldFile = '';

      for (let n = 1; n <= 6; n++) {
        disk.deletesBackwards = random(2) === 1;
        // Sometimes an undone edit.
        const next = version(random(3) ? n : random(n));
        const fault = [killAfter(Infinity), fullAfter(random(60)), killAfter(random(90))][random(3)]!;
        if (random(2) === 0) heldFile = ['', ...Object.keys(next)][random(7)]!;
        const save = () => commitSnapshot(root, changesOf(next, base), Object.keys(next));
        const isSaved = await during(disk, whileHeld(heldFile, fault), save);
        possible = isSaved ? [next] : [...possible, next];
        base = isSaved ? next : {};
        if (random(2) === 1) continue;

        disk.cutPower();
        await during(disk, killAfter(random(60)), () => recoverSnapshot(root));
        await recoverSnapshot(root);
        base = disk.textsIn(root);
        expect(possible, `seed ${seed}, version ${n}`).toContainEqual(base);
        possible = [base];
      }
    }
  });

  test('a whole work opens from a disk that takes no writes', async () => {
    const disk = await diskWith(version(1));
    disk.fault = () => {
      throw full;
    };
    expect(await recoverSnapshot(root)).toEqual({ action: 'none', checksums: expect.anything() });
    await expect(commitSnapshot(root, version(2))).rejects.toBe(full);
    expect(disk.textsIn(root)).toEqual(version(1));
  });
});

describe('what a save accepts', () => {
  test('chapters that the story has no more go, everything else in the folder stays', async () => {
    const others = { 'assets/a.png': 'picture', 'chapters/notes.txt': 'notes', 'chapters/old/1.json': '{}' };
    const root = await folderWith(others);
    await commitSnapshot(root, version(1));
    const entries = { ...version(2), 'assets/a.png': 'no story file', 'chapters\\9.json': '{}' };
    await commitSnapshot(root, entries, [...Object.keys(version(2)), './chapters/9.json']);
    expect(await filesIn(root)).toEqual({ ...version(2), ...others, 'chapters/9.json': '{}' });
    expect(await readdir(join(root, '.HV'))).toEqual(['last-good']);
  });

  test.each<[string, Story, string[] | undefined, string]>([
    ['no manifest', { 'variables.json': '{}' }, undefined, '缺少 main.json'],
    ['a climbing path', { ...version(2), '../x.json': '' }, undefined, '非法快照路径: ../x.json'],
    ['an absolute path in the list', version(2), ['main.json', '/etc/x'], '非法快照路径: /etc/x'],
    ['no text', { 'main.json': 7 as never }, undefined, '条目不是文本: main.json'],
    ['no chapter any more', { 'main.json': '{}' }, undefined, '章节数为 0'],
    [
      'a chapter that nobody has',
      { 'main.json': '{}' },
      ['main.json', 'chapters/77.json'],
      '作品文件已丢失: chapters/77.json',
    ],
  ])('refused before anything is written: %s', async (_, entries, manifest, message) => {
    const root = await folderWith(version(1));
    await expect(commitSnapshot(root, entries, manifest)).rejects.toThrow(message);
    expect(await filesIn(root)).toEqual(version(1));
    expect(await readdir(root)).not.toContain('.HV');
  });

  test('a folder that vanished is not made again from a part of the story', async () => {
    const root = join(await folderWith({}), 'unplugged');
    await expect(commitSnapshot(root, version(1))).rejects.toThrow('作品文件夹不存在');
    await expect(readdir(root)).rejects.toThrow('ENOENT');
  });

  test('nothing is read or written through links of a foreign folder', async () => {
    const secret = { READY: '', 'main.json': 'secret', 'chapters/1.json': 'mine' };
    const outside = await folderWith(secret);
    for (const link of ['.HV', '.HV/incoming', '.HV/last-good', 'chapters', 'main.json', 'chapters/1.json']) {
      const root = await folderWith({});
      await mkdir(dirname(join(root, link)), { recursive: true });
      await symlink(link.startsWith('.HV') ? outside : join(outside, link), join(root, link));
      await expect(commitSnapshot(root, version(2))).rejects.toThrow(`不能是链接: ${join(root, link)}`);
      await expect(recoverSnapshot(root)).rejects.toThrow('不能是链接');
    }
    expect(await filesIn(outside)).toEqual(secret);
  });
});

describe('opening a damaged work', () => {
  test.each(['main.json', 'variables.json', 'chapters/3.json'])('%s is gone', async (path) => {
    const root = await folderWith({});
    await commitSnapshot(root, version(1));
    await rm(join(root, path));
    expect(await recoverSnapshot(root)).toMatchObject({ action: 'restore-last-good' });
    expect(await filesIn(root)).toEqual(version(1));
  });

  test.each(['{"half', '{"chapters":[]}'])('main.json holds %s', async (text) => {
    const root = await folderWith({});
    expect(await recoverSnapshot(root)).toEqual({ action: 'none', checksums: expect.anything() });
    await commitSnapshot(root, version(1));
    await putFiles(root, { 'main.json': text });
    expect(await recoverSnapshot(root)).toMatchObject({ action: 'restore-last-good' });
    expect(await filesIn(root)).toEqual(version(1));
  });

  test('what came from outside since the last save stays in place, or is kept aside where the copy must replace it', async () => {
    const root = await folderWith({});
    await commitSnapshot(root, version(1));
    const newer = { 'chapters/2.json': '{"synced":1}', 'chapters/added.json': '{}' };
    await putFiles(root, newer);
    await rm(join(root, 'chapters/3.json'));
    expect(await recoverSnapshot(root)).toEqual({ action: 'restore-last-good', checksums: expect.anything() });
    expect(await filesIn(root)).toEqual({ ...version(1), ...newer });

    await putFiles(root, { 'main.json': '<<<<<<< ours' });
    const { originals } = await recoverSnapshot(root);
    expect(await filesIn(root)).toEqual(version(1));
    expect(await filesIn(join(root, String(originals)))).toEqual({
      ...version(1),
      ...newer,
      'main.json': '<<<<<<< ours',
    });
  });

  test("a colleague's chapter gets into the copy with the next save, whatever that changes", async () => {
    const [path, theirs] = ['chapters/1.json', '{"synced":1}'];
    const main = JSON.stringify({ ...JSON.parse(mainNaming([path])), checksums: { [path]: 'of the text before' } });
    const root = await folderWith({});
    await commitSnapshot(root, { ...version(1), 'main.json': main });
    await putFiles(root, { [path]: theirs });
    await recoverSnapshot(root);
    await commitSnapshot(root, { 'main.json': main, 'variables.json': '{}' }, Object.keys(version(1)));
    expect(await filesIn(join(root, '.HV/last-good'))).toMatchObject({ [path]: theirs, 'variables.json': '{}' });
  });

  test('a staging without its list deletes no chapter that the work names; a lost chapter comes back', async () => {
    const staged = { '.HV/incoming/READY': '1', '.HV/incoming/chapters/2.json': '{"new":1}' };
    const root = await folderWith({ ...version(1), ...staged });
    const whole = { ...version(1), 'chapters/2.json': '{"new":1}' };
    expect(await recoverSnapshot(root)).toMatchObject({ action: 'replay-install' });
    expect(await filesIn(root)).toEqual(whole);

    await putFiles(root, staged);
    await rm(join(root, 'chapters/3.json'));
    expect(await recoverSnapshot(root)).toEqual({ action: 'replay-install', checksums: expect.anything() });
    expect(await filesIn(root)).toEqual(whole);
  });
});

test('on a disk that ignores letter case a chapter stays that is saved under another spelling of its name', async () => {
  const [old, now] = ['chapters/01-Night.json', 'chapters/01-night.json'];
  const root = await folderWith({ 'main.json': mainNaming([old]), 'variables.json': '{}', [old]: '{"text":"night"}' });
  await recoverSnapshot(root);
  // Found under both names, and listed under one.
  await link(join(root, old), join(root, now));
  const list = fs.readdir.bind(fs) as (...args: unknown[]) => Promise<Dirent[]>;
  const listing = vi.spyOn(fs, 'readdir') as unknown as MockInstance<typeof list>;
  listing.mockImplementation(async (...args) => (await list(...args)).filter(({ name }) => name !== '01-night.json'));
  onTestFinished(() => listing.mockRestore());

  const story = { 'main.json': mainNaming([now]), [now]: '{"text":"night"}' };
  const paths = ['variables.json', ...Object.keys(story)];
  expect(await commitSnapshot(root, story, paths)).toEqual({ originals: null });
  expect(existsSync(join(root, old))).toBe(true);
  expect(await commitSnapshot(root, { [now]: '{"text":"storm"}' }, paths)).toEqual({ originals: null });
  for (const folder of ['', '.HV/last-good'])
    expect(await readFile(join(root, folder, now), 'utf8')).toBe('{"text":"storm"}');
});

test('a save that nobody has asked for leaves what came from elsewhere in its place', async () => {
  const root = await folderWith(version(1));
  await recoverSnapshot(root);
  const pulled = version(2);
  await putFiles(root, pulled);
  const present = await filesIn(root);
  const compiled = { 'variables.json': '{"n":"compiled"}', 'main.json': version(1)['main.json']! };
  expect(await commitSnapshot(root, compiled, Object.keys(version(1)), false)).toEqual({
    originals: null,
    isRefused: true,
  });
  expect(await filesIn(root)).toEqual(present);
});

test('what somebody else has written is kept when a save replaces or deletes it', async () => {
  const conflict = { 'chapters/1 (conflicted copy).json': '{"text":"other computer"}' };
  const root = await folderWith({ ...version(1), ...conflict });
  await recoverSnapshot(root);
  const { originals: kept } = await commitSnapshot(root, version(2));
  expect(await filesIn(join(root, String(kept)))).toEqual(conflict);
  await commitSnapshot(root, version(1), Object.keys(version(1)));
  const foreign = { 'chapters/2.json': '{"text":"synced"}', 'chapters/9.json': '{"text":"new elsewhere"}' };
  // Another studio writes its copy too, and a sync brings that along.
  await putFiles(root, foreign);
  await putFiles(join(root, '.HV/last-good'), foreign);
  expect(await markOutsideChanges(root)).toContain('chapters/2.json');
  const entries = { 'main.json': mainNaming(['chapters/1.json', 'chapters/2.json']), 'chapters/2.json': '{}' };
  const { originals } = await commitSnapshot(root, entries, [
    'variables.json',
    'chapters/1.json',
    ...Object.keys(entries),
  ]);
  expect(await filesIn(join(root, String(originals)))).toEqual(foreign);
  expect((await filesIn(root))['chapters/2.json']).toBe('{}');
  expect(await markOutsideChanges(root)).toBeNull();
  expect(await commitSnapshot(root, { ...entries, 'chapters/2.json': '{"text":""}' }, Object.keys(entries))).toEqual({
    originals: null,
  });

  // A sync that writes while the save is being staged.
  const makeFolder = fs.mkdir;
  vi.spyOn(fs, 'mkdir').mockImplementationOnce(async (...args) => {
    await writeFile(join(root, 'chapters/2.json'), '{"text":"synced later"}');
    return makeFolder(...args);
  });
  const { originals: later } = await commitSnapshot(root, entries, Object.keys(entries));
  expect(await filesIn(join(root, String(later)))).toEqual({ 'chapters/2.json': '{"text":"synced later"}' });
  expect(await commitSnapshot(root, { ...entries, 'chapters/2.json': '{"text":""}' }, Object.keys(entries))).toEqual({
    originals: null,
  });
});

test('a save that a crash cut short is finished at the next opening, and what came from elsewhere meanwhile is kept', async () => {
  const root = await folderWith({});
  await commitSnapshot(root, version(1));
  await putFiles(root, {
    '.HV/incoming/READY': '1',
    '.HV/incoming/MANIFEST': JSON.stringify({ paths: Object.keys(version(1)) }),
    '.HV/incoming/variables.json': '{"staged":1}',
    '.HV/incoming/chapters/2.json': '{"staged":1}',
  });
  const foreign = { 'chapters/2.json': '{"text":"synced"}', 'chapters/9.json': '{"text":"new elsewhere"}' };
  await putFiles(root, foreign);
  const { originals } = await recoverSnapshot(root);
  expect(await filesIn(join(root, String(originals)))).toEqual(foreign);
  expect(await filesIn(root)).toMatchObject({ 'variables.json': '{"staged":1}', 'chapters/2.json': '{"staged":1}' });
});

test('neither what a crash has left of a save nor the last good copy gets into another work', async () => {
  const story = (bundleId: string, text: string): Story => ({
    ...version(1),
    'main.json': JSON.stringify({ ...JSON.parse(version(1)['main.json']!), meta: { bundleId } }),
    'chapters/2.json': text,
  });
  const root = await folderWith({});
  await commitSnapshot(root, story('lighthouse', 'old'));
  vi.spyOn(fs, 'rename').mockRejectedValueOnce(new Error('killed'));
  const next = story('lighthouse', 'new');
  await expect(commitSnapshot(root, next)).rejects.toThrow('killed');

  // Version control brings another branch, and leaves the hidden folder as it is.
  const { 'variables.json': _, ...other } = story('training', 'theirs');
  await rm(join(root, 'variables.json'));
  await putFiles(root, other);
  await recoverSnapshot(root);
  expect(await filesIn(root)).toEqual(other);
  expect(Object.values(await filesIn(join(root, '.HV/originals')))).toEqual(expect.arrayContaining(['old', 'new']));
});
