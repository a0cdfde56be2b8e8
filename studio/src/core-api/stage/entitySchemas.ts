/*
 * Builds the zod schemas that check what callers send when they add a sticker, change one, or
 * replace a whole stage. A single set of shared fields, taken from the stored entity schema
 * through patchOf, is extended twice: a new entity also accepts id, type and triggerBinding, while
 * a patch gets partial forms of draggable and polygonConfig. The whole-stage schema starts from
 * the stored stage shape instead, so the input aliases aren't part of it. The schemas see only the
 * argument itself, so checks that need the stage, such as duplicate ids, belong to the operations
 * that use them.
 */
import { z } from 'zod';
import {
  FlowGlowConfigSchema,
  isStageSystemMediaBindingAllowed,
  StageDataBindingSchema,
  StageDraggableConfigSchema,
  StageEntitySchema,
  StageLocalVariableSchema,
  StageNumericInputSchema,
  StageOutputSchema,
  StagePolygonConfigSchema,
  StageProgressConfigSchema,
  StageTransformSchema,
  StageTriggerBindingSchema,
  StageVideoConfigSchema,
  StageVisualConfigSchema,
  type SystemMediaKind,
  UniversalStageDataSchema,
} from '#schema';
import { patchOf } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import { variableEffectSchema } from '../variables/references.ts';
import { stageReceiverInputSchema } from './receivers.ts';

/**
 * Takes the kind from the field that uses it: 'image' for the background variable and 'video' for
 * the video source. The refinement sits inside the callers' optional(), so an omitted name is
 * never tested.
 */
const mediaVariableSchema = (kind: SystemMediaKind) =>
  z
    .string()
    .refine(
      (name) => isStageSystemMediaBindingAllowed(name, kind),
      '系统媒体变量必须与贴片类型一致，不能使用文案、数值或另一种媒体来源',
    )
    .describe('提供媒体 URL 的变量，带 global: 或 local: 前缀');

/**
 * No range is enforced, so a sticker may lie partly or wholly outside its box. With a box 400
 * wide, x = 0.25 puts the sticker's centre 100 to the right of the box's centre.
 */
const offset = z.number().optional().describe('中心相对定位框中心的归一化偏移：0 居中，-0.5 左/上边缘，0.5 右/下边缘');
const extent = z.number().optional().describe('占定位框的比例；固定尺寸的贴片会同时更新像素尺寸');

const transformPatchSchema = z.object({
  x: offset,
  y: offset,
  w: extent,
  h: extent,
  rotation: z.number().optional().describe('角度，0 至 360'),
  lockAspectRatio: z
    .boolean()
    .optional()
    .describe('true（推荐）按比例随舞台缩放；false 会捕获固定像素尺寸，此后不再随舞台缩放'),
  fixedSize: StageTransformSchema.shape.fixedSize.describe('逻辑像素尺寸；通常由切换 lockAspectRatio 捕获，不必直接传'),
});
export type TransformPatch = z.output<typeof transformPatchSchema>;

/**
 * The two aliases are only accepted here, not translated: the parsed value still carries color or
 * mediaAssetPath, so code that stores a VisualPatch has to map them to fontColor and
 * backgroundAssetId.
 */
const visualPatchSchema = patchOf(StageVisualConfigSchema).extend({
  backgroundVariableName: mediaVariableSchema('image').optional(),
  color: z.string().optional().describe('fontColor 的别名'),
  mediaAssetPath: z.string().optional().describe('backgroundAssetId 的别名：工程内相对路径'),
});
export type VisualPatch = z.output<typeof visualPatchSchema>;

/**
 * Reusing these field schemas keeps the input types in step with the stored entity. In zod,
 * describe() returns a new schema, so the texts added below don't leak back into the stored one.
 */
const stored = patchOf(StageEntitySchema).shape;
const numericInput = patchOf(StageNumericInputSchema).optional();

/**
 * A field placed here is accepted both when adding and when updating. Nested objects that may be
 * sent in part, such as progress.input, get their own patch form explicitly. In video, muted
 * accepts only true or no value, so a request to unmute fails at parsing.
 */
const sharedFields = z.object({
  name: stored.name,
  zIndex: stored.zIndex.describe('层级，越大越靠上'),
  anchorMode: stored.anchorMode.describe(
    '定位框：设备屏幕、背景画面或某个画布贴片。显式传入会清除已存的 referenceRatio',
  ),
  anchorCanvasId: stored.anchorCanvasId.describe(
    'anchorMode=canvas 时所依附的画布贴片。显式传入会清除已存的 referenceRatio',
  ),
  layoutMode: stored.layoutMode.describe(
    '仅按钮：layout 跟随主题排版，free 使用自己的坐标。layout→free 恢复保存的锚点，free→layout 回到主题排版',
  ),
  isLocked: stored.isLocked,
  editorHidden: stored.editorHidden,
  ignoreEvents: stored.ignoreEvents.describe('装饰贴片：点击穿透到下层'),
  timelineTrackId: stored.timelineTrackId.describe('与该贴片 ID 共用时间轴的一行；null 为独占一行'),
  canvasConfig: stored.canvasConfig,
  progress: patchOf(StageProgressConfigSchema).extend({ input: numericInput, fullValue: numericInput }).optional(),
  dataBinding: patchOf(StageDataBindingSchema)
    .optional()
    .describe('文字来源：固定文字、全局或局部变量、结局卡或开始画面的系统文案；不会写入 visual.text'),
  defaultVisibility: stored.defaultVisibility,
  visibilityCondition: stored.visibilityCondition,
  timeWindow: stored.timeWindow.describe('出现的秒数，to=-1 直到结束；交互背景定格时无效，改用 time_elapsed 监听器'),
  emitters: stored.emitters.describe('把手势变成信号；整表替换'),
  receivers: z
    .array(describedElsewhere(stageReceiverInputSchema, '字段见 stage_configureReceiver 的 receiver'))
    .optional()
    .describe('监听器；整表替换'),
  transform: transformPatchSchema
    .optional()
    .describe('修改 layout 按钮的 x/y/w/h 会使它变为 free 并重算坐标：首次改几何后先回读，再写最终值'),
  visual: visualPatchSchema.optional(),
  video: patchOf(StageVideoConfigSchema)
    .extend({ muted: z.literal(true).optional(), variableName: mediaVariableSchema('video').optional() })
    .optional(),
});

/**
 * Here draggable and polygonConfig keep the stored form, because a new sticker has no earlier
 * values to merge with.
 */
export const newEntitySchema = sharedFields.extend({
  id: z.string().optional().describe('省略则自动生成；不能与舞台上已有的贴片重复'),
  type: stored.type.describe('默认 button'),
  draggable: stored.draggable.describe(
    '手势物理：平移目标区、阻尼、旋转支点与回弹。逆时针旋转的 targetAngleDeg 为负，顺时针为正',
  ),
  polygonConfig: stored.polygonConfig.describe('多边形顶点与流光效果'),
  triggerBinding: patchOf(StageTriggerBindingSchema)
    .optional()
    .describe('点击后直接触发的舞台输出（mode=output 加 outputId）或系统动作'),
});

/**
 * glowEffect needs its own patch form inside that of polygonConfig: it lets a caller send just
 * {glowEffect: {enabled: false}} and leave the rest to the merge.
 */
export const entityPatchSchema = describedElsewhere(
  sharedFields.extend({
    draggable: patchOf(StageDraggableConfigSchema).optional(),
    polygonConfig: patchOf(StagePolygonConfigSchema)
      .extend({ glowEffect: patchOf(FlowGlowConfigSchema).optional() })
      .optional(),
  }),
  '要改的字段，写法同 stage_addEntity 的 entity（不含 id、type、triggerBinding）。transform、visual、video、polygonConfig 与现有的值合并；draggable 只合并顶层字段；emitters、receivers 等其余字段整体替换。polygonConfig.glowEffect 只传 effectType 即切换效果，enabled=false 关闭',
);

/** A stage as it is stored, for the operation that replaces an ending's default stage whole. */
export const wholeStageSchema = UniversalStageDataSchema.extend({
  localVariables: z.array(describedElsewhere(StageLocalVariableSchema, '字段见 stage_addLocalVariable')).default([]),
  entities: z
    .array(
      describedElsewhere(
        StageEntitySchema,
        '其余字段见 stage_addEntity 的 entity（visual 没有 color 与 mediaAssetPath 两个别名）；读到的其他字段原样传回',
        ['id', 'styleInherit', 'animated'],
      ),
    )
    .default([]),
  outputs: z
    .array(
      describedElsewhere(
        StageOutputSchema.extend({ variableEffects: z.array(variableEffectSchema).default([]) }),
        '条件与效果见 stage_addOutput',
        ['id', 'name'],
      ),
    )
    .default([]),
});
