/*
 * Feeds hand-made argument lists to the launch argument parsers and compares the whole result,
 * mostly for input that is empty, malformed or given twice. Nothing is read from the real command
 * line, as each call passes its own list.
 */
import { expect, test, vi } from 'vitest';
import { getLaunchInfo, parseArgvAuthCode, parseArgvToken, parseParentUser, parseProjectArg } from './launchArgs.ts';

const payload = (value: unknown) => `--parent-user-payload=${Buffer.from(JSON.stringify(value)).toString('base64url')}`;

test('sign-in data: the first matching option counts, also when it is empty', () => {
  expect(parseArgvAuthCode(['--code=a', '--auth-code=b'])).toEqual({ code: 'a' });
  expect(parseArgvAuthCode(['--auth-code=', '--code=b'])).toBeNull();
  expect(parseArgvAuthCode(['--code=a', '--code-verifier='])).toEqual({ code: 'a', codeVerifier: '' });

  vi.useFakeTimers({ now: 1_000_900 });
  // The clock stands at 1,000,900 ms, which is cut to 1000 whole seconds; with a day added the
  // token expires at 87,400.
  expect(parseArgvToken(['--auth-token= t '])).toEqual({ jwt: 't', expiresAt: 1000 + 86_400 });
  expect(parseArgvToken(['--auth-token=t', '--auth-token-exp=77x'])).toEqual({ jwt: 't', expiresAt: 77 });
  expect(parseArgvToken(['--auth-token=t', '--auth-token-exp=x'])).toBeNull();
});

test('the project folder', () => {
  // A blank word after `--project` lets the search go on to `/b`, whereas an empty `--project=`
  // ends it with null.
  const cases: [string[], string | null][] = [
    [['--project', ' /a b '], '/a b'],
    [['-p', '--odd'], '--odd'],
    [['--project'], null],
    [['--project=', '-p', '/a'], null],
    [['--project', ' ', '--project=/b'], '/b'],
  ];
  for (const [argv, folder] of cases) expect(parseProjectArg(argv)).toBe(folder);
});

test('the host app’s user comes from the payload, else from the separate fields', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const fields = ['--parent-user-id=7', '--parent-nickname=%E5%B0%8F%E6%98%8E', '--parent-avatar=%', '--parent-phone='];
  const separate = { userId: '7', nickname: '小明', avatarUrl: '%' };

  expect(parseParentUser([payload({ id: ' 5 ', name: '阿雨' }), ...fields])).toEqual({
    userId: '5',
    nickname: '阿雨',
    rawProfile: { id: ' 5 ', name: '阿雨' },
  });
  // A numeric id is not accepted, so the separate fields are used, without a warning because the
  // payload itself was readable.
  expect(parseParentUser([payload({ userId: 5 }), ...fields])).toEqual(separate);
  expect(warn).not.toHaveBeenCalled();
  expect(parseParentUser(['--parent-user-payload=!!', ...fields])).toEqual(separate);
  expect(warn).toHaveBeenCalledOnce();
  expect(getLaunchInfo(['--parent-app='])).toMatchObject({ parentAppId: '', launchedFromParentApp: true });
});
