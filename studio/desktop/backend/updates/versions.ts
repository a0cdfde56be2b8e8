const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:-([A-Za-z0-9.]+))?$/;

interface Version {
  numbers: number[];
  preRelease: string;
}

/** A text that is no version counts as 0.0.0. */
function parseVersion(text: string): Version {
  const [, major = 0, minor = 0, patch = 0, preRelease = ''] = VERSION.exec(text) ?? [];
  return { numbers: [major, minor, patch].map(Number), preRelease };
}

/** 1 when the first is newer, -1 when the second is. A version comes after its own pre-releases. */
export function compareVersions(a: string, b: string): number {
  const [one, other] = [parseVersion(a), parseVersion(b)];
  for (const [index, number] of one.numbers.entries()) {
    const difference = Math.sign(number - other.numbers[index]!);
    if (difference !== 0) return difference;
  }
  if (one.preRelease === other.preRelease) return 0;
  if (!one.preRelease || !other.preRelease) return one.preRelease ? -1 : 1;
  return one.preRelease < other.preRelease ? -1 : 1;
}

/** Like `compareVersions`, for versions as people write them into a list of releases, such as "v1.2.0". */
export const compareReleaseVersions = (a = '', b = ''): number => compareVersions(cleaned(a), cleaned(b));

export const isReleaseVersion = (text: string): boolean => VERSION.test(cleaned(text));

const cleaned = (version: string) => version.trim().replace(/^v/i, '');
