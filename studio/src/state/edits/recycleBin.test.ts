import { beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { withMeta } from '../document/metaEdits.ts';
import { openDocument } from '../document/openWork.ts';
import { setSaveStatus } from '../saving/saveStatus.ts';
import { openTestWork } from '../saving/testWork.ts';
import type { DeletedNodesRecord } from './nodes.ts';
import {
  appendRecycleBinEntry,
  formatEntryTimestamp,
  readRecycleBin,
  recycleBinPath,
  removeRecycleBinEntry,
} from './recycleBin.ts';
import { changeRecycleBinIn } from './testRecycleBin.ts';

const files = new Map<string, string>();
const change = vi.fn(changeRecycleBinIn(files));

beforeEach(() => {
  files.clear();
  const project = { readTextFileIfExists: async (path: string) => files.get(path) ?? null, changeRecycleBin: change };
  vi.stubGlobal('vantoroDesktop', { project });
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

test('deletions that come fast share a write; what a full disk refuses goes in once there is room for a save of that work', async () => {
  const work = createMinimalPloqSnapshot({ bundleId: 'rain' });
  openTestWork(work, '/work');
  change.mockRejectedValueOnce(new Error('ENOSPC'));
  const failing = ['a', 'b'].map((id) => appendRecycleBinEntry('/work', record('one'), id));
  for (const result of await Promise.allSettled(failing)) expect(result.status).toBe('rejected');
  // Another work may lie in the same place meanwhile.
  openDocument.open(createMinimalPloqSnapshot({ bundleId: 'snow' }), '/work');
  setSaveStatus('saved');
  expect(await idsIn('one')).toEqual([]);
  openDocument.open(work, '/work');
  openDocument.work.edit((latest) => withMeta(latest, { ...latest.main.meta, bundleId: 'storm' }));
  setSaveStatus('saved');
  setSaveStatus('idle');
  expect(await idsIn('one')).toEqual(['b', 'a']);

  for (let n = 0; n < 5; n++) void appendRecycleBinEntry('/work', record('one'), `del-${n}`);
  void appendRecycleBinEntry('/work', record('other'), 'first');
  void removeRecycleBinEntry('/work', 'del-3');
  expect(await idsIn('one')).toEqual(['del-4', 'del-2', 'del-1', 'del-0', 'b', 'a']);
  expect(change).toHaveBeenCalledTimes(3);
});

test('a damaged file shows as an empty recycle bin, and so does none', async () => {
  files.set(recycleBinPath('/work'), '[{"id": "old"');
  expect(await idsIn('one')).toEqual([]);
  vi.stubGlobal('vantoroDesktop', undefined);
  await appendRecycleBinEntry('/work', record('one'));
  expect(await idsIn('one')).toEqual([]);
});

test('times are local', () => {
  expect(formatEntryTimestamp(new Date(2025, 2, 7, 9, 5).getTime())).toBe('2025/03/07 09:05');
});
