/** Stores which onboarding hints were seen, done or dismissed, for each account, in the page's storage. */
import { scopedKeyFor } from '#studio/auth/session/userStorage.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { readStoredText } from '#studio/platform/storedText.ts';

const STUDIO_APP_VERSION = '1.1.128';
const ONBOARDING_STORAGE_KEY = 'vts-onboarding-state-v1';
/** The key under which older studios note that the canvas's checklist was dismissed. */
export const LEGACY_CANVAS_DISMISSED_KEY = 'vts-creator-canvas-onboarding-dismissed';
export const CANVAS_CHECKLIST_HINT_ID = 'canvas.first-flow-checklist';

const UPDATED_EVENT = 'vts:onboarding-updated';

/** The oldest baseline. With it, every hint for "everyone" counts as news. */
const FIRST_VERSION = '1.0.0';

export interface HintRecord {
  status: 'pending' | 'seen' | 'done' | 'dismissed';
  /** How often the hint was closed with its close button. */
  seenCount: number;
  /** Milliseconds since 1970. */
  lastSeenAt?: number;
}

export interface OnboardingState {
  version: 1;
  /** Hints that are newer than this version are news to the user. */
  baselineAppVersion: string;
  records: Record<string, HintRecord>;
}

export function createInitialState(currentVersion: string = STUDIO_APP_VERSION): OnboardingState {
  return { version: 1, baselineAppVersion: currentVersion, records: {} };
}

/** Records that a full or blocked storage refused, by storage key. They last until the page is left. */
const unstoredRecords = new Map<string, OnboardingState['records']>();

/** Reads the state without storing it. A user's baseline is stored with the first hint that is marked. */
export function loadOnboardingState(userId?: string, currentVersion?: string): OnboardingState {
  const state = readState(userId, currentVersion);
  const unstored = unstoredRecords.get(scopedKeyFor(userId, ONBOARDING_STORAGE_KEY));
  return { ...state, records: { ...state.records, ...unstored } };
}

/** Whether a hint is done or turned off for good. */
export function isHintOver({ records }: OnboardingState, hintId: string): boolean {
  const status = records[hintId]?.status;
  return status === 'done' || status === 'dismissed';
}

function readState(userId?: string, currentVersion?: string): OnboardingState {
  const stored = parseState(read(userId, ONBOARDING_STORAGE_KEY));
  if (stored) return stored;
  if (read(userId, LEGACY_CANVAS_DISMISSED_KEY) !== '1') {
    // At the first sign-in, an account takes over the hints that were seen while signed out.
    return userId ? readState(undefined, currentVersion) : createInitialState(currentVersion);
  }
  const dismissed: HintRecord = { status: 'dismissed', seenCount: 1, lastSeenAt: Date.now() };
  return { ...createInitialState(FIRST_VERSION), records: { [CANVAS_CHECKLIST_HINT_ID]: dismissed } };
}

const isHintRecord = (record: Partial<HintRecord> | null): boolean =>
  typeof record?.status === 'string' && typeof record.seenCount === 'number';

/** Reads a stored state. Damaged records are left out, so their hints count as pending. */
function parseState(text: string | null): OnboardingState | null {
  const state = parseJson(text) as OnboardingState | null | undefined;
  if (!state?.records) return null;
  return {
    ...state,
    baselineAppVersion: typeof state.baselineAppVersion === 'string' ? state.baselineAppVersion : FIRST_VERSION,
    records: Object.fromEntries(Object.entries(state.records).filter(([, record]) => isHintRecord(record))),
  };
}

/** Reads a stored text. If the browser blocks the storage, there is none, and hints come again at each start. */
const read = (userId: string | undefined, key: string) => readStoredText(scopedKeyFor(userId, key));

function write(userId: string | undefined, key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(scopedKeyFor(userId, key));
    else localStorage.setItem(scopedKeyFor(userId, key), text);
    return true;
  } catch {
    return false;
  }
}

const announce = () => void window.dispatchEvent(new Event(UPDATED_EVENT));

export function subscribeOnboardingState(listener: () => void): () => void {
  window.addEventListener(UPDATED_EVENT, listener);
  return () => window.removeEventListener(UPDATED_EVENT, listener);
}

function saveOnboardingState(state: OnboardingState, userId?: string): void {
  const key = scopedKeyFor(userId, ONBOARDING_STORAGE_KEY);
  if (write(userId, ONBOARDING_STORAGE_KEY, JSON.stringify(state))) unstoredRecords.delete(key);
  else unstoredRecords.set(key, state.records);
  announce();
}

type ChangeHint = (hint: HintRecord) => Partial<HintRecord>;

/** Changes one hint's record. Starts from the stored state, so that two windows don't undo each other's marks. */
function markHint(hintId: string, change: ChangeHint, userId?: string, currentVersion?: string): OnboardingState {
  const state = loadOnboardingState(userId, currentVersion);
  const hint = state.records[hintId] ?? { status: 'pending', seenCount: 0 };
  const marked = { ...hint, ...change(hint), lastSeenAt: Date.now() };
  const next = { ...state, records: { ...state.records, [hintId]: marked } };
  saveOnboardingState(next, userId);
  return next;
}

export function markHintSeen(hintId: string, userId?: string, currentVersion?: string): OnboardingState {
  const see: ChangeHint = ({ status, seenCount }) => ({
    status: status === 'pending' ? 'seen' : status,
    seenCount: seenCount + 1,
  });
  return markHint(hintId, see, userId, currentVersion);
}

export function markHintDone(hintId: string, userId?: string, currentVersion?: string): OnboardingState {
  return markHint(hintId, () => ({ status: 'done' }), userId, currentVersion);
}

export function markHintDismissed(hintId: string, userId?: string, currentVersion?: string): OnboardingState {
  const state = markHint(hintId, () => ({ status: 'dismissed' }), userId, currentVersion);
  if (hintId === CANVAS_CHECKLIST_HINT_ID) write(userId, LEGACY_CANVAS_DISMISSED_KEY, '1');
  return state;
}

/** Lets hints come again, even those of features that the user has long known. */
export function resetOnboardingState(userId?: string): OnboardingState {
  const state = createInitialState(FIRST_VERSION);
  saveOnboardingState(state, userId);
  write(userId, LEGACY_CANVAS_DISMISSED_KEY, null);
  announce();
  return state;
}

/** Compares two versions: 1 if the first is later, -1 if it is earlier. A suffix after "-" is ignored. */
export function compareSemver(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((version) =>
    version
      .split('-')[0]!
      .split('.')
      .map((part) => Number.parseInt(part, 10) || 0),
  ) as [number[], number[]];
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = (left[index] ?? 0) - (right[index] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}
