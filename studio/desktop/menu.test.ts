/*
 * Checks the top-level labels of the macOS menu: a blank application name falls back to the
 * built-in one, and surrounding spaces are dropped.
 */
import { expect, test } from 'vitest';
import { buildMacAppMenuTemplate } from './menu.ts';

test('the menu bar names the application and has a development menu only in development', () => {
  const labels = (appName: string, isPackaged: boolean) =>
    buildMacAppMenuTemplate({ appName, isPackaged }).map(({ label }) => label);
  expect(labels('  ', true)).toEqual(['Vantoro.AI Studio', '文件', '编辑', '窗口']);
  expect(labels(' Films ', false)).toEqual(['Films', '文件', '编辑', '窗口', '开发']);
});
