import { z } from 'zod';
import { BUILD_TRANSCODE_PRESETS } from '#studio/state/export/recipes.ts';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { getDesktopPackagingTask, startDesktopPackaging } from './packaging.ts';

export const packagingApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'project.packageDesktopApp',
    category: 'project',
    access: 'mutation',
    writeClass: 'workspace',
    title: '打包桌面应用（Windows / macOS）',
    description:
      '把当前作品打包为独立的桌面应用：转码媒体、复制桌面基座、注入作品数据、写入图标与签名、完整性校验，与 Studio 的「打包 Windows / macOS 应用」按钮是同一条流水线。产物是工程 build/desktop/ 下的应用文件夹；同名文件夹会被替换，更早的桌面产物会被删除，需要保留请先让用户移走。这是分钟级的任务（首次可能要下载约 230 MB 的基座）：调用立即返回 taskId，之后用 project.getDesktopPackagingTask 轮询，完成或失败时也会通知 Studio 内的智能体。未传的选项沿用工程的 .HV/packaging.json，图标与签名证书也取自那里；自签名证书的密码为空，本操作不接受密码参数。同一个 Studio 一次只能运行一个打包任务；需要桌面端，不能无界面运行。',
    parameters: z.object({
      platform: z.enum(['win32', 'darwin']).describe('目标平台：win32=Windows，darwin=macOS。一次只打一个平台的包'),
      appName: z.string().optional().describe('应用显示名；省略则沿用工程打包配置（.HV/packaging.json）里的值'),
      bundleId: z
        .string()
        .optional()
        .describe('应用标识（本地数据目录名与分发清单用），如 com.vantoro.game.sample；省略则沿用打包配置'),
      versionName: z.string().optional().describe('版本号文本，如 1.0.0；省略则沿用打包配置'),
      versionCode: z.int().min(1).optional().describe('整数构建号；省略则沿用打包配置'),
      makeInstaller: z
        .boolean()
        .optional()
        .describe(
          '是否同步生成 Windows setup.exe 安装包（仅 platform=win32 生效；darwin 恒不生成）。省略则沿用打包配置，默认 false',
        ),
      transcodePreset: z
        .enum(BUILD_TRANSCODE_PRESETS.map(({ id }) => id))
        .optional()
        .describe(
          '媒体转码档位（如 standard_web=1080p 质量优先、cinema_hq=2K、original=原始分辨率）；省略则沿用打包配置',
        ),
    }),
    execute: async (params, context) => startDesktopPackaging(params, context),
  }),
  defineStudioApi({
    id: 'project.getDesktopPackagingTask',
    category: 'project',
    access: 'query',
    writeClass: 'read',
    title: '查询桌面打包任务进度与产物',
    description:
      '查询 project.packageDesktopApp 提交的打包任务。返回 status（running/done/failed/cancelled）、stage（transcoding 转码 / pack_copy 复制基座 / inject 注入数据 / branding 图标签名 / verify 校验）、percent、标题与日志；完成时附产物目录 outputDir、主程序 executablePath、安装包 installerPath（仅 makeInstaller 时；未能生成则为 installerProblem 说明原因）与体积 totalBytes；失败时附 error。running 时请继续轮询。任务状态仅在提交它的 Studio 会话内可查，taskId 不存在会如实报 TASK_NOT_FOUND。',
    parameters: z.object({ taskId: z.string().describe('project.packageDesktopApp 返回的任务 ID') }),
    execute: async (params) => getDesktopPackagingTask(params),
  }),
];
