import { expect, test } from 'vitest';
import { resolveStageBaseDimensions } from '#core';
import { createMinimalPloqSnapshot, type PloqTheme, UniversalStageDataSchema } from '#schema';
import { scene, story } from '#studio/state/edits/testStory.ts';
import { resolveEditorEndingStage } from '#studio/state/stages/endings.ts';
import { openTestStudio } from '../testStudio.ts';

function setUp() {
  const studio = openTestStudio(story({ scenes: [scene('a')] }));
  const theme = async (themeId: string) =>
    (await studio.call<{ theme: PloqTheme }>('themes.getTheme', { themeId })).theme;
  return { ...studio, theme };
}

test('one theme of each kind is active, also after the active one is deleted', async () => {
  const { call, refusal, work } = setUp();
  const active = () => work().main.themes.flatMap(({ id, isActive }) => (isActive ? [id] : []));
  const { id: themeId, layout } = (await call<{ theme: PloqTheme }>('themes.createTheme', { name: '宽屏' })).theme;
  expect(layout).toEqual(createMinimalPloqSnapshot().main.themes[0]!.layout);
  await call('themes.setActiveTheme', { themeId });
  expect(active()).toEqual(['basic-ending', themeId]);
  await call('themes.deleteTheme', { themeId });
  expect(active()).toEqual(['basic-interaction', 'basic-ending']);
  expect(await refusal('themes.deleteTheme', { themeId: 'basic-ending' })).toContain('PROTECTED_THEME');
});

test('a change that would make the theme unreadable is refused', async () => {
  const { call, refusal, theme } = setUp();
  const before = await theme('basic');
  const config = { layout: { titleTextAlign: 'middle' } };
  expect(await refusal('themes.updateInteractionTheme', { themeId: 'basic', config })).toContain('INVALID_ARGUMENT');
  const changed = await call('themes.updateInteractionTheme', {
    themeId: 'basic',
    layout: { optionsPerRow: 3 },
    config,
  });
  expect(changed).toEqual({ themeId: 'basic-interaction', changedFields: ['layout'] });
  expect(await theme('basic')).toEqual({ ...before, layout: { ...before.layout, optionsPerRow: 3 } });
});

test('options that are put in the middle by the older name of their place are shown there', async () => {
  const { call, theme } = setUp();
  await call('themes.updateInteractionTheme', { themeId: 'basic', layout: { optionsPosition: 'center' } });
  expect((await theme('basic')).layout).toMatchObject({
    optionsAnchor: { originLine: 50 },
    titleAnchor: { originLine: 0 },
  });
});

test('a new background reaches the default stage of that ending alone', async () => {
  const { call, theme } = setUp();
  for (const variant of ['victory', 'failure']) {
    await call('themes.setDefaultEndingStage', { variant, stage: { entities: [{ id: 'title' }] } });
  }
  for (const failure of [{ backgroundOpacity: 0 }, { backgroundAssetId: 'rain.png' }]) {
    await call('themes.updateEndingTheme', { themeId: 'basic-ending', failure, completion: { headline: '完' } });
  }
  expect((await theme('basic-ending')).endingStage).toMatchObject({
    failure: { entities: [{ id: 'ending-bg', visual: { opacity: 0, backgroundType: 'image' } }, { id: 'title' }] },
    victory: { entities: [{ id: 'title' }] },
  });
});

test('a default ending that a tool writes anew is made for the screen of the one that it replaces', async () => {
  const { main, ...rest } = story({ scenes: [scene('a')] });
  const earlier = { victory: UniversalStageDataSchema.parse({}) };
  const themes = main.themes.map((theme) => (theme.nodeType === 'ending' ? { ...theme, endingStage: earlier } : theme));
  const meta = { ...main.meta, screenOrientation: 'landscape' as const };
  const { call, work } = openTestStudio({ ...rest, main: { ...main, themes, meta } });
  await call('themes.getTheme', { themeId: 'basic-ending' });
  const screenOf = async (variant: 'victory' | 'failure') => {
    await call('themes.setDefaultEndingStage', { variant, stage: { entities: [{ id: 'title' }] } });
    const target = { targetType: 'ending-default', targetId: variant, endingVariant: variant } as const;
    const { baseW, baseH } = resolveStageBaseDimensions(resolveEditorEndingStage(work(), target, String));
    return [baseW, baseH];
  };
  expect([await screenOf('victory'), await screenOf('failure')]).toEqual([
    [390, 844],
    [844, 390],
  ]);
});
