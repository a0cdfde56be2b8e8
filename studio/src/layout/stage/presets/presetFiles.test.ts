/*
 * Tests saving and listing presets against a project folder kept in memory. The tests that need
 * files stub the desktop bridge first, and the stub is taken away after each test, so the last
 * test runs without a desktop.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { EMPTY_UNIVERSAL_STAGE as stage } from '#core';
import { listEndingPresets, listStagePresets, saveEndingPreset, saveStagePreset } from './presetFiles.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * Reads and writes go to `files` itself, so saved presets turn up in later listings and a test can
 * inspect the map.
 */
function stubFolder(files: Map<string, string>): void {
  const project = {
    readTextFileIfExists: async (path: string) => files.get(path) ?? null,
    writeTextFile: async (path: string, text: string) => void files.set(path, text),
    readDirTreeIfExists: async (folder: string) => ({
      isDir: true,
      children: [...files.keys()]
        .filter((path) => path.startsWith(folder))
        .map((path) => ({ path, name: path.slice(folder.length + 1) })),
    }),
  };
  vi.stubGlobal('vantoroDesktop', { project, apiRequest: () => {} });
}

const pathOf = (name: string) => `/w/舞台交互预制件/${name}.stage-preset.json`;

test('no save takes the place of another file, or hides in one that no listing shows', async () => {
  const files = new Map([[pathOf('a'), '']]);
  stubFolder(files);
  // The saves start together and must still get different files: `a` is taken, so they become
  // `a-2` and `a-3`. In the third name the outer spaces go, the two dots become `__`, and `:` and
  // `?` each become `_`.
  await Promise.all(['a', 'a', ' ..剧情:结算? '].map((name) => saveStagePreset('/w/', name, stage)));
  expect([...files.keys()]).toEqual(['a', 'a-2', 'a-3', '__剧情_结算_'].map(pathOf));
  expect(JSON.parse(files.get(pathOf('__剧情_结算_'))!)).toMatchObject({ name: '..剧情:结算?', stage });
});

test('listings hold the presets that fit, the newest first', async () => {
  const texts = { bare: '{"stage":{"entities":[]}}', broken: '{', shapeless: '{"stage":{}}', nothing: 'null' };
  stubFolder(new Map(Object.entries(texts).map(([name, text]) => [pathOf(name), text])));
  await saveStagePreset('/w', '新', stage);
  await saveEndingPreset('/w', '胜', { victory: stage });
  // `bare` stores no name or date, so it goes by its file name and counts as created at 0, after
  // `新`.
  expect(await listStagePresets('/w')).toMatchObject([{ name: '新' }, { name: 'bare' }]);
  expect(await listEndingPresets('/w', 'victory')).toMatchObject([{ name: '胜', stage }]);
  expect(await listEndingPresets('/w', 'failure')).toEqual([]);
});

test('outside the desktop saving says that it cannot', async () => {
  await expect(saveStagePreset('/w', 'a', stage)).rejects.toThrow('仅支持桌面端');
});
