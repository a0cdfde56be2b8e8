import { z } from 'zod';
import { defineStudioApi, type StudioApiDefinition, StudioApiError } from '#studio/state/operations/studioApi.ts';

const DEBUG_PAGE_HASH = '#/pages/debug/index';

export const debugApis: StudioApiDefinition[] = [
  defineStudioApi({
    id: 'debug.openExtension',
    category: 'debug',
    access: 'query',
    writeClass: 'read',
    title: '获取扩展调试台调试 URL',
    description:
      '返回扩展（及视图）的调试台地址，用浏览器直接打开即可独立测试：全量数据注入（默认 full，可用 initial、spoiler-free 对照）、热更新、变量监视与事件日志。不改动作品数据；调试服务器未运行或不在桌面端时明确失败。',
    parameters: z.object({
      extensionId: z.string().min(1).describe('扩展 ID'),
      viewId: z.string().optional().describe('视图 ID；默认扩展的第一个视图'),
      preset: z
        .enum(['full', 'initial', 'spoiler-free'])
        .default('full')
        .describe(
          'full：全部足迹、章节与付费内容开放；initial：创作初始态；spoiler-free：无足迹、仅解锁首章，用于防剧透检查',
        ),
    }),
    async execute({ extensionId, viewId, preset }) {
      const server = await globalThis.vantoroDesktop?.extDebugServer.getInfo();
      if (!server) {
        const message = '扩展调试台未运行（仅桌面端常驻调试服务器提供；请先启动 Studio）';
        throw new StudioApiError('DEBUG_BENCH_UNAVAILABLE', message);
      }
      const { url } = server;
      const query = new URLSearchParams({ ext: extensionId, preset, ...(viewId && { view: viewId }) });
      return { url, debugUrl: `${url}${DEBUG_PAGE_HASH}?${query}`, extensionId, ...(viewId && { viewId }), preset };
    },
  }),
];
