/** Reads and stores the work's themes. A work without an ending theme gets the default one. */
import { z } from 'zod';
import { createDefaultThemes, type PloqTheme, PloqThemeSchema, resolveActiveTheme } from '#schema';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';

export const themeId = z.string().describe("主题 ID，如 'basic'（受保护的交互基础主题）或 'basic-ending'");

export function readThemes(context: StudioExecutionContext): PloqTheme[] {
  const stored = context.getSnapshot().main.themes;
  if (!stored?.length) return createDefaultThemes();
  const themes = withActiveOnes(stored);
  if (resolveActiveTheme(themes, 'ending')) return themes;
  return [...themes, { ...resolveActiveTheme(createDefaultThemes(), 'ending')!, name: '基础主题' }];
}

const withActiveOnes = (themes: PloqTheme[]): PloqTheme[] =>
  themes.map((theme) => (theme === resolveActiveTheme(themes, theme.nodeType) ? { ...theme, isActive: true } : theme));

export function storeThemes(context: StudioExecutionContext, themes: PloqTheme[], description: string): void {
  context.commitSnapshotPatch((draft) => (draft.main.themes = withActiveOnes(themes)), { description });
}

export const themeNotFound = (id: string) => new StudioApiError('THEME_NOT_FOUND', `未找到 ID 为「${id}」的主题`);

export function findTargetTheme(themes: PloqTheme[], id: string): PloqTheme {
  const isBasic = (theme: PloqTheme) =>
    theme.id === 'basic-interaction' || (theme.isProtected && theme.nodeType === 'interaction');
  const found = themes.find((theme) => theme.id === id) ?? (id === 'basic' ? themes.find(isBasic) : undefined);
  if (!found) throw themeNotFound(id);
  return found;
}

/** Checks a theme before it is stored: invalid parts would be dropped at the next opening. */
export function validTheme(theme: unknown): PloqTheme {
  const { data, error } = PloqThemeSchema.safeParse(theme);
  if (!data) throw new StudioApiError('INVALID_ARGUMENT', `主题配置无效\n${z.prettifyError(error)}`);
  return data;
}
