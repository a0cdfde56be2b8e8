/*
 * Declares the operations on a project's media files, each pairing a parameter schema and the
 * texts that describe it with a function that runs it. The handlers take validated parameters and
 * an execution context, pass the work on to the asset, video and image modules, and shape the
 * result. Those that give lists cut them to start at the requested item. The queries share one set
 * of base fields, while background removal is declared as a mutation because it writes a new image
 * into the project.
 */
import { z } from 'zod';
import { createKeyedImageAsset } from '#studio/state/files/keyedImage.ts';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { startItem } from '../parameters.ts';
import { findOrphanAssets, findReferencedAssets, listMediaAssets, resolveLocalUrl } from './assets.ts';
import { MEDIA_KINDS } from './mediaKinds.ts';
import { analyzeProjectVideo, MAX_FRAMES_PER_CALL } from './videoAnalysis.ts';

/**
 * Without "as const", both values would widen to string once spread into a definition, and no
 * longer fit fields that take only certain words.
 */
const QUERY = { category: 'assets', access: 'query' } as const;

export const assetsApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'assets.listMediaAssets',
    title: '扫描工程素材',
    description: '列出工程文件夹里的音频、视频与图片文件。',
    parameters: z.object({
      kind: z
        .enum(['all', ...MEDIA_KINDS])
        .default('all')
        .describe('按媒体类型筛选，默认 all'),
      subDir: z.string().default('').describe('要扫描的文件夹；留空则递归扫描整个工程'),
      startItem,
    }),
    // The scan runs in full on each call and is cut only afterwards, so a later start saves
    // output, not work. With 50 files and a start of 20, the last 30 come back; a start past the
    // end gives an empty list.
    execute: async ({ kind, subDir, startItem: first }, context) =>
      (await listMediaAssets(kind, subDir, context)).slice(first),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'assets.findReferencedAssets',
    title: '查询正在使用的素材引用',
    description:
      '扫描整部作品，返回场景、封面与舞台贴片引用的媒体文件，以及使用它的章节和节点。要判断文件是否无用，请用 assets_findOrphanAssets。',
    parameters: z.object({ startItem }),
    // Needs only the snapshot as it is at the moment of the call, so there is nothing to await
    // before the cut.
    execute: async ({ startItem: first }, context) => findReferencedAssets(context.getSnapshot()).slice(first),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'assets.findOrphanAssets',
    title: '诊断孤儿素材',
    description: '找出孤儿素材：存在于磁盘上，但作品、打包设置、预制件与回收站都没有引用的媒体文件。',
    parameters: z.object({ startItem }),
    // The parentheses matter: the list has to arrive before it can be cut, as a promise has no
    // slice.
    execute: async ({ startItem: first }, context) => (await findOrphanAssets(context)).slice(first),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'assets.resolveLocalUrl',
    title: '解析素材本地预览URL',
    description: '把工程内的相对路径转换为 Studio 安全本地协议的 URL，可直接用于显示视频和图片。',
    parameters: z.object({ relativePath: z.string().describe('工程内的相对路径，如 video/forest.mp4') }),
    execute: async ({ relativePath }, context) => ({ url: resolveLocalUrl(relativePath, context) }),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'assets.analyzeVideo',
    writeClass: 'read',
    retrySafe: false,
    title: '点抽帧理解视频',
    description:
      '点抽式视频理解：只抽取指定秒数处的画面交给视觉模型，返回关于剧情、人物与场景的文字。quality 决定画面尺寸。按帧计费：先用 sd 抽 2~3 个关键秒了解剧情，需要细节时再用更高画质补抽具体的秒；严禁一次把整段视频铺开抽帧。不会改动故事图。',
    parameters: z.object({
      path: z.string().describe('视频在工程内的路径，如 video/opening.mp4'),
      timestamps: z
        .array(z.number().min(0))
        .min(1)
        .max(MAX_FRAMES_PER_CALL)
        .describe('要查看的时间点（秒），如 [0, 8.5, 30]；只传真正需要的'),
      quality: z
        .enum(['sd', 'hd', 'original'])
        .optional()
        .describe('画面尺寸：sd 标清（默认，省积分）；hd 高清；original 原始分辨率，用于看清画面文字和小道具'),
      prompt: z.string().optional().describe('向模型提的问题；省略则概括剧情、人物、场景与动作顺序'),
    }),
    execute: analyzeProjectVideo,
  }),
  defineStudioApi({
    id: 'assets.removeImageBackground',
    category: 'assets',
    access: 'mutation',
    writeClass: 'workspace',
    retrySafe: false,
    title: '图片去黑底 / 去白底',
    description:
      '把纯黑底或纯白底的图片（火花、光斑、水墨、印章等）转成透明 PNG，永久保存在 assets/images/keyed/ 下，不改动源图。同一工程、同一图片内容与同样的参数复用同一路径，返回结果的相对路径。去黑底的图叠在暗画面上近似滤色，去白底的图叠在亮画面上近似正片叠底。仅支持 PNG、JPG、WebP、BMP，需要桌面端。',
    parameters: z.object({
      path: z.string().describe('图片在工程内的路径，如 images/spark.png'),
      mode: z.enum(['black', 'white']).describe('black 去黑底，white 去白底'),
    }),
    execute: async ({ path, mode }, { fs, projectRoot }) => {
      // The project root as cache scope ties the reuse of results to this project. The path is
      // taken out under a new name, and whatever else the helper returns is passed on unchanged.
      const { path: relativePath, ...size } = await createKeyedImageAsset(fs, path, mode, { cacheScope: projectRoot });
      return { relativePath, ...size };
    },
  }),
];
