/**
 * Loads and saves chords. The user's own are kept on this device and, unless sync is off, in the account; the site's
 * only on the backend.
 */
import { isPlainObject } from '#schema';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { throwOnOutage } from '#studio/auth/outage.ts';
import { scopedKeyFor } from '#studio/auth/session/userStorage.ts';
import { translate } from '#studio/i18n/language.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';
import { followStoredText, readStoredText, storeText } from '#studio/platform/storedText.ts';
import type { ShortcutOverrides } from './bindings.ts';

const SHORT_KEY = 'vts-creator-shortcuts';
const SYNC_KEY = 'vts-creator-shortcuts-sync';
/** Set while changes made on this device wait to be sent to the account. */
const UNSENT_KEY = 'vts-creator-shortcuts-unsent';

/**
 * Anything but a plain object counts as no overrides. The entries aren't checked here:
 * `resolveBindings` replaces a value that isn't a list and drops texts that aren't chords.
 */
export function readCachedOverrides(userId: string | null): ShortcutOverrides {
  const stored = parseJson(read(SHORT_KEY, userId));
  return isPlainObject(stored) ? (stored as ShortcutOverrides) : {};
}

/**
 * `follow` is told of a change but gets no chords; it has to read them again.
 */
export const followCachedOverrides = (userId: string | null, follow: () => void) =>
  followStoredText(scopedKeyFor(userId, SHORT_KEY), follow);

export const writeCachedOverrides = (userId: string | null, overrides: ShortcutOverrides): void =>
  write(SHORT_KEY, userId, JSON.stringify(overrides));

/**
 * Sync is on until it is turned off: a missing value counts as on, and only '0' as off.
 */
export const readSyncEnabled = (userId: string | null): boolean => read(SYNC_KEY, userId) !== '0';
export const writeSyncEnabled = (userId: string | null, isEnabled: boolean): void =>
  write(SYNC_KEY, userId, isEnabled ? '1' : '0');

/**
 * Here a missing value means no, unlike for sync, so a device that never stored the mark has
 * nothing to send.
 */
export const hasUnsentOverrides = (userId: string | null): boolean => read(UNSENT_KEY, userId) === '1';
export const writeUnsent = (userId: string | null, isUnsent: boolean): void =>
  write(UNSENT_KEY, userId, isUnsent ? '1' : '0');

/**
 * The user's id is part of the key, so people who share a device keep separate chords, settings
 * and marks. Null stands for nobody signed in.
 */
const read = (key: string, userId: string | null) => readStoredText(scopedKeyFor(userId, key));
const write = (key: string, userId: string | null, value: string) => storeText(scopedKeyFor(userId, key), value);

/**
 * The failure text is translated at each call and not at import, so it follows the language in
 * use.
 */
export const fetchOverrides = () => load('/api/shortcuts', translate('shortcuts.load_failed', '读取快捷键配置失败'));
export const fetchSiteOverrides = () =>
  load('/api/site-shortcuts', translate('shortcuts.site_load_failed', '读取站点快捷键配置失败'));
export const saveOverrides = (overrides: ShortcutOverrides) =>
  save('/api/shortcuts', overrides, translate('shortcuts.save_failed', '保存快捷键配置失败'));
export const saveSiteOverrides = (overrides: ShortcutOverrides) =>
  save('/api/site-shortcuts', overrides, translate('shortcuts.site_save_failed', '保存站点快捷键配置失败'));

const failed = (label: string, value: string) =>
  new Error(translate('common.labelled', '{label}：{value}', { label, value }));

const ACCEPT = { Accept: 'application/json' };

/**
 * Rejects on failure instead of returning an empty object, so that a caller can tell an
 * unreachable account from one without chords. Empty bindings are a valid answer.
 */
async function load(path: string, failure: string): Promise<ShortcutOverrides> {
  const response = await fetch(API_BASE + path, { headers: ACCEPT, credentials: 'include' });
  // Comes before the check of `ok`, so that an outage such as a 504 is reported as one and not as
  // a plain "HTTP 504".
  throwOnOutage(response);
  if (!response.ok) throw failed(failure, `HTTP ${response.status}`);
  const answer = (await response.json()) as { success?: unknown; bindings?: ShortcutOverrides } | null;
  // A 200 isn't enough: an answer of null, without `success: true` or without bindings fails as
  // well.
  if (answer?.success !== true || !answer.bindings)
    throw failed(failure, translate('shortcuts.bad_answer', '响应结构异常'));
  return answer.bindings;
}

/**
 * Sends the whole set of overrides it is given, not just the changed action.
 */
async function save(path: string, bindings: ShortcutOverrides, failure: string): Promise<void> {
  const response = await fetch(API_BASE + path, {
    method: 'PUT',
    headers: { ...ACCEPT, 'Content-Type': 'application/json' },
    credentials: 'include',
    body: JSON.stringify({ bindings }),
  });
  throwOnOutage(response);
  if (!response.ok) throw failed(failure, `HTTP ${response.status}`);
}
