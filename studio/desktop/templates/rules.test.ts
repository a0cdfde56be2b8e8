import { expect, test } from 'vitest';
import { validateTemplateDownloadUrl, validateTemplateUploadUrl } from './addresses.ts';
import { reserve } from './draftFolder.ts';
import { patchTemplateIdentity, validateTemplateManifest } from './manifest.ts';
import { validateTemplatePath } from '../bridge/templatePaths.ts';
import { STORY } from './testTemplate.ts';
import { folderWith } from '../project/testFolder.ts';

const OBJECT = 'https://b.oss-cn-x1.aliyuncs.com/template-verified/01234567-89ab-cdef-0123-456789abcdef';
const V1 = '?OSSAccessKeyId=a&Signature=b&Expires=1';
const V4 =
  '?x-oss-signature=a&x-oss-credential=b&x-oss-date=c&x-oss-expires=1&x-oss-signature-version=OSS4-HMAC-SHA256';

test('paths that would leave the folder, hide, or mean something else on some system are refused', () => {
  for (const path of ['assets/com10.png', '雨 夜.mp4', 'a'.repeat(240)]) expect(validateTemplatePath(path)).toBe(path);
  for (const path of ['', '/a', 'a\\b', 'C:a', 'a%2e', 'a#b', 'a\0', 'e\u0301', 'a'.repeat(241), 1]) {
    expect(() => validateTemplatePath(path)).toThrow('模板相对路径不合法');
  }
  for (const path of ['../a', 'a//b', './a', '.HV/a', 'a.', 'a /b', 'a/Build/b', 'a/logs', 'a/com1.txt', 'AUX']) {
    expect(() => validateTemplatePath(path)).toThrow('禁止目录或路径片段');
  }
});

test('only signed https addresses of the storage pass', () => {
  expect(validateTemplateDownloadUrl(OBJECT + V4)).toBe(OBJECT + V4);
  expect(validateTemplateUploadUrl(`https://OSS-a.aliyuncs.com:443/x${V1}`)).toBe(`https://oss-a.aliyuncs.com/x${V1}`);
  const refused = [
    ...[
      ['https', 'http'],
      ['b.', 'a.b.'],
      ['b.', 'me@b.'],
      ['.com', '.com.evil.cn'],
      ['.aliyuncs', '.evilaliyuncs'],
      ['.com', '.com:8443'],
      ['Expires=1', 'Expires=1&Expires=2'],
      ['Expires=1', 'Expires=soon'],
      ['Expires=1', 'Expires=1#a'],
    ].map(([from, to]) => (OBJECT + V1).replace(from!, to!)),
    OBJECT + V4.replace('OSS4', 'OSS2'),
  ];
  for (const address of refused) {
    expect(() => validateTemplateDownloadUrl(address)).toThrow(/OSS/);
    expect(() => validateTemplateUploadUrl(address)).toThrow(/OSS/);
  }
  expect(() => validateTemplateDownloadUrl(`${OBJECT}.mp4${V1}`)).toThrow('template-verified');
});

const png = { sha256: 'a'.repeat(64), size: 5, contentType: 'image/png', downloadUrl: OBJECT + V1 };
const json = { ...png, contentType: 'application/json' };
const sound = { success: true, id: 't', expiresIn: 1, title: ' 雨夜 ', entries: STORY, assets: { 'a.png': png } };
const withEntry = (path: string, text?: string) => ({
  entries: JSON.parse(JSON.stringify({ ...STORY, [path]: text })),
});
const chapter = Object.keys(STORY).find((path) => path.startsWith('chapters/'))!;

test.each([
  [{ id: 'other' }, '标识或标题'],
  [{ title: 'a'.repeat(121) }, '标识或标题'],
  [withEntry('extra.json', '{}'), '不是 packPloqEntries 结构路径'],
  [withEntry('chapters/a.tmp-1.json', '{}'), '保留路径冲突'],
  [withEntry('main.json', 'null'), '必须是对象或数组'],
  [withEntry('interactive.md', 'a'.repeat(2 ** 20)), '文本大小超限'],
  [withEntry('interactive.md'), '缺少模板结构文件: interactive.md'],
  [withEntry(chapter), '结构引用不合法'],
  [{ assets: { '../a.png': png } }, '禁止目录'],
  [{ assets: { 'Chapters/a.png': png } }, '不能进入结构目录'],
  [{ assets: { 'MAIN.json': json } }, '路径大小写冲突'],
  [{ assets: { 'VTS-remote.json': json } }, '保留名称'],
  [{ assets: { 'official-extensions.json': json } }, '保留名称'],
  [{ assets: { 'runtime-extensions.json/a.png': png } }, '保留名称'],
  [{ assets: { 'a.exe': png } }, '不支持此素材类型'],
  [{ assets: { 'a.mp3': png } }, 'contentType 不匹配'],
  [{ assets: { 'a.json': { ...json, size: 2 ** 20 + 1 } } }, '摘要或大小'],
  [{ assets: { 'a.png': png, 'b.png': { ...png, size: 6 } } }, '同摘要'],
  [{ assets: { 'A/a.png': png, 'a/b.png': png } }, '目录大小写冲突'],
  [{ assets: { 'a.png': png, 'a.png/b.png': png } }, '祖先重叠'],
  [{ assets: Object.fromEntries(Array.from({ length: 2000 }, (_, i) => [`${i}.png`, png])) }, '文件数量超限'],
])('hostile manifest %#: $1', (change, message) => {
  expect(() => validateTemplateManifest({ ...sound, ...change }, 't')).toThrow(message);
});

test('the story counts towards the total, and only its identity changes', () => {
  const total = Buffer.byteLength(Object.values(STORY).join('')) + png.size;
  expect(() => validateTemplateManifest(sound, 't', total - 1)).toThrow('总大小超限');
  const patched = patchTemplateIdentity(validateTemplateManifest(sound, 't', total), 'new');
  const main = JSON.parse(STORY['main.json']!);
  expect(JSON.parse(patched['main.json']!)).toEqual({
    ...main,
    meta: { ...main.meta, bundleId: 'new', title: '雨夜' },
  });
  expect({ ...patched, 'main.json': '' }).toEqual({ ...STORY, 'main.json': '' });
});

test('every title gives a folder of its own inside the drafts folder', async () => {
  const drafts = await folderWith();
  const names: string[] = [];
  for (const title of ['a/../b?', '..', 'con', '.hidden', '😀'.repeat(120)]) {
    names.push((await reserve(drafts, title)).slice(drafts.length + 1));
  }
  expect(names).toEqual(['a_.._b_', '模板草稿', '模板草稿-2', '模板草稿-3', '😀'.repeat(40)]);
});
