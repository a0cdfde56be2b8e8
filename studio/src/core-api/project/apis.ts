/*
 * Defines the operations that read and edit a work's title data and star map settings, and those
 * that report its health. Each `execute` passes the snapshot or the whole context on to a function
 * in a neighbouring module. Where a definition has `toModel`, that derives a smaller or reordered
 * form from the full result: it drops fields, puts errors first, or skips the items before a start
 * position. The results themselves stay unchanged by this.
 */
import { z } from 'zod';
import { PloqLoadingScreenSchema, PloqLongPressSpeedSchema } from '#schema';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { startItem } from '../parameters.ts';
import { describedElsewhere } from '../toolDescriptors.ts';
import { type HealthIssue, validateProjectHealth } from './health.ts';
import { getMeta, getPloqExportSummary, getStarMapConfig, updateMeta, updateStarMapConfig } from './project.ts';

/**
 * Carries empty parameters for the plain reads. An operation that takes some must write its own
 * `parameters` after the spread, as the health check does, or these would replace them.
 */
const QUERY = { category: 'project', access: 'query', parameters: z.object({}) } as const;
/**
 * Has no parameters, so each edit has to bring its own.
 */
const EDIT = { category: 'project', access: 'mutation', writeClass: 'workspace' } as const;

/**
 * Sorts a copy, and the sort is stable, so issues of the same severity keep the order of the
 * report. Warning A, error B, warning C becomes B, A, C.
 */
const errorsFirst = (issues: readonly HealthIssue[]) =>
  issues.toSorted((a, b) => Number(b.severity === 'error') - Number(a.severity === 'error'));

export const projectApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'project.getMeta',
    title: '获取工程元信息',
    description:
      '返回作品的标题、唯一标识、故事梗概与章节数。开始画面用 stage_getStageData 读取（targetType 传 loading）。',
    execute: async (_, context) => getMeta(context.getSnapshot()),
    // The loading screen is left out of this form; the description above points to the stage tool
    // for reading it.
    toModel: (meta) => ({ ...meta, loadingScreen: undefined }),
  }),
  defineStudioApi({
    ...EDIT,
    id: 'project.updateMeta',
    title: '更新工程元信息',
    description:
      '修改作品的标题、故事梗概、封面图片路径、长按倍速设置或开始画面；只改动传入的字段。屏幕方向由作者在作品设置的「全案基础」里切换。',
    parameters: z.object({
      title: z.string().optional().describe('作品标题'),
      description: z.string().optional().describe('故事梗概'),
      cover: z.string().optional().describe('封面图片在工程内的相对路径'),
      longPressSpeed: PloqLongPressSpeedSchema.optional().describe(
        '长按倍速：enabled 默认 true；rate 取 1.25、1.5 或 2，默认 1.5，其他值回退为默认。播放时在画面任意处按住 0.5 秒加速，松开恢复',
      ),
      loadingScreen: z
        .object({
          stage: describedElsewhere(
            PloqLoadingScreenSchema.shape.stage,
            '完整的舞台，字段见 themes_setDefaultEndingStage 的 stage；现有的用 stage_getStageData 读取（targetType 传 loading）',
          ),
        })
        .optional()
        .describe(
          '整体替换开始与加载画面。只改其中的贴片请用 stage_updateEntity 等舞台工具。素材用普通的图片、视频贴片表达；主题只在模板首次创建作品时复制；不支持切换模式或移除该配置',
        ),
    }),
    execute: async (params, context) => updateMeta(params, context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'project.validateProjectHealth',
    title: '工程健康体检',
    description:
      '诊断全工程的连线错误、缺失的素材文件、不可达的孤儿节点与未关联视频的场景，并检查开始画面在待开始、待授权与错误状态下的点击入口和进度绑定。error 会阻止正式导出，但从不阻止自动保存。返回结构化的问题列表（severity、message、chapterIndex、nodeId），可据此逐条修复。',
    parameters: z.object({ startItem }),
    // Takes the whole context, not only the snapshot, since the check for missing files needs the
    // project root. `startItem` plays no part here, so the full list is built on each call.
    execute: (_, context) => validateProjectHealth(context),
    // Sorting comes before cutting, so the position counts in the order with errors first. With 30
    // issues and a start of 20, the last 10 are given. `passed` still speaks for the whole work,
    // even when the rest of the list is empty.
    toModel: ({ passed, issues }, { startItem: first }) => ({ passed, issues: errorsFirst(issues).slice(first) }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'project.getStarMapConfig',
    title: '获取星路图故事线外观配置',
    description: '查看星路图与探索进度的配色、连线形态（直线、折线、曲线）以及防剧透隐藏方式。',
    execute: async (_, context) => getStarMapConfig(context.getSnapshot()),
    toModel: ({ fullConfig }) => fullConfig,
  }),
  defineStudioApi({
    ...EDIT,
    id: 'project.updateStarMapConfig',
    title: '更新星路图故事线外观配置',
    description: '修改星路图的进度颜色、分支线型、节点标题、防剧透隐藏与走向；切换走向会保留并转换自定义排版。',
    parameters: z
      .object({
        name: z.string().describe('名称，如「探索进度」「章节全景」'),
        progressColor: z.string().describe('进度颜色，十六进制，如 #ffffff'),
        lineType: z.enum(['curve', 'straight', 'orthogonal', 'polyline']).describe('分支连线的线型'),
        nodeShowLabel: z.boolean().describe('是否显示节点标题'),
        lockedHidden: z.boolean().describe('是否在星路图中隐藏未解锁的节点'),
        lockedChapterHidden: z.boolean().describe('是否隐藏未解锁的章节'),
        orientation: z
          .enum(['horizontal', 'vertical'])
          .describe('故事从左到右还是从上到下；节点、背景板与连线拐点按当前排版转换，不清除自定义位置'),
      })
      .partial(),
    // Each field is optional through `.partial()` and none has a default, so a setting that was
    // not passed stays absent from `params`.
    execute: async (params, context) => updateStarMapConfig(params, context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'project.getPloqExportSummary',
    title: '获取工程导出就绪体检报告',
    description: '评估工程是否满足打包导出 .ploq 的全部条件，汇总章节、场景、连线、变量与健康问题。',
    execute: (_, context) => getPloqExportSummary(context),
    // The issues are reordered but not cut, unlike in the health check, so this operation needs no
    // start position.
    toModel: ({ issues, ...summary }) => ({ ...summary, issues: errorsFirst(issues) }),
  }),
];
