import { randomBytes } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import type { NewWork } from '../bridge/records.ts';
import { fakeRuntime } from '../runtime/fakeRuntime.ts';
import { importBundle, readBundle } from './bundleImport.ts';
import { createProjectServices } from './services.ts';
import { filesIn, folderWith } from './testFolder.ts';

const STORY = { 'main.json': '{"chapters":[{"path":"chapters/01-a.json"}]}', 'chapters/01-a.json': '{}' };
const WORK: NewWork = { title: '雨夜', meta: { title: '雨夜' }, story: STORY };

/** Longer than the pieces in which it is read, and stored as it is. */
const FILM = randomBytes(1_500_000);

async function bundleOf(names: string[]) {
  const folder = await folderWith({ 'drafts/雨夜/other': '' });
  const archive = join(folder, 'rain.ploq');
  const texts = names.map((name) => [name, strToU8(name.repeat(9))] as const);
  const bytes = zipSync({ ...Object.fromEntries(texts), 'assets/film.mov': [FILM, { level: 0 }] });
  await writeFile(archive, bytes);
  const drafts = join(folder, 'drafts');
  const { meta } = createProjectServices(fakeRuntime({ userDataFolder: folder }));
  const create = (work = WORK) => importBundle(archive, work, drafts, meta);
  return { archive, bytes, drafts, create };
}

test("a bundle's media come into a new folder, and never land on story or system files or outside it", async () => {
  const story = ['./main.json', 'chapters\\01-a.json'];
  const hostile = ['Main.JSON', 'main.json.', 'main.json::$DATA', '/.HV/project.json', './.hv/local.json', '.HV /x'];
  const settings = [
    '.git/config',
    '.vscode/tasks.json',
    '.envrc',
    ' .git/config',
    ' main.json',
    'extensions-dev/a/.git/config',
    'build/dist/resources/game-host.json',
    './Build /dist/start-web.bat',
    'build',
  ];
  const outside = ['../a.png', 'a..b.png', '\\a.png'];
  const media = ['assets/rain.mp4', '/assets//cover.png', 'chapters/cover.png', 'empty/'];
  const { archive, drafts, create } = await bundleOf([...story, ...hostile, ...settings, ...outside, ...media]);
  const { texts, lost, renamed } = await readBundle(archive);
  expect([Object.keys(texts), lost, renamed]).toEqual([
    ['main.json', 'chapters/01-a.json'],
    ['../a.png', 'a..b.png', '/a.png'],
    [],
  ]);

  const imported = await create();
  expect(imported).toEqual({ projectRoot: join(drafts, '雨夜-2'), lost });
  expect(FILM.equals(await readFile(join(imported.projectRoot, 'assets/film.mov')))).toBe(true);
  const expected = [
    ...Object.keys(STORY),
    'assets/film.mov',
    'assets/rain.mp4',
    'assets/cover.png',
    'chapters/cover.png',
  ];
  expect(Object.keys(await filesIn(imported.projectRoot)).toSorted()).toEqual(expected.toSorted());
  expect(await readdir(imported.projectRoot)).not.toContain('.git');
  expect(await readdir(join(imported.projectRoot, '.HV'))).toEqual(['last-good', 'project.json']);
});

test('media whose names some system refuses come in under others, and one that finds no place costs itself alone', async () => {
  const prompt = `assets/${'雨'.repeat(90)}`;
  const names = [
    'film/你是谁?.mp4',
    'film/你是谁*.mp4',
    'film/A.mp4',
    'film/a.mp4',
    `${prompt}.png`,
    '?.git/config',
    'é.mp4'.normalize('NFD'),
  ];
  const { archive, create } = await bundleOf([
    ...names,
    'assets/x',
    'assets/x/y.png',
    'sounds/rain/one.ogg',
    'sounds/rain',
  ]);
  const { renamed } = await readBundle(archive);
  const short = `assets/${'雨'.repeat(65)}.png`;
  const places = [
    'film/你是谁-.mp4',
    'film/你是谁--2.mp4',
    'film/A.mp4',
    'film/a-2.mp4',
    short,
    '-.git/config',
    'é.mp4',
  ];
  const changes = names.map((oldRelPath, index) => ({ oldRelPath, newRelPath: places[index] }));
  expect(renamed).toMatchObject(changes.filter(({ oldRelPath, newRelPath }) => oldRelPath !== newRelPath));

  // What names "film/A.mp4" stays.
  expect(renamed.find(({ oldRelPath }) => oldRelPath === 'film/a.mp4')).toMatchObject({ hadNamesake: true });

  const { projectRoot, lost } = await create();
  expect(lost).toEqual(['assets/x/y.png', 'sounds/rain']);
  const found = Object.keys(await filesIn(projectRoot));
  expect(found).toEqual(expect.arrayContaining([...places, 'assets/x', 'sounds/rain/one.ogg']));
});

test('a damaged film costs itself alone; an import that fails leaves nothing behind, and one that would fill the disk is refused', async () => {
  const { archive, bytes, drafts, create } = await bundleOf(['rain.mp4', 'port.mp4']);
  await expect(create({ ...WORK, story: {} })).rejects.toThrow('缺少 main.json');
  expect(await readdir(drafts)).toEqual(['雨夜']);

  await writeFile(archive, bytes.fill(0xff, 38, 42));
  const { projectRoot, lost } = await create();
  expect([lost, Object.keys(await filesIn(projectRoot))]).toEqual([
    ['rain.mp4'],
    ['assets/film.mov', 'chapters/01-a.json', 'main.json', 'port.mp4'],
  ]);
  await writeFile(archive, 'no archive');
  await expect(readBundle(archive)).rejects.toThrow('不是有效的 ZIP 文件');

  const bomb = Buffer.from(bytes);
  bomb.writeUInt32LE(2 ** 30, bomb.indexOf('PK\x01\x02') + 24);
  await writeFile(archive, bomb);
  await expect(readBundle(archive)).rejects.toThrow('解压后有 1025 MB');
});
