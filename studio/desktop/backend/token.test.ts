/*
 * Runs DesktopTokens on a temporary folder that is new for each test. Several instances on one
 * folder act as restarts of the app: memory is lost, and only desktop-token.json and a shared argv
 * array carry over. Each instance gets its own argv option, because the default is the test
 * process's arguments and signing in or out removes entries from the array. Expiry is tested by
 * moving the clock, not by waiting.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startDevBackend } from '../../../tools/dev-backend/server.ts';
import { DesktopTokens } from './token.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'token-'));
  return () => rm(folder, { recursive: true });
});

const swap = (text: string) => text.split('').toReversed().join('');
/**
 * Reversal keeps the round trip checkable: "secret" is encrypted as "terces", so the readable
 * token can't appear in the file.
 */
const safe = {
  isAvailable: true,
  encrypt: (text: string) => Buffer.from(swap(text)),
  decrypt: (data: Uint8Array) => swap(Buffer.from(data).toString()),
};
const none = { ...safe, isAvailable: false };
/**
 * Token ends are in whole seconds, while the clock counts milliseconds.
 */
const inSeconds = (seconds: number) => Math.floor(Date.now() / 1000) + seconds;
const saved = () => readFile(join(folder, 'desktop-token.json'), 'utf8');

test('a session outlives a restart, encrypted wherever the system can', async () => {
  const token = { jwt: 'secret', expiresAt: inSeconds(500), vtsUserId: '7', nickname: '阿雨' };
  await new DesktopTokens(folder, none, { argv: [] }).setCurrentToken(token);
  expect(await saved()).toContain('"jwt": "secret"');

  const restarted = new DesktopTokens(folder, safe, { argv: [] });
  // Both calls share one bootstrap. It rewrites the clear token in encrypted form before it
  // resolves, so the file can be checked straight afterwards.
  expect(await Promise.all([restarted.ensureValidToken(), restarted.ensureValidToken()])).toEqual(['secret', 'secret']);
  expect(await saved()).not.toContain('secret');
  expect(await new DesktopTokens(folder, safe, { argv: [] }).bootstrapToken()).toEqual(token);

  await restarted.clearCurrentToken();
  expect(await restarted.ensureValidToken()).toBe('');
});

test('a token that is about to end, or a damaged file, counts as signed out', async () => {
  // The first record can't be parsed, the second has no token, and 119 seconds is just inside the
  // 120-second buffer.
  for (const record of ['{', '{}', JSON.stringify({ jwt: 'x', expiresAt: inSeconds(119) })]) {
    await writeFile(join(folder, 'desktop-token.json'), record);
    expect(await new DesktopTokens(folder, none, { argv: [] }).ensureValidToken()).toBe('');
  }
});

test('a session that runs out is told of once, and not while another takes its place', async () => {
  onTestFinished(() => void vi.useRealTimers());
  const now = Date.now();
  const token = { jwt: 'first', expiresAt: inSeconds(500), vtsUserId: '7', nickname: '阿雨' };
  const onExpired = vi.fn<() => void>();
  const tokens = new DesktopTokens(folder, none, { argv: [], onExpired });
  await tokens.setCurrentToken(token);
  // 600 seconds have passed, so the 500-second token is over.
  vi.setSystemTime(now + 600_000);
  // Not awaited on purpose: the lookup is still under way when the second token is set, and must
  // return that one without reporting an expiry.
  const looked = tokens.ensureValidToken();
  await tokens.setCurrentToken({ ...token, jwt: 'second', expiresAt: inSeconds(500) });
  expect([await looked, onExpired.mock.calls]).toEqual(['second', []]);
  vi.setSystemTime(now + 1_200_000);
  // The first call reports the expiry and empties the current token, so the second has nothing
  // left to report.
  expect([await tokens.ensureValidToken(), await tokens.ensureValidToken()]).toEqual(['', '']);
  expect(onExpired).toHaveBeenCalledOnce();

  const argv = ['--auth-token=given', `--auth-token-exp=${inSeconds(500)}`];
  const launched = new DesktopTokens(folder, none, { argv, onExpired });
  expect(await launched.ensureValidToken()).toBe('given');
  // The launch token was valid at construction and ended at 1,700 seconds. At 1,800 it must not be
  // adopted again.
  vi.setSystemTime(now + 1_800_000);
  expect([await launched.ensureValidToken(), onExpired.mock.calls.length]).toEqual(['', 2]);
});

test('launch data signs in until the user signs out himself', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const backend = await startDevBackend();
  // The code is tried before the token, which is used only if the exchange fails.
  const options = { apiBase: backend.url, argv: ['--code=once', '--auth-token=given'] };
  const tokens = new DesktopTokens(folder, safe, options);
  expect(await tokens.bootstrapToken()).toMatchObject({ jwt: 'dev-token', nickname: '本地作者' });
  expect(await tokens.checkUserSession()).toEqual({ authenticated: true, isAdmin: true });

  backend.setFault('503', '/api/auth/oidc');
  expect(await new DesktopTokens(folder, safe, options).ensureValidToken()).toBe('given');
  expect(warn).toHaveBeenCalledWith('[desktopAuth] OIDC 兑换接口返回 HTTP', 503);

  await tokens.clearCurrentToken();
  expect(await tokens.ensureValidToken()).toBe('');
  // A restart passes the same arguments on.
  expect(options.argv).toEqual([]);
  expect(await tokens.checkUserSession()).toMatchObject({ authenticated: false, reason: '用户未登录' });
  await backend.close();
});
