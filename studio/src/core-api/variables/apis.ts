/*
 * Declares the operations that list, create, update, delete, check and search the story's global
 * variables and items. Each pairs a zod schema with a short executor that hands the parsed
 * parameters and the context to variables.ts. The schemas settle shape, types and the defaults of
 * a new item, while checks against the stored story, such as duplicate keys or limits that exclude
 * the initial value, happen in the called functions. Two of the read operations cut their result
 * by startItem, so that a caller can read a long list in batches.
 */
import { z } from 'zod';
import { VariableValueSchema } from '#schema';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { startItem } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import * as variables from './variables.ts';

const QUERY = { category: 'variables', access: 'query' } as const;
const EDIT = { category: 'variables', access: 'mutation', writeClass: 'workspace' } as const;
/**
 * The later key wins in a spread, so writeClass has to follow EDIT. Deletions then differ from
 * other edits in writeClass alone.
 */
const DELETION = { ...EDIT, writeClass: 'destructive' } as const;

/**
 * Serves both as the error for a missing or non-text value and as the error for one that is empty
 * after trimming, so both cases read the same.
 */
const NEEDS_DISPLAY_NAME = 'displayName 不能为空，需填写创作者可读的中文显示名';
const ONLY_NUMBERS = '全局变量仅支持 number 数值；「是否/持有」类开关状态请改用 variables.createItem 创建道具/线索';

/**
 * With partial() each setting may be left out. That lets an update send enabled: true alone, which
 * mergedToast then lays over the stored settings.
 */
const changeToast = z
  .object({
    enabled: z.boolean().describe('是否显示提示'),
    iconAssetId: z.string().describe('提示图标素材；留空则使用变量或道具自己的图标'),
    side: z.enum(['left', 'right']).describe('从哪一侧浮出'),
    durationMs: z.number().describe('停留时长（毫秒），500~8000'),
    textTemplate: z.string().describe('文案模板，支持 {name} 与 {delta} 占位符；留空则自动生成'),
  })
  .partial();
/**
 * The update operations and createItem take this variant, whose description refers to
 * variables_createVariable for the fields; there the schema is used with its own descriptions.
 */
const toastAsThere = describedElsewhere(changeToast, '变动提示，字段见 variables_createVariable').optional();
const description = z.string().optional().describe('用途说明');
const iconAssetId = z.string().optional().describe('配图或图标在工程内的相对路径');
const itemId = z.string().describe('道具 ID，形如 prop-xxx');
const HELD_AT_START = '初始持有状态，布尔或数值，通常为 false';
const PERSISTS = '是否跨时间线保留（线索、钥匙等）';

export const variablesApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'variables.listAll',
    title: '列出全部变量与道具',
    description: '返回每个全局变量的名称、类型、默认值、取值约束（min/max）与变动提示，以及道具列表。',
    parameters: z.object({ startItem: startItem.describe('从第几个变量列起（从 0 起），用于分批读取') }),
    // Only the variables are cut; the items come back whole with each batch. Of five variables,
    // startItem 3 gives the last two and startItem 5 gives an empty list.
    execute: async ({ startItem: first }, context) => {
      const all = variables.listAll(context);
      return { ...all, variables: all.variables.slice(first) };
    },
  }),
  defineStudioApi({
    ...EDIT,
    id: 'variables.createVariable',
    title: '新建全局变量',
    description:
      "登记一个新的全局数值变量（好感度、生命值、金币等）。作用域规则：跨节点或跨章节读取、需要进存档或作为结局门槛的值才是全局变量；单个画面内的计数、输入缓冲与临时开关请用 stage_addLocalVariable 建舞台局部变量。多处使用的固定值（密码、编号、阈值）应建成一个变量作为唯一来源（跨节点读取用全局，只在一个舞台内使用则用舞台局部常量），并用 compareType:'variable'+compareVariable 比较，不要抄进多个比较值。只支持数值；「是否/持有」类状态请用 variables.createItem 建道具。键名已存在会报错，修改请用 variables.updateVariable。min/max 是运行期真实生效的钳制范围，省略表示不设限。",
    parameters: z.object({
      key: z.string().describe('内部标识，建议用英文，如 candle_fuel、trust'),
      displayName: z
        .string(NEEDS_DISPLAY_NAME)
        .trim()
        .min(1, NEEDS_DISPLAY_NAME)
        .describe('中文显示名，创作者在变量面板与试玩监视器里看到的名称，必填'),
      type: z.enum(['number'], ONLY_NUMBERS).describe('变量类型，只接受 number'),
      defaultValue: z.number().optional().describe('初始值，省略为 0，必须落在 min/max 之内'),
      description,
      min: z.number().optional().describe('下限；省略表示不设限'),
      max: z.number().optional().describe('上限；省略表示不设限。不要给密码、编号类变量套用 0~100 的量程'),
      changeToast: changeToast.optional().describe('变动提示：数值变动时从侧边浮出的提醒'),
    }),
    // The type has done its work once the schema has accepted it: createVariable doesn't read it.
    execute: async (params, context) => variables.createVariable(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'variables.updateVariable',
    title: '更新全局变量',
    description:
      '合并更新已有变量：只改动传入的字段，不会删除重建，也不清理引用。changeToast 与已存的设置合并，只传 enabled: true 即可勾选变动提示并保留其余设置；min 或 max 传 null 清除该约束。',
    parameters: z.object({
      key: z.string().describe('variables.listAll 返回的 variables[].key'),
      displayName: z.string().optional().describe('新的中文显示名'),
      description,
      defaultValue: z.number().optional().describe('新的初始值，必须落在更新后的取值约束之内'),
      min: z.number().nullable().optional().describe('下限；null 清除'),
      max: z.number().nullable().optional().describe('上限；null 清除'),
      iconAssetId,
      changeToast: toastAsThere,
    }),
    // A limit has three states here: left out keeps the stored one, a number replaces it, and null
    // removes it.
    execute: async (params, context) => variables.updateVariable(params, context),
  }),
  defineStudioApi({
    ...DELETION,
    id: 'variables.deleteVariable',
    title: '删除全局变量',
    description:
      '删除全局变量，并清理全工程交互节点的条件与效果里对它的引用。调用前须经创作者确认。仅限全局变量，道具请用 variables.deleteItem。',
    parameters: z.object({ key: z.string().describe('变量键名（如 trust），不是显示名，也不是道具 ID') }),
    execute: async (params, context) => variables.deleteVariable(params, context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'variables.validateExpression',
    title: '校验条件表达式',
    description: '静态检查条件表达式引用的是否都是工程里合法的变量。',
    parameters: z.object({ expression: z.string().describe('条件表达式，如 trust >= 80 && candle_fuel > 0') }),
    // Unknown names come back in the result with valid: false instead of as an error, so the
    // caller sees all of them at once.
    execute: async ({ expression }, context) => variables.validateExpression(expression, context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'variables.findUsages',
    title: '反查变量引用位置',
    description:
      '查看哪些分支（舞台出口）在条件或效果里用到该变量，哪些贴片显示、判断或修改它。结局页的用处带 endingSlot，此时 interactionId 是场景 ID。',
    parameters: z.object({ key: z.string().describe('变量键名或道具 ID'), startItem }),
    // The full list is built on each call and then cut, so batches fit together only while the
    // story stays unchanged. A key that nothing uses gives an empty list.
    execute: async ({ key, startItem: first }, context) => variables.findUsages(key, context).slice(first),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'variables.createItem',
    title: '新建道具或线索',
    description: '登记一个新的道具或线索：玩家在剧情中获得，交互选项可把它用作分支条件。',
    parameters: z.object({
      name: z.string().describe('名称，如「生锈的铁钥匙」「神秘纸条」'),
      description,
      defaultValue: VariableValueSchema.default(false).describe(HELD_AT_START),
      iconAssetId,
      isPersistent: z.boolean().default(true).describe(PERSISTS),
      changeToast: toastAsThere,
    }),
    execute: async (params, context) => variables.createItem(params, context),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'variables.updateItem',
    title: '更新道具或线索',
    description: '修改已有道具的名称、说明、默认值或配图；只改动传入的字段。',
    parameters: z.object({
      id: itemId,
      name: z.string().optional().describe('新名称'),
      description,
      defaultValue: VariableValueSchema.optional().describe(HELD_AT_START),
      iconAssetId,
      isPersistent: z.boolean().optional().describe(PERSISTS),
      changeToast: toastAsThere,
    }),
    // This schema has no defaults, unlike the one for createItem. With them, merely renaming an
    // item stored with isPersistent false would set it back to true.
    execute: async (params, context) => variables.updateItem(params, context),
  }),
  defineStudioApi({
    ...DELETION,
    id: 'variables.deleteItem',
    title: '删除道具或线索',
    description: '删除道具，并清理全工程引用它的条件与效果。调用前须经创作者确认。',
    parameters: z.object({ id: itemId }),
    // Items are addressed by id because createItem accepts a name that another item already has.
    execute: async (params, context) => variables.deleteItem(params, context),
  }),
];
