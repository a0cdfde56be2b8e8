import { beforeEach, expect, test, vi } from 'vitest';
import type { VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import type { DeletedNodesRecord } from './nodes.ts';
import {
  appendRecycleBinEntry,
  formatEntryTimestamp,
  readAllRecycleBinEntries,
  readRecycleBin,
  recycleBinPath,
  removeRecycleBinEntry,
} from './recycleBin.ts';

const files = new Map<string, string>();
const read = vi.fn<(path: string) => Promise<string | null>>();
const BIN = recycleBinPath('/work');

beforeEach(() => {
  files.clear();
  read.mockImplementation(async (path) => files.get(path) ?? null);
  const project = {
    readTextFileIfExists: read,
    writeTextFile: async (path: string, text: string) => void files.set(path, text),
  };
  vi.stubGlobal('vantoroDesktop', { project } as unknown as VantoroDesktop);
});

const record = (chapterUnitId: string): DeletedNodesRecord => ({
  chapterIndex: 0,
  chapterUnitId,
  chapterLabel: '',
  scenes: [],
  interactions: [],
  connections: [],
  globalConnections: [],
});

const idsIn = async (unitId: string) => (await readRecycleBin('/work', unitId)).map(({ id }) => id);

test('each chapter keeps its latest deletions, however fast they come', async () => {
  void appendRecycleBinEntry('/work', record('other'), 'first');
  for (let n = 0; n <= 21; n++) void appendRecycleBinEntry('/work', record('one'), `del-${n}`);
  void removeRecycleBinEntry('/work', 'del-21', 'one');
  void appendRecycleBinEntry('/work', record('one'), 'del-20');
  void appendRecycleBinEntry('/work', record('other'), 'last');
  expect(await idsIn('one')).toEqual(Array.from({ length: 19 }, (_, index) => `del-${20 - index}`));
  expect(await idsIn('other')).toEqual(['last', 'first']);
  expect((await readAllRecycleBinEntries('/work')).at(-1)?.id).toBe('first');
});

test('what cannot be read is not overwritten', async () => {
  files.set(BIN, '[{"id": "old", "chapterUnitId": "one"}]');
  read.mockRejectedValueOnce(new Error('EBUSY'));
  await expect(appendRecycleBinEntry('/work', record('one'), 'new')).rejects.toThrow('EBUSY');
  expect(await idsIn('one')).toEqual(['old']);

  files.set(BIN, '[{"id": "old"');
  expect(await idsIn('one')).toEqual([]);
  await appendRecycleBinEntry('/work', record('one'), 'new');
  expect(await idsIn('one')).toEqual(['new']);
  expect([...files.values()]).toContain('[{"id": "old"');
});

test('without a project folder there is no recycle bin', async () => {
  await removeRecycleBinEntry('/work', 'x', 'one');
  vi.stubGlobal('vantoroDesktop', undefined);
  await appendRecycleBinEntry('/work', record('one'));
  expect([await idsIn('one'), files.size]).toEqual([[], 0]);
});

test('times are local', () => {
  expect(formatEntryTimestamp(new Date(2025, 2, 7, 9, 5).getTime())).toBe('2025/03/07 09:05');
});
