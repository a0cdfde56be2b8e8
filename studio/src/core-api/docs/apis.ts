import { z } from 'zod';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { textWithinRoom } from '../modelAnswers.ts';
import { startItem } from '../parameters.ts';
import * as documents from './documents.ts';

const QUERY = { category: 'docs', access: 'query' } as const;

const pathLike = (examples: string) => z.string().describe(`文档在工程内的相对路径，如 ${examples}`);

export const docsApis: StudioApiDefinition[] = [
  defineStudioApi({
    ...QUERY,
    id: 'docs.listDocuments',
    title: '列出剧本文档',
    description:
      '扫描工程根目录与 docs/ 等文件夹下的全部策划与剧本文档（Markdown、纯文本、Word、PDF），返回文件列表与字数。',
    parameters: z.object({ startItem }),
    execute: async ({ startItem: first }, context) => (await documents.listDocuments(context)).slice(first),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'docs.readDocument',
    title: '读取剧本文档',
    description: '读取文档的内容；传入 sectionHeading 时只返回该标题下的部分。',
    parameters: z.object({
      path: pathLike('interactive.md 或 docs/第一章.md'),
      sectionHeading: z.string().optional().describe('章节或小节标题，用于精确切片'),
    }),
    execute: ({ path, sectionHeading }, context) => documents.readDocument(path, sectionHeading, context),
    toModel: (document, { sectionHeading }, room) =>
      textWithinRoom(document, room, 1, (next) => ({
        isTruncated: true,
        hint: sectionHeading
          ? '小节较长，这里只有开头；用 docs_extractOutline 查它的行号，再用 docs_readDocumentRange 续读'
          : `文档较长，这里只到第 ${next - 1} 行；续读请用 docs_readDocumentRange，传 startLine: ${next}`,
      })),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'docs.readDocumentRange',
    title: '按行号分页精读长文档',
    description: '用于十万字级的长文档或没有结构的文档：分页读取 startLine 到 endLine 之间的内容，每行带行号作为标尺。',
    parameters: z.object({
      path: pathLike('scriptText/剧本.docx 或 interactive.md'),
      startLine: z.number().default(1).describe('起始行，从 1 开始，默认 1'),
      endLine: z.number().optional().describe('结束行'),
      maxLines: z
        .number()
        .default(documents.DEFAULT_RANGE_LINES)
        .describe(`单次最多读取的行数，默认 ${documents.DEFAULT_RANGE_LINES}，上限 ${documents.MAX_RANGE_LINES}`),
    }),
    execute: documents.readDocumentRange,
    toModel: (range, _, room) =>
      textWithinRoom(range, room, range.startLine, (next) => ({ endLine: next - 1, hasMore: true })),
  }),
  defineStudioApi({
    ...QUERY,
    id: 'docs.extractOutline',
    title: '提取剧本大纲结构',
    description: '提取文档的标题树，用于快速把握故事结构。',
    parameters: z.object({ path: pathLike('interactive.md'), startItem }),
    execute: async ({ path, startItem: first }, context) => {
      const { headings, ...outline } = await documents.extractOutline(path, context);
      return { ...outline, headings: headings.slice(first) };
    },
  }),
  defineStudioApi({
    ...QUERY,
    id: 'docs.searchScript',
    title: '带语境搜索剧本台词/情节',
    description: '在一篇文档或工程的全部剧本里模糊搜索关键词，返回每处命中的行号与前后文段落，用于快速定位剧情。',
    parameters: z.object({
      keyword: z.string().describe('关键词或台词，如「酒吧」「秘密」「林夏」'),
      path: z.string().optional().describe('只搜索这一篇文档；省略则搜索全部文档'),
      contextLines: z.number().default(3).describe('命中处前后各带几行上下文，默认 3'),
      maxResults: z.number().default(10).describe('最多返回几处命中，默认 10'),
    }),
    execute: documents.searchScript,
    // Leaves out the matching line itself, which `contextSnippet` contains too.
    toModel: ({ matches, ...search }) => ({
      ...search,
      matches: matches.map(({ path, line, contextSnippet }) => ({ path, line, contextSnippet })),
    }),
  }),
  defineStudioApi({
    id: 'docs.updateDocument',
    category: 'docs',
    access: 'mutation',
    writeClass: 'workspace',
    title: '更新剧本文档',
    description:
      '创建或覆盖一篇 Markdown 剧本文档；目前只允许写入 docs/ 下的 .md 文件。覆盖不能撤销，原文另存在返回的 previousVersion，作者可在文件管理器里取回。',
    parameters: z.object({
      path: pathLike('docs/设定集.md'),
      content: z.string().describe('要写入的完整 Markdown 文本'),
    }),
    execute: ({ path, content }, context) => documents.updateDocument(path, content, context),
  }),
];
