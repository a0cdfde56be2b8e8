import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { DiskOpLog } from './diskOpLog.ts';
import { folderWith } from './testFolder.ts';

test('records keep their order; day files stay for a week', async () => {
  const names = ['2026-03-01.log', '2026-03-02.log', '2026-3-1.log', 'perf/2026-01-01.log'];
  const folder = await folderWith(Object.fromEntries(names.map((name) => [`logs/${name}`, ''])));
  const log = new DiskOpLog(folder);
  await log.pruneOldDiskOpLogs(new Date(2026, 2, 8, 10).getTime());
  expect(await readdir(log.folder)).toEqual(['2026-03-02.log', '2026-3-1.log', 'perf']);

  vi.useFakeTimers({ now: new Date(2026, 2, 8, 10), toFake: ['Date'] });
  for (const op of ['a', 'b', 'c']) log.logDiskOp({ level: 'warn', op });
  await vi.waitFor(async () => {
    const lines = (await readFile(join(log.folder, '2026-03-08.log'), 'utf8')).trim().split('\n');
    expect(lines.map((line) => JSON.parse(line).op)).toEqual(['a', 'b', 'c']);
  });
});
