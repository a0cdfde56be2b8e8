import { appendFileSync, existsSync } from 'node:fs';
import { readdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { PreparedTemplate } from '../bridge/templateRecords.ts';
import { folderWith, putFiles } from '../project/testFolder.ts';
import { STALL_MS } from './fetching.ts';
import { copyTemplateAsset } from './fixedCopy.ts';
import { digestOf, STORY, studioWindow, templateStudio } from './testTemplate.ts';

const CONVERTED = `build/dist/assets/${'a'.repeat(64)}.mp4`;

async function submitting() {
  const studio = await templateStudio();
  const { projectRoot } = await studio.call('download', { templateId: studio.publish({ 'a.png': 'one' }).templateId });
  await putFiles(projectRoot, { [CONVERTED]: 'film', 'empty.png': '' });
  const prepare = (change: object = {}) =>
    studio.call<PreparedTemplate>('prepare', { projectRoot, entries: STORY, relativePaths: ['a.png'], ...change });
  const upload = (taskId: string, text = 'one', from = studio.window) =>
    studio.call('upload', { taskId, sha256: digestOf(text), uploadUrl: studio.storage.sign('PUT', text) }, from);
  return { ...studio, projectRoot, prepare, upload };
}

test('what is uploaded is the fixed copy, at most four times, by its own window', async () => {
  const { prepare, upload, projectRoot, storage, window } = await submitting();
  const { taskId, assets } = await prepare({
    relativePaths: ['a.png', 'f.mp4', 'a.png'],
    sources: { 'f.mp4': CONVERTED },
  });
  expect(assets).toEqual([
    { relativePath: 'a.png', sha256: digestOf('one'), size: 3, contentType: 'image/png' },
    { relativePath: 'f.mp4', sha256: digestOf('film'), size: 4, contentType: 'video/mp4' },
  ]);
  await putFiles(projectRoot, { 'a.png': 'changed since' });
  await expect(upload(taskId, 'one', studioWindow())).rejects.toThrow('不属于当前窗口');
  storage.setFault('expired');
  for (let i = 0; i < 3; i++) await expect(upload(taskId)).rejects.toThrow('(HTTP 403)');
  storage.setFault(null);
  await upload(taskId);
  expect(String(storage.objects.get('one') as Buffer)).toBe('one');
  expect(window.sent.at(-1)![1]).toMatchObject({ taskId, attempt: 4, completedBytes: 3, totalBytes: 3 });
  await expect(upload(taskId)).rejects.toThrow('已达上限 (4)');
});

test('an upload that has gone silent fails long before its time is up', async () => {
  const { prepare, upload, storage } = await submitting();
  const { taskId } = await prepare();
  storage.setFault('stall');
  const wait = setTimeout;
  vi.stubGlobal('setTimeout', (then: () => void, ms: number, ...rest: []) =>
    wait(then, ms === STALL_MS ? 50 : ms, ...rest),
  );
  await expect(upload(taskId)).rejects.toThrow('模板素材上传超时');
});

test('a preparation reads only plain files of the open work, and leaves nothing when it fails', async () => {
  const { prepare, projectRoot, tasks } = await submitting();
  await putFiles(tasks, { 'task-killed/a.png': 'of an earlier run' });
  const outside = await folderWith({ 'secret.png': 'secret' });
  await symlink(outside, join(projectRoot, 'linked'));
  for (const [change, message] of [
    [{ projectRoot: outside }, '只能投稿当前窗口'],
    [{ relativePaths: ['linked/secret.png'] }, '符号链接'],
    [{ relativePaths: ['a.png', 'A.png'] }, '模板路径冲突: A.png'],
    [{ relativePaths: ['empty.png'] }, '非空普通文件'],
    [{ sources: { 'a.png': '../secret.png' } }, '来源不合法'],
  ] as const) {
    await expect(prepare(change)).rejects.toThrow(message);
  }
  expect(await readdir(tasks)).toEqual([]);
});

test('a download that ends while a work is open leaves that work the one to submit', async () => {
  const { prepare, call, publish, project, projectRoot, window } = await submitting();
  await project.open.watchProjectDir(window, projectRoot);
  await call('download', { templateId: publish({}).templateId });
  await expect(prepare()).resolves.toHaveProperty('taskId');
  project.open.unwatchProjectDir(window);
});

test('a file that changes while it is copied fails', async () => {
  const root = await folderWith({ 'a.png': new Uint8Array(2 ** 22) });
  const copy = join(root, 'copy.png');
  let writer = setImmediate(function write() {
    if (existsSync(copy)) appendFileSync(join(root, 'a.png'), 'more');
    else writer = setImmediate(write);
  });
  await expect(copyTemplateAsset(root, 'a.png', copy, 'image/png')).rejects.toThrow('固定快照期间发生变化');
  clearImmediate(writer);
});

test('a window has four tasks at most; releasing ends the upload, and the window takes the rest along', async () => {
  const { prepare, upload, call, storage, tasks, window } = await submitting();
  const outcomes = await Promise.allSettled(Array.from({ length: 5 }, () => prepare()));
  expect(outcomes.filter(({ status }) => status === 'rejected')).toHaveLength(1);
  const [taskId = ''] = await readdir(tasks);
  storage.setFault('stall');
  const stalled = upload(taskId).catch((error: Error) => error.message);
  await expect(upload(taskId)).rejects.toThrow('此素材正在上传');
  await call('release', taskId);
  expect(await stalled).toMatch('模板任务已释放');
  expect(await readdir(tasks)).toHaveLength(3);
  await window.destroy();
  await expect.poll(() => readdir(tasks)).toEqual([]);
});
