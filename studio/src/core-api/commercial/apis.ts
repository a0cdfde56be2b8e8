import { z } from 'zod';
import { PloqCommercialDefaultsSchema, PloqCommercialOverrideFieldSchema, PloqCommercialPolicySchema } from '#schema';
import { CommercialService } from '#studio/state/commercial/service.ts';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';

const [, FREE, RESTRICTED] = PloqCommercialPolicySchema.options;

export const commercialApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'commercial.getConfiguration',
    category: 'commercial',
    access: 'query',
    title: '读取作品访问与解锁设置',
    description: '读取真实商业声明（defaults 与 points）；null 表示尚未声明，仍继承旧后台规则，不表示全免费。',
    parameters: z.strictObject({}),
    execute: async (_, context) => CommercialService.getConfiguration(context),
  }),
  defineStudioApi({
    id: 'commercial.setDefaults',
    category: 'commercial',
    access: 'mutation',
    title: '设置作品默认访问与解锁',
    description:
      '明确设置全免费或金币/会员/广告解锁与前 N 章免费（仅章节入口）。创建并持久保存缺失的章节商业身份，不改已有章节例外和权益身份。',
    parameters: PloqCommercialDefaultsSchema.extend({ policy: z.discriminatedUnion('mode', [FREE, RESTRICTED]) }),
    execute: async (params, context) => CommercialService.setDefaults(params, context),
  }),
  defineStudioApi({
    id: 'commercial.setTargetRule',
    category: 'commercial',
    access: 'mutation',
    title: '设置章节或交互出口访问规则',
    description:
      '仅章节入口 enterChapter 或具体逻辑出口 selectExit。省略 interactionId/exitId 设置章节入口；二者同时提供设置出口（不是实体）。policy: inherit 继承配置、free 免费、restricted 单独配置。稳定 UUID 与永久权益由服务创建一次；保留身份。运营后台可覆盖 mode/methods/coinPrice，不受作者限制。overridableFields 仅为兼容旧客户端而保存的已弃用元数据，不影响后台权限。已有非永久或共享权益策略拒绝简化编辑。',
    parameters: z
      .strictObject({
        chapterIndex: z.int().min(0).optional().describe('章节序号，从 0 开始，省略使用当前章节'),
        interactionId: z.string().min(1).optional().describe('交互节点 ID，必须与 exitId 同时提供'),
        exitId: z.string().min(1).optional().describe('具体选项或画面出口 ID，非实体 ID'),
        policy: PloqCommercialPolicySchema,
        overridableFields: z
          .array(PloqCommercialOverrideFieldSchema)
          .optional()
          .describe('已弃用的兼容元数据；传入时仍保存，省略保留旧值，但不限制运营后台覆盖任何收费配置'),
      })
      .refine(({ interactionId, exitId }) => !interactionId === !exitId, '交互与出口必须一起指定'),
    execute: async (params, context) => CommercialService.setTargetRule(params, context),
  }),
];
