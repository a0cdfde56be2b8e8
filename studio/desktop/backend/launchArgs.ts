/** Reads the command line. Another product that starts the studio may pass on its signed-in user. */
import type { LaunchInfo, ParentUser } from '../bridge/records.ts';

export interface ArgvAuthCode {
  code: string;
  codeVerifier?: string;
}

export interface ArgvToken {
  jwt: string;
  /** Unix seconds. */
  expiresAt: number;
}

const DAY_SECONDS = 86_400;

/**
 * Null if there is no code or a blank one. The first matching option decides alone: `--auth-code=
 * --code=b` gives null, not `b`.
 */
export function parseArgvAuthCode(argv = process.argv): ArgvAuthCode | null {
  const code = valueOf(argv, '--auth-code=', '--code=')?.trim();
  if (!code) return null;
  const verifier = valueOf(argv, '--code-verifier=');
  // A verifier that was given but is empty stays an empty string, so the caller can tell it from
  // one that was not given.
  return verifier === undefined ? { code } : { code, codeVerifier: verifier.trim() };
}

export function parseArgvToken(argv = process.argv): ArgvToken | null {
  const jwt = valueOf(argv, '--auth-token=')?.trim();
  if (!jwt) return null;
  const expiry = valueOf(argv, '--auth-token-exp=');
  // Without an expiry the token is taken to last a day from now. `parseInt` reads leading digits,
  // so `77x` gives 77, while `x` gives NaN and discards the token.
  const expiresAt = expiry === undefined ? Math.floor(Date.now() / 1000) + DAY_SECONDS : Number.parseInt(expiry, 10);
  return Number.isNaN(expiresAt) ? null : { jwt, expiresAt };
}

/** Removes the sign-in code and token from `argv`, in place. */
export function dropSignInArgs(argv: string[]): void {
  const isKept = (argument: string) => !/^--(auth-code|code|auth-token)=/.test(argument);
  // The filtered copy is built before `splice` empties the array, and the same array is refilled,
  // so whoever holds it sees the change.
  argv.splice(0, argv.length, ...argv.filter(isKept));
}

export function parseParentUser(argv = process.argv): ParentUser | null {
  // The two sources are not merged: once the payload yields a user, the separate fields are
  // ignored altogether.
  return userFromPayload(valueOf(argv, '--parent-user-payload=')?.trim()) ?? userFromFields(argv);
}

function userFromPayload(payload: string | undefined): ParentUser | null {
  if (!payload) return null;
  try {
    // Node's decoder takes the URL variant of base64 too and skips characters it does not know, so
    // a damaged payload shows up as a JSON error, caught below.
    const profile: unknown = JSON.parse(Buffer.from(payload, 'base64').toString('utf8'));
    if (typeof profile !== 'object' || profile === null) return null;
    const record = profile as Record<string, unknown>;
    // Takes the first name whose value is a string: `{ userId: 5, id: '7' }` gives `7`. An empty
    // string also counts as found, so it hides the names after it.
    const read = (...names: string[]) => names.map((name) => record[name]).find((value) => typeof value === 'string');
    const userId = read('userId', 'id')?.trim();
    if (!userId) return null;
    return {
      userId,
      ...present({
        username: read('username')?.trim(),
        nickname: read('nickname', 'name')?.trim(),
        avatarUrl: read('avatarUrl', 'avatar')?.trim(),
        phone: read('phone', 'mobile')?.trim(),
        email: read('email')?.trim(),
      }),
      rawProfile: record,
    };
  } catch (error) {
    console.warn('[argv] 解析 --parent-user-payload 异常:', error);
    return null;
  }
}

function userFromFields(argv: string[]): ParentUser | null {
  // Blank values become undefined here and are then left out by `present`; the payload's blank
  // strings are kept.
  const read = (name: string) => valueOf(argv, `--parent-${name}=`)?.trim() || undefined;
  const userId = read('user-id');
  if (!userId) return null;
  return {
    userId,
    ...present({
      username: read('username'),
      nickname: decoded(read('nickname')),
      avatarUrl: decoded(read('avatar')),
      phone: read('phone'),
      email: read('email'),
    }),
  };
}

/** The project folder. What follows `--project` is always taken as the folder, even if it looks like an option. */
export function parseProjectArg(argv = process.argv): string | null {
  for (const [index, argument] of argv.entries()) {
    if (argument === '--project' || argument === '-p') {
      // Undefined when the option is the last argument; the loop then goes on and ends in null.
      const folder = argv[index + 1]?.trim();
      if (folder) return folder;
    }
    if (argument.startsWith('--project=')) return argument.slice('--project='.length).trim() || null;
  }
  return null;
}

export function hasLoginArg(argv = process.argv): boolean {
  return argv.includes('--login');
}

export function getLaunchInfo(argv = process.argv): LaunchInfo {
  // The option's presence is what counts as a launch by a parent app, even if its value is empty.
  const parentAppId = valueOf(argv, '--parent-app=') ?? null;
  return {
    parentAppId,
    parentVersion: valueOf(argv, '--parent-version=') ?? null,
    launchedFromParentApp: parentAppId !== null,
    parentUser: parseParentUser(argv),
    hasAuthCode: parseArgvAuthCode(argv) !== null,
  };
}

/** The value of the first argument that has one of the prefixes, even if the value is empty. */
function valueOf(argv: string[], ...prefixes: string[]): string | undefined {
  for (const argument of argv) {
    // The order of the arguments decides, not that of the prefixes: `--code=a --auth-code=b` gives
    // `a`.
    const prefix = prefixes.find((one) => argument.startsWith(one));
    if (prefix) return argument.slice(prefix.length);
  }
  return undefined;
}

/**
 * A malformed escape such as a lone `%` makes `decodeURIComponent` throw; the text is then
 * returned as it came.
 */
function decoded(text: string | undefined): string | undefined {
  try {
    return text && decodeURIComponent(text);
  } catch {
    return text;
  }
}

/**
 * Drops the undefined entries, so that spreading the result adds no keys without a value.
 */
function present<T extends Record<string, string | undefined>>(fields: T): { [K in keyof T]?: string } {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [K in keyof T]?: string;
  };
}
