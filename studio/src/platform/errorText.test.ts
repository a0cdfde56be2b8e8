/*
 * Checks `errorText` from end to end with pairs of a raw error and the text an author should read.
 * The pairs cover wrapped errors, system codes, media messages and plain strings.
 */
import { expect, test } from 'vitest';
import { errorText } from './errorText.ts';

test('a failure is told without the names of channels, classes and system calls', () => {
  const wrapped = (text: string) => new Error(`Error invoking remote method 'project:create': ${text}`);
  // A full disk names the copy's target, "/b", and a path inside `.HV` is cut to the work's
  // folder. EXDEV has no entry in the table, so its message stays whole.
  const cases: [unknown, string][] = [
    [wrapped('Error: 作品目录不存在'), '作品目录不存在'],
    [wrapped('SandboxCommandError: 工作目录不存在: docs'), '工作目录不存在: docs'],
    [wrapped("Error: ENOENT: no such file or directory, mkdir '/媒体/雨夜'"), '找不到文件或文件夹：/媒体/雨夜'],
    [new Error('ENOSPC: no space left on device, write'), '磁盘空间不足'],
    [new Error("ENOSPC: no space left on device, copyfile '/a' -> '/b'"), '磁盘空间不足：/b'],
    [new Error("EROFS: read-only file system, mkdir '/媒体/雨夜/.HV/incoming/chapters'"), '磁盘是只读的：/媒体/雨夜'],
    [
      new Error("EXDEV: cross-device link not permitted, rename '/a' -> '/b'"),
      "EXDEV: cross-device link not permitted, rename '/a' -> '/b'",
    ],
    [wrapped('Error: ETIMEDOUT：连接超时，后端无响应'), '连接超时，后端无响应'],
    ['Media output must be a non-empty file: /媒体/雨夜/a.mp4', '文件是空的：/媒体/雨夜/a.mp4'],
    ['Media output does not exist: /媒体/雨夜/a.mp4', '找不到文件或文件夹：/媒体/雨夜/a.mp4'],
    ['Media artifact generation failed: 视频转码失败', '视频转码失败'],
    ['网络不可用', '网络不可用'],
  ];
  for (const [error, text] of cases) expect(errorText(error)).toBe(text);
});
