/** The download links of the sibling product, and requests for newer ones from its site. */
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { CORVELLINA_OFFICIAL_URL } from '../../../desktop/bridge/corvellina.ts';

const DOWNLOADS_URL = 'https://downloads.corvellina.example.com/canvas';

/**
 * Part of the three file names below, so raise it only when the archives of that version are
 * available for download.
 */
export const BUILT_IN_VERSION = '1.4.10';

/**
 * These names are also the fields that `fetchDownloadLinks` looks for in the answer of the site.
 * Renaming one here alone would stop its updates.
 */
export const DEFAULT_LINKS = {
  canvasWin: `${DOWNLOADS_URL}/corvellina-${BUILT_IN_VERSION}-win-x64.zip`,
  canvasMacAppleSilicon: `${DOWNLOADS_URL}/corvellina-${BUILT_IN_VERSION}-mac-arm64.zip`,
  canvasMacIntel: `${DOWNLOADS_URL}/corvellina-${BUILT_IN_VERSION}-mac-x64.zip`,
};

export type DownloadLinks = typeof DEFAULT_LINKS;
export type PlatformKey = 'mac_apple' | 'mac_intel' | 'win';

export const PLATFORM_OPTIONS: readonly { key: PlatformKey; link: keyof DownloadLinks }[] = [
  { key: 'mac_apple', link: 'canvasMacAppleSilicon' },
  { key: 'mac_intel', link: 'canvasMacIntel' },
  { key: 'win', link: 'canvasWin' },
];

/**
 * The `Record` type makes the compiler ask for texts when a platform is added.
 */
const TEXTS: Record<PlatformKey, { segment: string; download: string; target: string }> = {
  mac_apple: {
    segment: 'macOS (Apple 芯片)',
    download: '下载 macOS 版 (Apple 芯片)',
    target: '适用于 Apple Silicon (M1/M2/M3/M4) 系列芯片 · macOS 10.15+',
  },
  mac_intel: {
    segment: 'macOS (Intel 芯片)',
    download: '下载 macOS 版 (Intel 芯片)',
    target: '适用于 Intel x64 处理器设备 · macOS 10.15+',
  },
  win: {
    segment: 'Windows (64位)',
    download: '下载 Windows 版 (64位)',
    target: '适用于 Windows 10 / 11 64位操作系统',
  },
};

/**
 * Builds one function for each kind of text: `getSegmentLabel('win', t)` looks up
 * `welcome.corvellina_tab.segment_win` and hands over 'Windows (64位)' as the second argument.
 */
const text = (kind: keyof (typeof TEXTS)[PlatformKey]) => (key: PlatformKey, t: TranslateFn) =>
  t(`welcome.corvellina_tab.${kind}_${key}`, TEXTS[key][kind]);

export const getSegmentLabel = text('segment');
export const getDownloadLabel = text('download');
export const getTargetDesc = text('target');

/** Fetches newer download links from the site. Only web addresses are accepted, since the system opens them. */
export async function fetchDownloadLinks(): Promise<Partial<DownloadLinks>> {
  // Looks for the known names only, so other fields are dropped. A missing or unfit link is left
  // out instead of being undefined, so spreading the result over `DEFAULT_LINKS` keeps the
  // built-in one.
  const answer = await fetchJson('/api/site-config/download-links');
  return Object.fromEntries(
    Object.keys(DEFAULT_LINKS)
      .map((name) => [name, answer[name]] as const)
      .filter(([, link]) => typeof link === 'string' && /^https?:\/\//i.test(link)),
  );
}

/** Fetches the latest version: for Windows, or on a Mac for the selected chip. Empty if there is none. */
export async function fetchLatestVersion(selected: PlatformKey, isMac: boolean): Promise<string> {
  const platform = isMac ? 'darwin' : 'win32';
  // 'mac_intel' on a Mac gives darwin and x64. Elsewhere the selection has no effect: the request
  // is for win32 and x64.
  const arch = isMac && selected !== 'mac_intel' ? 'arm64' : 'x64';
  const { version } = await fetchJson(`/api/desktop/releases/latest?platform=${platform}&arch=${arch}`);
  return typeof version === 'string' ? version : '';
}

/**
 * Rejects if the network fails or the body is not JSON, and both callers pass that on. The cast
 * checks nothing, so they test the type of each field.
 */
async function fetchJson(path: string): Promise<Record<string, unknown>> {
  const response = await fetch(CORVELLINA_OFFICIAL_URL + path);
  return (await response.json()) as Record<string, unknown>;
}
