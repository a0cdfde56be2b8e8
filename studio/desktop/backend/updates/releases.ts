// Finds released installers: in a list in the public storage, or through the backend if that list can't be read.
import { compareReleaseVersions, isReleaseVersion } from './versions.ts';

export type Platform = 'win' | 'mac';

/** An available installer. */
export interface Release {
  version: string;
  downloadUrl: string;
  /**
   * A SHA-256 in hexadecimal, in either case. Without it, the download is accepted only if it
   * finally came over https.
   */
  sha256?: string | undefined;
}

/**
 * An entry of the storage's list. Each field is optional because the JSON is only cast, not
 * checked.
 */
interface UpdateManifestItem {
  version?: string;
  platform?: string;
  channel?: string;
  /**
   * Only an explicit false withdraws an entry; a missing value counts as enabled.
   */
  enabled?: boolean;
  fileName?: string;
  uploadedAt?: string;
  /** Path within the storage. */
  storedName?: string;
  sha256?: string;
  releaseNotes?: string;
}

/**
 * Both bases are written without a slash at the end, since the paths added to them start with one.
 */
export interface ReleaseSource {
  ossBase: string;
  apiBase: string;
  platform: Platform;
  /** The running version. */
  version: string;
}

/**
 * The limits apply to each request in turn, so a check that falls back to the backend can spend 5
 * + 8 = 13 seconds on requests.
 */
const CHECK_TIMEOUT_MS = { manifest: 5000, backend: 8000 };
const NOTES_TIMEOUT_MS = { manifest: 4000, backend: 6000 };

/** Null if nothing is newer. Asks the backend, with the user's token, only if the storage's list can't be read. */
export async function findNewerRelease(source: ReleaseSource, token: () => Promise<string>): Promise<Release | null> {
  const items = await fetchOssManifest(source.ossBase, CHECK_TIMEOUT_MS.manifest);
  // An empty list is still an answer: it yields null without asking the backend. The token is
  // fetched only on the fallback.
  return items ? newestOf(items, source) : askBackend(source, await token());
}

/**
 * Turns a timeout, an HTTP error, bad JSON or a missing list into null, which callers must tell
 * apart from an empty list.
 */
async function fetchOssManifest(ossBase: string, timeoutMs: number): Promise<UpdateManifestItem[] | null> {
  try {
    // The changing query value gives each request its own address, so a cached copy of the list
    // isn't returned.
    const answer = await fetch(`${ossBase}/installers/manifest.json?_t=${Date.now()}`, {
      headers: { 'Cache-Control': 'no-cache', Accept: 'application/json' },
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!answer.ok) return null;
    const { items } = (await answer.json()) as { items?: unknown };
    // Null and plain values are dropped here, because the later filters read properties of each
    // entry.
    return Array.isArray(items) ? items.filter((item) => typeof item === 'object' && item !== null) : null;
  } catch {
    return null;
  }
}

const isStable = (platform: Platform) => (item: UpdateManifestItem) =>
  item.platform === platform && item.channel === 'stable';

/**
 * Sorts the newest version first. Among equal versions, a disk image wins on a Mac, then the later
 * upload.
 */
function newestOf(items: UpdateManifestItem[], { ossBase, platform, version: running }: ReleaseSource): Release | null {
  // False for each entry on Windows, which leaves ties there to the upload time.
  const isDiskImage = ({ fileName = '' }: UpdateManifestItem) => platform === 'mac' && /\.dmg$/i.test(fileName);
  const [newest] = items
    .filter(isStable(platform))
    .filter(({ enabled }) => enabled !== false)
    .toSorted(
      (a, b) =>
        compareReleaseVersions(b.version, a.version) ||
        Number(isDiskImage(b)) - Number(isDiskImage(a)) ||
        compareTexts(b.uploadedAt, a.uploadedAt),
    );
  // The list is sorted, so if its first entry isn't newer than the running version, no other is.
  if (!newest?.version || compareReleaseVersions(newest.version, running) <= 0) return null;
  // "/v/1.5.0.exe" becomes "v/1.5.0.exe", so the address has one slash after the base. An entry
  // without a stored name gets the platform's fixed "latest" path.
  const path =
    newest.storedName?.replace(/^\/+/, '') ||
    `installers/latest/${platform}/Vantoro.AI-Studio-${platform}-latest.${platform === 'mac' ? 'dmg' : 'exe'}`;
  return { version: newest.version, downloadUrl: `${ossBase}/${path}`, sha256: newest.sha256 };
}

/**
 * Orders by character codes, which puts timestamps in time order only if they share one format. A
 * missing one counts as the earliest.
 */
const compareTexts = (a = '', b = ''): number => (a === b ? 0 : a < b ? -1 : 1);

async function askBackend({ apiBase, platform, version }: ReleaseSource, token: string): Promise<Release | null> {
  const query = new URLSearchParams({ channel: 'stable', platform, currentVersion: version });
  const answer = await fetch(`${apiBase}/api/app/update/latest?${query.toString()}`, {
    headers: { Accept: 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
    signal: AbortSignal.timeout(CHECK_TIMEOUT_MS.backend),
  });
  // Failures are thrown here, not turned into null as for the list: no source is left to ask, and
  // null would mean that nothing is newer.
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  const { success, message, hasUpdate, item } = (await answer.json()) as {
    success?: boolean;
    message?: string;
    hasUpdate?: boolean;
    item?: Partial<Release>;
  };
  if (!success) throw new Error(message || '服务器没有答复更新信息');
  if (!hasUpdate || !item?.version || !item.downloadUrl) return null;
  // The version becomes part of a file's name, and the file at the address is run, so both are checked.
  if (!isReleaseVersion(item.version) || !/^https?:\/\//i.test(item.downloadUrl)) throw new Error('更新信息不合法');
  return { version: item.version, downloadUrl: item.downloadUrl, sha256: item.sha256 };
}

/** Finds the release notes of a version, in Markdown; "" if there are none. */
export async function findReleaseNotes({ ossBase, apiBase, platform, version }: ReleaseSource): Promise<string> {
  const items = await fetchOssManifest(ossBase, NOTES_TIMEOUT_MS.manifest);
  // Withdrawn entries count here, unlike in the search for an update, since the version in
  // question is already running.
  const listed = items?.filter(isStable(platform)).find((item) => item.version === version && item.releaseNotes);
  if (listed?.releaseNotes) return listed.releaseNotes;
  try {
    const query = new URLSearchParams({ channel: 'stable', platform, version });
    const answer = await fetch(`${apiBase}/api/app/update/notes?${query.toString()}`, {
      headers: { Accept: 'application/json' },
      signal: AbortSignal.timeout(NOTES_TIMEOUT_MS.backend),
    });
    // An HTTP error is treated as an answer without notes, so the caller gets "" and needn't
    // handle a failure.
    const { releaseNotes } = (answer.ok ? await answer.json() : {}) as { releaseNotes?: string };
    return releaseNotes ?? '';
  } catch {
    return '';
  }
}
