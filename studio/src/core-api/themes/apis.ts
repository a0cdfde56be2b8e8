/** The operations on the themes that interactions and endings follow. */
import { z } from 'zod';
import { EndingTypeSchema, PloqThemeNodeTypeSchema, PloqThemeSchema, withRoomyOptions } from '#schema';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { defineStudioApi, type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { noteStage } from '../readings.ts';
import { withoutDefaults } from '../withoutDefaults.ts';
import { describeStageInFull } from '../stage/stageData.ts';
import { endingDefaultsApis } from './endingDefaults.ts';
import { findTargetTheme, readThemes, storeThemes, themeId, themeNotFound, validTheme } from './themeList.ts';
import { updateEndingTheme, updateInteractionTheme } from './themeUpdates.ts';

const listThemes = defineStudioApi({
  id: 'themes.listThemes',
  category: 'themes',
  access: 'query',
  title: '列出全局主题',
  description: '列出作品的全部交互节点主题与结局表现主题，并标明哪些处于激活状态。',
  parameters: z.object({}),
  execute: async (_, context) => ({
    themes: readThemes(context).map(({ id, name, nodeType, isProtected, isActive }) => ({
      id,
      name,
      nodeType,
      isProtected,
      isActive,
    })),
  }),
});

const getTheme = defineStudioApi({
  id: 'themes.getTheme',
  category: 'themes',
  access: 'query',
  title: '获取主题详情',
  description: '按主题 ID 返回完整的样式配置：交互排版（选项网格、倒计时条等）或结局卡片。',
  parameters: z.object({ themeId }),
  execute: async ({ themeId: id }, context) => {
    const theme = findTargetTheme(readThemes(context), id);
    if (theme.nodeType === 'ending' && theme.isActive) {
      for (const variant of EndingTypeSchema.options) noteStage(variant, context);
    }
    return { theme };
  },
  // Leaves out settings for the other kind of node, which are never used.
  toModel: ({ theme: { layout, bgm, ending, endingStage, ...theme } }) => ({
    theme:
      theme.nodeType === 'ending'
        ? {
            ...theme,
            ending,
            endingStage: {
              victory: endingStage?.victory && describeStageInFull(endingStage.victory),
              failure: endingStage?.failure && describeStageInFull(endingStage.failure),
            },
          }
        : { ...theme, layout, bgm },
  }),
});

const setActiveTheme = defineStudioApi({
  id: 'themes.setActiveTheme',
  category: 'themes',
  access: 'mutation',
  writeClass: 'workspace',
  title: '激活主题',
  description: '把主题设为作品当前生效的主题，所有继承主题的节点随之采用它的外观。',
  parameters: z.object({ themeId }),
  execute: async (parameters, context) => {
    const themes = readThemes(context);
    const { id, name, nodeType } = findTargetTheme(themes, parameters.themeId);
    const switched = themes.map((theme) =>
      theme.nodeType === nodeType ? { ...theme, isActive: theme.id === id } : theme,
    );
    storeThemes(context, switched, `激活主题: ${name} (${nodeType})`);
    return { success: true, themeId: id, nodeType };
  },
});

const createTheme = defineStudioApi({
  id: 'themes.createTheme',
  category: 'themes',
  access: 'mutation',
  writeClass: 'workspace',
  title: '新建自定义主题',
  description: '在工程中新建一个交互或结局主题预设。新主题不会自动激活，需要时再调用 themes_setActiveTheme。',
  parameters: z.object({
    name: z.string().trim().describe("主题名称，如 '电影宽屏双列'"),
    nodeType: PloqThemeNodeTypeSchema.default('interaction'),
  }),
  execute: async ({ name, nodeType }, context) => {
    if (!name) throw new StudioApiError('INVALID_ARGUMENT', '主题名称不能为空');
    const theme = withRoomyOptions(
      validTheme({ id: `theme-${nodeType}-${Date.now()}-${randomDigits(6)}`, name, nodeType }),
    );
    storeThemes(context, [...readThemes(context), theme], `新建主题: ${name} (${nodeType})`);
    return { success: true, theme };
  },
  toModel: ({ theme }) => ({ success: true, theme: withoutDefaults(PloqThemeSchema, theme) }),
});

const deleteTheme = defineStudioApi({
  id: 'themes.deleteTheme',
  category: 'themes',
  access: 'mutation',
  writeClass: 'destructive',
  title: '删除自定义主题',
  description: '删除用户创建的主题；受保护的基础主题不能删除。需要确认。',
  parameters: z.object({ themeId: z.string().describe('themes_listThemes 返回的主题 ID') }),
  execute: async ({ themeId: id }, context) => {
    const themes = readThemes(context);
    const theme = themes.find((other) => other.id === id);
    if (!theme) throw themeNotFound(id);
    if (theme.isProtected) throw new StudioApiError('PROTECTED_THEME', '基础受保护主题不可删除');
    storeThemes(
      context,
      themes.filter((other) => other.id !== id),
      `删除主题: ${theme.name}`,
    );
    return { success: true, deletedThemeId: id, name: theme.name };
  },
});

export const themesApis: StudioApiDefinition[] = [
  ...endingDefaultsApis,
  listThemes,
  getTheme,
  setActiveTheme,
  updateInteractionTheme,
  updateEndingTheme,
  createTheme,
  deleteTheme,
];
