/*
 * Calls the agreement handlers through a fake runtime and reads their file directly, to show that
 * an answer is stored by the time its call resolves.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FakeWindow, fakeRuntime } from '../runtime/fakeRuntime.ts';
import { folderWith } from '../project/testFolder.ts';
import { registerAgreementHandlers } from './agreements.ts';

test("each of the author's answers is on the disk when its call ends, and answers given at once are all kept", async () => {
  const runtime = fakeRuntime({ userDataFolder: await folderWith() });
  const from = new FakeWindow();
  registerAgreementHandlers(runtime);
  const ask = (channel: string, ...args: unknown[]) => runtime.call(from, channel, ...args);
  // Each call reads the file, adds its key and writes it back. Without the queue both could start
  // from the same content, and one answer would be lost.
  await Promise.all(['a', 'b'].map((key) => ask('project:keep-agreement', key, 'yes')));
  // An empty answer replaces "yes" under its key; it doesn't remove the key.
  await ask('project:keep-agreement', 'a', '');
  const file = join(runtime.app.userDataFolder, 'extension-agreements.json');
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ a: '', b: 'yes' });
  expect(await ask('project:read-agreements')).toEqual({ a: '', b: 'yes' });
});
