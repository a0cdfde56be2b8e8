import fs, { writeFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { unzipSync } from 'fflate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { finishReplacing, isMadeFor, markMade, replaceMade } from '../../project/madeFiles.ts';
import { type Files, filesIn, folderWith, putFiles } from '../../project/testFolder.ts';
import { ensurePlayerBuildFresh } from '../playerBuild.ts';
import { COMMON_FILES, WINDOWS_LAUNCHER } from '../shippedFiles.ts';
import { packageProjectWebZip } from './archive.ts';
import { installWebPlayerShellFromSources } from './shell.ts';

const [USED, DELETED] = ['a'.repeat(64), 'b'.repeat(64)];
const json = JSON.stringify;

async function built(changes: Files = {}) {
  const root = await folderWith();
  const dist = join(root, 'build/dist');
  await putFiles(dist, {
    'bundle.ploq': 'PK',
    'index.html': '<html>',
    'index.json': json({ [USED]: { fileName: `${USED}.mp4`, size: 4 } }),
    'bundle.json': json({ scenes: [{ videoAssetId: USED, note: DELETED }] }),
    'loading-screen.json': json({ resources: { videos: { assets: [{ url: `./assets/${USED}.mp4?v=2` }] } } }),
    [`assets/${USED}.mp4`]: 'film',
    ...changes,
  });
  return { root, dist };
}

test('what earlier exports and a killed one have left does not go out', async () => {
  const leftovers = [`assets/${DELETED}.mp4`, '.build-manifest.json', 'app-config.json', 'splash-custom.png'];
  const { root, dist } = await built(Object.fromEntries(leftovers.map((name) => [name, 'old'])));
  await putFiles(root, { 'build/.tmp-1-1000000000000-1/index.html': 'half' });
  const { zipPath } = await packageProjectWebZip(root, dist, 'a/b:c');
  expect(await readdir(join(root, 'build'))).toEqual(['a_b_c-web.zip', 'dist']);
  expect(Object.keys(unzipSync(await readFile(zipPath))).toSorted()).toEqual([
    `assets/${USED}.mp4`,
    'bundle.json',
    'bundle.ploq',
    'index.html',
    'index.json',
    'loading-screen.json',
  ]);
});

test.each<[string, Files, AbortSignal?]>([
  ['大小不一致', { [`assets/${USED}.mp4`]: 'cut' }],
  ['缺少索引：coverAssetId', { 'bundle.json': json({ meta: { coverAssetId: DELETED } }) }],
  ['路径越界', { 'loading-screen.json': json({ resources: { a: { children: [{ assets: [{ url: '../x' }] }] } } }) }],
  ['缺失或为空：bundle.ploq', { 'bundle.ploq': '' }],
  ['CANCELLED', {}, AbortSignal.abort()],
])('"%s" leaves the last export as it was', async (message, changes, signal) => {
  const { root, dist } = await built(changes);
  const last = { 'x-Web独立播放版/index.html': 'last', 'x-web.zip': 'last' };
  const output = await folderWith(last);
  await expect(packageProjectWebZip(root, dist, 'x', output, signal)).rejects.toThrow(message);
  expect(await filesIn(output)).toEqual(last);
  expect(await readdir(output)).toHaveLength(2);
});

test('an export replaces what the last one of this work has made, and nothing else', async () => {
  const { root, dist } = await built({ 'nginx.conf': 'new' });
  const main = (bundleId: string) => ({ 'main.json': json({ meta: { bundleId } }) });
  await putFiles(root, main('rain'));
  const output = await folderWith();
  const publish = async () => (await packageProjectWebZip(root, dist, 'x', output)).folder!;
  // An older studio's have no marks.
  await putFiles(output, { 'x-web.zip': 'old', 'x-Web独立播放版/old.html': '' });
  await putFiles(output, { 'x-Web独立播放版/bundle.json': json({ main: { meta: { bundleId: 'rain' } } }) });
  const site = await publish();
  expect(await readdir(output)).toEqual(['x-Web独立播放版', 'x-Web独立播放版 (2)', 'x-web.zip']);
  await rm(`${site} (2)`, { recursive: true });
  await putFiles(site, { CNAME: 'film.example', 'nginx.conf': 'own port', '.git/refs/heads/main': '1' });
  // The archive of an earlier version was unpacked here, too.
  await putFiles(site, { 'index.html': '<html>, counted', 'index.json': '{}' });
  await mkdir(join(site, '.git/objects'));
  await writeFile(join(dist, 'index.html'), '<html lang>');
  const { folder, notes } = await packageProjectWebZip(root, dist, 'x', output);
  expect([folder, notes]).toEqual([site, [expect.stringContaining('改名保留：index (2).html')]]);
  expect(await filesIn(site)).toMatchObject({
    'index.json': await readFile(join(dist, 'index.json'), 'utf8'),
    'index.html': '<html lang>',
    'index (2).html': '<html>, counted',
    'nginx.conf': 'own port',
    CNAME: 'film.example',
  });
  expect((await readdir(join(site, '.git'))).toSorted()).toEqual(['objects', 'refs']);

  // Another work of the same title, and a studio that was ended before the new website had its name.
  await putFiles(root, main('storm'));
  expect(await publish()).toBe(`${output}/x (2)-Web独立播放版`);
  expect(await Promise.all(['rain', 'in'].map((id) => isMadeFor(id, `${output}/x-web.zip`)))).toEqual([true, false]);
  await putFiles(root, main('rain'));
  await rename(site, join(output, `.vantoro-last-${basename(site)}`));
  expect(await publish()).toBe(site);
  expect(await filesIn(site)).toMatchObject({ CNAME: 'film.example' });
  expect((await readdir(output)).toSorted()).toEqual([
    'x (2)-Web独立播放版',
    'x (2)-web.zip',
    'x-Web独立播放版',
    'x-web.zip',
  ]);
});

test('what somebody else has exported there while this export was written stays', async () => {
  const { root, dist } = await built();
  const output = await folderWith();
  const { signal } = new AbortController();
  vi.spyOn(signal, 'aborted', 'get').mockImplementation(() => {
    writeFileSync(join(output, 'x-web.zip'), 'theirs');
    return false;
  });
  expect((await packageProjectWebZip(root, dist, 'x', output, signal)).fileName).toBe('x (2)-web.zip');
  expect(await readFile(join(output, 'x-web.zip'), 'utf8')).toBe('theirs');
});

test('when the archive cannot be put in place, the folder goes back too', async () => {
  const before = { 'folder/a': 'old', 'new-folder/a': 'new', 'new-zip': 'new', zip: 'old' };
  const root = await folderWith(before);
  const replacements = ['folder', 'zip'].map((name) => ({
    staged: join(root, `new-${name}`),
    target: join(root, name),
  }));
  const failing: typeof rename = (from, to) =>
    from === replacements[1]!.staged ? Promise.reject(new Error('EBUSY')) : rename(from, to);
  await expect(replaceMade(replacements, failing)).rejects.toThrow('原有输出已保留或恢复');
  expect(await filesIn(root)).toEqual(before);
});

test('what the last export could not hand on to this one is shown beside it, and holds up no other', async () => {
  const root = await folderWith({ '.vantoro-last-site/logs/a': 'kept', 'site/a': 'made', 'new/a': 'new' });
  await markMade(join(root, 'site'), 'rain', 'site');
  await putFiles(root, { 'site/a': 'own' });
  await replaceMade([{ staged: join(root, 'new'), target: join(root, 'site') }]);
  expect(await filesIn(root)).toEqual({ 'site (2)/logs/a': 'kept', 'site/a': 'new', 'site/a (2)': 'own' });
});

test('what somebody has adapted again since an export that could not be cleared away is never lost', async () => {
  const root = await folderWith({ '.vantoro-last-site/conf': 'made', 'site/conf': 'made' });
  for (const name of ['.vantoro-last-site', 'site']) await markMade(join(root, name), 'rain', 'site');
  await putFiles(root, { '.vantoro-last-site/conf': 'port 1', 'site/conf': 'port 2' });
  await finishReplacing(root);
  expect(await filesIn(root)).toMatchObject({ 'site/conf': 'port 2', 'site/conf (2)': 'port 1' });
});

test('an adapted file that can’t be moved leaves the new one in its place', async () => {
  const root = await folderWith({ 'site/page': 'made', 'new/page': 'made' });
  await markMade(join(root, 'site'), 'rain', 'site');
  await putFiles(root, { 'site/page': 'own' });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { renameSync } = fs;
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (basename(String(from)) === 'page') throw new Error('held');
    renameSync(from, to);
  });
  vi.spyOn(fs.promises, 'rename').mockImplementation(async (from, to) => fs.renameSync(from, to));
  syncBuiltinESMExports();
  onTestFinished(() => (vi.restoreAllMocks(), syncBuiltinESMExports()));
  await replaceMade([{ staged: join(root, 'new'), target: join(root, 'site') }]);
  expect(await filesIn(root)).toEqual({ 'site (2)/page': 'own', 'site/page': 'made' });
});

test('the player comes with the title and the extensions of the work, and never with a launcher that is none', async () => {
  const playerDir = await folderWith({
    'index.html': '<title>Player</title><script type="module"></script>「双击启动(Mac).command」',
    'official-extensions.chunks.json': json({
      bag: { file: 'bag.js' },
      home: { file: 'home.js' },
      map: { file: 'map.js' },
    }),
    ...Object.fromEntries(['bag.js', 'home.js', 'map.js', 'assets/index-Ab12_xyz.js'].map((name) => [name, 'code'])),
  });
  const resources = await folderWith(
    Object.fromEntries([...COMMON_FILES, WINDOWS_LAUNCHER].map((name) => [name, 'MZ'])),
  );
  const launchers = { templateDir: resources, launcherDir: resources, withMac: false, mustBeNotarized: false };
  const folder = await folderWith();
  await expect(installWebPlayerShellFromSources(folder, { playerDir, launchers })).rejects.toThrow('不是有效的 x64');
  expect(await readdir(folder)).toEqual([]);

  // Only exports made on a Mac hold the launcher for Macs.
  const program = `MZ\0${'\0'.repeat(57)}\x40\0\0\0PE\0\0\x64\x86`;
  await writeFile(join(resources, WINDOWS_LAUNCHER), program, 'latin1');
  await installWebPlayerShellFromSources(folder, { playerDir, launchers });
  expect((await filesIn(folder))['index.html']).toMatch(/「README_WEB_DEPLOY\.md」$/);

  // A newer player, beside a script of the author's.
  await rm(join(playerDir, 'assets/index-Ab12_xyz.js'));
  await putFiles(folder, { 'assets/share-buttons.js': 'own' });
  const options = { keepDirs: ['bag', 'home'], entryDirs: ['home'] };
  await installWebPlayerShellFromSources(folder, { playerDir }, 'Tom $& <2>', options);
  const files = await filesIn(folder);
  expect(Object.keys(files)).not.toEqual(expect.arrayContaining([expect.stringMatching(/map\.js|index-/)]));
  expect(files['assets/share-buttons.js']).toBe('own');
  expect(files['index.html']).toMatch(
    /^<title>Tom \$&amp; &lt;2&gt;<\/title><link.*home\.js">\s+<link.*bag\.js">\s+<script/,
  );
});

test('a player that is older than its sources is rebuilt, or nothing is packed', async () => {
  const repoRoot = await folderWith({
    'package.json': json({ type: 'module' }),
    'player/scripts/sourceHash.js': 'export const computePlayerSourceHash = () => "new";',
  });
  const record = (sourceHash: string) => putFiles(repoRoot, { 'player-build-manifest.json': json({ sourceHash }) });
  const ensure = (rebuild: () => Promise<void>) =>
    ensurePlayerBuildFresh({ repoRoot, playerDir: repoRoot, notify: () => {}, rebuild });
  await expect(ensure(() => record('old'))).rejects.toThrow('指纹仍不匹配（manifest=old');
  const rebuild = vi.fn(() => record('new'));
  await ensure(rebuild);
  await ensure(rebuild);
  expect(rebuild).toHaveBeenCalledOnce();
});
