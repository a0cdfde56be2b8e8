/** Edits of the interaction theme: its layout and its music. */
import {
  createDefaultThemes,
  type InteractionLayout,
  type PloqSnapshot,
  type PloqTheme,
  resolveActiveTheme,
} from '#schema';
import { mapChanged, withFields } from '../edits/records.ts';

/**
 * Relies on the interaction theme being the first of the defaults.
 */
const basicInteractionTheme = (): PloqTheme => createDefaultThemes()[0]!;

/**
 * The fallback theme isn't stored in the work. Its id still works for an edit, which adds the
 * theme then.
 */
export function activeInteractionTheme(themes: readonly PloqTheme[] | undefined): PloqTheme {
  return resolveActiveTheme(themes) ?? basicInteractionTheme();
}

export function withThemeLayout(snapshot: PloqSnapshot, themeId: string, patch: Partial<InteractionLayout>) {
  return withTheme(snapshot, themeId, (theme) => withFields(theme, { layout: withFields(theme.layout, patch) }));
}

export function withThemeBgm(snapshot: PloqSnapshot, themeId: string, patch: Partial<PloqTheme['bgm']>) {
  return withTheme(snapshot, themeId, (theme) => withFields(theme, { bgm: withFields(theme.bgm, patch) }));
}

/** Changes a theme. An unknown id means the first interaction theme, which is added if the work has none. */
function withTheme(snapshot: PloqSnapshot, themeId: string, change: (theme: PloqTheme) => PloqTheme): PloqSnapshot {
  const { main } = snapshot;
  // An empty list is filled with all the defaults, so the first edit also stores the default
  // ending theme.
  const list = main.themes.length > 0 ? main.themes : createDefaultThemes();
  const target = list.find(({ id }) => id === themeId) ?? list.find(({ nodeType }) => nodeType === 'interaction');
  // Only the target goes through `change`; the other themes keep their identity. The second branch
  // is reached when the list has themes but no interaction theme, and appends the basic one with
  // the change already applied.
  const themes = target
    ? mapChanged(list, (theme) => (theme === target ? change(theme) : theme))
    : [...list, change(basicInteractionTheme())];
  return withFields(snapshot, { main: withFields(main, { themes }) });
}
