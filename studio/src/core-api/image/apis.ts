/** Pictures of the project: edited into new files, or separated into layers by the backend. */
import { z } from 'zod';
import { translate } from '#studio/i18n/language.tsx';
import { ADJUST_SLIDERS, DEFAULT_ADJUST, FILTER_PRESETS } from '#studio/state/images/adjustments.ts';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { editImage } from './edit.ts';
import { DEFAULT_SEPARATION_WAIT_MS, getSeparationTask, MAX_SEPARATION_WAIT_MS, separateLayers } from './separation.ts';

const path = z.string().describe('工程内的图片相对路径，如 images/hero.png');
const percent = (meaning: string) => z.number().min(0).max(100).describe(`${meaning}的百分比`);

/**
 * Each number is checked alone here. Whether they fit together is up to cropWithin in edit.ts:
 * xPct 60 with widthPct 50 passes this schema, but is refused there because it reaches 110.
 */
const cropSchema = z.object({
  xPct: percent('左边缘占源图宽度'),
  yPct: percent('上边缘占源图高度'),
  widthPct: percent('宽度占源图宽度'),
  heightPct: percent('高度占源图高度'),
});

/**
 * Only these four angles pass, so 45 or -90 is refused. Omitted settings are filled in from
 * DEFAULT_TRANSFORM by editImage.
 */
const transformSchema = z.object({
  rotation: z.literal([0, 90, 180, 270]).optional().describe('顺时针旋转角度'),
  flipH: z.boolean().optional().describe('水平翻转'),
  flipV: z.boolean().optional().describe('垂直翻转'),
});

/**
 * Built from the slider list, so a slider added there is accepted here with the same range. Zod
 * drops unknown keys when it parses, so a misspelled one leaves an empty object, which editImage
 * doesn't count as an edit.
 */
const adjustSchema = z.object(
  Object.fromEntries(
    ADJUST_SLIDERS.map(({ key, label, min, max, unit }) => [
      key,
      z.number().min(min).max(max).optional().describe(`${label}，${DEFAULT_ADJUST[key]}${unit} 为不变`),
    ]),
  ),
);

const listFilterPresets = defineStudioApi({
  id: 'image.listFilterPresets',
  category: 'image',
  access: 'query',
  retrySafe: true,
  title: '列出图片滤镜预设',
  description: '返回图片编辑器的全部滤镜预设（key、名称、CSS），供 image.edit 的 filter 参数选用。',
  parameters: z.object({}),
  // Only the label is translated. The key must stay as it is, since resolvePreset compares the
  // filter of an edit with it.
  execute: async () =>
    FILTER_PRESETS.map(({ key, label, css }) => ({
      key,
      label: translate(`canvas.imageNode.editorConstants.filter_${key}`, label),
      css,
    })),
});

/**
 * The schema takes any string as filter and lets every edit be omitted. Both rules are enforced in
 * editImage, whose errors tell the agent what to pass instead.
 */
const edit = defineStudioApi({
  id: 'image.edit',
  category: 'image',
  access: 'mutation',
  writeClass: 'workspace',
  retrySafe: false,
  title: '编辑图片（裁剪/变换/调色/滤镜）',
  description:
    '用图片编辑器的烘焙管线对工程内的图片做裁剪、旋转翻转、调色与滤镜，产物与在编辑器里手动操作逐像素一致。产物按内容命名，写入 assets/images/edited/，源图不变；返回相对路径与像素尺寸。crop、transform、adjust、filter 至少给一项。需要桌面端 Studio 的渲染环境，无界面时不可用。',
  parameters: z.object({
    path,
    crop: cropSchema.optional().describe('裁剪区域，按未旋转的源图计；省略则不裁剪'),
    transform: transformSchema.optional().describe('旋转与翻转；省略则不变换'),
    adjust: adjustSchema.optional().describe('调色；省略的项保持不变'),
    filter: z.string().optional().describe("滤镜预设的 key，见 image.listFilterPresets；'none' 或省略为不加滤镜"),
    namePrefix: z.string().optional().describe('产物文件名的前缀，默认 edit'),
  }),
  execute: editImage,
});

/**
 * Not safe to retry: each call submits another paid task. The answer holds only the task id, while
 * the watch started by separateLayers reports the end.
 */
const separate = defineStudioApi({
  id: 'image.separateLayers',
  category: 'image',
  access: 'mutation',
  writeClass: 'workspace',
  retrySafe: false,
  requiresConfirmation: true,
  title: 'AI 图片分层（提交任务）',
  description:
    '由 AI 把一张平面图片拆成多个带透明通道的图层（背景、主体、元素）。这是消耗积分的敏感付费操作（失败会退回），调用前必须告知用户并得到确认。任务是异步的：立即返回 taskId，后台经任务事件总线等待，结束时会把结果通知你，通常无需轮询；要主动查询或在另一个对话里续接，用 image.getSeparationTask。需要桌面端 Studio。',
  parameters: z.object({
    path,
    prompt: z.string().optional().describe('要拆出哪些元素；省略则自动识别主要元素'),
  }),
  execute: separateLayers,
});

/**
 * Counts as a mutation because a finished task has its layers written into the project. A retry is
 * fine, since a complete result is kept by task id. The schema allows a waitMs of 60000, but
 * getSeparationTask stops waiting after 50000.
 */
const getTask = defineStudioApi({
  id: 'image.getSeparationTask',
  category: 'image',
  access: 'mutation',
  writeClass: 'workspace',
  retrySafe: true,
  title: '查询 AI 分层任务进度与结果',
  description:
    '等待分层任务：优先听任务事件总线，HTTP 只作核对，单次最多等 waitMs。任务在此期间结束则返回 status=done，并把图层存为工程内的稳定文件（重复调用不会重复保存），给出产物目录、各层的相对路径与几何（xPct、yPct、widthPct，用于铺回画面）；否则返回 status=running 与当前阶段，应继续轮询；任务失败返回 status=failed 与原因。',
  parameters: z.object({
    taskId: z.string().describe('image.separateLayers 返回的任务 ID'),
    path: z.string().optional().describe('源图的相对路径，用于给图层命名和定位；在另一个对话里续接时必填'),
    waitMs: z
      .int()
      .min(1)
      .max(MAX_SEPARATION_WAIT_MS)
      .optional()
      .describe(`本次最多等待的毫秒数，默认 ${DEFAULT_SEPARATION_WAIT_MS}`),
  }),
  execute: getSeparationTask,
});

export const imageEditApis: StudioApiDefinition[] = [listFilterPresets, edit, separate, getTask];
