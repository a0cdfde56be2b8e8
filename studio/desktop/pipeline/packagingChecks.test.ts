import { mkdir, readdir, rename, rm, symlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { createProjectServices } from '../project/services.ts';
import { type Files, filesIn, folderWith, putFiles } from '../project/testFolder.ts';
import { FakeWindow, fakeRuntime } from '../runtime/fakeRuntime.ts';
import { readAppIcon } from './appIcon.ts';
import { cleanupOutputDirs, publishOutputDir } from './desktop/outputFolders.ts';
import { generateWindowsCertificate } from './desktop/signing.ts';
import { registerPackagingHandlers } from './packagingHandlers.ts';

const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="24" height="12"><path d="M0 0h24v12H0z"/></svg>';

async function exportDialog() {
  const disk = await folderWith({ 'work/.HV/project.json': '{}', 'work/notes.png': 'no picture', 'elsewhere/a': '' });
  const runtime = fakeRuntime({ userDataFolder: join(disk, 'user') });
  registerPackagingHandlers(runtime, createProjectServices(runtime));
  const root = join(disk, 'work');
  const ask = (verb: string, ...args: unknown[]) => runtime.call(new FakeWindow(), `project:${verb}`, root, ...args);
  return { disk, root, ask };
}

test('a folder that cannot take the website is refused before the export, with the way out', async () => {
  const { disk, root, ask } = await exportDialog();
  for (const typed of ['我的导出', '~/out', join(disk, 'elsewhere')]) {
    await expect(ask('check-web-zip', 'Rain', typed)).rejects.toThrow(`请用「更改…」选择: ${typed}`);
  }
  await expect(ask('check-web-zip', 'Rain', join(root, 'build/dist/out'))).rejects.toThrow('不能在构建 dist 目录内部');
  await putFiles(root, { taken: 'a file' });
  await expect(ask('check-web-zip', 'Rain', join(root, 'taken'))).rejects.toThrow('EEXIST');
  // Sound folders pass; this installation lacks what makes a website.
  for (const folder of ['', join(disk, 'user/documents/out')]) {
    await expect(ask('check-web-zip', 'Rain', folder)).rejects.toThrow('未找到播放器产物');
  }
  await putFiles(disk, { 'user/resources/player/index.html': 'player' });
  await expect(ask('check-web-zip', 'Rain', '')).rejects.toThrow('缺少 Web 导出资源');
});

test('so are an icon that is no picture, a certificate that its password does not open, and a host that cannot be had', async () => {
  const { root, ask } = await exportDialog();
  const { path } = await generateWindowsCertificate(root, 'Rain', '');
  const check = (inputs: object) => ask('prepare-desktop-app', { platform: 'win32', ...inputs });
  await expect(check({ iconPngPath: join(root, 'notes.png') })).rejects.toThrow('不是可识别的图片');
  await expect(ask('prepare-android-apk', { appIconAssetId: 'notes.png' })).rejects.toThrow('不是可识别的图片');
  await expect(check({ signing: { pkcs12Path: path, password: 'x' } })).rejects.toThrow('签名证书的密码不正确');
  await expect(check({ signing: { pkcs12Path: join(root, 'notes.png') } })).rejects.toThrow('不是可用的签名证书');
  // A sound certificate passes; this machine can't fetch the host.
  await expect(check({ signing: { pkcs12Path: path, password: '' } })).rejects.toThrow('无法获取桌面基座清单');
});

test.for([
  ['build', 'check-web-zip', 'Rain'],
  ['build/dist/assets', 'export-build-dist-assets', ['notes.png']],
  ['build/dist/static/deep/down', 'export-build-dist-assets', ['notes.png']],
  ['.HV/cache/media-artifacts', 'export-build-dist-assets', ['notes.png']],
  ['build/desktop', 'prepare-desktop-app', { platform: 'win32' }],
  ['build/apk', 'prepare-android-apk', {}],
  ['.HV/certs', 'generate-certificate', 'Rain'],
  ['.HV/certs', 'generate-windows-signing-cert', 'Rain'],
] as const)('in a borrowed work, a link at %s leads no export or key elsewhere', async ([place, verb, argument]) => {
  const { disk, root, ask } = await exportDialog();
  await putFiles(disk, { 'work/assets/own.png': 'own', 'photos/mine.jpg': 'mine' });
  const before = await filesIn(disk);
  await mkdir(dirname(join(root, place)), { recursive: true });
  for (const target of [join(disk, 'photos'), join(root, 'assets')]) {
    await symlink(target, join(root, place));
    await expect(ask(verb, argument)).rejects.toThrow(`不能有链接，请删除它，或换成它所指的文件: ${join(root, place)}`);
    await rm(join(root, place));
  }
  expect(await filesIn(disk)).toEqual(before);
});

test('a packaging clears away what earlier ones have made, and nothing else', async () => {
  const root = await folderWith({
    'photos/mine.jpg': 'mine',
    'Rain/game.exe': 'of an older studio',
    '.tmp-1-1000000000000-1/half': '',
    'Rain-1.0-setup.exe': '',
  });
  const pack = async (name: string, files: Files) => {
    await putFiles(root, Object.fromEntries(Object.entries(files).map(([path, text]) => [`.tmp-new/${path}`, text])));
    return (await publishOutputDir(join(root, '.tmp-new'), root, name, 'rain')).outputDir;
  };
  await pack('First', { 'game.exe': '1' });
  await pack('Second', { 'game.exe': '2', 'data/film': '' });
  await rename(join(root, 'First'), join(root, 'First, sent to Ada'));
  await putFiles(root, { 'Second/data/readme.txt': 'mine', 'Second/.DS_Store': '' });
  const latest = await pack('Rain', { 'game.exe': '3' });
  expect(latest).toBe(join(root, 'Rain (2)'));
  expect(await cleanupOutputDirs(root, latest, 'rain')).toMatchObject({ removed: 1, failed: 0 });
  expect(await filesIn(root)).toMatchObject({
    'First, sent to Ada/game.exe': '1',
    'Rain (2)/game.exe': '3',
    'Rain-1.0-setup.exe': '',
    'Rain/game.exe': 'of an older studio',
    'Second/data/readme.txt': 'mine',
    'photos/mine.jpg': 'mine',
  });
  expect(await readdir(join(root, 'Second'))).toEqual(['data']);

  // Each further one takes the same place, and of an older studio's those of this work make room.
  expect(await pack('Rain', { 'game.exe': '4' })).toBe(latest);
  const bundle = JSON.stringify({ main: { meta: { bundleId: 'rain' } } });
  await putFiles(root, { 'Rain/resources/game-dist/bundle.json': bundle });
  expect(await pack('Rain', { 'game.exe': '5' })).toBe(join(root, 'Rain'));
  expect(await filesIn(root)).toMatchObject({ 'Rain/game.exe': '5', 'Rain (3)/game.exe': 'of an older studio' });
});

test('drawings and animated pictures make square icons', async () => {
  const { root } = await exportDialog();
  const frames = Buffer.from(Array.from({ length: 8 * 32 * 3 }, (_, index) => index % 251));
  const moving = sharp(frames, { raw: { width: 8, height: 32, channels: 3, pageHeight: 16 } }).webp();
  await putFiles(root, { 'icon.svg': DRAWING, 'icon.webp': await moving.toBuffer() });
  for (const name of ['icon.svg', 'icon.webp']) {
    const icon = await readAppIcon(root, join(root, name), 256);
    expect(await sharp(icon).metadata()).toMatchObject({ format: 'png', width: 256, height: 256 });
  }
});
