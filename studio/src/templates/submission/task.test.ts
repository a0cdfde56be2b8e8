/*
 * These tests drive the submission task against a faked backend and bridge, and run the media
 * conversion against a stubbed desktop bridge. The fakes log their steps in `did` and fail when
 * `failing` names them, so a whole run can be compared as one string of steps. Both variables are
 * reset before each test, since the fakes share them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot, findAssetInAnyTree, GAME_ASSET_PREFIX, type PloqSnapshot } from '#schema';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { validateTemplatePath } from '../../../desktop/bridge/templatePaths.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import { type SubmissionOptions, type SubmissionProgress, TemplateSubmissionTask } from './task.ts';
import { transcodeSubmissionAssets } from './transcode.ts';

/**
 * The task accepts only digests of 64 lowercase hex digits, so `digit` must be one of those.
 */
const asset = (relativePath: string, digit: string, size: number) => ({
  relativePath,
  sha256: digit.repeat(64),
  size,
  contentType: 'image/png',
});
/**
 * Three files but two contents: 10 bytes under the digest of a's and 5 bytes under that of b's,
 * which the faked backend already has.
 */
const ASSETS = [asset('a.png', 'a', 10), asset('twin.png', 'a', 10), asset('known.png', 'b', 5)];

/** What the task has done, and the steps that fail when their turn comes, with the backend's code. */
let did: string[];
/**
 * Only the faked backend reads the code. Steps of the bridge and the conversion fail by the key
 * alone, so an empty code is enough for them.
 */
let failing: Record<string, string>;
let progress: SubmissionProgress;

/**
 * Logs before it throws, so a failing step still shows up in front of the "!".
 */
function step(name: string): void {
  did.push(name);
  if (name in failing) throw new Error(name);
}

beforeEach(() => {
  [did, failing] = [[], {}];
  vi.spyOn(projectSaveController, 'flush').mockImplementation(async () => step('flush'));
  vi.stubGlobal('fetch', async (address: string, { body }: { body: string }) => {
    // The last part of the address names the call. Creating a submission posts to the collection
    // itself, so that name becomes "create".
    const name = address.split('/').at(-1)!.replace('template-submissions', 'create');
    did.push(name);
    if (name in failing) return Response.json({ message: name, code: failing[name] }, { status: 400 });
    // One answer serves every call. `exists` is true when the body holds the digest of known.png.
    return Response.json({ success: true, id: 'id', exists: body.includes('bbbb'), uploadUrl: 'u', uploadToken: 't' });
  });
});

/**
 * `markdown` is there to blow up the size of the work, and `bridge` replaces single steps.
 */
function newTask(bridge: Partial<SubmissionOptions['bridge']> = {}, markdown = '') {
  return new TemplateSubmissionTask({
    snapshot: { ...createMinimalPloqSnapshot({ title: '雨夜' }), markdown },
    projectRoot: '/work',
    title: '雨夜',
    description: '',
    onProgress: (next) => (progress = next),
    async transcode(snapshot) {
      step('transcode');
      // Names the same paths as `prepare` below, or the task would fail with `missingAssets`.
      return { snapshot, relativePaths: ASSETS.map(({ relativePath }) => relativePath), sources: {} };
    },
    bridge: {
      prepare: async () => ({ taskId: 'task', assets: ASSETS }),
      upload: async () => step('upload'),
      release: async () => step('release'),
      onUploadProgress: () => () => {},
      ...bridge,
    },
  });
}

test('each run goes on where the last one failed', async () => {
  const task = newTask();
  const run = async (failures: typeof failing) => {
    [did, failing] = [[], failures];
    await task.run().catch(() => did.push('!'));
    return did.join(' ');
  };
  const expired = { complete: 'TEMPLATE_UPLOAD_EXPIRED' };
  // This release gives back the trial copy that is made before the conversion.
  expect(await run({ transcode: '' })).toBe('flush release transcode !');
  // The first run kept no copy, so the preparation starts over.
  expect(await run({ upload: '' })).toBe('flush release transcode create sign upload !');
  // The copy and the submission are kept now. The upload itself succeeds, so its token is kept as
  // well.
  expect(await run(expired)).toBe('sign upload complete !');
  expect(await run({ complete: 'OTHER' })).toBe('complete !');
  // The kept token has expired, so it is dropped along with the byte count, and the next run has
  // to sign and upload again.
  expect(await run(expired)).toBe('complete !');
  expect(progress.uploadedBytes).toBe(0);
  // The second "sign" is for known.png, which needs no upload.
  expect(await run({ submit: '' })).toBe('sign upload complete sign submit !');
  expect(await run({})).toBe('submit');
  expect(await run({})).toBe('');
  expect(progress).toMatchObject({
    total: 2,
    uploaded: 1,
    reused: 1,
    uploadedBytes: 10,
    reusedBytes: 5,
    phase: 'done',
  });
});

test('nothing is created with files missing or at odds, or by a task that was released meanwhile', async () => {
  const preparing = (assets: typeof ASSETS) => newTask({ prepare: async () => ({ taskId: 'task', assets }) }).run();
  // Two files for three wanted paths.
  await expect(preparing(ASSETS.slice(1))).rejects.toMatchObject({ failure: 'missingAssets' });
  // The twins share a digest but now claim 10 and 11 bytes.
  await expect(preparing(ASSETS.with(1, asset('twin.png', 'a', 11)))).rejects.toMatchObject({
    failure: 'invalidAsset',
  });
  // The release comes during the trial copy, when the task holds no copy yet. The logged release
  // is that of the trial copy, which is given back before the task notices that it is closed.
  const task = newTask({
    async prepare() {
      await task.release();
      return { taskId: 'task', assets: ASSETS };
    },
  });
  await expect(task.run()).rejects.toMatchObject({ failure: 'ownerChanged' });
  expect(did.at(-1)).toBe('release');
  expect(did).not.toContain('create');
});

/**
 * Stands in for the converter: the files come out as "0.MP4", "1.MP4" and so on, in the order of
 * the paths.
 */
function transcodeTo(ending: string, snapshot: PloqSnapshot) {
  const exportBuildDistAssets = async (_: string, paths: string[]) => ({
    entries: paths.map((relativePath, index) => ({ relativePath, fileName: index + ending })),
    failures: [],
  });
  vi.stubGlobal('vantoroDesktop', { project: { exportBuildDistAssets, onExportBuildDistProgress: () => () => {} } });
  return transcodeSubmissionAssets(snapshot, '/work', {}, () => {});
}

test('converted files keep apart, and everything that names them follows', async () => {
  const snapshot = createMinimalPloqSnapshot({ title: '雨夜' });
  Object.assign(snapshot.main.meta, {
    coverAssetId: 'pooled',
    oneAssetId: 'f/a.mov',
    twoAssetId: `${GAME_ASSET_PREFIX}f/A.mp4`,
  });
  snapshot.resources!.videos.assets.push({ id: 'pooled', name: 'b', url: `${GAME_ASSET_PREFIX}b.avi` });
  const { snapshot: work, relativePaths } = await transcodeTo('.MP4', snapshot);
  // The ending is put in lower case. Both f/a.mov and f/A.mp4 would end up as names that differ
  // only in case, so the second gets a number.
  expect(relativePaths).toEqual(['b.mp4', 'f/a.mp4', 'f/A-2.mp4']);
  expect(work.main.meta).toMatchObject({ oneAssetId: 'f/a.mp4', twoAssetId: `${GAME_ASSET_PREFIX}f/A-2.mp4` });
  // The cover names the pooled video by its id, so only the address in the pool changes and the id
  // stays.
  expect(work.resources!.videos.assets).toMatchObject([{ id: 'pooled', url: `${GAME_ASSET_PREFIX}b.mp4` }]);
});

test('whatever its files are called, a work has paths that a template can hold', async () => {
  // Maps each path to the one expected in the template. "films" follows "Films" and so takes over
  // its spelling.
  const odd = {
    '胜率50%.mp4': '胜率50_.mp4',
    '第1场#2.mp4': '第1场_2.mp4',
    'e\u0301te\u0301.mp4': '\u00e9t\u00e9.mp4',
    'scripts/a.mp4': '_scripts/a.mp4',
    'Films/.cut/con.mp4': 'Films/_.cut/_con.mp4',
    'films/b..mp4': 'Films/b..mp4',
    'chapters/01.mp4': '_chapters/01.mp4',
    [`f/${'长'.repeat(240)}.mp4`]: `assets/${'长'.repeat(96)}.mp4`,
  };
  const snapshot = createMinimalPloqSnapshot();
  Object.assign(snapshot.main.meta, Object.fromEntries(Object.keys(odd).map((path, n) => [`n${n}AssetId`, path])));
  const { relativePaths } = await transcodeTo('.mp4', snapshot);
  // Relies on string keys keeping their order of insertion.
  expect(relativePaths).toEqual(Object.values(odd));
  expect(relativePaths.map(validateTemplatePath)).toEqual(relativePaths);
});

test('what no template takes is refused before the conversion', async () => {
  const snapshot = createMinimalPloqSnapshot();
  Object.assign(snapshot.main.meta, { coverAssetId: 'drawing.svg' });
  await expect(transcodeTo('.svg', snapshot)).rejects.toThrow('模板不支持此素材类型: drawing.svg');
  // The text has 524,288 characters, but 3 bytes each in UTF-8 make 1.5 MiB, which is over the
  // limit of 1 MiB.
  const task = newTask({ prepare: vi.fn<never>() }, '长'.repeat(2 ** 19));
  await expect(task.run()).rejects.toMatchObject({ failure: 'structureTooLarge' });
  expect(did).toEqual(['flush']);
});

test('an extension still finds its converted media in the pool', async () => {
  const snapshot = createMinimalPloqSnapshot();
  const id = 'assets/ext/hit-0123456789abcdef.wav';
  snapshot.resources!.audios.assets.push({ id, name: 'hit.wav', url: GAME_ASSET_PREFIX + id });
  snapshot.runtimeExtensions = [
    createTestExtension('ext.a.drum', ['bar'], {
      assets: { 'hit.wav': id },
      configSchema: { sound: { type: 'asset', label: '音效' } },
      bindings: [{ id: 'one', viewId: 'bar', nodeId: 'nt', enabled: true, config: { sound: id } }],
    }),
  ];
  // The pool's id is also a path here. The extension must keep it while the address behind it gets
  // the new ending.
  const { snapshot: work } = await transcodeTo('.m4a', snapshot);
  const { assets, bindings } = work.runtimeExtensions![0]!;
  for (const reference of [assets['hit.wav'], bindings[0]!.config.sound]) {
    expect(findAssetInAnyTree(work.resources, String(reference))?.url).toMatch(/hit-\w+\.m4a$/);
  }
});
