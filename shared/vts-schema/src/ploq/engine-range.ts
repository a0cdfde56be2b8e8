/** Which versions of the player runtime an extension works with. */

/** The version of the player runtime that this system implements. */
export const VTS_ENGINE_VERSION = '1.0.0';

export type VersionTriple = readonly [major: number, minor: number, patch: number];

/** Pre-release and build data may follow the numbers, but are ignored. */
const SEMVER_RE = /^(\d+)\.(\d+)\.(\d+)(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;
const TOKEN_RE = /^(>=|<=|[><=^~]?)(.*)$/;
const PARTIAL_RE = /^(\d+)(?:\.(\d+))?$/;

export function parseVersion(text: string): VersionTriple | undefined {
  const match = SEMVER_RE.exec(text.trim());
  return match ? [Number(match[1]), Number(match[2]), Number(match[3])] : undefined;
}

export function compareVersions(a: VersionTriple, b: VersionTriple): -1 | 0 | 1 {
  const difference = a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
  return difference < 0 ? -1 : difference > 0 ? 1 : 0;
}

/** Splits a range into its alternatives, which "||" separates. In each, all tokens must hold. */
function alternatives(range: string): string[][] {
  return range.split('||').map((part) => part.split(/[\s,]+/).filter(Boolean));
}

export function isValidEngineRange(range: string): boolean {
  return range.trim() !== '' && alternatives(range).every((tokens) => tokens.every((token) => parseToken(token)));
}

export function satisfiesEngineRange(range: string, version = VTS_ENGINE_VERSION): boolean {
  const triple = parseVersion(version);
  if (!triple || !isValidEngineRange(range)) return false;
  return alternatives(range).some((tokens) => tokens.every((token) => satisfiesToken(triple, token)));
}

/** The versions from `from` up to, not including, `to`. */
interface Bounds {
  from?: VersionTriple;
  to?: VersionTriple;
}

function satisfiesToken(version: VersionTriple, token: string): boolean {
  const bounds = parseToken(token);
  if (!bounds) return false;
  const { from, to } = bounds;
  return (!from || compareVersions(version, from) >= 0) && (!to || compareVersions(version, to) < 0);
}

function parseToken(token: string): Bounds | undefined {
  if (token === '*' || token === 'x' || token === 'X') return {};
  const [, operator = '', text = ''] = TOKEN_RE.exec(token) ?? [];
  const version = parseVersion(text);
  if (version) {
    const [major, minor, patch] = version;
    const next: VersionTriple = [major, minor, patch + 1];
    if (operator === '^') {
      return { from: version, to: major > 0 ? [major + 1, 0, 0] : minor > 0 ? [0, minor + 1, 0] : next };
    }
    return boundsOf(operator, version, operator === '~' ? [major, minor + 1, 0] : next);
  }
  const partial = PARTIAL_RE.exec(text);
  if (!partial) return undefined;
  const major = Number(partial[1]);
  const minor = Number(partial[2] ?? 0);
  // A partial version such as "1.2" means all versions that begin with it, also after "^" and "~".
  return boundsOf(operator, [major, minor, 0], partial[2] ? [major, minor + 1, 0] : [major + 1, 0, 0]);
}

function boundsOf(operator: string, first: VersionTriple, afterLast: VersionTriple): Bounds {
  if (operator === '>=') return { from: first };
  if (operator === '<=') return { to: afterLast };
  if (operator === '>') return { from: afterLast };
  if (operator === '<') return { to: first };
  return { from: first, to: afterLast };
}

/** Throws if the range excludes this version. A missing range allows all versions, an empty one none. */
export function assertEngineRangeCompatible(range: string | undefined, version = VTS_ENGINE_VERSION): void {
  if (range === undefined) return;
  if (!isValidEngineRange(range)) throw new Error(`ENGINE_RANGE_MISMATCH: engineRange 非法：${range}`);
  if (!satisfiesEngineRange(range, version)) {
    throw new Error(`ENGINE_RANGE_MISMATCH: 扩展要求引擎 ${range.trim()}，当前引擎 ${version} 不兼容，拒绝装载`);
  }
}
