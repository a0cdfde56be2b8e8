/*
 * Checks which pastes are taken as attachments and which are left to the text field, judged by
 * whether the default action is prevented. Each case has a picture on the clipboard; what differs
 * is the text beside it and the path that the stubbed desktop bridge reports.
 */
import type { ClipboardEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react/pure';
import { useAgentComposerAttach } from './useAgentComposerAttach.ts';

const TABLE = '甲\t雨\n乙\t雪';

test.each([
  ['a table, which has a picture beside it, as text', TABLE, '', false],
  ['a screenshot as a file', '', '', true],
  ['a file that was copied in its folder as a file, not its name', 'map.png', '/home/map.png', true],
])('pastes %s', async (_, text, path, isTaken) => {
  const importPaths = vi.fn(async () => ({ paths: [] }));
  const writeBinaryFile = vi.fn(async () => {});
  // An empty path stands for a picture that has no file on disk.
  const project = { getPathForFile: () => path, pathExists: async () => false, importPaths, writeBinaryFile };
  vi.stubGlobal('vantoroDesktop', { project });
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/png' }));
  if (text) clipboardData.setData('text/plain', text);
  const { result, act } = await renderHook(() => useAgentComposerAttach('/work'));
  const preventDefault = vi.fn();
  const event = { clipboardData, preventDefault, stopPropagation() {} } as unknown as ClipboardEvent;
  await act(async () => result.current.onPaste(event));
  // Expects one call for a taken paste and none otherwise.
  expect(preventDefault).toHaveBeenCalledTimes(Number(isTaken));
});
