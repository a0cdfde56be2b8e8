/*
 * Runs exports from start to finish against a desktop bridge that lives in memory, then checks the
 * files left in its map, the events reported and the calls received. A test first calls
 * startMainProcess, which puts the bridge on the global object, then exports a small work with one
 * reachable scene and one that nothing leads to. Binary files are held as base64 text, so bundles
 * are decoded and unzipped before their scenes are counted. Cloud drafts and the extension release
 * are module state shared between tests, which is why they are reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ingestPloqEntries, type PloqRuntimeExtension, type PloqSnapshot } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import { setCloudDraftManifest } from '../downloads/cloudDrafts.ts';
import { unzipPloqZip } from '../bundle/unpack.ts';
import { type BuildDistOptions, exportBuildDistToFolder } from './buildDist.ts';
import { exportPloqToBuildFolder } from './exportBundle.ts';
import type { ExportProgressEvent } from './exportProgress.ts';
import { registerExtensionRelease } from './extensionRelease.ts';
import { acknowledgeRuntimeExtensionRisk, assertRuntimeExtensionExportRisk } from './extensionRisk.ts';

const ROOT = '/works/rain';
/**
 * Ends in a slash because file names are appended to it directly.
 */
const DIST = `${ROOT}/build/dist/`;
/**
 * The element has a style of its own, so that the first test can tell replacing from adding: the
 * tag it expects holds "display:none" and no colour.
 */
const SPLASH = '<body><div class="boot" id="vantoro-boot-splash" style="color: red">…</div></body>';

/**
 * Scene "s1" is the entry and forms a loop with "n1", while no connection leads to "lost". Whether
 * "lost" and its video turn up in the output therefore shows if unreachable scenes were dropped.
 * Passing {} leaves the entry scene without a video, so that a standalone build has no media at
 * all.
 */
const work = (scene: Record<string, unknown> = { videoAssetId: 'assets/videos/a.mp4' }): PloqSnapshot =>
  ingestPloqEntries(
    buildWork({
      chapters: [
        buildChapter({
          scenes: [
            buildScene('s1', { isEntry: true, ...scene }),
            buildScene('lost', { videoAssetId: 'assets/lost.mp4' }),
          ],
          interactions: [buildInteraction('n1')],
          connections: [buildConnection('s1', 's1-end', 'n1'), buildConnection('n1', 'timeout', 's1')],
        }),
      ],
    }),
  );

/** A main process that keeps its files in a map and builds every asset but those called "broken". */
function startMainProcess(files: Record<string, string> = {}) {
  // Maps full paths to contents. Text and binary writes go to the same map, so a test can also
  // check that nothing was written by looking at its size.
  const disk = new Map(Object.entries(files));
  const write = async (path: string, content: string) => void disk.set(path, content);
  const read = async (path: string) => disk.get(path) ?? null;
  const project = {
    writeTextFile: write,
    writeBinaryFile: write,
    readTextFileIfExists: read,
    readBinaryFileIfExists: read,
    onExportBuildDistProgress: vi.fn<(listener: (event: unknown) => void) => () => void>(() => () => undefined),
    exportBuildDistAssets: vi.fn<(root: string, paths: string[], options: object) => Promise<unknown>>(
      async (_root, paths) => ({
        entries: paths.map((relativePath, index) => {
          // The position in the list, padded to 64 digits, serves as the content id: the first
          // file gets 64 zeros, the second 63 zeros and a 1. Files called "broken" get an entry
          // too, so only the failures list tells that they failed.
          const resourceId = String(index).padStart(64, '0');
          return { relativePath, resourceId, fileName: `${resourceId}.mp4`, size: 7 };
        }),
        failures: paths
          .filter((path) => path.includes('broken'))
          .map((relativePath) => ({ relativePath, error: '坏了' })),
        hardwareFallbacks: [],
        cancelled: false,
      }),
    ),
    // Succeeds only if the source picture is on the disk, and then names the same converted file
    // for every source. A test has to put that file there itself.
    getOrGenerateThumbnail: async (root: string, path: string) =>
      disk.has(`${root}/${path}`) ? { success: true, thumbnailRelativePath: '.HV/scaled.webp' } : { success: false },
    installWebPlayerShell: vi.fn<(...args: unknown[]) => Promise<unknown>>(async () => {
      // Writes the page during installation, as the export edits the splash in it right
      // afterwards.
      disk.set(`${DIST}index.html`, SPLASH);
      return { success: true };
    }),
    checkWebZip: async () => undefined,
    packageWebZip: vi.fn<(...args: unknown[]) => Promise<unknown>>(async () => ({
      success: true,
      zipPath: `${ROOT}/build/rain.zip`,
      fileName: 'rain.zip',
      sizeBytes: 9,
      folder: '/out/rain',
    })),
  };
  // Each call replaces the bridge of the previous test, so no files or recorded calls carry over.
  vi.stubGlobal('vantoroDesktop', { project });
  // A file that was not written makes JSON.parse throw, so a test reading it fails without a check
  // of its own.
  const json = (name: string) => JSON.parse(disk.get(DIST + name)!) as Record<string, never>;
  return { disk, project, json };
}

// A manifest left behind would make later exports stop over files not downloaded. Resetting here
// also works when a test fails halfway.
afterEach(() => {
  setCloudDraftManifest(ROOT, null);
  registerExtensionRelease(undefined);
});

test('a build holds what players reach, its media by content, the player and one archive', async () => {
  const { disk, project, json } = startMainProcess();
  const events: ExportProgressEvent[] = [];
  // The "crf" setting is not a named option. It must come out unchanged in the call that converts
  // media.
  const options: BuildDistOptions = { splash: { mode: 'none', durationSeconds: 3 }, outputDirectory: '/out', crf: 23 };
  const result = await exportBuildDistToFolder(ROOT, work(), (event) => events.push(event), options);

  const id = '0'.repeat(64);
  // Comparing the whole list of calls proves that media are exported once, and that the video of
  // the unreachable scene is not asked for.
  expect(project.exportBuildDistAssets.mock.calls).toEqual([
    [
      ROOT,
      ['assets/videos/a.mp4'],
      expect.objectContaining({ crf: 23, videoTailPads: { 'assets/videos/a.mp4': 0.4 } }),
    ],
  ]);
  // One file is listed under three keys: its content id, its path, and its path without "assets/".
  // The keys read from the file are not sorted here, so the index itself must be written in order.
  expect(Object.keys(json('index.json'))).toEqual([id, 'assets/videos/a.mp4', 'videos/a.mp4'].toSorted());
  expect(json('bundle.json')).toMatchObject({
    chapters: [{ scenes: [{ id: 's1', videoAssetId: id }] }],
    exportOptions: { target: 'standalone-web', ordinaryRuntimeCode: 'included', language: 'zh' },
  });
  expect(json('loading-screen.json')).toMatchObject({ themes: [], loadingScreen: {} });
  // The 3 seconds asked for become 0, since mode "none" shows no splash.
  expect(json('boot-splash.json')).toEqual({ mode: 'none', durationSeconds: 0, customImage: null });
  expect(disk.get(`${DIST}index.html`)).toContain('<div style="display:none" class="boot" id="vantoro-boot-splash">');
  const { texts } = await unzipPloqZip(decodeBase64ToBytes(disk.get(`${DIST}bundle.ploq`)!));
  expect(ingestPloqEntries(Object.fromEntries(texts)).chapters[0]!.scenes).toHaveLength(1);

  // The folder is the one the packer returned, not "build/dist".
  expect(result).toMatchObject({
    targetDir: '/out/rain',
    zipFileName: 'rain.zip',
    assetCount: 1,
    webPlayerInstalled: true,
  });
  // Equal neighbours are allowed, but a percentage that falls back would differ from the sorted
  // copy.
  const percents = events.map(({ percent }) => percent);
  expect(percents).toEqual(percents.toSorted((a, b) => a - b));
  expect(events.findIndex(({ buildsLauncher }) => buildsLauncher)).toBe(0);
  expect(events.at(-1)).toMatchObject({ percent: 100, detail: '共导出 1 个素材，总包已生成: rain.zip' });
});

test("a host's own player is not packed; the author's splash comes along, and one that is gone stops the export", async () => {
  // The dots inside "logo...v2.png" must not keep it from being read. The photo and its converted
  // copy have different contents, so the test can tell which of them was published.
  const { json, disk, project } = startMainProcess({
    [`${ROOT}/art/logo...v2.png`]: 'bG9nbw==',
    [`${ROOT}/art/photo.jpg`]: 'with its place',
    [`${ROOT}/.HV/scaled.webp`]: 'c2NhbGVk',
    [`${ROOT}/.HV/certs/release.keystore`]: 'a2V5',
  });
  const build = (customAssetId: string) =>
    exportBuildDistToFolder(ROOT, work({}), undefined, {
      skipWebPackaging: true,
      splash: { mode: 'custom', customAssetId, durationSeconds: 2 },
    });
  const result = await build('art/logo...v2.png');
  expect(result).not.toHaveProperty('zipPath');
  expect([result.webPlayerInstalled, project.installWebPlayerShell.mock.calls.length]).toEqual([false, 0]);
  // The index is empty because the entry scene has no video and the other scene is unreachable.
  expect([json('index.json'), disk.get(`${DIST}splash-custom.png`)]).toEqual([{}, 'bG9nbw==']);
  expect(json('boot-splash.json')).toEqual({ mode: 'custom', durationSeconds: 2, customImage: 'splash-custom.png' });
  await build('art/photo.jpg');
  expect(disk.get(`${DIST}splash-custom.png`)).toBe('c2NhbGVk');
  // Forgets the calls of the two successful builds, so that the last check covers only the
  // rejected ones.
  project.exportBuildDistAssets.mockClear();
  // The keystore does exist on the disk, so this rejection comes from its protected path and not
  // from a failed read.
  await expect(build('.HV/certs/release.keystore')).rejects.toThrow('启动画面的图片');
  await expect(build('art/gone.jpg')).rejects.toThrow('启动画面的图片「art/gone.jpg」');
  expect(project.exportBuildDistAssets).not.toHaveBeenCalled();
});

test('a build that cannot be whole leaves the last one alone', async () => {
  const { disk, project } = startMainProcess();
  const build = (snapshot = work()) => exportBuildDistToFolder(ROOT, snapshot);
  // The place is made of the titles on the way down, here the chapter and the scene, followed by
  // the path of the field.
  await expect(build(work({ videoAssetId: 'broken.mp4' }))).rejects.toThrow(
    '素材：broken.mp4: 坏了\n引用位置：第 1 章 → s1 · chapters[0].scenes[0].videoAssetId',
  );
  const asset = { sha256: '', size: 1, downloadUrl: '', downloaded: false };
  const draft = { version: 1, templateId: 't', title: '', review: false, assets: { 'a.mp4': asset } } as const;
  setCloudDraftManifest(ROOT, draft);
  await expect(build()).rejects.toThrow('仍有 1 个素材未下载到本地');
  setCloudDraftManifest(ROOT, null);
  // Without a signal, a cancelled media export is reported under a name of its own.
  project.exportBuildDistAssets.mockResolvedValueOnce({ cancelled: true, failures: [], entries: [] });
  await expect(build()).rejects.toThrow('BUILD_EXPORT_CANCELLED');
  // None of the three failures above got as far as writing a file.
  expect(disk.size).toBe(0);

  // Here the data and the player are already in place, and only the last step fails.
  project.packageWebZip.mockResolvedValueOnce({ success: false });
  await expect(build()).rejects.toThrow('生成 Web 作品总包失败，导出未完成。');
});

test('cancelling ends the build at every step, also where the step itself fails of it, until the website is in its place', async () => {
  const { project } = startMainProcess();
  // Aborting happens inside the report itself, so the export has to notice it at the next check.
  // Stage "exporting_assets" is not in the list because the bridge above never calls its progress
  // listener.
  for (const stage of ['scanning_assets', 'remapping_index', 'packaging_bundle', 'writing_disk']) {
    const job = new AbortController();
    const report = (event: ExportProgressEvent) => event.stage === stage && job.abort();
    const build = exportBuildDistToFolder(ROOT, work(), report, {}, job.signal);
    await expect(build).rejects.toThrow('ANDROID_PACKAGE_CANCELLED');
  }
  const job = new AbortController();
  // The step fails with an error of its own after the abort. The cancellation must win over
  // "ENOENT".
  project.installWebPlayerShell.mockImplementationOnce(async () => {
    job.abort();
    throw new Error('ENOENT');
  });
  await expect(exportBuildDistToFolder(ROOT, work(), undefined, {}, job.signal)).rejects.toThrow(
    'ANDROID_PACKAGE_CANCELLED',
  );
  // By the time "done" is reported the archive exists, so the abort changes nothing and the result
  // is returned.
  const late = new AbortController();
  const report = (event: ExportProgressEvent) => event.stage === 'done' && late.abort();
  expect(await exportBuildDistToFolder(ROOT, work(), report, {}, late.signal)).toMatchObject({
    targetDir: '/out/rain',
  });
});

test('extension code needs consent, and stays out of builds for a platform', async () => {
  const { json } = startMainProcess();
  // "s1" is bound twice, yet the list of affected nodes below names it once.
  const bindings = ['s1', 'n1', 's1'].map((nodeId) => ({ id: nodeId, nodeId, enabled: true, config: {} }));
  const extension = {
    id: 'dice',
    version: '1.0.0',
    enabled: true,
    assets: {},
    bindings,
    views: [],
    capabilities: ['story.jump'],
  };
  const snapshot = { ...work({}), runtimeExtensions: [extension as unknown as PloqRuntimeExtension] };
  registerExtensionRelease({ prepareStandaloneRuntimeExtensions: async (released) => released });
  await expect(exportBuildDistToFolder(ROOT, snapshot)).rejects.toThrow('CONFIRMATION_REQUIRED');
  const consent = { runtimeExtensionRiskAcknowledgement: acknowledgeRuntimeExtensionRisk(snapshot, 'standalone-web') };
  assertRuntimeExtensionExportRisk(snapshot, 'standalone-web', consent.runtimeExtensionRiskAcknowledgement);
  // Consent belongs to the work as it was shown. Removing the connections makes the earlier
  // consent invalid.
  const rewired = { ...snapshot, chapters: [{ ...snapshot.chapters[0]!, connections: [] }] };
  await expect(exportBuildDistToFolder(ROOT, rewired, undefined, consent)).rejects.toThrow('CONFIRMATION_REQUIRED');
  // No consent is passed, as the extension's code is left out of this target. Scene "lost" stays
  // in, unlike in a standalone build.
  await exportBuildDistToFolder(ROOT, snapshot, undefined, { target: 'platform-web' });
  expect(json('bundle.json')).toMatchObject({
    runtimeExtensions: [],
    chapters: [{ scenes: [{ id: 's1' }, { id: 'lost' }] }],
    exportOptions: {
      ordinaryRuntimeCode: 'excluded',
      excludedExtensions: [{ id: 'dice', reason: 'ordinary-runtime-code-excluded', affectedNodes: ['s1', 'n1'] }],
    },
  });
});

// Unlike a standalone build, this bundle keeps the unreachable scene, hence two scenes. The file
// name is the title followed by a date and a time in digits.
test('the whole work goes into a bundle named after it', async () => {
  const { disk } = startMainProcess();
  const path = await exportPloqToBuildFolder(ROOT, work());
  expect(path).toMatch(/^\/works\/rain\/build\/ploq\/测试作品_\d{8}-\d{6}\.ploq$/);
  const { texts } = await unzipPloqZip(decodeBase64ToBytes(disk.get(path)!));
  expect(ingestPloqEntries(Object.fromEntries(texts)).chapters[0]!.scenes).toHaveLength(2);
});
