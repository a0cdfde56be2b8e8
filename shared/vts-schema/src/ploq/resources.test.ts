/*
 * Covers the asset pool: which entries are valid, how an asset is found by its id, how its address
 * is resolved, and which field names count as references. The address tests depend on a resolver
 * held by the module, so it is cleared around each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  ASSET_REFERENCE,
  createEmptyPloqResources,
  findAssetInAnyTree,
  logicalAssetPath,
  type PloqAssetFolder,
  PloqResourcesSchema,
  poolEntryUrl,
  resolveLocalPath,
  setLocalPathResolver,
} from './resources.ts';

/**
 * Calling the setter without an argument removes the resolver.
 */
const withoutResolver = () => setLocalPathResolver();
beforeEach(withoutResolver);
afterEach(withoutResolver);

const asset = (id: string, name: string) => ({ id, name, url: `https://cdn/${name}` });
const folder = (assets: PloqAssetFolder['assets'], children: PloqAssetFolder[] = []): PloqAssetFolder => ({
  id: 'f',
  name: 'f',
  children,
  assets,
});

test('an asset must say where its file is', () => {
  const read = (where: object) =>
    PloqResourcesSchema.safeParse({
      ...createEmptyPloqResources(),
      images: folder([{ id: 'a', name: 'a', ...where }]),
    });
  // A blank address counts as none, so here the `ossKey` alone makes the entry valid.
  expect(read({ url: '  ', ossKey: 'k' }).success).toBe(true);
  expect(read({ url: '  ' }).error?.issues).toMatchObject([
    { path: ['images', 'assets', 0], message: 'PloqAssetEntry 必须至少填 ossKey 或 url 中的一个' },
  ]);
});

test('lookup goes depth first and reaches the trees of newer versions', () => {
  // `models` is no known kind but has an `assets` list, so it is searched even without `children`.
  // `version` is kept too, but skipped as it is no tree.
  const resources = PloqResourcesSchema.parse({
    ...createEmptyPloqResources(),
    models: { assets: [asset('m', 'model')] },
    version: 7,
    images: folder([], [folder([], [folder([asset('a', 'nested')])]), folder([asset('a', 'second')])]),
  });
  // The first subfolder is searched to its full depth before its sibling, so the deeper asset
  // wins.
  expect(findAssetInAnyTree(resources, 'a')?.name).toBe('nested');
  expect(findAssetInAnyTree(resources, 'm')?.name).toBe('model');
  expect(findAssetInAnyTree(resources, 'none')).toBeUndefined();
  expect(findAssetInAnyTree(undefined, 'a')).toBeUndefined();
});

test('project-local addresses wait for a resolver; others stay as they are', () => {
  // The space after the prefix is deliberate input: the path is trimmed before the resolver sees
  // it.
  const local = 'game-asset://local/ img/a.png';
  expect(poolEntryUrl(local, 'key')).toBe(local);
  expect(resolveLocalPath('img/a.png')).toBe('');
  setLocalPathResolver((path) => (path === 'img/a.png' ? 'file:///a.png' : ''));
  expect(poolEntryUrl(local, 'key')).toBe('file:///a.png');
  expect(poolEntryUrl('game-asset://local/gone.png', 'key')).toBe('');
  expect(poolEntryUrl('https://cdn/a.png', 'key')).toBe('https://cdn/a.png');
  expect(poolEntryUrl('', 'key')).toBe('key');
  // The prefix is matched case-sensitively, so this text is no local reference.
  expect(logicalAssetPath('GAME-ASSET://local/a')).toBe('GAME-ASSET://local/a');
});

test('asset references are known by the names of their fields', () => {
  const names = ['videoAssetId', 'clickSoundAssetId', 'optionClickSound', 'assetIds', 'optionBackground'];
  // The pattern is anchored at the end, so the plural "assetIds" fails, as does "optionBackground"
  // without "Image".
  expect(names.filter((name) => ASSET_REFERENCE.test(name))).toEqual(names.slice(0, 3));
});
