/** The stages that ending scenes show unless they have their own. */
import { z } from 'zod';
import { EndingTypeSchema } from '#schema';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import {
  applyDefaultEndingStage,
  resolveEditorEndingStage,
  setDefaultEndingStage,
} from '#studio/state/stages/endings.ts';
import { withCheckedMedia } from '../parameters.ts';
import { replaceStage } from '../readings.ts';
import { wholeStageSchema } from '../stage/entitySchemas.ts';

export const endingDefaultsApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'themes.setDefaultEndingStage',
    category: 'themes',
    access: 'mutation',
    writeClass: 'workspace',
    title: '设置默认结局舞台',
    description:
      '整体替换当前结局主题中指定类型的默认舞台（布局与行为），不改变场景自己的舞台。现有的 endingStage 用 themes_getTheme 读取。',
    parameters: z.strictObject({
      variant: EndingTypeSchema,
      stage: wholeStageSchema.describe('完整的默认结局舞台，含贴片、局部变量、输出与行为'),
    }),
    execute: async ({ variant, stage }, context) => {
      const meta = { description: `设置默认结局舞台: ${variant}` };
      const target = { targetType: 'ending-default', targetId: variant, endingVariant: variant } as const;
      replaceStage(variant, context, () =>
        context.edit((work) => {
          // Unless the new stage names its screen, its lengths are meant for the screen of the stage that it replaces.
          const { orientation, deviceType } = resolveEditorEndingStage(work, target, String);
          return setDefaultEndingStage(work, variant, { orientation, deviceType, ...withCheckedMedia(stage) });
        }, meta),
      );
      return { success: true, variant };
    },
  }),
  defineStudioApi({
    id: 'themes.applyDefaultEndingStage',
    category: 'themes',
    access: 'mutation',
    writeClass: 'destructive',
    title: '批量恢复默认结局舞台',
    description:
      '原子地清除所选同类型终局场景自己的舞台（布局与行为），使它们此后持续继承默认舞台。另一类型与未选的场景不变；任一目标无效则整批拒绝。需要确认。',
    parameters: z.strictObject({
      variant: EndingTypeSchema,
      sceneIds: z.array(z.string().min(1)).min(1).describe('同一类型的终局场景 ID，可以来自多个章节'),
    }),
    execute: async ({ variant, sceneIds }, context) => {
      context.edit((work) => applyDefaultEndingStage(work, variant, sceneIds), {
        description: `恢复默认结局舞台: ${variant}`,
      });
      return { success: true, variant, sceneIds: [...new Set(sceneIds)] };
    },
  }),
];
