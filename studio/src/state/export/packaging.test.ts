/*
 * Tests the packaging settings, the transcoding recipes and the life of a packaging job. The
 * desktop bridge is replaced by stubs, and for the settings these work on a map of paths to texts
 * that the test can inspect. Changes to the settings are often started without waiting for them;
 * the load that follows must still see them, which shows that reads and writes of one work are
 * kept in order.
 */
import { expect, test, vi } from 'vitest';
import { versionOf } from '../files/changeText.ts';
import { openSettings } from '../files/settingsFile.ts';
import { changePackagingConfig, followMovedFiles, loadPackagingConfig, mergeWithDefault } from './packagingConfig.ts';
import { isAndroidPackageCancelled, withPackagingJob } from './packagingJob.ts';
import {
  customRecipeFromFields,
  customRecipeToFields,
  DEFAULT_CUSTOM_RECIPE,
  readBitrate,
  resolveBuildTranscodeOptions,
  saveSharedTranscodeRecipe,
} from './recipes.ts';

// Unusable values fall back or are limited one by one: 9 seconds become 5, an unknown preset
// becomes the standard one, and a quality given as the text "20" becomes 23. With nothing stored,
// the title is trimmed for the app name, and "2-Rain" becomes "app2rain", since a part of an
// Android package name can't begin with a digit or contain a hyphen.
test.each([
  [{ android: { splash: { mode: 'none', durationSeconds: 9 } } }, { splash: { mode: 'none', durationSeconds: 5 } }],
  [
    { desktop: { transcodePreset: 'gone', customVideoBitrate: '', customVideoCq: '20' } },
    { desktop: { transcodePreset: 'standard_web', customVideoBitrate: '', customVideoCq: 23 } },
  ],
  [null, { android: { appName: '雨夜', packageName: 'com.vantoro.game.app2rain' } }],
])('settings are healed: %j', (stored, expected) => {
  expect(mergeWithDefault(stored, ' 雨夜 ', '2-Rain')).toMatchObject(expected);
});

/** A work's hidden folder, of which one file can be out of reach. */
function workWithSettings(texts: Record<string, string>, locked = '') {
  const files = new Map(Object.entries(texts));
  const project = {
    readTextFileIfExists: async (path: string) => {
      // A locked file throws, whereas a missing one yields null. The code under test has to tell
      // these apart.
      if (path === locked) throw new Error('EBUSY: resource busy or locked');
      return files.get(path) ?? null;
    },
    writeTextFile: async (path: string, text: string) => void files.set(path, text),
    writeTextIfUnchanged: async (path: string, text: string, madeFrom: string | null) => {
      // Writes only if the text is still the version that the change was made from, and reports
      // whether it did.
      const isUnchanged = versionOf(files.get(path) ?? null) === madeFrom;
      if (isUnchanged) files.set(path, text);
      return isUnchanged;
    },
  };
  vi.stubGlobal('vantoroDesktop', { project });
  return files;
}
const FILE = '/work/.HV/packaging.json';

test('no password reaches the file, and whoever changes a part of it leaves the rest', async () => {
  const files = workWithSettings({ [FILE]: JSON.stringify({ android: { versionCode: 41 } }) });
  const signing = { certificatePath: 'a.pfx', password: 'secret' };
  // Deliberately not awaited, so that the load on the next line has to wait for the change.
  void changePackagingConfig('/work', ({ desktop }) => ({ desktop: { ...desktop, signing } }));
  expect(await loadPackagingConfig('/work')).toMatchObject({
    android: { versionCode: 41 },
    desktop: { signing: { certificatePath: 'a.pfx', password: '' } },
  });
  // Checks the stored text itself, since a password blanked only on loading would still be on
  // disk.
  expect(files.get(FILE)).not.toContain('secret');

  // The icon is set first and its folder moved second. Only if both changes run in this order does
  // "art/icon.png" end up as "pictures/icon.png".
  void changePackagingConfig('/work', ({ android }) => ({ android: { ...android, appIconAssetId: 'art/icon.png' } }));
  void followMovedFiles('/work', [{ oldRelPath: 'art', newRelPath: 'pictures' }]);
  expect((await loadPackagingConfig('/work')).android).toMatchObject({
    appIconAssetId: 'pictures/icon.png',
    versionCode: 41,
  });
});

test('an app is called like its work, also after a new name for it, until the author names the app', async () => {
  workWithSettings({});
  const namesIn = async (title: string) => {
    const { android, desktop } = await loadPackagingConfig('/work', title);
    return [android.appName, desktop.appName];
  };
  // Saving some other setting under the placeholder title must not store that title as the name of
  // the app.
  void changePackagingConfig('/work', () => ({ activeTarget: 'desktop' }), '未命名作品');
  expect(await namesIn('雨夜')).toEqual(['雨夜', '雨夜']);
  // Only the Android name is set by hand, so the desktop name goes on following the title.
  void changePackagingConfig('/work', ({ android }) => ({ android: { ...android, appName: '雨' } }), '雨夜');
  expect(await namesIn('雪夜')).toEqual(['雨', '雪夜']);
});

test('settings that cannot be read are no defaults, and a dialog keeps damaged ones before it begins anew', async () => {
  const damaged = '<<<<<<< HEAD\n{ "android": { "versionCode": 41 } }';
  const files = workWithSettings({ [FILE]: damaged });
  await expect(loadPackagingConfig('/work')).rejects.toThrow('已损坏');
  await expect(changePackagingConfig('/work', () => ({ activeTarget: 'desktop' }))).rejects.toThrow('已损坏');
  // Neither the failed load nor the refused change may touch the damaged file or add another.
  expect([...files]).toEqual([[FILE, damaged]]);

  expect(await loadPackagingConfig('/work', '雨夜', 'rain', openSettings)).toEqual(
    mergeWithDefault(null, '雨夜', 'rain'),
  );
  // The map keeps the place of a key that is overwritten, so the fresh settings come first and the
  // copy of the damaged text second.
  expect([...files.values()]).toEqual(['{}', damaged]);

  // A file that can't be reached isn't damaged, so even the opening that repairs must fail and not
  // begin anew.
  workWithSettings({}, FILE);
  await expect(loadPackagingConfig('/work', '雨夜', 'rain', openSettings)).rejects.toThrow('EBUSY');
});

// A number without a unit is taken as kilobits if it is plausible as such: 1500 is, even in
// full-width digits, while 4 and 4000000 are refused.
test.each([
  ['4 Mbps', '4000k'],
  [' 4m', '4000k'],
  ['１５００', '1500k'],
  ['1.5 Mbit/s', '1500k'],
  ['3500kbps', '3500k'],
  ['4', null],
  ['4000000', null],
  ['fast', null],
])('a bitrate typed as "%s" is read as %s', (typed, expected) => {
  expect(readBitrate(typed)).toBe(expected);
});

test('a bitrate that is none stops the export, and is not kept', async () => {
  const writeTextFile = vi.fn<() => Promise<void>>();
  vi.stubGlobal('vantoroDesktop', { project: { writeTextFile } });
  const selection = { preset: 'custom', custom: { ...DEFAULT_CUSTOM_RECIPE, bitrate: 'fast' } } as const;
  expect(() => resolveBuildTranscodeOptions(selection)).toThrow('「fast」无效');
  // Saving reports the refusal by returning false, whereas resolving the options for an export
  // throws.
  expect(await saveSharedTranscodeRecipe('/work', selection)).toBe(false);
  expect(writeTextFile).not.toHaveBeenCalled();
  // An invalid bitrate that is already stored is replaced by the default on loading.
  expect(mergeWithDefault({ desktop: { customVideoBitrate: 'fast' } }).desktop.customVideoBitrate).toBe('3500k');
});

test('a blank bitrate means quality first, and a preset ignores the custom values', () => {
  const custom = { ...DEFAULT_CUSTOM_RECIPE, bitrate: ' ', cq: 20 };
  expect(resolveBuildTranscodeOptions({ preset: 'custom', custom })).toMatchObject({
    videoBitrate: undefined,
    videoCq: 20,
  });
  // Spaces alone become an empty text on the way through the dialog's fields, which still means
  // quality first.
  expect(customRecipeFromFields(customRecipeToFields(custom)).bitrate).toBe('');
  // The custom quality of 20 must not leak into the preset, which brings its own 28.
  expect(resolveBuildTranscodeOptions({ preset: 'mobile_bitrate', custom })).toMatchObject({
    preset: 'mobile_light',
    videoBitrate: '1500k',
    videoCq: 28,
  });
});

test('a job is ended however its run ends, and only after its cancellation was answered', async () => {
  const calls: string[] = [];
  const project = {
    beginAndroidPackage: async () => calls.push('begin'),
    // The answer arrives on a later timer tick, so a job that didn't wait for it would record
    // "end" before "cancel".
    cancelAndroidPackage: () => new Promise((answer) => setTimeout(() => answer(calls.push('cancel')))),
    endAndroidPackage: async () => calls.push('end'),
  };
  vi.stubGlobal('vantoroDesktop', { project });
  const job = new AbortController();
  // The run cancels its own job and then fails, as a transcoder would when it is stopped.
  const failure = await withPackagingJob('android', job.signal, async () => {
    job.abort();
    throw new Error("Error invoking remote method 'x': Error: TRANSCODE_CANCELLED");
  }).catch((error: unknown) => error);
  expect(calls).toEqual(['begin', 'cancel', 'end']);
  // The cancellation is recognised even inside the wrapping text of a remote call, but a file name
  // that merely contains the word doesn't count.
  expect([failure, new Error('CANCELLED.mp4 is broken')].map(isAndroidPackageCancelled)).toEqual([true, false]);
});
