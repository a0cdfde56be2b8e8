/*
 * Checks how network errors are worded, that an outage is logged once per key until it is cleared,
 * and that a failed probe returns a result.
 */
import { expect, test } from 'vitest';
import {
  clearOutage,
  describeNetworkFailure,
  isOutageActive,
  logOutageOnce,
  MAX_TRACKED_OUTAGES,
  probeBackend,
} from './reachability.ts';

/**
 * Puts the code `depth` causes below the outer error. At depth 4 it lies beyond the search limit
 * of 3, so only the message is left.
 */
const nested = (code: string, depth: number): Error =>
  Object.assign(new Error('fetch failed'), depth ? { cause: nested(code, depth - 1) } : { code });

test('a network failure is told in one line that names its cause', () => {
  const cases: [unknown, string][] = [
    [nested('ECONNREFUSED', 1), 'ECONNREFUSED：端口无人监听，后端服务未启动或端口配置不对'],
    [nested('ECONNREFUSED', 4), 'fetch failed'],
    [Object.assign(new Error('read EPIPE'), { code: 'EPIPE' }), 'read EPIPE'],
    [Object.assign(new Error('broken'), { code: 'EPIPE' }), 'EPIPE：broken'],
    ['', '未知网络错误'],
  ];
  for (const [error, line] of cases) expect(describeNetworkFailure(error)).toBe(line);
});

test('an outage is logged once until its target answers; a full set starts anew', () => {
  const logged: string[] = [];
  const fail = (key: string) => logOutageOnce(key, () => logged.push(key));
  fail('a');
  fail('a');
  clearOutage('a');
  fail('a');
  expect(logged).toEqual(['a', 'a']);

  // `a` is still active, so these keys fill the set exactly; the next one empties it and is then
  // added alone.
  for (let i = 1; i < MAX_TRACKED_OUTAGES; i++) fail(`key ${i}`);
  fail('one too many');
  expect([isOutageActive('a'), isOutageActive('one too many')]).toEqual([false, true]);
  // The set belongs to the module and would otherwise keep this key for later tests.
  clearOutage('one too many');
});

test('a probe never throws', async () => {
  expect(await probeBackend('http://127.0.0.1:1/')).toMatchObject({ ok: false });
});
