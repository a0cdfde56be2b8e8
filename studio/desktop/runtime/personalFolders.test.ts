/*
 * Checks the two pure steps of the folder lookup, reading a path out of exported registry text and
 * falling back to the usual folder, without starting a program.
 */
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderInRegistry, folderOr } from './personalFolders.ts';

test("the user's folders are found where Windows has moved them", () => {
  // Must precede the lookup, which reads the variable from the environment when it expands the
  // path of `Personal`.
  vi.stubEnv('USERPROFILE', 'C:\\Users\\雨');
  // As `reg export` writes it.
  const exported = String.raw`Windows Registry Editor Version 5.00

[HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\Explorer\User Shell Folders]
"My Music"="E:\\"
"Desktop"="D:\\桌面"
"Personal"=hex(2):25,00,55,00,53,00,45,00,52,00,50,00,52,00,4f,00,46,00,49,00,\
  4c,00,45,00,25,00,5c,00,87,65,63,68,00,00
`.replaceAll('\n', '\r\n');
  // `Desktop` is quoted text whose doubled backslashes get halved; downloads has no line in the
  // export, hence undefined.
  expect((['desktop', 'documents', 'downloads'] as const).map((name) => folderInRegistry(exported, name))).toEqual([
    'D:\\桌面',
    'C:\\Users\\雨\\文档',
    undefined,
  ]);
});

// A folder below home is kept, while the other three inputs fall back to `Desktop`.
test('the home folder counts as no folder of the user, nor does one above it', () => {
  const moved = join(homedir(), '桌面');
  expect([moved, `${homedir()}/`, dirname(homedir()), undefined].map((found) => folderOr(found, 'desktop'))).toEqual([
    moved,
    ...Array.from({ length: 3 }, () => join(homedir(), 'Desktop')),
  ]);
});
