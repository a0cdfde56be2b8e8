import { z } from 'zod';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { textWithinRoom } from '../modelAnswers.ts';
import { BUILD_FOLDER } from '../projectTree.ts';
import { deletePath, listTree, readTextFile, searchCode, writeTextFile } from './codeFiles.ts';

const QUERY = { category: 'fs', access: 'query', writeClass: 'read' } as const;

export const startLine = z.number().min(1).default(1).describe('从第几行读起，默认 1');

export const fileForModel = <File extends { content: string }>(
  file: File,
  { startLine: first }: { startLine: number },
  room: number,
) =>
  textWithinRoom(file, room, first, (next) => ({
    hint: `文件较长，这里只到第 ${next - 1} 行；续读请传 startLine: ${next}`,
  }));

export const codeFsApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'fs.listTree',
    title: '浏览工程文件目录树',
    description:
      '递归列出工程指定目录下的全部代码文件、配置文件与子目录。导出产物所在的 build 只在 subDir 指向它时展开。',
    parameters: z.object({
      subDir: z.string().default('').describe('起始目录，相对工程根；默认工程根'),
      maxDepth: z.number().default(5).describe('最大深度，默认 5'),
      includeMedia: z.boolean().default(false).describe('是否同时列出音视频与图片文件'),
    }),
    execute: ({ subDir, ...options }, context) => listTree(subDir, context, options),
    toModel: (tree) =>
      tree.map((node) => (node.isDirectory && node.relativePath === BUILD_FOLDER ? { ...node, children: [] } : node)),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'fs.readTextFile',
    title: '读取代码/文本文件',
    description:
      '读取工程内一个代码或文本文件的源码。文件较长时分批返回，hint 给出下一批的 startLine；改写文件前要读完全文。',
    parameters: z.object({
      relativePath: z.string().describe("相对工程根的路径，如 'extensions-dev/my-ext/index.ts' 或 'package.json'"),
      startLine,
    }),
    execute: ({ relativePath, startLine: first }, context) => readTextFile(relativePath, context, first),
    toModel: fileForModel,
  }),
  defineStudioApi({
    id: 'fs.writeTextFile',
    category: 'fs',
    access: 'mutation',
    writeClass: 'workspace',
    title: '编写/更新代码文本文件',
    description:
      '新建或覆盖源码/文本文件，仅限 extensions-dev/ 下，自动创建父目录；不能写入媒体文件、工程配置与受保护目录。',
    parameters: z.object({
      relativePath: z.string().describe('相对工程根的路径，必须位于 extensions-dev/ 下'),
      content: z.string().describe('要写入的完整文本'),
    }),
    execute: ({ relativePath, content }, context) => writeTextFile(relativePath, content, context),
  }),
  defineStudioApi({
    id: 'fs.deletePath',
    category: 'fs',
    access: 'mutation',
    writeClass: 'destructive',
    title: '删除文件或目录',
    description:
      '删除文件或子目录，仅限 extensions-dev/ 下；调用需作者确认。原件移到返回的 previousVersion，作者可在文件管理器里取回。',
    parameters: z.object({ relativePath: z.string().describe('相对工程根的路径，必须位于 extensions-dev/ 下') }),
    execute: ({ relativePath }, context) => deletePath(relativePath, context),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'fs.searchCode',
    title: '全局搜索代码文本',
    description: '在工程的全部源码文件或某个子目录中按关键词全文搜索，最多返回 20 处；不含导出产物与编译后的扩展代码。',
    parameters: z.object({
      keyword: z.string().describe('关键词或代码片段'),
      subDir: z.string().default('').describe('限定的子目录；默认整个工程'),
      fileExtensions: z.array(z.string()).optional().describe("限定的文件扩展名，如 ['ts', '.vue']"),
    }),
    execute: ({ keyword, subDir, fileExtensions }, context) => searchCode(keyword, subDir, context, { fileExtensions }),
  }),
];
