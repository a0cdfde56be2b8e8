import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startDevBackend } from '../../../tools/dev-backend/server.ts';
import { chatWithLocalLlm } from './relay.ts';
import { LocalModelSettings } from './settings.ts';

const KEY = 'sk-secret';
const secrets = {
  isAvailable: true,
  encrypt: (text: string) => Buffer.from(text).toReversed(),
  decrypt: (data: Uint8Array) => Buffer.from(data.toReversed()).toString(),
};

async function newFolder() {
  const folder = await mkdtemp(join(tmpdir(), 'local-model-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

test.each([true, false])('the key is kept but never in the clear (key service: %s)', async (isAvailable) => {
  const folder = await newFolder();
  const settings = new LocalModelSettings(folder, { ...secrets, isAvailable });
  await settings.save({ apiKey: ` ${KEY} `, modelId: 'm' });
  const view = await settings.save({ source: 'local', apiKey: '' });
  expect([view.hasKey, view.modelId, view.keyIsTemporary ?? false]).toEqual([true, 'm', !isAvailable]);
  expect(JSON.stringify(view) + (await readFile(join(folder, 'local-llm.json'), 'utf8'))).not.toContain(KEY);
  const decrypt = () => expect.unreachable('another machine');
  expect((await new LocalModelSettings(folder, { ...secrets, decrypt }).read()).config.hasKey).toBe(false);
  expect((await settings.clearKey()).hasKey).toBe(false);
});

test('a key that an older studio has stored in the clear is encrypted with the next save', async () => {
  const file = join(await newFolder(), 'local-llm.json');
  await writeFile(file, JSON.stringify({ apiKeyPlain: KEY }));
  const settings = new LocalModelSettings(dirname(file), secrets);
  await settings.save({ modelId: 'm' });
  expect([(await settings.read()).key, (await readFile(file, 'utf8')).includes(KEY)]).toEqual([KEY, false]);
});

test.each([
  ['localhost:1234', 'http://localhost:1234'],
  ['192.168.0.7:8000/v1', 'http://192.168.0.7:8000/v1'],
  ['studio-pc.local', 'http://studio-pc.local'],
  ['api.models.test/v1', 'https://api.models.test/v1'],
  [' HTTP://a.test ', 'HTTP://a.test'],
])('the address "%s" is %s', async (baseUrl, stored) => {
  const settings = new LocalModelSettings(await newFolder(), secrets);
  expect((await settings.save({ baseUrl })).baseUrl).toBe(stored);
});

test('a call reaches the endpoint in its own form, and a refusal does not quote the key', async () => {
  const backend = await startDevBackend();
  onTestFinished(() => backend.close());
  const settings = new LocalModelSettings(await newFolder(), secrets);
  const messages = [
    { role: 'assistant', toolCalls: [{ id: 'a', function: { name: 'read', arguments: '{}' } }] },
    { role: 'tool', toolCallId: 'a', content: '{}' },
  ];
  const chat = () => chatWithLocalLlm(settings, { requestId: 'r', messages, tools: [] }, new AbortController().signal);
  await expect(chat()).rejects.toThrow('当前未切换到本地模型');
  await settings.save({ source: 'local', modelId: 'm', apiKey: KEY, baseUrl: `${backend.url}/v1/` });
  backend.scriptAgent([
    { text: '好', calls: [{ name: 'write' }] },
    { status: 401, text: `bad key ${KEY}` },
  ]);
  expect(await chat()).toMatchObject({ content: '好', toolCalls: [{ function: { name: 'write', arguments: '{}' } }] });
  await expect(chat()).rejects.toThrow(/^本地模型返回 401：.*bad key \*\*\*/);
  const answers = [
    { error: 'no such model' },
    { choices: [{ message: { content: [{ text: '分' }, { text: '段' }] } }] },
    { choices: [{ message: { content: '<think>想</think>\n好' } }] },
    { choices: [{ message: null }] },
  ];
  backend.answer('POST /v1/chat/completions', () => ({ body: answers.shift() }));
  await expect(chat()).rejects.toThrow('no such model');
  expect(await chat()).toMatchObject({ content: '分段' });
  expect(await chat()).toMatchObject({ content: '好', thinking: '想' });
  expect(await chat()).toMatchObject({ content: '', toolCalls: [] });
});
