/*
 * Tests PerfLog on real files in a temporary folder: how session names become file names, how
 * calls share one queue, and which logs prepare deletes.
 */
import { mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PerfLog, sanitizeSessionName } from './perfLog.ts';

async function freshLog() {
  const folder = await mkdtemp(join(tmpdir(), 'perf-log-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return new PerfLog(folder);
}

test('a session name cannot leave the folder', () => {
  // A whole run of other characters becomes one dash, so the Chinese title shrinks to "-". Dots
  // stay, but without slashes they can't climb out of the folder.
  const cases = { ' 第 一 章 ': '-', '  ': 'session', '../../a b': '..-..-a-b', ['x'.repeat(200)]: 'x'.repeat(96) };
  for (const [name, safe] of Object.entries(cases)) expect(sanitizeSessionName(name)).toBe(safe);
});

test('lines of overlapping calls stay together; old logs go at the next start', async () => {
  const log = await freshLog();
  // The second call starts before the first has written. The empty line is dropped and the number
  // becomes text.
  await Promise.all([log.append('run', ['a', 1, '']), log.append('run', ['b'])]);
  expect(await readFile(join(log.folder, 'run.jsonl'), 'utf8')).toBe('a\n1\nb\n');
  expect([await log.append('run', []), await log.append('run', 'a')]).toEqual([false, false]);

  const day = 86_400;
  const now = Date.now() / 1000;
  // utimes takes seconds. Eight days is past the limit of seven, but old.txt stays because only
  // .jsonl files are considered.
  for (const [name, days] of Object.entries({ 'old.jsonl': 8, 'new.jsonl': 6, 'old.txt': 8 })) {
    await writeFile(join(log.folder, name), '');
    await utimes(join(log.folder, name), now, now - days * day);
  }
  await log.prepare();
  expect(await readdir(log.folder)).toEqual(['new.jsonl', 'old.txt', 'run.jsonl']);
});
