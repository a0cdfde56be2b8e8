/** The author's packaging settings, in ".HV/packaging.json". Defaults replace missing and invalid values. */
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { changeText } from '../files/changeText.ts';
import { followInFile } from '../files/followInFile.ts';
import type { PathChange } from '../files/renamedPaths.ts';
import { parseSettings, readSettings } from '../files/settingsFile.ts';
import type { BootSplash } from './buildPayload.ts';
import {
  type BuildPresetId,
  type BuildTranscodeSelection,
  type CustomRecipeFields,
  customRecipeFromFields,
  customRecipeToFields,
  DEFAULT_TRANSCODE_SELECTION,
  isBuildPreset,
} from './recipes.ts';

/**
 * The splash as stored. A picture id stays in customAssetId in each mode, so an author who
 * switches from "custom" to "none" and back finds the picture again.
 */
export interface PackagingSplash extends BootSplash {
  customAssetId: string;
}
/**
 * In seconds. normalizeSplash clamps a stored duration to this range and uses the usual value when
 * there is no finite number: 0.2 becomes 0.5, 9 becomes 5, and "2" as a string becomes 1.6.
 */
export const SPLASH_SECONDS = { min: 0.5, max: 5, usual: 1.6 };

export interface TranscodeFields extends CustomRecipeFields {
  transcodePreset: BuildPresetId;
}

interface AppSection extends TranscodeFields {
  appName: string;
  versionName: string;
  versionCode: number;
  /** A picture's path in the project. */
  appIconAssetId: string;
}

export interface AndroidSigning {
  mode: string;
  keystorePath?: string | undefined;
  keyAlias?: string | undefined;
  fingerprint?: string | undefined;
  generatedAt?: string | undefined;
}

export interface AndroidSection extends AppSection {
  packageName: string;
  screenOrientation: string;
  fullscreen: boolean;
  signing: AndroidSigning;
}

export interface DesktopSection extends AppSection {
  bundleId: string;
  /** The password is kept only while the dialog is open, and never stored. */
  signing: { certificatePath: string; password: string };
  makeInstaller: boolean;
}

export interface PackagingConfig {
  schemaVersion: 1;
  activeTarget: string;
  splash: PackagingSplash;
  billingKeyId?: string | undefined;
  android: AndroidSection;
  desktop: DesktopSection;
}

/**
 * Requires at least two segments joined by dots, each starting with a letter: "com.game" matches,
 * while "game" and "com.1game" don't. The i flag admits capitals, and \w admits digits and
 * underscores.
 */
export const PACKAGE_NAME_REGEX = /^[a-z]\w*(?:\.[a-z]\w*)+$/i;

/**
 * Turns the flat fields of a stored section into the nested selection that recipes.ts works with.
 * transcodeFieldsOf does the reverse, so a new custom value has to be added to both directions.
 */
export const transcodeSelectionOf = (section: TranscodeFields): BuildTranscodeSelection => ({
  preset: section.transcodePreset,
  custom: {
    resolution: section.customVideoResolution,
    bitrate: section.customVideoBitrate,
    cq: section.customVideoCq,
    maxFps: section.customVideoMaxFps,
    level: section.customVideoLevel,
  },
});

export const transcodeFieldsOf = ({ preset, custom }: BuildTranscodeSelection): TranscodeFields => ({
  transcodePreset: preset,
  ...customRecipeToFields(custom),
});

type Stored = Record<string, unknown>;
/**
 * Anything that isn't an object becomes an empty record, so the reads that follow give undefined
 * instead of throwing when the file holds null or a string.
 */
const record = (value: unknown): Stored => (value && typeof value === 'object' ? (value as Stored) : {});
const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
/**
 * Number.isFinite doesn't convert, so "5", NaN and Infinity all count as missing.
 */
const number = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined);
const flag = (value: unknown) => (typeof value === 'boolean' ? value : undefined);

/**
 * Makes a segment that PACKAGE_NAME_REGEX accepts. "Night-Shift 2" becomes "nightshift2", and
 * "7days" becomes "app7days" because a segment can't start with a digit. A name without Latin
 * letters or digits becomes "game".
 */
function sanitizePackageSegment(name: string): string {
  const segment = name.toLowerCase().replace(/[^a-z0-9]/g, '') || 'game';
  return /^[a-z]/.test(segment) ? segment : `app${segment}`;
}

function normalizeSplash({ mode, customAssetId, durationSeconds }: Stored): PackagingSplash {
  const { min, max, usual } = SPLASH_SECONDS;
  return {
    mode: mode === 'custom' || mode === 'none' ? mode : 'default',
    customAssetId: text(customAssetId) ?? '',
    durationSeconds: Math.min(max, Math.max(min, number(durationSeconds) ?? usual)),
  };
}

/** Completes stored settings. Each field is copied by name, so that no unknown field and no password gets in. */
export function mergeWithDefault(stored: unknown, title?: string, bundleId?: string): PackagingConfig {
  const loaded = record(stored);
  const [android, desktop] = [record(loaded.android), record(loaded.desktop)];
  const { mode, keystorePath, keyAlias, fingerprint, generatedAt } = record(android.signing);
  // The fallback for both Android's package name and the desktop bundle id. It is used only while
  // the stored one is missing or empty, so a new bundleId doesn't change an id that was already
  // saved.
  const packageName = `com.vantoro.game.${sanitizePackageSegment(bundleId || 'sample')}`;
  // An empty stored name must fall through to the title, hence || and not ??.
  // changePackagingConfig relies on this when it stores an unchanged name as an empty string.
  const appName = (section: Stored) => text(section.appName) || (title || '我的互动影游').trim();
  // A stored versionCode of 0 is kept, since ?? replaces only a missing or non-finite number,
  // whereas an empty versionName gives way to "1.0.0".
  const release = (section: Stored) => ({
    versionName: text(section.versionName) || '1.0.0',
    versionCode: number(section.versionCode) ?? 1,
    appIconAssetId: text(section.appIconAssetId) ?? '',
  });
  // The custom values are read whatever the preset is. An unknown preset id therefore falls back
  // to the default preset without losing the author's own recipe.
  const transcode = (section: Stored) =>
    transcodeFieldsOf({
      preset: isBuildPreset(section.transcodePreset) ? section.transcodePreset : DEFAULT_TRANSCODE_SELECTION.preset,
      custom: customRecipeFromFields(section),
    });
  return {
    schemaVersion: 1,
    activeTarget: text(loaded.activeTarget) || 'android',
    // Older files kept the splash with Android's settings.
    splash: normalizeSplash(record(loaded.splash ?? android.splash)),
    billingKeyId: text(loaded.billingKeyId) || undefined,
    android: {
      appName: appName(android),
      packageName: text(android.packageName) || packageName,
      ...release(android),
      screenOrientation: text(android.screenOrientation) || 'auto',
      ...transcode(android),
      fullscreen: flag(android.fullscreen) ?? true,
      signing: {
        mode: text(mode) || 'debug',
        keystorePath: text(keystorePath),
        keyAlias: text(keyAlias),
        fingerprint: text(fingerprint),
        generatedAt: text(generatedAt),
      },
    },
    desktop: {
      appName: appName(desktop),
      bundleId: text(desktop.bundleId) || packageName,
      ...release(desktop),
      ...transcode(desktop),
      signing: { certificatePath: text(record(desktop.signing).certificatePath) ?? '', password: '' },
      makeInstaller: flag(desktop.makeInstaller) ?? false,
    },
  };
}

const PLACE = '.HV/packaging.json';
/** One queue per project, so that a dialog reads the file only after the previous dialog has written it. */
const inOrder = createQueues();

/**
 * Only completes the settings in memory and writes nothing back. The queue covers the read alone,
 * because the merge no longer touches the file.
 */
export async function loadPackagingConfig(projectRoot: string, title?: string, bundleId?: string, read = readSettings) {
  return mergeWithDefault(await inOrder(projectRoot, () => read(projectRoot, PLACE)), title, bundleId);
}

/**
 * Gets the completed settings and returns the top-level parts to replace. The parts aren't merged
 * deeply: to change fullscreen, return the whole android section with that field changed, since a
 * field left out goes back to its default.
 */
export type PackagingEdit = (config: PackagingConfig) => Partial<PackagingConfig>;

/** Applies an edit to the latest settings in the file. */
export async function changePackagingConfig(
  projectRoot: string,
  edit: PackagingEdit,
  title?: string,
  bundleId?: string,
): Promise<void> {
  // Reading, editing and writing form a single queue entry. If they were queued separately, two
  // changes could start from the same text and the later one would undo the earlier.
  await inOrder(projectRoot, () =>
    changeText(getProjectBridge(), `${projectRoot}/${PLACE}`, (latest) => {
      // The edit sees defaults in place of gaps, including the title where the stored app name is
      // empty.
      const stored = mergeWithDefault(parseSettings(latest, PLACE), title, bundleId);
      // Merging again removes a password that the edit may contain.
      const { android, desktop, ...rest } = mergeWithDefault({ ...stored, ...edit(stored) }, title, bundleId);
      // The name that an unnamed app gets now. With the title "Night", an app name of "Night" is
      // stored as an empty string, and after a rename to "Dawn" the next load gives "Dawn".
      const usual = mergeWithDefault(null, title).android.appName;
      // A name that the author hasn't changed is stored empty, so that the app follows when the work is renamed.
      const named = <Section extends AppSection>(section: Section): Section =>
        section.appName === usual ? { ...section, appName: '' } : section;
      // A splash that was read from Android's settings is written at the top level here, because
      // the merge doesn't copy it into the android section. Undefined fields are left out of the
      // JSON.
      return JSON.stringify({ ...rest, android: named(android), desktop: named(desktop) }, null, 2);
    }),
  );
}

/** Updates the paths of the app's icon and the splash picture after files were moved. */
export const followMovedFiles = (projectRoot: string, changes: readonly PathChange[]): Promise<void> =>
  inOrder(projectRoot, () => followInFile(`${projectRoot}/${PLACE}`, changes));
