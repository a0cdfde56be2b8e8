import { link, readdir, readFile, rename, symlink, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';
import yazl from 'yazl';
import { filesIn, folderWith, putFiles } from '../project/testFolder.ts';
import { takeDamagedSettings } from '../userSettings.ts';
import * as packages from './packages.ts';
import { EXTENSION_SOURCE_FILE_LIMIT, readInstalledSourceDirectory, readInstalledSourceFile } from './sourceReader.ts';
import { ExtensionStore } from './store.ts';

const ID = 'ext.acme.game';
const manifest = (fields = {}) =>
  JSON.stringify({
    id: ID,
    publisher: 'acme',
    name: '游戏',
    version: '1.0.0',
    description: '',
    main: 'index.tsx',
    engines: { studio: '*' },
    ...fields,
  });

/** `raw` replaces a name by bytes of the same length that no decent writer would put there. */
async function zipOf(files: Record<string, string>, raw: Record<string, Buffer> = {}): Promise<string> {
  const zip = new yazl.ZipFile();
  for (const [name, text] of Object.entries(files)) zip.addBuffer(Buffer.from(text), name);
  zip.end();
  let bytes = (await buffer(zip.outputStream)).toString('latin1');
  // Latin-1 maps each byte to one character and back, so the binary parts survive the replacement.
  // The length must stay the same because a zip stores name lengths and offsets, and `replaceAll`
  // is needed because it stores each name twice.
  for (const [name, other] of Object.entries(raw)) bytes = bytes.replaceAll(name, other.toString('latin1'));
  return join(await folderWith({ 'a.zip': Buffer.from(bytes, 'latin1') }), 'a.zip');
}

async function storeWithGame() {
  // This entry in the older form counts as the first, so the game installed next gets `order` 1.
  const userData = await folderWith({ 'extensions-state.json': '{"ext.old.gone": false}' });
  const store = new ExtensionStore(userData);
  await store.installExtensionFromZip(await zipOf({ 'manifest.json': manifest(), 'index.tsx': 'one', 'old.ts': '' }));
  return { userData, store };
}

const serving = (zip: string) => vi.fn<typeof fetch>(async () => new Response(await readFile(zip)));

test('an upgrade replaces the files and keeps switch and place; uninstalling leaves nothing', async () => {
  const { userData, store } = await storeWithGame();
  // Both calls read, change and rewrite the whole state file. Unless they ran in turn, one could
  // overwrite the other's change.
  await Promise.all([store.setExtensionEnabled(ID, false), store.setExtensionOrder(ID, 7)]);
  // The four raw bytes take the place of XXXX in the name, and the listing below expects them to
  // be read as 背景.
  const zip = await zipOf(
    { 'manifest.json': manifest({ version: '2.0.0' }), 'index.tsx': 'two', 'XXXX.png': '' },
    { XXXX: Buffer.from('b1b3beb0', 'hex') },
  );
  // Without `allowUpgrade` an existing folder is refused. The same zip is then accepted through
  // the request that allows it.
  await expect(store.installExtensionFromZip(zip)).rejects.toThrow('已安装，请先卸载');

  // Upper case, since the comparison of digests must not depend on the case of the letters.
  const sha256 = (await packages.readExtensionPackageDigest(zip)).sha256.toUpperCase();
  const request = { url: 'https://store.test/a', sha256, allowUpgrade: true, expectedId: ID };
  await packages.installExtensionFromUrl(store, request, serving(zip));
  expect(await store.listInstalledExtensions()).toMatchObject([
    { manifest: { version: '2.0.0' }, enabled: false, order: 7 },
  ]);
  // old.ts from the first version is gone, so the folder was replaced and not merged.
  expect(Object.keys(await filesIn(store.folderOf(ID)))).toEqual(['index.tsx', 'manifest.json', '背景.png']);
  expect(await store.readExtensionMainSource(ID)).toBe('two');

  // '..' would lead from the extensions folder to the user data folder, which would then be
  // deleted with all it holds. `folderOf` throws before that.
  await expect(store.uninstallExtension('..')).rejects.toThrow('扩展 ID 不合法');
  await store.uninstallExtension(ID);
  expect(await readdir(store.root)).toEqual([]);
  expect(await readFile(join(userData, 'extensions-state.json'), 'utf8')).not.toContain(ID);
});

test('a damaged record of the switches leaves every extension off, and stays beside the new one', async () => {
  const { userData, store } = await storeWithGame();
  await store.setExtensionEnabled(ID, false);
  // The first 30 bytes end inside the first entry, so what is left is no valid JSON.
  await truncate(join(userData, 'extensions-state.json'), 30);
  const [first] = await store.listInstalledExtensions();
  expect(first?.enabled).toBe(false);
  // A second store on the same folder must come to the same result as the first.
  expect(await new ExtensionStore(userData).listInstalledExtensions()).toEqual([first]);
  // The list can also name files of other tests, so only those in this test's folder count.
  const kept = takeDamagedSettings().filter((path) => path.startsWith(userData));
  expect([kept.length, await readFile(kept[0]!, 'utf8')]).toEqual([1, expect.stringMatching(/^\{/)]);
});

test.for<[string, Record<string, string>, object?]>([
  ['缺少 manifest.json', { 'sub/manifest.json': manifest() }],
  ['不是合法 JSON', { 'manifest.json': '{' }],
  ['manifest.json 不合法', { 'manifest.json': manifest({ id: '../ext.a.b' }) }],
  ['不一致，已拒绝安装', { 'manifest.json': manifest() }, { expectedId: 'ext.evil.card' }],
  ['invalid relative path', { 'manifest.json': manifest(), UPUPUPevil: '' }],
  ['SHA-256 与商城记录不一致', { 'manifest.json': manifest() }, { sha256: '0'.repeat(64) }],
  ['缺少合法的包摘要', { 'manifest.json': manifest() }, { sha256: '0'.repeat(63) }],
  ['必须通过 HTTPS', { 'manifest.json': manifest() }, { url: 'http://store.test/a' }],
])('a refused package changes nothing: %s', async ([message, files, fields]) => {
  const { userData, store } = await storeWithGame();
  const before = await filesIn(userData);
  // The placeholder and its replacement both have six bytes. UPUPUPevil becomes a path that climbs
  // out of the folder; packages without that name stay as they are.
  const zip = await zipOf(files, { UPUPUP: Buffer.from('..\\../') });
  const { sha256 } = await packages.readExtensionPackageDigest(zip);
  // `fields` comes last, so a row can replace the right address or digest by a wrong one.
  // Otherwise the request is in order, and the package itself must cause the refusal.
  const request = { url: 'https://store.test/a', sha256, allowUpgrade: true, ...fields };
  await expect(packages.installExtensionFromUrl(store, request, serving(zip))).rejects.toThrow(message);
  // The state file lies in this folder too, so the comparison covers it along with the installed
  // files.
  expect(await filesIn(userData)).toEqual(before);
});

// The stream in the second row never delivers or ends, so only the time limit can stop it. In the
// third, the body is empty and the header declares 2 ** 30 bytes, or 1024 MB, so the declared
// length alone must lead to the refusal.
test.for<[string, typeof fetch]>([
  ['连接中断或地址被重定向', () => Promise.reject(new TypeError('fetch failed'))],
  ['存储服务响应超时', async () => new Response(new ReadableStream())],
  ['文件有 1024 MB，上限是 256 MB', async () => new Response('', { headers: { 'content-length': `${2 ** 30}` } })],
])('a download that fails says why: %s', async ([message, storage]) => {
  // Made before `timeout` is mocked, this signal then replaces the next one asked for, so the test
  // waits 50 ms and not the real limit.
  const soon = AbortSignal.timeout(50);
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(soon);
  const request = { url: 'https://store.test/a', sha256: '0'.repeat(64) };
  const store = new ExtensionStore(await folderWith());
  await expect(packages.installExtensionFromUrl(store, request, storage)).rejects.toThrow(`下载扩展包失败：${message}`);
});

test('an upgrade that was killed between its renames leaves the old version, once', async () => {
  const { store } = await storeWithGame();
  // Recreates the moment after the first rename in `swapFolder`: the old version is set aside as
  // the backup, and the new one still waits in its staging folder.
  await rename(store.folderOf(ID), `${store.folderOf(ID)}.backup-1-2`);
  await putFiles(store.root, { 'incoming.upgrade-1-2/manifest.json': manifest({ version: '2.0.0' }) });
  // Listing clears leftovers first. The backup goes back because its target is missing, and the
  // staging folder is deleted. `order` is still 1, since the state file wasn't touched.
  expect(await store.listInstalledExtensions()).toMatchObject([{ manifest: { version: '1.0.0' }, order: 1 }]);
  expect(await readdir(store.root)).toEqual([ID]);
});

test('a package holds all but hidden files, follows no link outside, and is uploaded only as declared', async () => {
  const unfinished = { 'e/lib/图.ts.tmp-1-1766000000000-1': 'a save that is under way' };
  const sources = { 'e/manifest.json': manifest(), 'e/lib/图.ts': 'a', 'e/lib/.env': '' };
  const root = await folderWith({ secret: '', ...sources, ...unfinished });
  const pack = () => packages.packageDevExtensionToZip(join(root, 'e'), join(root, 'out'));
  // This link stays inside the packed folder, so its content is packed a second time under alias/.
  await symlink('lib', join(root, 'e/alias'));
  const zipPath = await pack();
  expect(zipPath).toBe(join(root, 'out', `${ID}-1.0.0.zip`));
  const store = new ExtensionStore(await folderWith());
  await store.installExtensionFromZip(zipPath);
  // Neither .env nor the unfinished save has come along.
  expect(Object.keys(await filesIn(store.folderOf(ID)))).toEqual(['alias/图.ts', 'lib/图.ts', 'manifest.json']);

  const upload = {
    zipPath,
    uploadUrl: 'https://store.test/a',
    ...(await packages.readExtensionPackageDigest(zipPath)),
  };
  // Plays the storage service: it checks that the body equals the zip, then answers 403, so one
  // upload tests both the sent bytes and the reported failure.
  const storage: typeof fetch = async (_, init) => {
    expect(Buffer.from(await new Response(init?.body).arrayBuffer())).toEqual(await readFile(zipPath));
    return new Response('', { status: 403 });
  };
  await expect(packages.uploadExtensionPackage(upload, storage)).rejects.toThrow('扩展包上传失败（HTTP 403）');
  // The declared size no longer fits the file, which must be refused with another message than the
  // 403.
  await expect(packages.uploadExtensionPackage({ ...upload, size: 1 }, storage)).rejects.toThrow('请重新打包');

  await symlink('../secret', join(root, 'e/leak'));
  await expect(pack()).rejects.toThrow('无法打包：leak');
  // The version becomes part of the zip's file name, where these slashes would lead to another
  // folder. The leak link is still there, so the version has to be refused before the link is.
  await writeFile(join(root, 'e/manifest.json'), manifest({ version: '1/../../x' }));
  await expect(pack()).rejects.toThrow('版本号不能用作文件名');
});

test('reads stay inside the installed folder, with plain files of bounded size', async () => {
  const { userData, store } = await storeWithGame();
  const folder = store.folderOf(ID);
  // A missing file gives null, while a refused path rejects.
  expect(await store.readExtensionFile(ID, 'README.md')).toBeNull();
  expect(await readInstalledSourceDirectory(store.root, ID)).toContainEqual({
    name: 'index.tsx',
    isDirectory: false,
    size: 3,
  });
  // None of these needs to exist, since the text is checked before the disk is touched. The last
  // is one character over the limit of 1024.
  for (const path of ['../x', './index.tsx', 'a//b', '/a', 'a\\b', 'C:a', 'index.tsx ', 'a'.repeat(1025)]) {
    await expect(store.readExtensionFile(ID, path)).rejects.toThrow('非法扩展相对路径');
  }
  // old.ts was empty, so `truncate` lengthens it to exactly the limit, which is still allowed. One
  // byte more isn't.
  await truncate(join(folder, 'old.ts'), EXTENSION_SOURCE_FILE_LIMIT);
  expect((await readInstalledSourceFile(store.root, ID, 'old.ts')).length).toBe(EXTENSION_SOURCE_FILE_LIMIT);
  await truncate(join(folder, 'old.ts'), EXTENSION_SOURCE_FILE_LIMIT + 1);
  await expect(store.readExtensionFile(ID, 'old.ts')).rejects.toThrow('超过 8 MiB');
  // The walk stops at the link itself, before it gets to the state file behind it.
  await symlink(userData, join(folder, 'soft'));
  await expect(store.readExtensionFile(ID, 'soft/extensions-state.json')).rejects.toThrow('不能包含链接');
  // A hard link passes the check for symbolic links, but the file now has two names, so `nlink` is
  // 2 and it's refused.
  await link(join(userData, 'extensions-state.json'), join(folder, 'hard'));
  await expect(store.readExtensionFile(ID, 'hard')).rejects.toThrow('只允许普通文件');
});
