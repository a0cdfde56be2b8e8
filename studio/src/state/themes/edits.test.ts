/*
 * Checks that edits of a theme's layout and music change one theme only and return the same
 * snapshot when nothing changes. The works differ only in their theme list, which decides whether
 * a theme is edited or first added.
 */
import { expect, test } from 'vitest';
import { createDefaultThemes, createMinimalPloqSnapshot, type PloqTheme } from '#schema';
import { activeInteractionTheme, withThemeBgm, withThemeLayout } from './edits.ts';
import { THEME_PRESETS } from './presets.ts';

function workWith(themes: PloqTheme[]) {
  const work = createMinimalPloqSnapshot();
  return { ...work, main: { ...work.main, themes } };
}

test('a preset replaces the last one whole and leaves other fields and themes alone', () => {
  const [classic, , , glass] = THEME_PRESETS;
  const work = withThemeLayout(workWith(createDefaultThemes()), 'basic-interaction', { optionsSizing: 'percent' });
  const direct = withThemeLayout(work, 'basic-interaction', classic!.layout);
  // No theme has the id "gone", so both edits fall back to the first interaction theme, the one
  // that `direct` changes by its id.
  const roundabout = withThemeLayout(withThemeLayout(work, 'gone', glass!.layout), 'gone', classic!.layout);
  expect(roundabout).toEqual(direct);
  // Presets don't set `optionsSizing`, so it survives, while the radius of 4 comes from the
  // classic preset.
  expect(direct.main.themes[0]?.layout).toMatchObject({ optionsSizing: 'percent', optionRadius: 4 });
  expect(direct.main.themes[1]).toBe(work.main.themes[1]);
  expect(withThemeLayout(direct, 'basic-interaction', classic!.layout)).toBe(direct);
});

// An empty list gets both default themes; a list with only the ending theme gets the interaction
// theme appended, hence the reversed order.
test.each([
  [[], ['basic-interaction', 'basic-ending']],
  [createDefaultThemes().slice(1), ['basic-ending', 'basic-interaction']],
])('a work without an interaction theme gets one with the first change', (themes, ids) => {
  const { main } = withThemeBgm(workWith(themes), activeInteractionTheme(themes).id, { volume: 30 });
  expect(main.themes.map(({ id }) => id)).toEqual(ids);
  expect(activeInteractionTheme(main.themes).bgm.volume).toBe(30);
});
