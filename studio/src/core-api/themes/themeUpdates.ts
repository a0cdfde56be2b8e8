import { z } from 'zod';
import {
  type EndingThemePresentation,
  type EndingType,
  EndingTypeSchema,
  normalizeInteractionLayout,
  type PloqTheme,
  StageEntitySchema,
} from '#schema';
import { withoutField } from '#studio/state/edits/records.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { defineStudioApi } from '#studio/state/operations/studioApi.ts';
import { copyVariantOf } from '#studio/state/stages/endings.ts';
import { givenFields } from '../givenFields.ts';
import { withCheckedMedia } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import { findTargetTheme, readThemes, storeThemes, themeId, validTheme } from './themeList.ts';

const name = z.string().trim().optional().describe('显示名称');
const freeFields = z.record(z.string(), z.unknown()).optional();
const pixels = (meaning: string) => z.number().optional().describe(`${meaning}（px）`);

function updateTheme(
  context: StudioExecutionContext,
  id: string,
  action: string,
  patches: object,
  change: (theme: PloqTheme) => PloqTheme,
) {
  const themes = readThemes(context);
  const theme = findTargetTheme(themes, id);
  storeThemes(context, themes.with(themes.indexOf(theme), change(theme)), `${action}: ${theme.name}`);
  return { themeId: theme.id, changedFields: Object.keys(givenFields(patches)) };
}

export const updateInteractionTheme = defineStudioApi({
  id: 'themes.updateInteractionTheme',
  category: 'themes',
  access: 'mutation',
  writeClass: 'workspace',
  title: '修改交互主题',
  description:
    '调整交互主题的排版样式（标题对齐、每行上限、百分比或像素宽度模式、最大宽度、间距、倒计时条样式等）或它的默认背景音乐。只改传入的字段。',
  parameters: z.object({
    themeId,
    name,
    layout: z
      .looseObject({
        optionsPerRow: z
          .int()
          .min(0)
          .max(8)
          .optional()
          .describe('每行按钮数的上限，0 为全部排在一行；实际列数不超过选项数'),
        optionsSizing: z
          .enum(['percent', 'px'])
          .optional()
          .describe('percent：平分可用宽度，受 optionMaxWidth 限制；px：固定像素宽度'),
        optionMaxWidth: z.number().min(0).max(2000).optional().describe('percent 模式下的最大宽度，0 为不限'),
        optionWidth: z.number().min(20).max(2000).optional().describe('px 模式下的按钮宽度'),
        optionHeight: z.number().min(0).max(2000).optional().describe('按钮高度，0 为默认的比例高度'),
        optionMargin: z.number().min(0).max(500).optional().describe('水平与垂直间距（px）'),
        titleTextAlign: z.enum(['left', 'center', 'right']).optional(),
        titleFontSize: pixels('标题字号'),
        optionRadius: pixels('按钮圆角'),
        optionFontSize: pixels('按钮字号'),
        overlayPadding: pixels('容器内边距'),
        showCountdown: z.boolean().optional().describe('是否显示倒计时条'),
      })
      .optional()
      .describe('也接受 themes_getTheme 返回的其他 layout 字段'),
    bgm: z
      .object({
        audioAssetId: z.string().optional().describe('音乐在工程内的相对路径'),
        volume: z.int().min(0).max(100).optional(),
        loop: z.boolean().optional(),
      })
      .optional(),
    config: z
      .object({ layout: freeFields, bgm: freeFields })
      .optional()
      .describe('别名：其中的 layout 与 bgm 同样生效'),
  }),
  execute: async (parameters, context) => {
    const { name, config, layout = config?.layout, bgm = config?.bgm } = withCheckedMedia(parameters);
    return updateTheme(context, parameters.themeId, '修改交互主题', { name, layout, bgm }, (theme) =>
      validTheme({
        ...theme,
        name: name ?? theme.name,
        layout: { ...theme.layout, ...withAnchors(givenFields(layout)) },
        bgm: { ...theme.bgm, ...givenFields(bgm) },
      }),
    );
  },
});

/** Adds the anchors of `optionsPosition` and `titlePosition`, since players place both blocks by their anchors alone. */
function withAnchors(layout: Record<string, unknown>): Record<string, unknown> {
  const { optionsAnchor, titleAnchor } = normalizeInteractionLayout(layout);
  return {
    ...layout,
    ...(layout.optionsPosition !== undefined && { optionsAnchor }),
    ...(layout.titlePosition !== undefined && { titleAnchor }),
  };
}

const presentation = z.object({
  headline: z.string().optional().describe('标题；为空则用随界面语言的系统默认文案'),
  subtext: z.string().optional().describe('副标题；为空则用默认文案'),
  backgroundType: z.enum(['color', 'image']).optional(),
  backgroundColor: z.string().optional(),
  backgroundOpacity: z.number().min(0).max(1).optional(),
  backgroundScaleMode: z.enum(['cover', 'contain']).optional(),
  backgroundAssetId: z.string().optional().describe('背景图在工程内的相对路径'),
  buttons: z
    .array(z.string())
    .optional()
    .describe('按钮文案，整表替换：坏结局两个（重试、章节），好结局一个（章节，打开章节列表）；空项用系统默认'),
});

export const updateEndingTheme = defineStudioApi({
  id: 'themes.updateEndingTheme',
  category: 'themes',
  access: 'mutation',
  writeClass: 'workspace',
  title: '修改结局主题',
  description:
    '修改到达好结局或坏结局时显示的标题、副标题、全屏底色或背景图，以及按钮文案。场景自己的结局舞台不受影响。文字颜色固定为浅色，底色要深；要改文字颜色请用 themes_setDefaultEndingStage。',
  parameters: z.object({
    themeId: z.string().describe("主题 ID，通常是 'basic-ending'"),
    name,
    failure: presentation.optional().describe('坏结局'),
    completion: describedElsewhere(presentation, '好结局；字段同 failure').optional(),
    config: z
      .object({ failure: freeFields, completion: freeFields })
      .optional()
      .describe('别名：其中的 failure 与 completion 同样生效'),
  }),
  execute: async (parameters, context) => {
    const { name, config, failure = config?.failure, completion = config?.completion } = withCheckedMedia(parameters);
    const patches = { name, failure: showingPicture(failure), completion: showingPicture(completion) };
    return updateTheme(context, parameters.themeId, '修改结局主题', patches, (before) => {
      const ending = {
        failure: { ...before.ending.failure, ...givenFields(patches.failure) },
        completion: { ...before.ending.completion, ...givenFields(patches.completion) },
      };
      const theme = validTheme({ ...before, name: name ?? before.name, ending });
      for (const variant of EndingTypeSchema.options) {
        const fields = Object.keys(givenFields(patches[copyVariantOf(variant)]));
        if (fields.some((field) => field.startsWith('background'))) syncEndingThemeBackground(theme, variant);
      }
      return theme;
    });
  },
});

/** Shows a picture that is given without a background type: by default, an ending shows only a colour. */
const showingPicture = (patch?: { backgroundAssetId?: unknown }) =>
  patch?.backgroundAssetId ? { backgroundType: 'image', ...givenFields(patch) } : patch;

const BACKGROUND_ID = 'ending-bg';

/** Copies the theme's background into its ending stage, since players show only the stage. */
function syncEndingThemeBackground(theme: PloqTheme, variant: EndingType): void {
  const stage = theme.endingStage?.[variant];
  if (!stage) return;
  const visual = backgroundVisual(theme.ending[copyVariantOf(variant)]);
  const background = stage.entities.find(({ id }) => id === BACKGROUND_ID);
  if (background) {
    background.visual = { ...withoutField(background.visual, 'backgroundFit'), ...visual };
    return;
  }
  const fullScreen = StageEntitySchema.parse({
    id: BACKGROUND_ID,
    type: 'image',
    name: BACKGROUND_ID,
    anchorMode: 'device',
    ignoreEvents: true,
    transform: { w: 1, h: 1 },
    visual: { ...visual, borderRadius: 0 },
  });
  stage.entities = [fullScreen, ...stage.entities];
}

const backgroundVisual = (shown: EndingThemePresentation) => ({
  backgroundType: shown.backgroundType,
  backgroundColor: shown.backgroundColor,
  backgroundAssetId: shown.backgroundAssetId,
  opacity: shown.backgroundOpacity,
  imageFit: shown.backgroundScaleMode,
});
